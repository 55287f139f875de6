#include "tal_zigbee_host_slabs/z3_dev_if.h"

#include <algorithm>

#include "runtime/bytes.h"
#include "runtime/hex_text.h"
#include "runtime/uni_codec.h"

namespace {

// The record's layout, once for both directions. A text's size includes its NUL.
template <class Fields, class Record>
void layout(Fields& field, Record& dev) {
    field.text(dev.nodeEuiStr, 34);
    field.numbers(dev.profileId, dev.devid, dev.ucEnd);
    field.reserved(21);
    field.numbers(dev.ucEndNum, dev.clusters, dev.sdMask);
    field.reserved(2);
    field.numbers(dev.dev_status, dev.cSpcFlag, dev.basicDone, dev.zclver);
    field.reserved(1);
    field.numbers(dev.appVer);
    field.text(dev.manuName, Z3_MAX_NAME + 1);
    field.text(dev.modeId, Z3_MAX_NAME + 1);
    field.reserved(17);
    field.numbers(dev.power_source, dev.ucType, dev.ucIsTypeVaild);
    field.reserved(1);
    field.numbers(dev.stepTime, dev.retryCnt);
    field.reserved(1);
    field.numbers(dev.nodeId, dev.attrFlags, dev.readOneByOne, dev.cRejoinFlag, dev.isFastJoin);
    field.numbers(dev.bindMsgState, dev.bindMsgTicks, dev.uddd, dev.uddd2);
    field.text(dev.pid, Z3_MAX_PID + 1);
    field.text(dev.sw_ver, 11);
    field.numbers(dev.resetFactoryFlag);
    field.reserved(3);
    field.number(dev.isOem, 4);
    field.numbers(dev.abilityBits);
    field.reserved(4);
}

struct WRITING_S {
    ByteWriter out;

    void text(std::string_view value, size_t size) { out.padded_text(value, size - 1).u8(0); }
    void reserved(size_t size) { out.fill(size); }
    void number(uint32_t value, size_t size) { out.le(value, size); }
    void each(std::integral auto value) { number(value, sizeof value); }
    void each(const std::ranges::range auto& values) {
        for (const auto& value : values) each(value);
    }
    void numbers(const auto&... values) { (each(values), ...); }
};

struct READING_S {
    ByteReader in;

    void text(std::string& value, size_t size) { value = in.padded_text(size).substr(0, size - 1); }
    void reserved(size_t size) { in.skip(size); }
    template <class T>
    void number(T& value, size_t size) {
        value = T(in.le(size));
    }
    void each(std::integral auto& value) { number(value, sizeof value); }
    void each(std::ranges::range auto& values) {
        for (auto& value : values) each(value);
    }
    void numbers(auto&... values) { (each(values), ...); }
};

}  // namespace

std::optional<EUI64> z3_eui64_parse(std::string_view dev_id) {
    EUI64 eui64;
    if (dev_id.size() != 2 * eui64.size() || !is_hex_text(dev_id)) return std::nullopt;
    std::ranges::reverse_copy(uni_ascs_to_hex(dev_id), eui64.begin());
    return eui64;
}

std::vector<uint8_t> z3_dev_if_encode(const TY_Z3_DEV_IF_S& dev) {
    WRITING_S fields;
    layout(fields, dev);
    return fields.out.take();
}

std::optional<TY_Z3_DEV_IF_S> z3_dev_if_decode(std::span<const uint8_t> bytes) {
    READING_S fields{ByteReader(bytes)};
    TY_Z3_DEV_IF_S dev;
    layout(fields, dev);
    if (!fields.in.ok() || dev.ucEndNum > Z3_MAX_ENDPOINTS) return std::nullopt;
    return dev;
}

std::optional<size_t> z3_dev_if_find_cluster(const TY_Z3_DEV_IF_S& dev, uint16_t cluster) {
    for (size_t slot = 0; slot < dev.ucEndNum; ++slot)
        if (std::ranges::count(dev.clusters[slot], cluster) > 0) return slot;
    return std::nullopt;
}
