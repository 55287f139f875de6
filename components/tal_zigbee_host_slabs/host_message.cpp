#include "tal_zigbee_host_slabs/host_message.h"

#include <algorithm>
#include <concepts>

#include "runtime/bytes.h"

namespace {

// Each payload has one `layout`, which lists its fields to either of these two.
class Writing final {
public:
    template <class... FIELD>
    void operator()(const FIELD&... fields) {
        (field(fields), ...);
    }
    void flag(bool value, size_t size) { out.le(value, size); }
    void flag_if_1(bool value) { flag(value, 4); }
    void text(const std::string& value, size_t size) { out.padded_text(value, size); }
    void gap(size_t size) { out.fill(size); }
    void count(const auto& list, size_t size, size_t) { out.le(list.size(), size); }
    void run(const auto& bytes) {
        for (const auto byte : bytes) out.u8(uint8_t(byte));
    }

    ByteWriter out;

private:
    void field(std::integral auto value) { out.le(uint64_t(value), sizeof value); }
    void field(std::span<const uint8_t> array) { out.bytes(array); }
};

class Reading final {
public:
    explicit Reading(std::span<const uint8_t> bytes) : in(bytes) {}

    template <class... FIELD>
    void operator()(FIELD&... fields) {
        (field(fields), ...);
    }
    void flag(bool& value, size_t size) { value = in.le(size) != 0; }
    void flag_if_1(bool& value) { value = in.le32() == 1; }
    void text(std::string& value, size_t size) { value = in.padded_text(size); }
    void gap(size_t size) { in.skip(size); }
    void count(auto& list, size_t size, size_t max) {
        const uint64_t wanted = in.le(size);
        if (wanted > max) return in.fail();
        list.resize(size_t(wanted));
    }
    void run(auto& bytes) { std::ranges::copy(in.bytes(bytes.size()), bytes.begin()); }

    ByteReader in;

private:
    template <std::integral NUMBER>
    void field(NUMBER& value) {
        value = NUMBER(in.le(sizeof value));
    }
    template <size_t SIZE>
    void field(std::array<uint8_t, SIZE>& array) {
        run(array);
    }
};

template <class GIVEN, class PAYLOAD>
concept Is = std::same_as<std::remove_const_t<GIVEN>, PAYLOAD>;

template <class PAYLOAD>
requires std::integral<PAYLOAD> || Is<PAYLOAD, EUI64> || Is<PAYLOAD, ZB_KEY>
void layout(auto& io, PAYLOAD& p) {
    io(p);
}

void layout(auto& io, Is<TY_APS_FRAME_S> auto& p) {
    io(p.eui64, p.nodeId, p.profileId, p.clusterId, p.groupId);
    io.count(p.data, 2, Z3_FRAME_DOWN_MAX);
    io(p.mfrCode, p.srcEp, p.dstEp, p.cmdType, p.cmdId, p.sendMode, p.zclSeq, p.defaultRsp,
       p.trigDpId, p.lastHopLqi);
    io.flag(p.restarted, 1);
    io(p.keepMs);
    io.flag_if_1(p.noApsRetry);
    io.flag_if_1(p.broadcast);
    io.gap(4);
    io.flag_if_1(p.anyEndpoint);
    io.flag_if_1(p.routeRefresh);
    io(p.queryFlag, p.seqNum, p.traceLink);
    io.gap(3);
    io.run(p.data);
}

void layout(auto& io, Is<Z3_ID_S> auto& p) {
    io.text(p.id, 32);
}

void layout(auto& io, Is<Z3_FORM_S> auto& p) {
    io.flag(p.isAuto, 4);
    io.flag(p.centralizedNetwork, 4);
    io(p.panId, p.radioTxPower, p.channel, p.cca_grade);
    io.gap(3);
}

void layout(auto& io, Is<Z3_DELETE_S> auto& p) {
    io.text(p.id, 17);
    io.flag(p.no_retry, 1);
    io(p.node_id, p.profile_id);
}

void layout(auto& io, Is<Z3_TIME_S> auto& p) {
    io(p.uni_time, p.local_time, p.posix_time, p.zone_s);
}

void layout(auto& io, Is<Z3_RF_TEST_S> auto& p) {
    constexpr size_t FIELD = 18;
    io(p.type, p.channel, p.numPackets);
    io.count(p.packet, 1, 16);
    io(p.power);
    io.run(p.packet);
    io.gap(FIELD - std::min(FIELD, p.packet.size()));
}

void layout(auto& io, Is<Z3_WHITELIST_S> auto& p) {
    io(p.valid_s);
    io.text(p.id, 32);
}

void layout(auto& io, Is<Z3_INSTALL_CODE_S> auto& p) {
    io(p.eui64, p.code);
    io.gap(2);
    io(p.code_len, p.index, p.window_s);
}

void layout(auto& io, Is<Z3_ROUTE_REQUEST_S> auto& p) {
    io(p.retrieveFlag);
    io.text(p.id, 32);
}

void layout(auto& io, Is<TAL_ZG_NWK_INFO_S> auto& p) {
    io.text(p.nodeEuiStr, 17);
    io.gap(1);
    io(p.nodeId, p.panId);
    io.text(p.extendedPanId, 17);
    io(p.nwk_key, p.channel);
    io.text(p.ver, 12);
    io(p.netStatus, p.manufacturer_code, p.radioTxPower);
    io.gap(1);
}

void layout(auto& io, Is<Z3_VERSION_S> auto& p) {
    io.text(p.ver, 11);
}

void layout(auto& io, Is<Z3_NCP_VER_S> auto& p) {
    io.text(p.ver, 12);
    io(p.manufacturer_code);
}

void layout(auto& io, Is<Z3_OTA_END_S> auto& p) {
    io(p.eui64, p.status, p.version);
}

void layout(auto& io, Is<Z3_OTA_PROGRESS_S> auto& p) {
    io(p.eui64, p.offset);
}

void layout(auto& io, Is<Z3_DEVICE_LOG_S> auto& p) {
    io.text(p.id, 36);
    io.count(p.records, 4, Z3_PAYLOAD_MAX / 8);
    io(p.record_size);
    for (auto& record : p.records) io(record.time, record.code);
}

void layout(auto& io, Is<Z3_LEFT_S> auto& p) {
    io.text(p.id, 33);
    io(p.deleted);
}

void layout(auto& io, Is<Z3_SCAN_S> auto& p) {
    io.count(p.results, 1, UINT8_MAX);
    for (auto& result : p.results) {
        io(result.pan_id, result.channel, result.rssi, result.lqi);
        io.gap(1);
    }
}

void layout(auto& io, Is<Z3_SDK_VERSION_S> auto& p) {
    io(p.eui64);
    io.count(p.text, 1, UINT8_MAX);
    io.run(p.text);
}

void layout(auto& io, Is<Z3_LEAVE_SENT_S> auto& p) {
    io(p.eui64, p.node_id, p.result);
}

void layout(auto& io, Is<Z3_MCU_VERSION_S> auto& p) {
    io(p.eui64, p.version);
}

void layout(auto& io, Is<Z3_OPERATE_S> auto& p) {
    io(p.operation, p.argument);
}

void layout(auto& io, Is<Z3_HEARTBEAT_TIME_S> auto& p) {
    io(p.eui64);
    io.count(p.value, 4, Z3_PAYLOAD_MAX);
    io.run(p.value);
}

void layout(auto& io, Is<Z3_GROUP_SCENE_S> auto& p) {
    constexpr size_t FIELD = 32;
    io(p.group_id, p.scene_id, p.cluster_id);
    io.count(p.zcl, 2, FIELD);
    io.run(p.zcl);
    io.gap(FIELD - std::min(FIELD, p.zcl.size()));
}

void layout(auto& io, Is<Z3_LINK_QUALITY_S> auto& p) {
    io.text(p.id, 32);
    io(p.rssi, p.lqi, p.node_id, p.parent_node_id);
}

void layout(auto& io, Is<Z3_ROUTE_S> auto& p) {
    io(p.index, p.total);
    io.count(p.hops, 1, Z3_ROUTE_HOPS_MAX);
    for (auto& hop : p.hops) {
        io.text(hop.id, 16);
        io(hop.node_id);
        io.gap(2);
    }
}

void layout(auto& io, Is<Z3_NODE_LIST_S> auto& p) {
    io(p.packages, p.index);
    io.count(p.nodes, 1, Z3_NODE_LIST_MAX);
    io(p.total);
    for (auto& node : p.nodes) io(node);
}

}  // namespace

template <class PAYLOAD>
std::vector<uint8_t> host_encode(const PAYLOAD& payload) {
    Writing io;
    layout(io, payload);
    return io.out.take();
}

template <class PAYLOAD>
bool host_decode(std::span<const uint8_t> bytes, PAYLOAD& out) {
    Reading io(bytes);
    PAYLOAD payload{};
    layout(io, payload);
    if (io.in.ok()) out = std::move(payload);
    return io.in.ok();
}

#define HOST_PAYLOAD(PAYLOAD)                                  \
    template std::vector<uint8_t> host_encode(const PAYLOAD&); \
    template bool host_decode(std::span<const uint8_t>, PAYLOAD&)
HOST_PAYLOAD(uint8_t);
HOST_PAYLOAD(int8_t);
HOST_PAYLOAD(uint16_t);
HOST_PAYLOAD(uint32_t);
HOST_PAYLOAD(int32_t);
HOST_PAYLOAD(EUI64);
HOST_PAYLOAD(ZB_KEY);
HOST_PAYLOAD(TY_APS_FRAME_S);
HOST_PAYLOAD(Z3_ID_S);
HOST_PAYLOAD(Z3_FORM_S);
HOST_PAYLOAD(Z3_DELETE_S);
HOST_PAYLOAD(Z3_TIME_S);
HOST_PAYLOAD(Z3_RF_TEST_S);
HOST_PAYLOAD(Z3_WHITELIST_S);
HOST_PAYLOAD(Z3_INSTALL_CODE_S);
HOST_PAYLOAD(Z3_ROUTE_REQUEST_S);
HOST_PAYLOAD(TAL_ZG_NWK_INFO_S);
HOST_PAYLOAD(Z3_VERSION_S);
HOST_PAYLOAD(Z3_NCP_VER_S);
HOST_PAYLOAD(Z3_OTA_END_S);
HOST_PAYLOAD(Z3_OTA_PROGRESS_S);
HOST_PAYLOAD(Z3_DEVICE_LOG_S);
HOST_PAYLOAD(Z3_LEFT_S);
HOST_PAYLOAD(Z3_SCAN_S);
HOST_PAYLOAD(Z3_SDK_VERSION_S);
HOST_PAYLOAD(Z3_LEAVE_SENT_S);
HOST_PAYLOAD(Z3_MCU_VERSION_S);
HOST_PAYLOAD(Z3_OPERATE_S);
HOST_PAYLOAD(Z3_HEARTBEAT_TIME_S);
HOST_PAYLOAD(Z3_GROUP_SCENE_S);
HOST_PAYLOAD(Z3_LINK_QUALITY_S);
HOST_PAYLOAD(Z3_ROUTE_S);
HOST_PAYLOAD(Z3_NODE_LIST_S);

template <>
std::vector<uint8_t> host_encode(const TY_Z3_DEV_IF_S& payload) {
    return z3_dev_if_encode(payload);
}

template <>
bool host_decode(std::span<const uint8_t> bytes, TY_Z3_DEV_IF_S& out) {
    auto payload = z3_dev_if_decode(bytes);
    if (payload) out = std::move(*payload);
    return payload.has_value();
}

std::vector<uint8_t> host_datagram_encode(const TY_Z3_MSG_S& msg) {
    if (msg.payload.size() > Z3_PAYLOAD_MAX) return {};
    return ByteWriter()
        .le32(msg.type)
        .bytes(msg.payload)
        .fill(Z3_PAYLOAD_MAX - msg.payload.size())
        .le32(msg.delay)
        .take();
}

bool host_datagram_decode(std::span<const uint8_t> bytes, TY_Z3_MSG_S& out) {
    if (bytes.size() < sizeof out.type || bytes.size() > Z3_MSG_SIZE) return false;
    ByteReader in(bytes);
    out.type = in.le32();
    const auto payload = in.bytes(std::min(in.left(), Z3_PAYLOAD_MAX));
    out.payload.assign(payload.begin(), payload.end());
    out.delay = in.le32();
    return true;
}
