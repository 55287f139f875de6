#include "rori_z3/decoders/colours.h"

#include <map>
#include <string>

#include "rori_z3/decoders/conversions.h"
#include "runtime/uni_text.h"

namespace z3_decode {
namespace {

// By device id. Never destroyed: the thread may still use it while the process exits.
std::map<std::string, uint16_t>& last_brightness() {
    static auto* kept = new std::map<std::string, uint16_t>;
    return *kept;
}

}  // namespace

void add_colour(DECODING_S& d, int dpid, const DP_HSV_S& colour) {
    const auto [h, s, v] = colour;
    const std::string digits = uni_format("%04x%04x%04x", h, s, v);
    PR_DEBUG("HEX:get colour colour_H:%04x colour_S:%04x colour_V:%04x buff:%s", h, s, v,
             digits.c_str());
    PR_DEBUG("DEC:get colour colour_H:%d colour_S:%d colour_V:%d buff:%s", h, s, v, digits.c_str());
    d.add_text(dpid, digits);
}

DP_HSV_S colour_of(uint8_t hue, uint8_t saturation, uint16_t brightness) {
    return {uint16_t(zcl_scale(hue, 254, DP_FULL_HUE)),
            uint16_t(zcl_scale(saturation, 254, DP_FULL_SCALE)), brightness};
}

DP_HSV_S read_colour(ByteReader& in) {
    return {in.le16(), in.le16(), in.le16()};
}

void keep_brightness(DECODING_S& d, BYTES level) {
    const auto value = uint16_t(*brightness(level[0]));
    PR_DEBUG("colour_V = %u.", value);
    last_brightness()[std::string(d.dev_id)] = value;
}

void colour_by_hue(DECODING_S& d, BYTES hue) {
    const NUMBER saturation = d.find(0x0001, U8);
    if (!saturation) {
        PR_DEBUG("get colour_s 0x0001 failed.");
        return;
    }
    const uint16_t value = last_brightness()[std::string(d.dev_id)];
    add_colour(d, 5, colour_of(hue[0], uint8_t(*saturation), value));
}

}  // namespace z3_decode
