// The values of data points (DPs) as the panel knows them.
//
// A device has its own DPs, by number. Its product gives them standard codes such as
// "switch_led", with values in a form that is the same for all products.
//
//   TY_CTRL_STD_DP_S on = {"switch_led", PROP_BOOL, true};
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "gw_cntl/dp_types.h"

constexpr size_t TY_CTRL_CODE_LEN = 32;  // the longest standard code

using TY_CTRL_PROP_TP = uint8_t;  // PROP_BOOL to PROP_BITMAP of dp_types.h, and these:
constexpr TY_CTRL_PROP_TP TY_CTRL_PROP_NO_VALUE = 50;  // a key that is only pressed
constexpr TY_CTRL_PROP_TP TY_CTRL_PROP_RAW = 51;
constexpr TY_CTRL_PROP_TP TY_CTRL_PROP_COLOR_V1 = 52;
constexpr TY_CTRL_PROP_TP TY_CTRL_PROP_COLOR_V2 = 53;
constexpr TY_CTRL_PROP_TP TY_CTRL_PROP_SCENE_V1 = 54;
constexpr TY_CTRL_PROP_TP TY_CTRL_PROP_SCENE_V2 = 55;
// In schemas and products: a raw DP, or a type that the panel keeps no value of.
constexpr TY_CTRL_PROP_TP TY_CTRL_PROP_OTHER = 255;

enum TY_CTRL_DP_MODE_E : uint8_t { TY_CTRL_MODE_RW = 0, TY_CTRL_MODE_WO = 1, TY_CTRL_MODE_RO = 2 };

struct TY_CTRL_COLOR_V1_S {
    int32_t r = 0, g = 0, b = 0, h = 0, s = 0, v = 0;
    bool operator==(const TY_CTRL_COLOR_V1_S&) const = default;
};
struct TY_CTRL_COLOR_V2_S {
    int32_t h = 0, s = 0, v = 0;
    bool operator==(const TY_CTRL_COLOR_V2_S&) const = default;
};
struct TY_CTRL_RGB_S {
    uint8_t r = 0, g = 0, b = 0;
    bool operator==(const TY_CTRL_RGB_S&) const = default;
};
struct TY_CTRL_SCENE_V1_S {
    uint8_t brightness = 0, temp = 0, freq = 0;
    std::vector<TY_CTRL_RGB_S> color;
    bool operator==(const TY_CTRL_SCENE_V1_S&) const = default;
};
struct TY_CTRL_SCENE_UNIT_S {
    uint8_t switch_duration = 0, gradient_duration = 0, mode = 0;
    int32_t h = 0, s = 0, v = 0, bright = 0, temp = 0;
    bool operator==(const TY_CTRL_SCENE_UNIT_S&) const = default;
};
struct TY_CTRL_SCENE_V2_S {
    int32_t id = 0;
    std::vector<TY_CTRL_SCENE_UNIT_S> units;
    bool operator==(const TY_CTRL_SCENE_V2_S&) const = default;
};

// A bitmap is a number and an enum its text: the type stands beside the value.
using TY_CTRL_DP_VALUE =
    std::variant<std::monostate, bool, int32_t, std::string, TY_CTRL_COLOR_V1_S, TY_CTRL_COLOR_V2_S,
                 TY_CTRL_SCENE_V1_S, TY_CTRL_SCENE_V2_S>;

struct TY_CTRL_VALUE_RANGE_S {
    int32_t min = 0;
    int32_t max = 0;
    int16_t step = 0;
    int16_t scale = 0;  // decimal places
    bool operator==(const TY_CTRL_VALUE_RANGE_S&) const = default;
};

// Which values a DP takes. Only the members of its type are set.
struct TY_CTRL_PROP_S {
    TY_CTRL_VALUE_RANGE_S range;       // value
    int32_t maxlen = 0;                // string
    std::vector<std::string> pp_enum;  // enum
    TY_CTRL_VALUE_RANGE_S r, g, b;     // colour V1
    TY_CTRL_VALUE_RANGE_S h, s, v;     // both colours, and scene V2 with those below
    TY_CTRL_VALUE_RANGE_S scene_num, unit_switch_duration, unit_gradient_duration, mode;
    TY_CTRL_VALUE_RANGE_S bright, temperature;
    bool operator==(const TY_CTRL_PROP_S&) const = default;
};

struct TY_CTRL_STD_DP_S {
    std::string std_code;
    TY_CTRL_PROP_TP std_type = PROP_BOOL;
    TY_CTRL_DP_VALUE value;
    bool operator==(const TY_CTRL_STD_DP_S&) const = default;
};

struct TY_CTRL_STD_RAW_DP_S {
    std::string code;
    std::string data;  // as it travels: base64
    bool operator==(const TY_CTRL_STD_RAW_DP_S&) const = default;
};

// A DP of the device itself.
struct TY_CTRL_CUSTOM_DP_S {
    uint32_t dp_id = 0;
    TY_CTRL_PROP_TP type = PROP_BOOL;
    TY_CTRL_DP_VALUE value;
    bool operator==(const TY_CTRL_CUSTOM_DP_S&) const = default;
};

// False, 0, the empty text, black; nothing for a type without values.
TY_CTRL_DP_VALUE rori_ctrl_dp_value_zero(TY_CTRL_PROP_TP type);

// Takes a device's value from JSON; -1 for an item of another kind than the type. The
// types above bitmap take nothing, and give 0.
int rori_ctrl_dp_value_set(TY_CTRL_PROP_TP type, TY_CTRL_DP_VALUE& value, const cJSON* item);
// Never for the types above bitmap.
bool rori_ctrl_dp_value_equal(TY_CTRL_PROP_TP type, const TY_CTRL_DP_VALUE& value,
                              const cJSON* item);
// Copies a value that is of that type, else -1.
int rori_ctrl_dp_value_copy(TY_CTRL_PROP_TP type, const TY_CTRL_DP_VALUE& src,
                            TY_CTRL_DP_VALUE& dst);

int rori_ctrl_enum_index(std::span<const std::string> names, std::string_view text);  // or -6
