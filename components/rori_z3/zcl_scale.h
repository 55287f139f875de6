// Values of data points in the units of the clusters. Pure.
//
// Brightness, saturation and colour temperature run from 0 to 1000, a hue from 0
// to 360. What lies outside counts as the nearest end.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>

#include "runtime/bytes.h"
#include "runtime/hex_text.h"
#include "runtime/uni_codec.h"

constexpr int32_t DP_FULL_SCALE = 1000;
constexpr int32_t DP_FULL_HUE = 360;

// From 0..`from` to 0..`to`, rounded.
constexpr int32_t zcl_scale(int32_t value, int32_t from, int32_t to) {
    return int32_t((int64_t{std::clamp(value, 0, from)} * to + from / 2) / from);
}

constexpr uint8_t zcl_level_of(int32_t brightness) {
    return uint8_t(zcl_scale(brightness, DP_FULL_SCALE, 255));
}
// For the devices that keep to the standard, where 255 is no level.
constexpr uint8_t zcl_level_254_of(int32_t brightness) {
    return uint8_t(zcl_scale(brightness, DP_FULL_SCALE, 254));
}
// A shade's position, 0 to 100, is a level of 2 to 254.
constexpr uint8_t zcl_level_of_percent(int32_t percent) {
    return uint8_t(std::clamp(percent, 0, 100) * 252 / 100 + 2);
}
constexpr uint8_t zcl_saturation_of(int32_t saturation) {
    return zcl_level_254_of(saturation);
}
constexpr uint8_t zcl_hue_of(int32_t degrees) {
    return uint8_t(zcl_scale(degrees, DP_FULL_HUE, 254));
}

// 0 is 500 mireds, the middle 250, and 1000 is 150.
constexpr uint16_t zcl_mireds_of(int32_t temperature) {
    const int32_t above = std::clamp(temperature, 0, DP_FULL_SCALE) - DP_FULL_SCALE / 2;
    return uint16_t(250 - above / (above >= 0 ? 5 : 2));
}

struct DP_HSV_S {
    uint16_t hue, saturation, value;
};

// "00b403e801f4". None unless it is twelve hexadecimal digits.
inline std::optional<DP_HSV_S> dp_hsv_parse(std::string_view text) {
    if (text.size() != 12 || !is_hex_text(text)) return std::nullopt;
    const std::vector<uint8_t> bytes = uni_ascs_to_hex(text);
    ByteReader in(bytes);
    return DP_HSV_S{in.be16(), in.be16(), in.be16()};
}
