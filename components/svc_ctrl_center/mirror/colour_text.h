// The hexadecimal texts in which lamps exchange colours and scenes. Pure.
//
//   colour V1   rr gg bb hhhh ss vv
//   colour V2   hhhh ssss vvvv
//   scene V1    brightness, temp, freq, count: two digits each; then 1 to 6 times rr gg bb
//   scene V2    id; then 1 to 8 times: two durations, mode, hhhh ssss vvvv, bright, temp
//   Matter      hh ss, in 0 to 254
//
// Digits are written in lower case and read in either. Outputs are written on success only.
// Writing gives -2 for a value that is negative or too wide for its digits.
#pragma once

#include <string>
#include <string_view>

#include "svc_ctrl_center/std_dp.h"

// Reading a colour gives -1 for a text that is none.
int ty_dpcode_dj_v1_str_to_hsv(std::string_view str, TY_CTRL_COLOR_V1_S& pv1Hsv);
int ty_dpcode_dj_v1_hsv_to_str(const TY_CTRL_COLOR_V1_S& pv1Hsv, std::string& str);
int ty_dpcode_dj_v2_str_to_color(std::string_view str, TY_CTRL_COLOR_V2_S& pv2color);
int ty_dpcode_dj_v2_color_to_str(const TY_CTRL_COLOR_V2_S& pv2color, std::string& str);

struct TY_MATTER_HS_S {
    int32_t h = 0, s = 0;
};
int ctrl_matter_hs_read(std::string_view str, TY_MATTER_HS_S& hs);  // ignores what follows
int ctrl_matter_hs_write(const TY_MATTER_HS_S& hs, std::string& str);

// Reading a scene gives -2 for a text that is none, and -3 for a V1 whose count is 0.
int ctrl_scene_v1_read(std::string_view str, TY_CTRL_SCENE_V1_S& scene);
int ctrl_scene_v1_write(const TY_CTRL_SCENE_V1_S& scene, std::string& str);
int ctrl_scene_v2_read(std::string_view str, TY_CTRL_SCENE_V2_S& scene);
int ctrl_scene_v2_write(const TY_CTRL_SCENE_V2_S& scene, std::string& str);
