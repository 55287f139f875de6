// Between standard DPs and a user's terms, as tables.
#include "home_control/category_rules.h"

#include <gtest/gtest.h>

#include "home_control/light_colour.h"

namespace {

using ENTRY = TY_CTRL_CENTER_STD_DP_S;
using VALUE = RORI_HOME_CTRL_VALUE;
using COLOUR = RORI_HOME_CTRL_COLOUR_S;
using SCENE = RORI_HOME_CTRL_SCENE_S;
using V1 = TY_CTRL_COLOR_V1_S;
using V2 = TY_CTRL_COLOR_V2_S;
using S2 = TY_CTRL_SCENE_V2_S;
using namespace std::string_literals;

ENTRY entry(const char* code, TY_CTRL_PROP_TP type, TY_CTRL_DP_VALUE value, int min = 10,
            int max = 1000) {
    ENTRY made = {.std_code = code, .prop_tp = type, .value = std::move(value)};
    made.prop.range = made.prop.v = {min, max, 1, 0};
    made.prop.pp_enum = {"1", "2"};
    return made;
}

int send(const char* category, const std::vector<ENTRY>& dps, const VALUE& value,
         TY_CTRL_DP_VALUE& sent) {
    TY_CTRL_STD_DP_S record;
    const int ret =
        rori_home_ctrl_fill_std_dp(dps[0], value, {.category = category, .dps = dps}, record);
    if (ret != 0) return ret;
    EXPECT_EQ(record.std_code, dps[0].std_code);
    EXPECT_EQ(record.std_type, dps[0].prop_tp);
    sent = record.value;
    return 0;
}

TEST(CategoryRules, ShowAndSendEachKind) {
    enum WAY { BOTH, SHOWN };
    const char* const BRIGHT = RORI_HOME_CTRL_LIGHT_BRIGHT;
    const char* const TEMP = RORI_HOME_CTRL_LIGHT_TEMP;
    const char* const HSV = RORI_HOME_CTRL_LIGHT_COLOUR;
    const char* const MOOD = RORI_HOME_CTRL_LIGHT_SCENE;
    const char* const SOCKET = RORI_HOME_CTRL_SOCKET_SWITCH;
    const V2 green = {116, 924, 850};
    const struct {
        const char* category;
        ENTRY entry;
        const char* code;
        TY_CTRL_PROP_TP type;
        VALUE value;
        WAY way = BOTH;
    } cases[] = {
        {"dj", entry("bright_value_v2", 1, 500), BRIGHT, 1, 50},
        {"dj", entry("bright_value", 1, 255, 25, 255), BRIGHT, 1, 100},
        {"dj", entry("bright_value", 1, 0, 25, 255), BRIGHT, 1, 1, SHOWN},
        {"dj", entry("bright_value", 1, INT32_MAX, -1, 0), BRIGHT, 1, 100, SHOWN},
        {"dj", entry("bright_value", 1, 5, 5, 5), BRIGHT, 1, 1},
        {"dj", entry("temp_value", 1, 10), TEMP, 1, 0},
        {"dj", entry("temp_value_v2", 1, 1000), TEMP, 1, 100},
        {"dj", entry("colour_data_v2", 53, green), HSV, 101, COLOUR{116, 924, 85}},
        {"dj", entry("colour_data_v2", 53, V2{0, 0, 10}), HSV, 101, COLOUR{0, 0, 0}},
        {"dj", entry("colour_data", 53, V2{360, 2000, 2000}), HSV, 101, COLOUR{359, 1000, 100},
         SHOWN},
        {"dj", entry("colour_data", 52, V1{255, 0, 0, 0, 255, 255}), HSV, 101,
         COLOUR{0, 1000, 100}},
        {"dj", entry("colour_data", 52, V1{0, 0, 0, 116, 235, 220}), HSV, 101, COLOUR{116, 921, 85},
         SHOWN},
        {"dj", entry("colour_data", 2, "ff"s), HSV, 101, COLOUR{0, 0, 100}, SHOWN},
        {"dj", entry("colour_data", 255, {}), "colour_data", 255, {}, SHOWN},
        {"dj", entry("scene_data", 52, V1{56, 85, 180, 226, 176, 188}), MOOD, 102, SCENE{3}},
        {"dj", entry("scene_data", 52, V1{255, 252, 247, 16, 255, 211}), MOOD, 102, SCENE{1},
         SHOWN},
        {"dj", entry("scene_data", 52, V1{0, 0, 0, 21, 250, 206}), MOOD, 102, SCENE{2}, SHOWN},
        {"dj", entry("scene_data", 52, V1{0, 0, 0, 22, 250, 206}), MOOD, 102, SCENE{0}, SHOWN},
        {"dj", entry("scene_data_v2", 55, S2{2, {}}), MOOD, 102, SCENE{2}, SHOWN},
        {"dj", entry("scene_data_v2", 55, S2{4, {}}), MOOD, 102, SCENE{0}, SHOWN},
        {"dj", entry("scene_data", 54, TY_CTRL_SCENE_V1_S{}), "scene_data", 54,
         TY_CTRL_SCENE_V1_S{}, SHOWN},
        {"tgkg", entry("colour_data", 53, green), "colour_data", 101, COLOUR{116, 924, 85}},
        {"tgkg", entry("brightness_min_1", 1, 500), "brightness_min_1", 1, 50},
        {"tgkg", entry("bright_mode", 3, "2"s), "bright_mode", 3, "2"s},
        {"xxj", entry("colour_data_hsv", 53, green), "colour_data_hsv", 101, COLOUR{116, 924, 85}},
        {"xxj", entry("bright_value", 1, 500), "bright_value", 1, 50},
        {"xxj", entry("bright_value_v2", 1, 500), "bright_value", 1, 50},
        {"jsq", entry("colour_data_hsv", 53, green), "colour_data_hsv", 101, COLOUR{116, 924, 85}},
        {"jsq", entry("bright_value", 1, 500), "bright_value", 1, 50},
        {"jsq", entry("bright_value_v2", 1, 500), "bright_value", 1, 50},
        {"cz", entry("switch", 0, false), SOCKET, 0, false},
        {"cz", entry("switch_1", 0, true), SOCKET, 0, true},
        {"cz", entry("switch", 3, "1"s), "switch", 3, "1"s},
        {"rqbj", entry("gas_sensor_state", 3, "1"s), "gas_sensor_status", 3, "alarm"s},
        {"rqbj", entry("gas_sensor_state", 3, "2"s), "gas_sensor_status", 3, "normal"s},
        {"rqbj", entry("gas_sensor_state", 3, ""s), "gas_sensor_status", 3, ""s, SHOWN},
        {"rqbj", entry("gas_sensor_state", 0, true), "gas_sensor_state", 0, true},
        {"wk", entry("bright_value", 1, 500), "bright_value", 1, 500},
        {"wk", entry("note", 2, "x"s), "note", 2, "x"s},
        {"ir_tv", entry("power", 50, {}), "power", 50, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.entry.std_code + " row " + std::to_string(&c - cases));
        const RORI_HOME_CTRL_DP_S dp = __dp_convertion_from_std_dp(c.category, c.entry);
        EXPECT_EQ(dp.dp_code, c.code);
        EXPECT_EQ(dp.dp_type, c.type);
        EXPECT_EQ(dp.value, c.value);
        if (c.way == SHOWN) continue;
        TY_CTRL_DP_VALUE sent;
        EXPECT_EQ(send(c.category, {c.entry}, c.value, sent), 0);
        EXPECT_EQ(sent, c.entry.value);
    }
}

TEST(CategoryRules, RefuseWhatADeviceCannotTake) {
    const ENTRY bright = entry("bright_value", 1, 0);
    const ENTRY colour = entry("colour_data", 53, V2{});
    const ENTRY gas = entry("gas_sensor_state", 3, ""s);
    const struct {
        const char* category;
        ENTRY entry;
        VALUE value;
        int ret = -2;
    } cases[] = {
        {"dj", bright, 0},
        {"dj", bright, 101},
        {"dj", bright, true},
        {"dj", entry("temp_value", 1, 0), -1},
        {"dj", colour, COLOUR{361, 0, 0}},
        {"dj", colour, COLOUR{0, 2000, 0}},
        {"dj", colour, COLOUR{0, 0, -1}},
        {"dj", colour, V2{}},
        {"dj", entry("colour_data", 2, ""s), COLOUR{}},
        {"dj", entry("scene_data", 52, V1{}), SCENE{-1}},
        {"dj", entry("scene_data_v2", 55, S2{}), SCENE{1}},  // the lamp has nothing else
        {"rqbj", gas, "1"s},
        {"wk", gas, "alarm"s},
        {"wk", bright, 9},
        {"wk", bright, 1001},
        {"wk", entry("on", 0, false), "true"s},
        {"wk", entry("fault", 4, 0), 1, -6},
        {"wk", colour, V2{}, -6},
    };
    for (const auto& c : cases) {
        TY_CTRL_DP_VALUE sent;
        EXPECT_EQ(send(c.category, {c.entry}, c.value, sent), c.ret) << "row " << &c - cases;
    }
}

TEST(CategoryRules, BringEveryPercentageBack) {
    for (const auto& [min, max] : {std::pair(10, 1000), {25, 255}})
        for (const int least : {0, 1})
            for (int percent = least; percent <= 100; ++percent) {
                const int value = rori_home_ctrl_percent_to_val(percent, least, max, min);
                EXPECT_EQ(rori_home_ctrl_val_to_percent(value, least, max, min), percent);
            }
}

TEST(LightColour, IsMixedForOlderLamps) {
    const std::pair<COLOUR, TY_CTRL_RGB_S> cases[] = {
        {{0, 1000, 100}, {255, 0, 0}},     {{120, 1000, 100}, {3, 255, 0}},
        {{180, 1000, 100}, {0, 255, 246}}, {{240, 1000, 100}, {0, 9, 255}},
        {{300, 1000, 100}, {240, 0, 255}}, {{360, 1000, 100}, {255, 0, 15}},
        {{77, 3, 50}, {127, 127, 127}},
    };
    for (const auto& [hsv, rgb] : cases)
        EXPECT_EQ(rori_home_ctrl_hsv_to_rgb(hsv.h, hsv.s, hsv.v), rgb) << hsv.h;

    TY_CTRL_DP_VALUE sent;
    EXPECT_EQ(send("dj", {entry("colour_data", 52, V1{})}, COLOUR{116, 924, 85}, sent), 0);
    EXPECT_EQ(sent, TY_CTRL_DP_VALUE(V1{0x23, 0xdb, 0x11, 0x74, 0xeb, 0xdc}));
}

TEST(LightScenes, FitWhatTheLampCanDo) {
    const struct {
        std::vector<const char*> codes;
        int scene;
        TY_CTRL_SCENE_UNIT_S unit;
    } cases[] = {
        {{"bright_value"}, 0, {13, 14, 0, 0, 0, 0, 200, 1000}},
        {{"bright_value", "temp_value"}, 1, {13, 14, 0, 0, 0, 0, 1000, 500}},
        {{"colour_data", "temp_value"}, 2, {13, 14, 0, 20, 1000, 1000, 0, 0}},
        {{"colour_data_v2", "bright_value_v2"}, 3, {13, 14, 0, 0, 0, 0, 500, 1000}},
        {{"colour_data", "bright_value", "temp_value_v2"}, 7, {13, 14, 0, 0, 0, 0, 200, 0}},
    };
    for (const auto& c : cases) {
        std::vector<ENTRY> dps = {entry("scene_data_v2", 55, S2{})};
        for (const char* code : c.codes) dps.push_back(entry(code, 1, 0));
        TY_CTRL_DP_VALUE sent;
        EXPECT_EQ(send("dj", dps, SCENE{c.scene}, sent), 0);
        EXPECT_EQ(sent, TY_CTRL_DP_VALUE(S2{c.scene, {c.unit}})) << c.scene;
    }
}

}  // namespace
