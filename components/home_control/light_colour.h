// A lamp's colours and its four built-in scenes. Pure.
//
// An older lamp takes a scene as a colour (V1), a newer one as a list of units (V2).
#pragma once

#include <cstdint>

#include "svc_ctrl_center/mirror/views.h"

constexpr int OPRT_LIGHT_NO_SCENE = -22;

// h in 0 to 360, s in 0 to 1000, v in 0 to 100.
TY_CTRL_RGB_S rori_home_ctrl_hsv_to_rgb(int32_t h, int32_t s, int32_t v);

// What a lamp can do, by its standard codes.
enum RORI_LIGHT_MODE_E : uint8_t {
    RORI_LIGHT_MODE_COLOUR = 1,
    RORI_LIGHT_MODE_TEMP = 2,
    RORI_LIGHT_MODE_SCENE = 4,
    RORI_LIGHT_MODE_BRIGHT = 8,
};
enum RORI_LIGHT_KIND_E : uint8_t {
    RORI_LIGHT_PLAIN = 0,
    RORI_LIGHT_BRIGHT = 1,
    RORI_LIGHT_TEMP_BRIGHT = 2,
    RORI_LIGHT_COLOUR = 3,
    RORI_LIGHT_COLOUR_BRIGHT = 4,
    RORI_LIGHT_COLOUR_TEMP_BRIGHT = 5,
};
uint8_t rori_std_dp_light_mode_mask_get(const TY_CTRL_CENTER_DEV_S& dev);
RORI_LIGHT_KIND_E rori_std_dp_light_kind_get(uint8_t mask);

// Another number than 0 to 3 gives the light of scene 0.
TY_CTRL_COLOR_V1_S rori_std_dp_light_scene_v1_data_get(int32_t scene);
int rori_std_dp_light_scene_v2_data_get(const TY_CTRL_CENTER_DEV_S& dev, int32_t scene,
                                        TY_CTRL_SCENE_V2_S& data);  // -2 for a plain lamp

// Both: OPRT_LIGHT_NO_SCENE for what is none of the four.
int rori_std_dp_light_scene_v1_id_get(const TY_CTRL_COLOR_V1_S& data, int32_t& scene);
int rori_std_dp_light_scene_v2_id_get(const TY_CTRL_SCENE_V2_S& data, int32_t& scene);
