// From the units of the clusters to those of the data points, for a row's
// `convert`. The way down is zcl_scale.h. Pure.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "rori_z3/decoders/decode.h"
#include "rori_z3/zcl_scale.h"

namespace z3_decode {

template <int N>
NUMBER times(int64_t v) {
    return v * N;
}

template <int N>
NUMBER over(int64_t v) {
    return v / N;
}

template <int N>
NUMBER is(int64_t v) {
    return v == N;
}

template <int N>
NUMBER is_not(int64_t v) {
    return v != N;
}

template <int N>
NUMBER bit(int64_t v) {
    return v >> N & 1;
}

template <int N>
NUMBER bit_clear(int64_t v) {
    return ~v >> N & 1;
}

inline NUMBER less_one(int64_t v) {
    return v - 1;
}

// Level 255 is full, since the encoders send it so.
inline NUMBER brightness(int64_t level) {
    return zcl_scale(int32_t(level), 255, DP_FULL_SCALE);
}

// Of the dimmers that keep to the standard's 254; their DPs begin at 10.
inline NUMBER std_brightness(int64_t level) {
    return std::max(zcl_scale(int32_t(level), 254, DP_FULL_SCALE), 10);
}

// Of shades, whose levels run from 1 to 253.
inline NUMBER level_percent(int64_t level) {
    return (level - 1) * 100 / 252;
}

inline NUMBER lux(int64_t measured) {
    if (measured == 0) return 0;
    const float exponent = float(measured - 1) / 10000.0F;
    return int64_t(std::pow(10.0, double(exponent)) + 0.5);
}

// A shade tells where it is, and so that it stands still.
template <DP_ID_S CONTROL, DP_ID_S POSITION>
void shade_level(DECODING_S& d, BYTES value) {
    constexpr int STOPPED = 1;
    d.add(CONTROL, PROP_ENUM, STOPPED);
    d.add(POSITION, PROP_VALUE, level_percent(value[0]));
}

}  // namespace z3_decode
