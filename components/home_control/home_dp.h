// A data point (DP) in a user's terms: what the application reads, sets and is told.
//
// Most DPs are the mirror's standard ones as they stand. category_rules.cpp lists those that
// get another code or form, such as a lamp's brightness in percent.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "svc_ctrl_center/std_dp.h"

constexpr char RORI_HOME_CTRL_LIGHT_BRIGHT[] = "home_ctrl_light_bright";  // 1 to 100 %
constexpr char RORI_HOME_CTRL_LIGHT_TEMP[] = "home_ctrl_light_temp";      // 0 to 100 %
constexpr char RORI_HOME_CTRL_LIGHT_COLOUR[] = "home_ctrl_light_colour";
constexpr char RORI_HOME_CTRL_LIGHT_SCENE[] = "home_ctrl_light_scene";
constexpr char RORI_HOME_CTRL_SOCKET_SWITCH[] = "home_ctrl_socket_switch";

// Further types, beside those of std_dp.h.
constexpr TY_CTRL_PROP_TP RORI_HOME_CTRL_PROP_COLOUR = 101;
constexpr TY_CTRL_PROP_TP RORI_HOME_CTRL_PROP_SCENE = 102;
constexpr TY_CTRL_PROP_TP RORI_HOME_CTRL_PROP_INT_SCALE = 103;  // only to set a PROP_VALUE

struct RORI_HOME_CTRL_COLOUR_S {
    int32_t h = 0;  // 0 to 359 degrees; 360 may be set
    int32_t s = 0;  // 0 to 1000
    int32_t v = 0;  // percent
    bool operator==(const RORI_HOME_CTRL_COLOUR_S&) const = default;
};
struct RORI_HOME_CTRL_SCENE_S {
    int32_t id = 0;  // 0 to 3; a higher one sets the light of scene 0
    bool operator==(const RORI_HOME_CTRL_SCENE_S&) const = default;
};
// {235, 1} is 23.5, whatever the DP's own scale; places that it hasn't are cut off.
struct RORI_HOME_CTRL_INT_SCALE_S {
    int32_t value = 0;
    uint16_t scale = 0;
    bool operator==(const RORI_HOME_CTRL_INT_SCALE_S&) const = default;
};
using RORI_HOME_CTRL_RAW = std::vector<uint8_t>;

// Those of TY_CTRL_DP_VALUE, and four more. A bool may be set by a number: not 0 is true.
using RORI_HOME_CTRL_VALUE =
    std::variant<std::monostate, bool, int32_t, std::string, TY_CTRL_COLOR_V1_S, TY_CTRL_COLOR_V2_S,
                 TY_CTRL_SCENE_V1_S, TY_CTRL_SCENE_V2_S, RORI_HOME_CTRL_RAW,
                 RORI_HOME_CTRL_COLOUR_S, RORI_HOME_CTRL_SCENE_S, RORI_HOME_CTRL_INT_SCALE_S>;

// A raw DP is listed as TY_CTRL_PROP_OTHER without a value; it is set and told as
// TY_CTRL_PROP_RAW.
struct RORI_HOME_CTRL_DP_S {
    std::string dp_code;
    TY_CTRL_DP_MODE_E mode = TY_CTRL_MODE_RW;
    TY_CTRL_PROP_TP dp_type = PROP_BOOL;
    TY_CTRL_PROP_S prop;  // its range
    RORI_HOME_CTRL_VALUE value;
    bool operator==(const RORI_HOME_CTRL_DP_S&) const = default;
};

inline RORI_HOME_CTRL_VALUE rori_home_ctrl_value_of(const TY_CTRL_DP_VALUE& value) {
    return std::visit([](const auto& held) { return RORI_HOME_CTRL_VALUE(held); }, value);
}
