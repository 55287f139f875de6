// The keys of an air conditioner's remote. Each sends a whole state and is named by it:
// "M1_T26_S2_W0" is mode 1, 26 degrees, fan speed 2, no swing. A library has only some
// states, so the nearest key stands in for a wish. Pure functions.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr int AIR_UNSET = -1;

struct AIR_STATE_S {
    int mode = AIR_UNSET;
    int temp = AIR_UNSET;
    int speed = AIR_UNSET;
    int wind = AIR_UNSET;
    bool operator==(const AIR_STATE_S&) const = default;
};

struct AIR_KEY_S {
    AIR_STATE_S state;
    std::string name;
};

std::optional<AIR_STATE_S> air_key_parse(std::string_view name);  // none: another kind of key

// By mode, speed, wind and temperature; what is unset comes last.
void air_keys_sort(std::vector<AIR_KEY_S>& keys);
std::span<const AIR_KEY_S> air_keys_of_mode(std::span<const AIR_KEY_S> sorted, int mode);

// It goes on in the direction in which the user has stepped. Null without any key.
const AIR_KEY_S* air_key_nearest(std::span<const AIR_KEY_S> sorted, const AIR_STATE_S& previous,
                                 const AIR_STATE_S& wished);
