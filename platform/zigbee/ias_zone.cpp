#include "platform/zigbee/ias_zone.h"

#include <algorithm>

#include "platform/zigbee/device_table.h"
#include "platform/zigbee/framework.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/zcl.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"

namespace {

using ZONE = TAL_ZG_IAS_TABLE_S;

constexpr uint8_t STATUS_CHANGE = 0x00, ENROLL_REQUEST = 0x01, ENROLL_RESPONSE = 0x00;
enum : uint8_t { ENROLLED = 0, NO_PERMIT = 2, TOO_MANY_ZONES = 3 };  // codes of the response
constexpr uint8_t STATE_ENROLLED = 1;
constexpr uint16_t CIE_ADDRESS = 0x0010;
constexpr uint8_t TYPE_EUI64 = 0xF0;

void changed() {
    zb_call(zb_hooks().table_changed, ZB_TABLE_E::zones);
}

ZONE* find(const EUI64& eui64, uint8_t endpoint) {
    for (ZONE& zone : zb_ias_table())
        if (zone.in_use() && zone.eui64 == eui64 && zone.endpoint == endpoint) return &zone;
    return nullptr;
}

// Its id is not its index: loading packs the table.
ZONE* add(const EUI64& eui64, uint8_t endpoint) {
    const auto zones = zb_ias_table();
    const auto zone = std::ranges::find(zones, false, &ZONE::in_use);
    if (zone == zones.end()) return nullptr;
    uint8_t id = 0;
    while (std::ranges::count(zones, id, &ZONE::zone_id) > 0) ++id;
    *zone = {.eui64 = eui64, .endpoint = endpoint, .zone_id = id};
    return &*zone;
}

// The code and the zone's id.
std::array<uint8_t, 2> enroll(uint16_t node, uint8_t endpoint, uint16_t zone_type) {
    EUI64 eui64{};
    if (!emberAfDeviceTableGetEui64FromNodeId(node, eui64)) return {NO_PERMIT, ZB_NO_ZONE};
    ZONE* zone = find(eui64, endpoint);
    if (!zone) zone = add(eui64, endpoint);
    if (!zone) return {TOO_MANY_ZONES, ZB_NO_ZONE};
    zone->node_id = node;
    zone->zone_type = zone_type;
    zone->zone_state = STATE_ENROLLED;
    changed();
    return {ENROLLED, zone->zone_id};
}

}  // namespace

std::span<ZONE> zb_ias_table() {
    static auto* zones = new std::array<ZONE, ZB_IAS_TABLE_SIZE>;
    return *zones;
}

EmberStatus zb_ias_write_cie_address(uint16_t node, uint8_t endpoint) {
    ZB_APS_S aps{.cluster = ZB_CLUSTER_IAS_ZONE,
                 .source_endpoint = ZB_HOME_ENDPOINT,
                 .destination_endpoint = endpoint,
                 .options = ZB_APS_USUAL};
    ByteWriter record;
    record.le16(CIE_ADDRESS).u8(TYPE_EUI64).bytes(zb_network().eui64);
    return emberAfSendUnicast(node, aps, zb_zcl_frame(0, ZB_ZCL_WRITE, record.view()));
}

void zb_ias_keep_status(const EUI64& eui64, uint8_t endpoint, uint16_t status) {
    ZONE* zone = find(eui64, endpoint);
    if (!zone || zone->zone_status == status) return;
    zone->zone_status = status;
    changed();
}

void zb_ias_remove(const EUI64& eui64) {
    const EUI64 gone = eui64;  // the argument may lie in the table
    if (std::ranges::count(zb_ias_table(), gone, &ZONE::eui64) == 0) return;
    std::ranges::replace(zb_ias_table(), gone, ZONE{}, &ZONE::eui64);
    changed();
}

void zb_ias_clear() {
    std::ranges::fill(zb_ias_table(), ZONE{});
    changed();
}

uint8_t zb_ias_zone_client(ZB_COMMAND_S& command) {
    ByteReader in(command.payload);
    const uint8_t endpoint = command.aps.source_endpoint;
    if (command.id == STATUS_CHANGE) {
        in.skip(2);  // the status; older sensors leave out some of what follows
        return in.ok() ? ZB_ZCL_SUCCESS : ZB_ZCL_MALFORMED;
    }
    if (command.id != ENROLL_REQUEST) return ZB_ZCL_UNSUPPORTED_COMMAND;

    const uint16_t zone_type = in.le16();
    in.skip(2);  // its maker
    if (!in.ok()) return ZB_ZCL_MALFORMED;
    const auto response = enroll(command.sender, endpoint, zone_type);
    const EmberStatus sent = zb_zcl_answer(command, ENROLL_RESPONSE, response);
    PR_INFO("node 0x%04x enrols: code %u, zone %u, sent 0x%02x", command.sender, response[0],
            response[1], sent);
    return ZB_ZCL_SUCCESS;
}
