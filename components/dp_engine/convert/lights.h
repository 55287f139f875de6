// Conversions between the colour texts of lights and their payloads. Pure.
//
//   HSV        "00b403e801f4"   hue to 360, saturation and value to 1000
//   XY         "51eb5438"
//   short HS   "7ffe"           two bytes
//
// One that carries a single component keeps the others of a text that the DP has
// already, so the attributes of one report make one colour.
//
// Results: 0, or -1 and a line in the log.
#pragma once

#include <array>
#include <string_view>

#include "dp_engine/convert/values.h"

enum LIGHT_E {
    LIGHT_HSV,
    LIGHT_HS_V,
    LIGHT_HS,
    LIGHT_H,
    LIGHT_S,
    LIGHT_V,
    LIGHT_V_STANDARD,
    LIGHT_XY,
    LIGHT_X,
    LIGHT_Y,
    LIGHT_NEW_HS,
    LIGHT_NEW_H,
    LIGHT_NEW_S,
};

int light_to_frame(LIGHT_E kind, const DP_DATA_T& dp, MT_DATA_T& mt);
int light_to_dp(LIGHT_E kind, const MT_DATA_T& mt, DP_DATA_T& dp);

// Scene texts, see rori_z3/encoders/light_scenes.h.
int light_scene_to_frame(const DP_DATA_T& dp, MT_DATA_T& mt);
int light_scene_to_dp(const MT_DATA_T& mt, DP_DATA_T& dp);

// --- the texts themselves

struct LIGHT_TEXT_S {
    const char* word;  // in the log
    size_t components;
    size_t digits;  // of each
};
constexpr LIGHT_TEXT_S HSV_TEXT = {"HEX_STR", 3, 4}, XY_TEXT = {"XY_STR", 2, 4},
                       SHORT_HS_TEXT = {"NEW_HS_STR", 2, 2};

using LIGHT_COLOUR = std::array<uint32_t, 3>;

// From the first component that can't be read, all are `otherwise`.
LIGHT_COLOUR light_text_read(const LIGHT_TEXT_S& form, std::string_view text,
                             uint32_t otherwise = 0);
// With `upper_rest` all but the first component have upper-case digits.
std::string light_text_write(const LIGHT_TEXT_S& form, const LIGHT_COLOUR& colour,
                             bool upper_rest = false);
