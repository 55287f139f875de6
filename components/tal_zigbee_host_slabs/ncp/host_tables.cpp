/*
 * Moves the kit's device and zone tables to and from the host's storage callbacks. A refused save
 * of either starts one shared event that tries both again after a minute. Device records are
 * compared with those last known to be stored, so a table without lasting changes is not written.
 * A second event asks zone devices whose enrolment is in doubt to enrol again. When the network is
 * gone, the device table is cleared along with the records that depend on it, unless a replacement
 * of the gateway has asked to keep it.
 */
#include "tal_zigbee_host_slabs/ncp/host_tables.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <utility>

#include "platform/zigbee/events.h"
#include "platform/zigbee/local_clusters.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/gp_switches.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"

namespace {

using DEVICES = std::vector<TAL_ZG_DEVICE_TABLE_S>;

constexpr int64_t SAVE_AGAIN_MS = 60'000;
constexpr int64_t INVITE_MS = 10'000;  // the network is up by then

// What the file holds, as far as we know.
std::optional<DEVICES>& saved() {
    // Empty means that the contents are unknown, and then the next save always writes.
    static auto* devices = new std::optional<DEVICES>;
    return *devices;
}

// What the disk has refused is known until the next start, and never again. So both
// tables are tried; what is on disk already costs no write.
void save_again_later() {
    static auto* event = new ZB_EVENT_S{[] {
        deviceTableSave();
        iasZoneTableSave();
    }};
    // An event that is already running keeps its time, so repeated failures don't put the retry
    // off.
    if (!event->due_ms) zb_event_start(*event, SAVE_AGAIN_MS);
}

std::set<EUI64>& new_zones() {
    static auto* devices = new std::set<EUI64>;
    return *devices;
}

// The power may have failed between a device's join and its enrolment. Until that it
// notifies nobody.
void invite_zones() {
    // Taken out before the loop: a device marked later belongs to the next pass.
    const std::set<EUI64> unsure = std::exchange(new_zones(), {});
    for (const TAL_ZG_DEVICE_TABLE_S& entry : zb_device_table()) {
        if (!entry.in_use() || !entry.serves(ZB_CLUSTER_IAS_ZONE)) continue;
        const auto is_its = [&](const TAL_ZG_IAS_TABLE_S& zone) {
            // The endpoint counts too, so a device with two zones is asked again for the one that
            // is missing.
            return zone.in_use() && zone.eui64 == entry.eui64 && zone.endpoint == entry.endpoint;
        };
        if (std::ranges::any_of(zb_ias_table(), is_its) && !unsure.contains(entry.eui64)) continue;
        PR_NOTICE("zone 0x%04x may not have enrolled yet", entry.node_id);
        (void)zb_ias_write_cie_address(entry.node_id, entry.endpoint);  // else at the next start
    }
}

void invite_zones_later() {
    static auto* invitation = new ZB_EVENT_S{invite_zones};
    if (!invitation->due_ms) zb_event_start(*invitation, INVITE_MS);
}

// For comparison only: the save callback gets the records with these fields as they are.
DEVICES stored_fields(DEVICES devices) {
    for (TAL_ZG_DEVICE_TABLE_S& entry : devices)
        entry.last_message_ms = entry.state = entry.join_flag = 0;
    return devices;
}

template <class ENTRY>
std::vector<ENTRY> entries_in_use(std::span<ENTRY> table) {
    std::vector<ENTRY> records;
    std::ranges::copy_if(table, std::back_inserter(records), &ENTRY::in_use);
    return records;
}

// The number of records that fit.
template <class ENTRY>
int fill(std::span<ENTRY> table, const std::vector<ENTRY>& records) {
    // Records beyond the size of the table are dropped. With 70 records for 64 places the first 64
    // are kept and 64 is returned.
    const size_t count = std::min(records.size(), table.size());
    std::ranges::fill(table, ENTRY{});
    std::copy_n(records.begin(), count, table.begin());
    return int(count);
}

}  // namespace

DEVICES deviceTableToRecords() {
    DEVICES records = entries_in_use(zb_device_table());
    if (records.size() == ZB_DEVICE_TABLE_SIZE)
        PR_ERR("ERROR: device table ectype table full %d", int(records.size()));
    return records;
}

std::vector<TAL_ZG_IAS_TABLE_S> iasZoneTableToRecords() {
    auto records = entries_in_use(zb_ias_table());
    if (records.size() == ZB_IAS_TABLE_SIZE)
        PR_ERR("ERROR: iaszone ectype table full %d", int(records.size()));
    return records;
}

void deviceTableSave() {
    const auto& save = host_operate_cbs().device_table_save;
    if (!save) return;
    const DEVICES records = deviceTableToRecords();
    DEVICES stored = stored_fields(records);
    if (stored == saved()) return;
    // Forgotten before the write. If that fails the file may hold anything, and even a table that
    // has gone back to its old contents must be written again.
    saved().reset();
    if (const int ret = save(records)) {
        PR_ERR("the device table is not saved: %d", ret);
        return save_again_later();
    }
    saved() = std::move(stored);
}

void deviceTableLoad() {
    const DEVICES records = zb_call(host_operate_cbs().device_table_load);
    if (records.empty()) return;
    const int count = fill(zb_device_table(), records);
    PR_NOTICE("device tabel load number %d", count);
    saved() = stored_fields(deviceTableToRecords());
}

void iasZoneTableSave() {
    // Unlike the device table, this one goes to the callback at each call, without a comparison.
    const int ret = zb_call(host_operate_cbs().iaszone_table_save, iasZoneTableToRecords());
    if (ret == 0) return;
    PR_ERR("the zone table is not saved: %d", ret);
    save_again_later();
}

void iasZoneInviteAgain(const EUI64& eui64) {
    // The mark makes the pass ask this device even if the zone table already has it.
    new_zones().insert(eui64);
    invite_zones_later();
}

void iasZoneTableLoad() {
    // Comes before the early return, since devices must also be invited when no zone at all was
    // stored.
    invite_zones_later();
    const auto records = zb_call(host_operate_cbs().iaszone_table_load);
    if (records.empty()) return;
    const int count = fill(zb_ias_table(), records);
    PR_NOTICE("iaszone table load number: %d", count);
}

void deviceTableNetworkDown(EmberStatus status) {
    PR_DEBUG("%d %d", status, emberAfNetworkState());
    // A network that is down but not left keeps its devices; both conditions are needed before
    // anything is cleared.
    if (status != ZB_NETWORK_DOWN || emberAfNetworkState() != ZB_NO_NETWORK) return;
    PR_NOTICE("DeviceTable: Clear State");
    if (host_keep_table()) {
        PR_NOTICE("Fault replacing, don't clear dev table.");
        // The flag spares the table once; the next loss of the network clears it.
        host_keep_table_set(false);
        return;
    }
    PR_NOTICE("Will clear dev table.");
    unsettled_clear();
    gp_switches_clear();
    zb_device_table_clear();
    zb_device_table_print();
}

void deviceTableUpdateState(uint16_t node, uint8_t state) {
    if (node == ZB_COORDINATOR) return;
    const TAL_ZG_DEVICE_TABLE_S* first = zb_device_by_node(node);
    if (!first) {
        PR_DEBUG("RORI: is need found dev:0x%04x.", node);
        return;
    }
    // The first entry speaks for the node. A state below ZB_DEVICE_JOINED is left alone, so this
    // can't cut a join short.
    if (first->state < ZB_DEVICE_JOINED || first->state == state) return;
    // A node may have several entries, one for each endpoint, and they must agree. No save is
    // needed, as the state doesn't count in the comparison.
    for (TAL_ZG_DEVICE_TABLE_S& entry : zb_device_table())
        if (entry.node_id == node) entry.state = state;
    PR_DEBUG("state = %d.\n", state);
}
