// The raw DP that binds a button of a panel or a switch to a scene.
//
//   button, group, scene: 4 bytes each, big-endian; then the scene's name
#pragma once

#include "rori_z3/encoders/encoder.h"

namespace encoder {

struct BINDING_S {
    uint16_t button = 0;
    uint16_t group = 0;
    uint8_t scene = 0;
    std::string_view name = {};  // inside what was read
};

// -2: it is cut off; -1: a number is too big.
int binding_read(std::span<const uint8_t> data, BINDING_S& out);

// The form for devices with UDDD2_STD_DP39.
int binding_send_private(ENCODING_S& enc, const BINDING_S& binding);
uint32_t uddd2_of(const TY_APS_FRAME_S& frame);  // 0 for an unknown device

}  // namespace encoder
