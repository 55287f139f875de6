/*
 * Sets up a device in steps that can be resumed, with their progress kept in its table entry.
 * dev_bind_start goes through the planned clusters twice, first sending bind requests and then
 * reporting settings; bindDone tells which of the two entry.setup stands for. Two attribute writes
 * follow, paced by their own counters, and end when an answer carries one of the sent sequence
 * numbers or when the tries are used up. dev_setup_due_ms reads the same state in the same order,
 * so the caller knows when the next call has something to do.
 */
#include "tal_zigbee_host_slabs/interview/bind_report.h"

#include <algorithm>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"
#include "tal_zigbee_host_slabs/join/models.h"
#include "tal_zigbee_host_slabs/loop/host_radio.h"
#include "tal_zigbee_host_slabs/loop/host_send.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

using ENTRY = TY_Z3_TABLE_TEMP_S;

constexpr int64_t REPEAT_MS = 2000;
// A request is tried eleven times: the first time and ten repeats. The eleventh refusal drops it
// with an error in the log, and the rest of the set-up goes on.
constexpr int MAX_REPEATS = 10;

// Only membership counts. The requests go out in the order of the device's own cluster list.
constexpr uint16_t BOUND_CLUSTERS[] = {0x0000, 0x0001, 0x0006, 0x0009, 0x000A, 0x0008, 0x0020,
                                       0x0101, 0x0102, 0x0300, 0x0402, 0x0405, 0x0400, 0x0406,
                                       0x0702, 0x042A, 0x042B, 0x0B04, 0xFC81, 0x0201, 0x0204};

// Our makers' devices report by themselves, with these exceptions.
constexpr std::string_view ALWAYS_BOUND[] = {"_TYZB01_ujfk3xd9", "RUDERUV-l8u78xhn",
                                             "RUDERUV-paarheqd", "Bosch"};
constexpr std::string_view UNBOUND_PREFIXES[] = {"_TYST", "RUDERUV-",  "RUDE-RUV",
                                                 "_TYZB", "ROZOVIVIZ", "SEC"};
constexpr unsigned ABILITY_BIND_ME = 7;

struct REPORTING_S {
    uint16_t cluster;
    uint16_t attribute;
    uint8_t type;
    // Within min_s after a report no other is sent; after max_s one is sent even without a change.
    // For types with steps, change is the smallest difference that is reported.
    uint16_t min_s;
    uint16_t max_s;
    size_t change_size;  // 0 for a type without steps
    uint16_t change;
    // Rows that name no maker hold for all devices, the others only for makers whose name begins
    // with this text.
    std::string_view maker_prefix = {};
};

// Rows of one cluster go out together in one request, so 0x0300 gives three records. ZCL counts
// temperature and humidity in hundredths: a change of 60 is 0.6 degrees, one of 600 is 6 percent.
constexpr REPORTING_S REPORTING[] = {
    {0x0001, 0x0020, 0x20, 5, 14400, 1, 1},             // battery voltage
    {0x0001, 0x0021, 0x20, 5, 14400, 1, 1},             // and percentage
    {0x0006, 0x0000, 0x10, 0, 170, 0, 0},               // on or off
    {0x0102, 0x0008, 0x20, 0, 170, 1, 1},               // lift of a covering
    {0x0300, 0x0000, 0x20, 0, 170, 1, 1},               // hue
    {0x0300, 0x0001, 0x20, 0, 170, 1, 1},               // saturation
    {0x0300, 0x0007, 0x21, 0, 170, 2, 1},               // colour temperature
    {0x0400, 0x0000, 0x21, 2, 3600, 2, 1761, "Bosch"},  // illuminance
    {0x0402, 0x0000, 0x29, 5, 3600, 2, 60},             // temperature
    {0x0405, 0x0000, 0x21, 5, 3600, 2, 600},            // humidity
    {0x0406, 0x0000, 0x18, 0, 14400, 0, 0},             // occupancy
};

// Lock, light, plug and switch: of the battery devices only these listen long enough.
constexpr uint16_t WAKEFUL_DEVICES[] = {0x000A, 0x0100, 0x0051, 0x0000};
constexpr uint16_t ATTR_TX_POWER = 0xFFDE;
constexpr uint16_t ATTR_SAFE_MODE = 0xFFC1;
constexpr int8_t DEFAULT_TX_POWER_DBM = 13;
constexpr int MAX_WRITES = 12;

bool needs_bind(const std::string& maker) {
    // Must come before the prefixes: "RUDERUV-l8u78xhn" also begins with "RUDERUV-" and would
    // otherwise be left unbound.
    if (std::ranges::count(ALWAYS_BOUND, maker) > 0) return true;
    const auto begins = [&](std::string_view prefix) { return maker.starts_with(prefix); };
    if (rori_z3_is_rexense_manu_name(maker) || std::ranges::any_of(UNBOUND_PREFIXES, begins))
        return false;
    // Makers that match none of the lists are bound. For names that begin with "_TZ", a bit in the
    // name itself decides.
    if (!begins("_TZ")) return true;
    if (!rori_z3_typ5_name_bit(maker, ABILITY_BIND_ME)) return false;
    PR_DEBUG("rori dev need bind, manuName:%s.", uni_printable(maker).c_str());
    return true;
}

// Each listed cluster of each endpoint once. The unused places stand for Basic.
std::vector<Z3_SETUP_REQUEST_S> plan(const TY_Z3_DEV_IF_S& dev) {
    std::vector<Z3_SETUP_REQUEST_S> requests;
    for (size_t slot = 0; slot < dev.ucEndNum; ++slot) {
        const Z3_CLUSTER_LIST& clusters = dev.clusters[slot];
        // A cluster is taken only where no equal one stands before it in the list: 0x0006, 0x0000,
        // 0x0000 gives one request for 0x0006 and one for 0x0000.
        for (auto at = clusters.begin(); at != clusters.end(); ++at)
            if (rori_z3_u16_in_list(BOUND_CLUSTERS, *at) &&
                std::find(clusters.begin(), at, *at) == at)
                requests.push_back({dev.ucEnd[slot], *at});
    }
    return requests;
}

int send_bind(const ENTRY& entry, const Z3_SETUP_REQUEST_S& request) {
    // Without the gateway's own address there is no destination to bind to. The failure counts as
    // a refusal, so the request is tried again after REPEAT_MS.
    if (zb_network().eui64 == EUI64{}) {
        PR_ERR(" Error get inet work info in binding.");
        return ZB_FAILED;
    }
    return tal_zigbee_host_send_bind_request(0, {.node_id = entry.dev_if.nodeId,
                                                 .source_eui64 = entry.eui64,
                                                 .source_endpoint = request.endpoint,
                                                 .cluster_id = request.cluster,
                                                 .dest_eui64 = zb_network().eui64,
                                                 .dest_endpoint = ZB_HOME_ENDPOINT});
}

int send_reporting(const ENTRY& entry, const Z3_SETUP_REQUEST_S& request) {
    const TY_Z3_DEV_IF_S& dev = entry.dev_if;
    ByteWriter records;
    for (const REPORTING_S& row : REPORTING) {
        if (row.cluster != request.cluster || !dev.manuName.starts_with(row.maker_prefix)) continue;
        // A ZCL reporting record: direction, attribute, type, shortest and longest interval,
        // change. The on/off row gives the eight bytes 00 00 00 10 00 00 AA 00; the change is left
        // out because its size is 0.
        records.u8(0).le16(row.attribute).u8(row.type).le16(row.min_s).le16(row.max_s);
        records.le(row.change, row.change_size);
    }
    // A bound cluster without a row counts as done. An error here would keep it in the list and
    // repeat it for nothing.
    if (records.size() == 0) {
        PR_DEBUG(" Don't support report cfg clusterId: 0x%04x.", request.cluster);
        return ZB_OK;
    }
    return rori_gw_host_zcl_report_cfg_send(dev.nodeEuiStr, request.endpoint, dev.nodeId,
                                            request.cluster, records.view());
}

// Keeps the requests that the radio refuses. True: none is left.
bool send_requests(ENTRY& entry) {
    std::vector<Z3_SETUP_REQUEST_S> refused;
    // The loop works on a copy, and the raised count lives on only in the refused list that
    // replaces entry.setup.
    for (Z3_SETUP_REQUEST_S request : *entry.setup) {
        if ((entry.bindDone ? send_reporting : send_bind)(entry, request) == ZB_OK) continue;
        if (++request.refusals <= MAX_REPEATS)
            refused.push_back(request);
        else if (entry.bindDone)
            PR_ERR(" report error, clusterId: 0x%04x.", request.cluster);
        else
            PR_ERR(" bind error, clusterId: 0x%04x.", request.cluster);
    }
    entry.setup = refused;
    entry.setup_due_ms = plat_now_ms() + REPEAT_MS;
    return refused.empty();
}

bool bound(const ENTRY& entry) {
    // bindDone is tested first, because setup has no value before the first dev_bind_start. An
    // empty list alone would not do: the reporting pass comes after the binds.
    return entry.bindDone && entry.setup->empty();
}

// --- The two writes

int64_t write_due_ms(const Z3_PACED_WRITE_S& write) {
    // 0 means now: for the first write, and after the twelfth, so that paced_write can give up
    // without another wait.
    if (write.count == 0 || write.count >= MAX_WRITES) return 0;
    // Two gaps of 3 s, three of 4 s and six of 11 s: the twelfth write goes out at least 84 s
    // after the first.
    return write.last_ms + (write.count < 3 ? 3000 : write.count < 6 ? 4000 : 11000);
}

// True: answered, or given up.
bool paced_write(ENTRY& entry, Z3_PACED_WRITE_S& write, uint16_t attribute, uint8_t value) {
    if (!write.done && write.count >= MAX_WRITES) {
        PR_WARN(":error:country code set time out.");
        write.done = true;
    }
    if (write.done || plat_now_ms() < write_due_ms(write)) return write.done;

    if (attribute == ATTR_TX_POWER) PR_DEBUG(" Write tx power：%d.", int8_t(value));
    const TY_Z3_DEV_IF_S& dev = entry.dev_if;
    uint8_t seq = 0;
    // Every sequence number that was sent is kept, so a late answer to an earlier write still
    // counts. A failed send adds none, but it uses up a try. Endpoint 1 stands in when the first
    // endpoint is 0.
    if (rori_gw_host_zcl_write_attr_send(entry.eui64, std::max<uint8_t>(dev.ucEnd[0], 1),
                                         dev.nodeId, 0x0000, attribute, 0x20, value, &seq) == ZB_OK)
        write.sent_seqs.push_back(seq);
    ++write.count;
    write.last_ms = plat_now_ms();
    return false;
}

bool safe_mode_on() {
    return rori_host_subdev_safemode_get() != 0;
}

}  // namespace

bool dev_bind_start(ENTRY& entry) {
    // The first call decides about binding and makes the plan; later calls only go on with it. A
    // maker that needs no bind gets an empty list with bindDone set, and is finished at once.
    if (!entry.setup) {
        entry.bindDone = !needs_bind(entry.dev_if.manuName);
        if (entry.bindDone) PR_DEBUG("rori dev don't bind.");
        entry.setup = entry.bindDone ? std::vector<Z3_SETUP_REQUEST_S>() : plan(entry.dev_if);
    }
    if (bound(entry)) return true;
    if (plat_now_ms() < entry.setup_due_ms || !send_requests(entry)) return false;
    if (entry.bindDone) return true;

    PR_DEBUG(" bind end.");
    // The binds are through, or given up. The same clusters are planned afresh, with no refusals
    // counted, and their reporting settings go out in this same call.
    entry.bindDone = true;
    entry.setup = plan(entry.dev_if);
    return send_requests(entry);
}

bool dev_tx_power_write(ENTRY& entry) {
    const TY_Z3_DEV_IF_S& dev = entry.dev_if;
    // Marked as done without a write, so paced_write returns true at once. Only the first
    // endpoint's device id is looked at.
    if (dev.power_source == Z3_POWER_BATTERY && !rori_z3_u16_in_list(WAKEFUL_DEVICES, dev.devid[0]))
        entry.txPower.done = true;
    const int8_t configured_dbm = host_tx_power_get();
    // A configured 0 selects the default of 13 dBm. Negative values travel as two's complement: -3
    // becomes 0xFD.
    return paced_write(entry, entry.txPower, ATTR_TX_POWER,
                       uint8_t(configured_dbm != 0 ? configured_dbm : DEFAULT_TX_POWER_DBM));
}

bool dev_safe_mode_write(ENTRY& entry) {
    // The mode is asked for with each call: while it is off, the step counts as finished and
    // nothing is written.
    return !safe_mode_on() || paced_write(entry, entry.safeMode, ATTR_SAFE_MODE, 0);
}

std::optional<int64_t> dev_setup_due_ms(const ENTRY& entry) {
    // The order must match that in which the steps are run; otherwise the date of a step that
    // can't start yet would be returned.
    if (!bound(entry)) return entry.setup_due_ms;
    if (!entry.txPower.done) return write_due_ms(entry.txPower);
    if (safe_mode_on() && !entry.safeMode.done) return write_due_ms(entry.safeMode);
    return std::nullopt;
}

int dev_bind_rsp_handle(const EUI64& eui64, uint8_t seq, uint8_t status) {
    const std::string id = zb_eui64_text(eui64);
    if (!get_dev_z3_table(id)) return OPRT_COM_ERROR;
    // A failed bind is only logged; it changes nothing in the entry and is not repeated.
    if (status != 0) PR_WARN(" Dev %s bind error.SeqNum:%d, status:0x%x.", id.c_str(), seq, status);
    return OPRT_OK;
}

int dev_write_attr_rsp_handle(uint16_t node_id, uint8_t zcl_seq) {
    ENTRY* entry = get_dev_z3_table_by_nodeid(node_id);
    if (!entry) {
        PR_DEBUG(" Waring: nodeId:0x%04x write country code flag don't update.", node_id);
        return OPRT_COM_ERROR;
    }
    const char* id = entry->dev_if.nodeEuiStr.c_str();
    // Any answer with a known sequence number ends the repeats, as its status isn't passed in. An
    // answer that matches neither list changes nothing.
    if (std::ranges::count(entry->txPower.sent_seqs, zcl_seq) > 0) {
        PR_DEBUG(" dev:%s write country code flag update.", id);
        entry->txPower.done = true;
    }
    if (std::ranges::count(entry->safeMode.sent_seqs, zcl_seq) > 0) {
        PR_DEBUG(" dev:%s write encrypt ack flag.", id);
        entry->safeMode.done = true;
    }
    return OPRT_OK;
}
