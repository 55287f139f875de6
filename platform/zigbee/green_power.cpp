#include "platform/zigbee/green_power.h"

#include <algorithm>
#include <utility>

#include "platform/zigbee/framework.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/zcl.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint8_t NOTIFICATION = 0x00, COMMISSIONING_NOTIFICATION = 0x04;  // to the sink
constexpr uint8_t PROXY_COMMISSIONING_MODE = 0x02;                         // to the proxies
constexpr uint8_t TO_SINK = ZB_ZCL_CLUSTER_SPECIFIC | ZB_ZCL_NO_DEFAULT_RESPONSE;
constexpr uint8_t TO_PROXIES = TO_SINK | ZB_ZCL_TO_CLIENT;

// The sink's attributes, and what holds without them.
constexpr uint16_t EXIT_MODE = 0x0003, WINDOW = 0x0004;
constexpr uint8_t EXIT_AFTER_WINDOW = 0x01, EXIT_ON_PAIRING = 0x02;
constexpr uint16_t WINDOW_DEFAULT_S = 180;

// Further bits of a pairing's options.
constexpr uint32_t APPLICATION = 0x07, LIGHTWEIGHT_UNICAST = 3 << 5;
constexpr uint32_t HAS_COUNTER = 1 << 14, HAS_KEY = 1 << 15, HAS_ALIAS = 1 << 16,
                   HAS_RADIUS = 1 << 17;

struct STATE_S {
    ZB_EVENT_S mode{[] {}};  // on while it is started; the proxies leave it by themselves
    ZB_GP_RECORD record{};
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

uint32_t attribute(uint16_t id, uint32_t fallback) {
    return zb_attribute_number(ZB_GP_ENDPOINT, ZB_CLUSTER_GREEN_POWER, ZB_SIDE_E::server, id)
        .value_or(fallback);
}

constexpr ZB_APS_S APS{ZB_GP_PROFILE, ZB_CLUSTER_GREEN_POWER, ZB_GP_ENDPOINT, ZB_GP_ENDPOINT};

// A frame as if it had been received from ourselves: as a broadcast it gets no answer.
ZB_MESSAGE_S own_message(ZB_BYTES frame, uint8_t lqi = 0) {
    return {ZB_CAST_E::broadcast, APS, lqi, 0, ZB_COORDINATOR, frame};
}

EmberStatus broadcast(ZB_BYTES frame) {
    ZB_APS_S aps = APS;
    return emberAfSendBroadcast(ZB_BROADCAST_AWAKE, aps, frame);
}

// An unknown application has no bytes here.
ZB_GPD_ADDRESS_S read_address(ByteReader& in, uint32_t options) {
    ZB_GPD_ADDRESS_S address{.application = uint8_t(options & APPLICATION)};
    if (address.application == ZB_GP_BY_SOURCE_ID) {
        std::ranges::copy(in.bytes(4), address.id.begin());
    } else if (address.application == ZB_GP_BY_IEEE) {
        address.id = in.array<8>();
        address.endpoint = in.u8();
    }
    return address;
}

bool is_known(const ZB_GPD_ADDRESS_S& address) {
    return address.application == ZB_GP_BY_SOURCE_ID || address.application == ZB_GP_BY_IEEE;
}

std::vector<uint8_t> address_bytes(const ZB_GPD_ADDRESS_S& address) {
    if (address.application == ZB_GP_BY_SOURCE_ID)
        return ByteWriter().le32(address.source_id()).take();
    return ByteWriter().bytes(address.id).u8(address.endpoint).take();
}

// Tells the proxies, and then our own.
void announce(const ZB_GPD_ADDRESS_S& address, uint32_t options, ZB_BYTES fields) {
    ByteWriter payload;
    payload.le(options | address.application, 3).bytes(address_bytes(address)).bytes(fields);
    const std::vector<uint8_t> frame = zb_zcl_frame(TO_PROXIES, ZB_GP_PAIRING, payload.view());
    if (const EmberStatus status = broadcast(frame))
        PR_WARN("green power: the proxies were not told of a pairing: 0x%02x", status);
    if (auto command = zb_zcl_parse(own_message(frame))) zb_call(zb_hooks().gp_pairing, *command);
}

void commission(const ZB_GP_FRAME_S& frame) {
    constexpr uint8_t EXTENDED = 0x80, WITH_KEY = 0x20, KEY_ENCRYPTED = 0x40, WITH_COUNTER = 0x80;
    ByteReader in(frame.payload);
    const uint8_t device_id = in.u8();
    const uint8_t extended = in.u8() & EXTENDED ? in.u8() : 0;
    if ((extended & WITH_KEY) && (extended & KEY_ENCRYPTED)) {
        PR_WARN("green power: %s has an encrypted key", zb_eui64_text(frame.address.id).c_str());
        return;
    }
    const ZB_BYTES key = in.bytes(extended & WITH_KEY ? sizeof(ZB_KEY) : 0);
    const uint32_t counter = extended & WITH_COUNTER ? in.le32() : frame.counter;
    if (!in.ok()) {
        PR_WARN("green power: a commissioning frame is cut off");
        return;
    }
    ZB_GP_RECORD& record = state().record = {};
    std::ranges::copy(in.bytes(std::min(in.left(), record.size())), record.begin());

    const uint32_t level_and_key_type = uint32_t{extended & 0x1Fu} << 9;
    ByteWriter fields;
    fields.bytes(zb_network().eui64).le16(emberAfGetNodeId()).u8(device_id);
    announce(frame.address,
             ZB_GP_ADD_SINK | LIGHTWEIGHT_UNICAST | level_and_key_type | HAS_COUNTER |
                 (key.empty() ? 0 : HAS_KEY),
             fields.le32(counter).bytes(key).view());
}

}  // namespace

EmberStatus zb_gp_commissioning_mode(uint8_t options) {
    constexpr uint8_t ENTER = 0x01;
    ByteWriter payload;
    if (options & ENTER) {
        const auto window_s = uint16_t(attribute(WINDOW, WINDOW_DEFAULT_S));
        const uint32_t exit_mode = attribute(EXIT_MODE, 0) | EXIT_AFTER_WINDOW;
        zb_event_start(state().mode, int64_t{window_s} * 1000);
        payload.u8(uint8_t(ENTER | (exit_mode & 7) << 1)).le16(window_s);
    } else {
        zb_event_stop(state().mode);
        payload.u8(0);
    }
    return broadcast(zb_zcl_frame(TO_PROXIES, PROXY_COMMISSIONING_MODE, payload.view()));
}

bool zb_gp_exits_on_pairing() {
    return state().mode.due_ms && (attribute(EXIT_MODE, 0) & EXIT_ON_PAIRING);
}

void zb_gp_inject(const ZB_GP_FRAME_S& frame) {
    if (!is_known(frame.address)) return;
    if (frame.command == ZB_GP_COMMISSIONING && state().mode.due_ms) commission(frame);
    if (frame.command == ZB_GP_DECOMMISSIONING) announce(frame.address, ZB_GP_REMOVE_GPD, {});
}

ZB_GP_RECORD zb_gp_take_record() {
    return std::exchange(state().record, {});
}

std::optional<ZB_GP_PAIRING_S> zb_gp_pairing_parse(ZB_BYTES payload) {
    ByteReader in(payload);
    ZB_GP_PAIRING_S pairing{.options = uint32_t(in.le(3))};
    pairing.address = read_address(in, pairing.options);
    if (!(pairing.options & ZB_GP_REMOVE_GPD)) {
        if (pairing.mode() == 1 || pairing.mode() == 2) {
            pairing.sink_group = in.le16();
        } else {
            pairing.sink_eui64 = in.array<8>();
            pairing.sink_node = in.le16();
        }
    }
    if (pairing.options & ZB_GP_ADD_SINK) pairing.device_id = in.u8();
    if (pairing.options & HAS_COUNTER) pairing.counter = in.le32();
    if (pairing.options & HAS_KEY) pairing.key = in.array<16>();
    if (pairing.options & HAS_ALIAS) pairing.alias = in.le16();
    if (pairing.options & HAS_RADIUS) pairing.radius = in.u8();
    if (!in.ok()) return {};
    return pairing;
}

uint8_t zb_gp_server(ZB_COMMAND_S& command) {
    if (command.id != NOTIFICATION && command.id != COMMISSIONING_NOTIFICATION)
        return ZB_ZCL_UNSUPPORTED_COMMAND;
    ByteReader in(command.payload);
    const uint16_t options = in.le16();
    ZB_GP_FRAME_S frame{read_address(in, options), in.le32(), in.u8()};
    const uint8_t size = in.u8();
    frame.payload = in.bytes(size == 0xFF ? 0 : size);
    if (!in.ok()) {
        PR_WARN("green power: a notification of node 0x%04x is cut off", command.sender);
        return ZB_ZCL_MALFORMED;
    }
    // Only a paired device's frames are verified, and only they come as a notification.
    if (command.id == NOTIFICATION) zb_call(zb_hooks().gp_heard, frame.address, frame.counter);
    const bool commissioning = frame.command == ZB_GP_COMMISSIONING;
    if (commissioning == (command.id == COMMISSIONING_NOTIFICATION)) zb_gp_inject(frame);
    return ZB_ZCL_SUCCESS;
}

void zb_on_gp_frame(const ZB_GP_FRAME_S& frame, uint8_t link, bool paired) {
    if (frame.command == ZB_GP_COMMISSIONING) return zb_gp_inject(frame);
    if (!paired || !is_known(frame.address)) return;
    ByteWriter out;
    out.u8(TO_SINK).u8(emberAfNextSequence()).u8(NOTIFICATION);
    out.le16(frame.address.application).bytes(address_bytes(frame.address)).le32(frame.counter);
    out.u8(frame.command).u8(uint8_t(frame.payload.size())).bytes(frame.payload);
    zb_on_message(own_message(out.view(), link));
}
