/*
 * Checks which key of a library is chosen for a wished state of an air conditioner when the exact
 * one may not exist. Each row parses its names, sorts the keys that result and asks for the
 * nearest one, given the state before.
 */
#include "infrared/air_keys.h"

#include <gtest/gtest.h>

#include <sstream>

namespace {

TEST(AirKeys, TheNearestGoesOnInTheDirectionOfTheStep) {
    const struct {
        const char* library;
        AIR_STATE_S previous, wished;  // mode, temperature, speed, wind
        const char* key;
    } cases[] = {
        {"M0_T16_S0_W0 M0_T30_S0_W0", {0, 30, 0, 0}, {0, 31, 0, 0}, "M0_T30_S0_W0"},
        {"M0_T16_S0_W0 M0_T30_S0_W0", {0, 16, 0, 0}, {0, 15, 0, 0}, "M0_T16_S0_W0"},
        {"M0_T22_S1 M0_T24_S1", {0, 23, 0}, {0, 23, 1}, "M0_T22_S1"},
        {"M0_T20_S1 M0_T24_S1", {0, 23, 0}, {0, 23, 1}, "M0_T24_S1"},
        {"M0_T22_S1 M0_T28_S1", {0, 22, 1}, {0, 23, 1}, "M0_T28_S1"},
        {"M0_T18_S1 M0_T24_S1", {0, 24, 1}, {0, 23, 1}, "M0_T18_S1"},
        {"M0_T20 M2_T20 M4_T20", {4, 20}, {5, 20}, "M0_T20"},
        {"M0_T20 M2_T20 M4_T20", {0, 20}, {1, 20}, "M2_T20"},
        {"M0_T20 M2_T20 M4_T20", {4, 20}, {3, 20}, "M2_T20"},
        {"M1_T20 M2_T20", {2, 20}, {0, 20}, "M1_T20"},
        {"M0_S0 M0_S3", {0, 20, 0}, {0, 20, 1}, "M0_S3"},
        {"M0_S0 M0_S3", {0, 20, 1}, {0, 21, 1}, "M0_S0"},
        {"M0_S1 M0_S2", {0, 20, 2}, {0, 20, 3}, "M0_S2"},
        {"M0_T20_S0_W0 M0_T20_S0_W1", {0, 19, 0}, {0, 20, 0}, "M0_T20_S0_W0"},
        {"M0_T20_S0_W0 M0_T20_S0", {0, 19, 0}, {0, 20, 0}, "M0_T20_S0"},
        {"M1_T25_S2 M1_S2_T26", {1, 25, 2}, {1, 26, 2}, "M1_S2_T26"},
        {"M3_T20_S1 M1_T24_S2", {}, {}, "M1_T24_S2"},
        {"power_on M5_T20 M0_ M0_T M0_T255 M0_X1 M0_T20_", {0, 20}, {0, 21}, ""},
    };
    for (const auto& c : cases) {
        std::vector<AIR_KEY_S> keys;
        std::istringstream names(c.library);
        for (std::string name; names >> name;)
            if (const auto state = air_key_parse(name)) keys.push_back({*state, name});
        air_keys_sort(keys);
        const AIR_KEY_S* key = air_key_nearest(keys, c.previous, c.wished);
        // No key at all counts as "", as in the last row, where none of the names yields one.
        EXPECT_EQ(key ? key->name : "", c.key) << c.library;
    }
}

}  // namespace
