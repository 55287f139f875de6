// The device table: one entry for each endpoint of each device in the network.
//
// Entries never move, but any send or hook may free one: keep the EUI-64 across
// such a call, not the pointer. The calls that change the table tell the hook
// `table_changed`; who writes into an entry himself has it saved himself.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "platform/zigbee/zigbee_types.h"

constexpr size_t ZB_DEVICE_TABLE_SIZE = 1000;
constexpr size_t ZB_DEVICE_CLUSTERS = 20;
constexpr uint16_t ZB_NO_CLUSTER = 0xFFFF;
constexpr uint8_t ZB_DEVICE_JOINED = 0x10, ZB_DEVICE_LEAVE_SENT = 0x20;

using ZB_CLUSTER_LIST = std::array<uint16_t, ZB_DEVICE_CLUSTERS>;
constexpr ZB_CLUSTER_LIST ZB_NO_CLUSTERS = [] {
    ZB_CLUSTER_LIST none{};
    none.fill(ZB_NO_CLUSTER);
    return none;
}();

// As it is made, it is a free entry.
struct TAL_ZG_DEVICE_TABLE_S {
    uint8_t endpoint = 0;
    uint16_t device_id = 0;
    uint32_t last_message_ms = 0;  // the low bits of plat_now_ms; not stored
    uint16_t node_id = ZB_NO_NODE;
    EUI64 eui64 = ZB_EUI64_ANY;
    uint8_t state = 0;                          // not stored
    ZB_CLUSTER_LIST clusters = ZB_NO_CLUSTERS;  // servers, then clients
    uint8_t client_start = 0;
    uint8_t join_flag = 0;  // 1: it has joined anew or left since; not stored

    bool in_use() const { return node_id != ZB_NO_NODE; }
    bool serves(uint16_t cluster) const {
        const auto servers =
            std::span(clusters).first(std::min<size_t>(client_start, clusters.size()));
        return std::ranges::count(servers, cluster) > 0;
    }
    bool operator==(const TAL_ZG_DEVICE_TABLE_S&) const = default;
};

std::span<TAL_ZG_DEVICE_TABLE_S> zb_device_table();  // with the free entries

// The first such entry, or null.
TAL_ZG_DEVICE_TABLE_S* zb_device_by_eui64(const EUI64& eui64);
TAL_ZG_DEVICE_TABLE_S* zb_device_by_eui64(const EUI64& eui64, uint8_t endpoint);
TAL_ZG_DEVICE_TABLE_S* zb_device_by_node(uint16_t node);
TAL_ZG_DEVICE_TABLE_S* zb_device_by_node(uint16_t node, uint8_t endpoint);
TAL_ZG_DEVICE_TABLE_S* zb_device_next(const TAL_ZG_DEVICE_TABLE_S& entry);  // of the same device
TAL_ZG_DEVICE_TABLE_S* zb_device_first_free();

bool emberAfDeviceTableGetEui64FromNodeId(uint16_t node, EUI64& eui64);
uint16_t zb_device_node_id(const EUI64& eui64);  // ZB_NO_NODE

// Each for all entries of the device; nothing happens for an unknown one.
void zb_device_remove(const EUI64& eui64);
void zb_device_set_node_id(const EUI64& eui64, uint16_t node);

// `owner` has this node id now, whether the table knows it or not. Any other device with it
// has ZB_LOST_NODE, and is searched for.
void zb_device_claim_node_id(const EUI64& owner, uint16_t node);

void zb_device_leave_again(uint16_t node);  // for one that was sent away, and is still there
void zb_device_table_clear();
void zb_device_table_print();

void zb_device_heard(uint16_t node);  // for the framework
