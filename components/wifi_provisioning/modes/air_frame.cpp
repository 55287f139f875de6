#include "wifi_provisioning/modes/air_frame.h"

#include "runtime/tal_log.h"

namespace {

constexpr uint16_t DURATION_US = 314;
constexpr std::string_view FILTER_MARK = "filter";
constexpr size_t FILTER_MARK_AT = 30;

}  // namespace

AIR_HEAD_S air_read_head(ByteReader& in) {
    const uint8_t type = in.u8();
    const uint8_t flags = in.u8();
    in.skip(2);
    return {type, flags, in.array<6>(), in.array<6>(), in.array<6>(), uint16_t(in.le16() >> 4)};
}

ByteWriter air_write_head(const AIR_HEAD_S& head) {
    ByteWriter out;
    out.u8(head.type).u8(head.flags).le16(DURATION_US);
    out.bytes(head.address1).bytes(head.address2).bytes(head.address3);
    out.le16(uint16_t(head.sequence << 4));
    return out;
}

std::span<const uint8_t> air_read_element(ByteReader& in, AIR_ELEMENT_E id) {
    if (in.u8() != id) in.fail();
    return in.bytes(in.u8());
}

std::string_view air_read_ssid(ByteReader& in) {
    if (const uint8_t id = ByteReader(in).u8(); id != AIR_SSID)
        PR_DEBUG("beacon ssid id err:%d", id);
    return text_of(air_read_element(in, AIR_SSID));
}

void air_write_element(ByteWriter& out, uint8_t id, std::span<const uint8_t> body) {
    out.u8(id).u8(uint8_t(body.size())).bytes(body);
}

std::vector<uint8_t> air_filter_frame(const WIFI_MAC& bssid, const WIFI_MAC& source) {
    ByteWriter out = air_write_head({AIR_AUTHENTICATION, 0, bssid, source, bssid});
    out.le16(0).le16(1).le16(0);  // open system, first step, no error
    air_write_element(out, AIR_VENDOR, bytes_of(FILTER_MARK));
    return out.take();
}

bool air_is_filter_frame(std::span<const uint8_t> frame) {
    ByteReader in(frame);
    in.skip(FILTER_MARK_AT);
    return text_of(air_read_element(in, AIR_VENDOR)) == FILTER_MARK;
}

bool air_is_own_kind(const WIFI_MAC& address) {
    return address[0] == 0x68 && address[1] == 0x57 && address[2] == 0x2D;
}
