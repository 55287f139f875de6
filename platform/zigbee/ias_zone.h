// IAS zones: whatever serves the cluster, mostly sensors and sirens, enrols with the
// gateway before it notifies.
//
// The calls that change the table tell the hook `table_changed`.
#pragma once

#include <span>

#include "platform/zigbee/zigbee_types.h"

constexpr size_t ZB_IAS_TABLE_SIZE = 249;
constexpr uint8_t ZB_NO_ZONE = 0xFF;
constexpr uint16_t ZB_ZONE_NOT_HEARD = 0xFFFF;  // as a zone's status

// As it is made, it is a free entry. A zone is found by EUI-64 and endpoint.
struct TAL_ZG_IAS_TABLE_S {
    EUI64 eui64 = ZB_EUI64_ANY;
    uint16_t node_id = ZB_NO_NODE;  // not stored
    uint16_t zone_type = 0xFFFF;
    uint16_t zone_status = ZB_ZONE_NOT_HEARD;
    uint8_t zone_state = 0xFF;  // 1: enrolled
    uint8_t endpoint = 0xFF;
    uint8_t zone_id = ZB_NO_ZONE;

    bool in_use() const { return zone_id != ZB_NO_ZONE; }
    bool operator==(const TAL_ZG_IAS_TABLE_S&) const = default;
};

std::span<TAL_ZG_IAS_TABLE_S> zb_ias_table();  // with the free entries

// Tells a device that the gateway is where it enrols.
EmberStatus zb_ias_write_cie_address(uint16_t node, uint8_t endpoint);
// The last that a sensor has said, be it unasked or not.
void zb_ias_keep_status(const EUI64& eui64, uint8_t endpoint, uint16_t status);
void zb_ias_remove(const EUI64& eui64);  // all its zones
void zb_ias_clear();

uint8_t zb_ias_zone_client(ZB_COMMAND_S& command);  // a ZCL status
