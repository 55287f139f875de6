#include "subdev/mirror/mirror_raw.h"

#include <optional>

#include "gw_cntl/dp_types.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint8_t MARKER = 0x01;
constexpr size_t HEADER_BYTES = 4;

std::optional<MIRROR_VALUE_S> read_value(uint8_t kind, ByteReader in) {
    MIRROR_VALUE_S value = {kind};
    switch (kind) {
        case PROP_BOOL:
            value.number = in.u8() != 0;
            break;
        case PROP_VALUE:
        case PROP_BITMAP:
            value.number = int32_t(in.be32());
            break;
        case PROP_STR:
        case PROP_ENUM:
            value.text = in.padded_text(in.left());
            break;
        default:
            value.text = in.text(in.left());
    }
    return in.ok() ? std::optional(value) : std::nullopt;
}

std::vector<uint8_t> write_value(const MIRROR_VALUE_S& value) {
    switch (value.kind) {
        case PROP_BOOL:
            return {uint8_t(value.number)};
        case PROP_VALUE:
        case PROP_BITMAP:
            return ByteWriter().be32(uint32_t(value.number)).take();
        case PROP_ENUM:
            return ByteWriter().text(value.text).u8(0).take();
        default:
            return ByteWriter().text(value.text).take();
    }
}

}  // namespace

std::vector<MIRROR_ENTRY_S> mirror_raw_entries(std::string_view raw) {
    std::vector<MIRROR_ENTRY_S> entries;
    ByteReader in(raw);
    in.skip(sizeof MARKER);
    while (in.left() >= HEADER_BYTES) {
        const uint8_t dpid = in.u8();
        const uint8_t kind = in.u8();
        const auto bytes = in.bytes(in.be16());
        if (!in.ok())
            PR_ERR("abnormal raw data.");
        else if (auto value = read_value(kind, ByteReader(bytes)))
            entries.push_back({dpid, std::move(*value)});
        else
            PR_ERR("raw entry of dp %d is too short for type %d.", dpid, kind);
    }
    return entries;
}

std::string mirror_raw_build(const MIRROR_ENTRY_S& entry) {
    const std::vector<uint8_t> bytes = write_value(entry.value);
    if (bytes.size() > UINT16_MAX) return {};
    ByteWriter out;
    out.u8(MARKER);
    if (entry.value.kind != MIRROR_RAW)
        out.u8(entry.dpid).u8(entry.value.kind).be16(uint16_t(bytes.size()));
    return std::string(text_of(out.bytes(bytes).view()));
}
