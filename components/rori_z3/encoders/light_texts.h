// The string DPs of lights, as functions for rows. Sirens and remotes have them too.
//
//   colour         "00b403e801f4": hue, saturation and value
//   control data   21 characters, sent as they are
//   scenes         see light_scenes.h
//
// Each refuses a text of another form with -1.
#pragma once

#include "rori_z3/encoders/encoder.h"
#include "rori_z3/zcl_scale.h"

namespace encoder {

inline constexpr NEED_S A_LIGHT_STRING = {IS_STRING, {"dp type err", OPRT_COM_ERROR}};

int refuse_length(std::string_view text);
std::optional<DP_HSV_S> colour_read(std::string_view text);  // logs it, or its refusal

int colour_unscaled(ENCODING_S& enc);
int colour_in_one_move(ENCODING_S& enc);
int colour_in_two_moves(ENCODING_S& enc);  // the level, then hue and saturation
int control_data(ENCODING_S& enc);
int dimmable_scene(ENCODING_S& enc);
int single_colour_scene(ENCODING_S& enc);

}  // namespace encoder
