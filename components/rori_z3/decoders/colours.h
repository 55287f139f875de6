// The colour of a lamp as a data point: twelve hexadecimal digits of hue (to 360),
// saturation and brightness (to 1000).
//
// Most lamps tell the brightness in a frame of its own, so the last one of each is
// kept, until the program ends. Only for the thread of the decoders.
#pragma once

#include "rori_z3/decoders/decode.h"
#include "rori_z3/zcl_scale.h"

namespace z3_decode {

void add_colour(DECODING_S& d, int dpid, const DP_HSV_S& colour);
DP_HSV_S colour_of(uint8_t hue, uint8_t saturation, uint16_t brightness);
DP_HSV_S read_colour(ByteReader& in);  // three numbers in the units of the DP

void keep_brightness(DECODING_S& d, BYTES level);
// DP 5 from this hue, the frame's saturation and the kept brightness, else 0.
void colour_by_hue(DECODING_S& d, BYTES hue);

template <int DP>
void colour_as_it_is(DECODING_S& d, BYTES value) {
    ByteReader in(value);
    if (!is_too_short(value, 6)) add_colour(d, DP, read_colour(in));
}

}  // namespace z3_decode
