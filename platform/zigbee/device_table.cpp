/*
 * Keeps the devices in a fixed array and finds them by linear search, by EUI-64 or node id, with
 * or without the endpoint. A device with several endpoints has several entries, so changes walk
 * through its entries and then call changed() once. Free entries are told by their node id, and
 * find() passes over them. zb_device_heard() is the way in for traffic: it stamps the entries, or
 * sends the device away again.
 */
#include "platform/zigbee/device_table.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <utility>

#include "platform/zigbee/framework.h"
#include "platform/zigbee/zdo.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

using ENTRY = TAL_ZG_DEVICE_TABLE_S;

// Numerically above ZB_DEVICE_LEAVE_SENT, so zb_device_heard() has to except it from its
// comparison.
constexpr uint8_t STATE_UNKNOWN = 0xFF;

template <class Match>
ENTRY* find(Match match, size_t from = 0) {
    // `from` may be the table's size; the span is then empty and the result null.
    const auto entries = zb_device_table().subspan(from);
    const auto found = std::ranges::find_if(
        entries, [&](const ENTRY& entry) { return entry.in_use() && match(entry); });
    return found == entries.end() ? nullptr : &*found;
}

// ZB_EUI64_ANY is what free entries carry, so it names no device.
bool is_valid(const EUI64& eui64) {
    if (eui64 == ZB_EUI64_ANY) PR_ERR("Error: Eui64 is all 0xFF");
    return eui64 != ZB_EUI64_ANY;
}

void changed() {
    zb_call(zb_hooks().table_changed, ZB_TABLE_E::devices);
}

std::string clusters_text(const ENTRY& entry) {
    std::string text;
    // The list ends at the first ZB_NO_CLUSTER. Servers 0006 and 0008 with client 0019 and
    // client_start 2 give " 0006 0008 | 0019"; without clients there is no bar.
    for (size_t i = 0; i < entry.clusters.size() && entry.clusters[i] != ZB_NO_CLUSTER; ++i) {
        text += i == entry.client_start ? " |" : "";
        text += uni_format(" %04x", entry.clusters[i]);
    }
    return text;
}

}  // namespace

std::span<ENTRY> zb_device_table() {
    static auto* entries = new std::array<ENTRY, ZB_DEVICE_TABLE_SIZE>;
    return *entries;
}

ENTRY* zb_device_by_eui64(const EUI64& eui64) {
    if (!is_valid(eui64)) return nullptr;
    return find([&](const ENTRY& entry) { return entry.eui64 == eui64; });
}

ENTRY* zb_device_by_eui64(const EUI64& eui64, uint8_t endpoint) {
    if (!is_valid(eui64)) return nullptr;
    return find([&](const ENTRY& e) { return e.eui64 == eui64 && e.endpoint == endpoint; });
}

ENTRY* zb_device_by_node(uint16_t node) {
    return find([&](const ENTRY& entry) { return entry.node_id == node; });
}

ENTRY* zb_device_by_node(uint16_t node, uint8_t endpoint) {
    return find([&](const ENTRY& e) { return e.node_id == node && e.endpoint == endpoint; });
}

// `entry` must lie in the table itself, not be a copy: its address gives the index at which the
// search goes on.
ENTRY* zb_device_next(const ENTRY& entry) {
    return find([&](const ENTRY& other) { return other.eui64 == entry.eui64; },
                size_t(&entry - zb_device_table().data()) + 1);
}

ENTRY* zb_device_first_free() {
    const auto found = std::ranges::find(zb_device_table(), false, &ENTRY::in_use);
    return found == zb_device_table().end() ? nullptr : &*found;
}

// `eui64` keeps its value when the node is unknown.
bool emberAfDeviceTableGetEui64FromNodeId(uint16_t node, EUI64& eui64) {
    const ENTRY* entry = zb_device_by_node(node);
    if (entry) eui64 = entry->eui64;
    return entry != nullptr;
}

uint16_t zb_device_node_id(const EUI64& eui64) {
    const ENTRY* entry = zb_device_by_eui64(eui64);
    return entry ? entry->node_id : ZB_NO_NODE;
}

void zb_device_remove(const EUI64& eui64) {
    if (!zb_device_by_eui64(eui64)) return;
    // Without the copy, clearing the first entry would change the value that is compared, and the
    // device's other endpoints would stay.
    const EUI64 gone = eui64;  // the argument may lie in the table
    std::ranges::replace(zb_device_table(), gone, ENTRY{}, &ENTRY::eui64);
    changed();
}

void zb_device_set_node_id(const EUI64& eui64, uint16_t node) {
    if (node >= ZB_BROADCAST_MIN) return;
    // Stays equal to `node` unless some entry had another id, which tells below whether anything
    // has changed.
    uint16_t old = node;
    for (ENTRY* entry = zb_device_by_eui64(eui64); entry; entry = zb_device_next(*entry))
        if (entry->node_id != node) old = std::exchange(entry->node_id, node);
    if (old == node) return;
    PR_NOTICE("Dev:%s nodeId change:old:0x%04x, new:0x%04x\n", zb_eui64_text(eui64).c_str(), old,
              node);
    changed();
}

void zb_device_claim_node_id(const EUI64& owner, uint16_t node) {
    // A set, so that a device with several endpoints is searched for once. The search comes after
    // the walk through the table, because sending may change entries.
    std::set<EUI64> lost;
    for (ENTRY& entry : zb_device_table()) {
        if (!entry.in_use() || entry.node_id != node || entry.eui64 == owner) continue;
        entry.node_id = ZB_LOST_NODE;
        lost.insert(entry.eui64);
    }
    if (lost.empty()) return;
    changed();
    for (const EUI64& eui64 : lost) {
        PR_NOTICE("node 0x%04x is %s now, and no longer %s", node, zb_eui64_text(owner).c_str(),
                  zb_eui64_text(eui64).c_str());
        (void)emberAfFindNodeId(eui64);  // one that is away tells when it comes back
    }
}

void zb_device_leave_again(uint16_t node) {
    const EmberStatus status = zb_zdo_leave(node, 0, ZB_APS_RETRY);
    PR_DEBUG("LEAVE_SENT again to 0x%04x: 0x%02x", node, status);
}

void zb_device_table_clear() {
    std::ranges::fill(zb_device_table(), ENTRY{});
    changed();
}

void zb_device_table_print() {
    size_t count = 0;
    for (const ENTRY& entry : zb_device_table()) {
        if (!entry.in_use()) continue;
        ++count;
        PR_NOTICE("node 0x%04x %s endpoint %u device 0x%04x state 0x%02x clusters%s", entry.node_id,
                  zb_eui64_text(entry.eui64).c_str(), entry.endpoint, entry.device_id, entry.state,
                  clusters_text(entry).c_str());
    }
    PR_NOTICE("%zu of %zu entries in use", count, ZB_DEVICE_TABLE_SIZE);
}

void zb_device_heard(uint16_t node) {
    const ENTRY* first = zb_device_by_node(node);
    // The first entry's state speaks for the device. One that should have left gets another leave
    // request, and neither its time nor the hook is touched.
    if (first && first->state >= ZB_DEVICE_LEAVE_SENT && first->state != STATE_UNKNOWN)
        return zb_device_leave_again(node);
    const auto now_ms = uint32_t(plat_now_ms());
    // Entries before the first match can be passed over. For an unknown node the range is empty,
    // but the hook is still told.
    const size_t from = first ? size_t(first - zb_device_table().data()) : ZB_DEVICE_TABLE_SIZE;
    for (ENTRY& entry : zb_device_table().subspan(from))
        if (entry.node_id == node) entry.last_message_ms = now_ms;
    zb_call(zb_hooks().node_state, node, ZB_DEVICE_JOINED);
}
