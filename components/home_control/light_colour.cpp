/*
 * Turns colours into RGB and translates between a lamp's light and one of four scene numbers. One
 * table holds each scene in the forms that lamps take, and the row's index is the scene's number.
 * To set a scene on a newer lamp, its standard codes become a mask of abilities, the mask becomes
 * a kind, and the kind picks the form. To read a scene, the reported colour or number is checked
 * against the same table.
 */
#include "home_control/light_colour.h"

#include <algorithm>
#include <cstdlib>

#include "runtime/tal_log.h"

namespace {

constexpr TY_CTRL_SCENE_UNIT_S colour(int32_t h, int32_t s, int32_t v) {
    return {.switch_duration = 13, .gradient_duration = 14, .h = h, .s = s, .v = v};
}

constexpr TY_CTRL_SCENE_UNIT_S white(int32_t bright, int32_t temp) {
    return {.switch_duration = 13, .gradient_duration = 14, .bright = bright, .temp = temp};
}

// Which of the three units a V2 lamp gets depends on its kind: colour_only if it has colour but no
// brightness code, tunable_white if it has both temperature and brightness, one_white for the
// rest.
struct SCENE_S {
    TY_CTRL_COLOR_V1_S v1;
    TY_CTRL_SCENE_UNIT_S colour_only;
    TY_CTRL_SCENE_UNIT_S one_white;
    TY_CTRL_SCENE_UNIT_S tunable_white;
};
// Callers pass and get the row's index, so the order must stay.
constexpr SCENE_S SCENES[] = {
    {{189, 118, 0, 37, 255, 195}, colour(46, 1000, 716), white(200, 1000), white(200, 0)},
    {{255, 252, 247, 38, 7, 255}, colour(132, 0, 1000), white(1000, 1000), white(1000, 500)},
    {{207, 56, 0, 16, 255, 211}, colour(20, 1000, 1000), white(1000, 1000), white(1000, 1000)},
    {{56, 85, 180, 226, 176, 188}, colour(232, 899, 796), white(500, 1000), white(500, 500)},
};
constexpr int32_t SCENE_TOLERANCE = 5;  // lamps round what they report

constexpr std::pair<std::string_view, RORI_LIGHT_MODE_E> MODES[] = {
    {"colour_data", RORI_LIGHT_MODE_COLOUR},  {"colour_data_v2", RORI_LIGHT_MODE_COLOUR},
    {"temp_value", RORI_LIGHT_MODE_TEMP},     {"temp_value_v2", RORI_LIGHT_MODE_TEMP},
    {"scene_data", RORI_LIGHT_MODE_SCENE},    {"scene_data_v2", RORI_LIGHT_MODE_SCENE},
    {"bright_value", RORI_LIGHT_MODE_BRIGHT}, {"bright_value_v2", RORI_LIGHT_MODE_BRIGHT},
};

// The first whose modes a lamp has all.
constexpr std::pair<uint8_t, RORI_LIGHT_KIND_E> KINDS[] = {
    {RORI_LIGHT_MODE_COLOUR | RORI_LIGHT_MODE_TEMP | RORI_LIGHT_MODE_BRIGHT,
     RORI_LIGHT_COLOUR_TEMP_BRIGHT},
    {RORI_LIGHT_MODE_COLOUR | RORI_LIGHT_MODE_BRIGHT, RORI_LIGHT_COLOUR_BRIGHT},
    {RORI_LIGHT_MODE_COLOUR, RORI_LIGHT_COLOUR},
    {RORI_LIGHT_MODE_TEMP | RORI_LIGHT_MODE_BRIGHT, RORI_LIGHT_TEMP_BRIGHT},
    {RORI_LIGHT_MODE_BRIGHT, RORI_LIGHT_BRIGHT},
};

bool is_scene(int32_t number) {
    return number >= 0 && number < std::ssize(SCENES);
}

const SCENE_S& scene_of(int32_t number) {
    if (is_scene(number)) return SCENES[number];
    PR_WARN("wrong SCENE TYPE:%d use night data", number);
    return SCENES[0];
}

bool is_near(int64_t a, int64_t b) {
    // The wide arguments keep the difference of two int32_t from overflowing. Hues aren't wrapped:
    // 358 and 2 are 356 apart.
    return std::abs(a - b) <= SCENE_TOLERANCE;
}

}  // namespace

TY_CTRL_RGB_S rori_home_ctrl_hsv_to_rgb(int32_t h, int32_t s, int32_t v) {
    const auto top = uint8_t(v * 255 / 100);
    // An s below 4 is cut to 0 here and gives grey: 3 * 255 / 1000 is 0.
    const int32_t saturation = s * 255 / 1000;
    if (saturation == 0) return {top, top, top};

    // Integer steps on a circle of 255, with 43 to a sixth. Green, with h 120, s 1000 and v 100,
    // has hue 85, so sixth 1 and within 252, and comes out as {3, 255, 0}, a little off through
    // the cutting.
    const int32_t hue = h * 255 / 360;
    const int32_t within = hue % 43 * 6;  // its sixth of the circle
    const auto p = uint8_t(top * (255 - saturation) / 256);
    const auto q = uint8_t(top * (255 - saturation * within / 256) / 256);
    const auto t = uint8_t(top * (255 - saturation * (255 - within) / 256) / 256);
    const TY_CTRL_RGB_S sixths[] = {{top, t, p}, {q, top, p}, {p, top, t},
                                    {p, q, top}, {t, p, top}, {top, p, q}};
    // An h of 360 gives hue 255 and sixth 5; the clamp holds the index inside the table for angles
    // further out.
    return sixths[std::clamp(hue / 43, 0, 5)];
}

uint8_t rori_std_dp_light_mode_mask_get(const TY_CTRL_CENTER_DEV_S& dev) {
    uint8_t mask = 0;
    for (const TY_CTRL_CENTER_STD_DP_S& dp : dev.dps)
        for (const auto& [code, mode] : MODES)
            if (dp.std_code == code) mask |= mode;
    return mask;
}

RORI_LIGHT_KIND_E rori_std_dp_light_kind_get(uint8_t mask) {
    // Extra bits don't count against a row, so the fullest rows must stand first. Mask 11 has
    // colour, temperature and brightness and takes the first; mask 3 lacks brightness and falls to
    // RORI_LIGHT_COLOUR; mask 2, temperature alone, matches no row.
    const auto row = std::ranges::find_if(
        KINDS, [&](const auto& kind) { return (mask & kind.first) == kind.first; });
    const RORI_LIGHT_KIND_E kind = row == std::end(KINDS) ? RORI_LIGHT_PLAIN : row->second;
    PR_DEBUG("in mode_mask:%d %d", mask, kind);
    return kind;
}

TY_CTRL_COLOR_V1_S rori_std_dp_light_scene_v1_data_get(int32_t scene) {
    return scene_of(scene).v1;
}

int rori_std_dp_light_scene_v2_data_get(const TY_CTRL_CENTER_DEV_S& dev, int32_t scene,
                                        TY_CTRL_SCENE_V2_S& data) {
    const RORI_LIGHT_KIND_E kind = rori_std_dp_light_kind_get(rori_std_dp_light_mode_mask_get(dev));
    if (kind == RORI_LIGHT_PLAIN) {
        PR_ERR("dev %s has neither brightness nor colour for a scene", dev.dev_id.c_str());
        return OPRT_INVALID_PARM;
    }
    const SCENE_S& row = scene_of(scene);
    const bool is_tunable = kind == RORI_LIGHT_TEMP_BRIGHT || kind == RORI_LIGHT_COLOUR_TEMP_BRIGHT;
    const TY_CTRL_SCENE_UNIT_S& in_white = is_tunable ? row.tunable_white : row.one_white;
    // Keeps the number asked for even when the light is that of scene 0: 7 stays 7, with row 0's
    // unit.
    data = {scene, {kind == RORI_LIGHT_COLOUR ? row.colour_only : in_white}};
    return OPRT_OK;
}

int rori_std_dp_light_scene_v1_id_get(const TY_CTRL_COLOR_V1_S& data, int32_t& scene) {
    // An exact RGB match in any row wins before HSV is tried, where h, s and v must each lie
    // within 5. Without a match, scene keeps its old value.
    auto row = std::ranges::find_if(SCENES, [&](const SCENE_S& known) {
        return known.v1.r == data.r && known.v1.g == data.g && known.v1.b == data.b;
    });
    if (row == std::end(SCENES))
        row = std::ranges::find_if(SCENES, [&](const SCENE_S& known) {
            return is_near(known.v1.h, data.h) && is_near(known.v1.s, data.s) &&
                   is_near(known.v1.v, data.v);
        });
    if (row == std::end(SCENES)) {
        PR_DEBUG("light scene data r:%d g:%d b:%d h:%d s:%d v:%d is not found", data.r, data.g,
                 data.b, data.h, data.s, data.v);
        return OPRT_LIGHT_NO_SCENE;
    }
    scene = int32_t(row - SCENES);
    return OPRT_OK;
}

int rori_std_dp_light_scene_v2_id_get(const TY_CTRL_SCENE_V2_S& data, int32_t& scene) {
    if (!is_scene(data.id)) {
        PR_DEBUG("light scene id :%d is not found", data.id);
        return OPRT_LIGHT_NO_SCENE;
    }
    scene = data.id;
    return OPRT_OK;
}
