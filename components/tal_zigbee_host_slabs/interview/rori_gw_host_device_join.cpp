// The statuses of an entry, and what moves it on:
//
//   NEW               the Basic read goes out                       READ_BASIC
//   READ_BASIC        five attributes, the maker is not ours        READ_FFC0
//   READ_BASIC, FFC0  Basic is complete; known by its names: `joined`   WAIT_ENDPOINTS
//   WAIT_ENDPOINTS    the discovery has the endpoints               WAIT_DESCRIPTORS
//   WAIT_DESCRIPTORS  the last descriptor                           READ_SPECIAL
//                     the same, known by its names: `described`     CONFIGURE
//                     the device joins again                        WAIT_ENDPOINTS
//   READ_SPECIAL      its answer, or no question: `joined`          CONFIGURE
//   CONFIGURE         bound and written to                          deleted
//
// A read that gets no answer is repeated six times; the two waits last as long
// as the discovery tries. Then the entry is deleted, and the next join starts anew.
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"

#include <algorithm>

#include "platform/zigbee/device_table.h"
#include "tal_zigbee_host_slabs/interview/basic_reads.h"
#include "tal_zigbee_host_slabs/interview/bind_report.h"
#include "tal_zigbee_host_slabs/interview/join_step.h"
#include "tal_zigbee_host_slabs/interview/special_reads.h"
#include "tal_zigbee_host_slabs/join/discovery.h"
#include "tal_zigbee_host_slabs/loop/host_join_reports.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr int REPEAT_S = 2;
constexpr int MAX_REPEATS = 6;
constexpr int LINGER_S = 4;  // after the announcement, for late answers

constexpr int64_t BIND_MSG_TICK_MS = 10;
constexpr uint32_t BIND_MSG_REPEAT_TICKS = 100;
// Counted in ticks of 10 ms from the first failure seen: repeats fall due after 1, 2, 3, 4 and 5
// s, and at 5.01 s the device is given up.
constexpr uint32_t BIND_MSG_MAX_TICKS = 500;

using ENTRY = TY_Z3_TABLE_TEMP_S;

ENTRY* find(const EUI64& eui64) {
    const auto entry = std::ranges::find(dev_z3_table(), eui64, &ENTRY::eui64);
    return entry == dev_z3_table().end() ? nullptr : &*entry;
}

// A new entry starts with nothing but its id; the callers set the node id.
ENTRY& find_or_add(const EUI64& eui64) {
    if (ENTRY* entry = find(eui64)) return *entry;
    TY_Z3_DEV_IF_S dev;
    dev.nodeEuiStr = zb_eui64_text(eui64);
    return *add_dev_z3_table(dev);
}

// Used when a device joins again during its discovery. The bits in described must go together with
// the endpoints, or old descriptors would count towards the new list. Names and announcement state
// stay.
void forget_endpoints(ENTRY& entry) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    dev.ucEndNum = 0;
    dev.ucEnd = {};
    dev.profileId = {};
    dev.devid = {};
    dev.clusters = {};
    dev.sdMask = 0;
    entry.described.reset();
}

void complete_descriptors(ENTRY& entry) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    // A device known by its names has been announced already and skips the special question; only
    // its description is still sent.
    if (dev.isFastJoin) {
        dev.dev_status = Z3_DEV_CONFIGURE;
        (void)rori_gw_host_send_dev_desc(entry);  // the device works without
        return;
    }
    dev.dev_status = Z3_DEV_READ_SPECIAL;
    // When no question goes out no answer will come, so the flag is set here and the check below
    // can finish the step.
    if (!dev_spc_dev_read(entry)) dev.cSpcFlag = true;
    dev_spc_done_check(entry);
}

// --- the tick

bool waits_for_discovery(const TY_Z3_DEV_IF_S& dev) {
    return dev.dev_status == Z3_DEV_WAIT_ENDPOINTS || dev.dev_status == Z3_DEV_WAIT_DESCRIPTORS;
}

int64_t after_step_ms(const TY_Z3_DEV_IF_S& dev, int seconds) {
    // Widened before the multiplication, since milliseconds would overflow 32 bits after about 50
    // days. stepTime is cut to whole seconds, so a wait can be up to a second short: a step
    // stamped at 10.9 s with 2 s to wait is due at 12.0 s.
    return (int64_t(dev.stepTime) + seconds) * 1000;
}

// When the entry's status has work: 0 is now, INT64_MAX never.
int64_t step_due_ms(const ENTRY& entry) {
    const TY_Z3_DEV_IF_S& dev = entry.dev_if;
    // A new entry waits for its first read, which the join handlers send and not the tick.
    if (dev.dev_status == Z3_DEV_NEW) return INT64_MAX;
    // While the discovery runs, its answers move the entry on. Once it has ended without doing so
    // the entry is due now, and step() ends it.
    if (waits_for_discovery(dev)) return discovery_has_task(entry.eui64) ? INT64_MAX : 0;
    if (dev.dev_status != Z3_DEV_CONFIGURE)
        return dev.retryCnt >= MAX_REPEATS ? 0 : after_step_ms(dev, REPEAT_S);
    // Set-up work comes first. After it an announced entry lingers, while an unannounced one has
    // no date here: it stays until the announcement succeeds or bind_msg_due_ms leads to its end.
    return dev_setup_due_ms(entry).value_or(
        dev.bindMsgState == Z3_BIND_MSG_SENT ? after_step_ms(dev, LINGER_S) : INT64_MAX);
}

void repeat_read(ENTRY& entry) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    PR_WARN("device join Waring: Repeat z3_telink_ReadBasicInfo: %s, status = %d, num = %d.",
            dev.nodeEuiStr.c_str(), dev.dev_status, dev.retryCnt);
    // The repeats pass false: a restart would set retryCnt back to 0, and the read would be
    // repeated without end.
    if (dev.dev_status == Z3_DEV_READ_BASIC)
        z3_telink_ReadBasicInfo(entry, false);
    else if (dev.dev_status == Z3_DEV_READ_FFC0)
        read_dev_basic_ffc0(entry, false);
    else
        dev_spc_dev_read(entry);
    // Counted and stamped here for all three reads, because z3_telink_ReadBasicInfo stamps the
    // time only for a new entry.
    ++dev.retryCnt;
    dev.stepTime = join_now_s();
}

// Does the work that is due. False: the entry is at its end.
bool step(ENTRY& entry) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    if (dev.dev_status == Z3_DEV_CONFIGURE) {
        // The chain stops at the first unfinished step, so the transmit power isn't written before
        // binding and reporting are through.
        const bool set_up =
            dev_bind_start(entry) && dev_tx_power_write(entry) && dev_safe_mode_write(entry);
        // The due time is asked for again, since the steps above may just have finished and the
        // time to linger applies from then on.
        return !set_up || plat_now_ms() < step_due_ms(entry);
    }
    // A waiting entry gets here only when its discovery is no longer running, as step_due_ms gives
    // it no date before that.
    if (waits_for_discovery(dev) || dev.retryCnt >= MAX_REPEATS) {
        PR_WARN("device join Waring: del dev table: %s, status = %d.", dev.nodeEuiStr.c_str(),
                dev.dev_status);
        return false;
    }
    repeat_read(entry);
    return true;
}

int64_t bind_msg_due_ms(const ENTRY& entry) {
    if (entry.dev_if.bindMsgState != Z3_BIND_MSG_FAILED) return INT64_MAX;
    // Due at once, so that the next tick notes the time of the failure; the repeats are counted
    // from there.
    if (!entry.bind_msg_failed_ms) return 0;
    const uint32_t ticks =
        std::min(entry.dev_if.bindMsgTicks + BIND_MSG_REPEAT_TICKS, BIND_MSG_MAX_TICKS + 1);
    // The sum is capped at 501 ticks: after the repeat at 500 the end comes one tick later and not
    // after another second.
    return *entry.bind_msg_failed_ms + ticks * BIND_MSG_TICK_MS;
}

// False: the device layer has not been reached in time.
bool repeat_bind_msg(ENTRY& entry) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    if (!entry.bind_msg_failed_ms) {
        entry.bind_msg_failed_ms = plat_now_ms();
        return true;
    }
    dev.bindMsgTicks += BIND_MSG_REPEAT_TICKS;
    if (dev.bindMsgTicks > BIND_MSG_MAX_TICKS) {
        PR_ERR("device join Waring: Will del dev: %s, status = %d.", dev.nodeEuiStr.c_str(),
               dev.dev_status);
        return false;
    }
    PR_WARN("device join Waring: Repeat z3_telink_SendBindQuestToTy: %s, status = %d, num = %d.",
            dev.nodeEuiStr.c_str(), dev.dev_status, dev.bindMsgTicks);
    // Without the failed state bind_msg_due_ms has no date, so nothing is repeated unless this try
    // fails too.
    dev.bindMsgState = Z3_BIND_MSG_NOT_SENT;
    (void)rori_gw_host_send_dev_bind(entry, false);  // its state tells
    return true;
}

}  // namespace

int rori_z3_FastDevJoinCb_handle(const EUI64& eui64, uint16_t node_id) {
    const std::string id = zb_eui64_text(eui64);
    const int ret = node_id == 0 ? OPRT_COM_ERROR : OPRT_OK;
    if (node_id == 0) {
        PR_DEBUG("rev gw msg, don't handle.");
    } else {
        PR_NOTICE(" Fast dev join: %s.nodeId:0x%04x.", id.c_str(), node_id);
        ENTRY& entry = find_or_add(eui64);
        // The address is updated in any status: a device that joins again in the middle of its
        // reads gets the next ones at its new address, and its progress is kept.
        entry.dev_if.nodeId = node_id;
        if (entry.dev_if.dev_status == Z3_DEV_NEW) {
            PR_DEBUG("SPC_TAG:%s %d", __func__, __LINE__);
            z3_telink_ReadBasicInfo(entry, true);
            PR_DEBUG("SPC_TAG:%s %d", __func__, __LINE__);
        } else if (waits_for_discovery(entry.dev_if)) {
            forget_endpoints(entry);
            entry.dev_if.dev_status = Z3_DEV_WAIT_ENDPOINTS;
            // If this fails, the tick finds no discovery running and drops the entry.
            (void)tal_zigbee_host_dev_join_standard_procedure(0, node_id, id);
        }
    }
    PR_FLOW(zb_flow::host_fast_dev_join, ret, "[ nodeId:0x%04x, devId:%s ]", node_id, id.c_str());
    return ret;
}

int dev_join_restart(const EUI64& eui64, uint16_t node_id) {
    if (node_id == 0) {
        PR_DEBUG("Double Fast dev join nodeId rev gw msg, don't handle.");
        return OPRT_COM_ERROR;
    }
    ENTRY& entry = find_or_add(eui64);
    PR_NOTICE("Double Fast dev join: %s.nodeId:0x%04x.", entry.dev_if.nodeEuiStr.c_str(), node_id);

    // Built beside the old entry, whose id and announcement state are still needed. The rest is
    // dropped, so answers, repeats, set-up plan and both writes start anew.
    ENTRY fresh;
    fresh.eui64 = eui64;
    fresh.dev_if.nodeEuiStr = entry.dev_if.nodeEuiStr;
    fresh.dev_if.nodeId = node_id;
    // A second announcement would bind the device anew in the cloud.
    if (entry.dev_if.bindMsgState == Z3_BIND_MSG_SENT) fresh.dev_if.bindMsgState = Z3_BIND_MSG_SENT;
    entry = std::move(fresh);
    z3_telink_ReadBasicInfo(entry, true);
    return 1;
}

int dev_read_attr_rsp_handle(const TY_APS_FRAME_S& frame) {
    // Only the first two clusters' answers have not reached the device layer as frames already.
    switch (frame.clusterId) {
        case 0x0000:
            // The result is not used: the answer goes on to the device layer even if the device
            // has no entry.
            dev_basic_attr_rsp_handle(frame);
            if (frame.mfrCode == 0) dev_basic_time_attr_handle(frame);
            return rori_gw_host_send_join_report(frame, frame.data, ZCL_READ_ATTRIBUTES_RESPONSE);
        case 0x0500:
            // 0 means that the interview has taken the answer; otherwise it is passed on as a
            // report.
            if (dev_ias_zone_rsp(frame) == 0) return OPRT_OK;
            return rori_gw_host_send_join_report(frame, frame.data, ZCL_READ_ATTRIBUTES_RESPONSE);
        case 0x0B04:
            return dev_socket_rsp(frame);
        case 0x0102:
            return dev_cover_rsp(frame);
        case 0x0406:
            return dev_occupancy_rsp(frame);
        default:
            PR_DEBUG("Waring: other cluster id: 0x%04x.", frame.clusterId);
            return OPRT_OK;
    }
}

int dev_active_ep_rsp_handle(const EUI64& eui64, std::span<const uint8_t> endpoints) {
    PR_DEBUG(" active ep cb: %s.", zb_eui64_text(eui64).c_str());
    // Checked before the copy into ucEnd, which has no limit of its own.
    if (endpoints.size() > Z3_MAX_ENDPOINTS) {
        PR_ERR(" Error: endpoint num is too big.epNum = %u.", unsigned(endpoints.size()));
        return OPRT_COM_ERROR;
    }
    ENTRY* entry = find(eui64);
    if (!entry) {
        PR_ERR(" Error: sZ3TableTemp is null.");
        return OPRT_COM_ERROR;
    }
    TY_Z3_DEV_IF_S& dev = entry->dev_if;
    // A repeated answer must not replace the list while descriptors are being matched to its
    // slots.
    if (dev.dev_status != Z3_DEV_WAIT_ENDPOINTS) {
        PR_DEBUG(" Waring: dev_status=%d.", dev.dev_status);
        return OPRT_OK;
    }
    dev.stepTime = join_now_s();
    // An empty list is accepted too. No descriptor can then find a slot, and the entry stays until
    // the discovery ends and the tick removes it.
    dev.ucEndNum = uint8_t(endpoints.size());
    std::ranges::copy(endpoints, dev.ucEnd.begin());
    dev.dev_status = Z3_DEV_WAIT_DESCRIPTORS;
    return OPRT_OK;
}

int dev_simple_desc_rsp_handle(const TAL_ZG_NEW_DEVICE_S& endpoint) {
    PR_DEBUG(" nodeEui64str = %s.", zb_eui64_text(endpoint.eui64).c_str());
    PR_DEBUG(" deviceId = 0x%x.", endpoint.device_id);
    PR_DEBUG(" nodeId = 0x%x.", endpoint.node_id);
    PR_DEBUG(" endpoint = 0x%x.", endpoint.endpoint);
    ENTRY* entry = find(endpoint.eui64);
    if (!entry) {
        PR_ERR(" Error:table is null.");
        return OPRT_COM_ERROR;
    }
    TY_Z3_DEV_IF_S& dev = entry->dev_if;
    if (dev.dev_status != Z3_DEV_WAIT_DESCRIPTORS) return OPRT_OK;

    // Descriptors may come in any order: the slot is the endpoint's place in the list of active
    // endpoints, and the same index is used for device id, profile and clusters.
    size_t slot = 0;
    for (; slot < dev.ucEndNum; ++slot) {
        PR_TRACE(" ucEndPoint = %x.", endpoint.endpoint);
        PR_TRACE(" sZ3TableTemp->dev_if.ucEnd[%d] = %x.", int(slot), dev.ucEnd[slot]);
        if (dev.ucEnd[slot] == endpoint.endpoint) break;
    }
    if (slot == dev.ucEndNum) {
        PR_ERR(" Error:don't suspport diffrent devid in the same device.");
        return OPRT_COM_ERROR;
    }
    join_step_begin(dev);
    dev.nodeId = endpoint.node_id;
    dev.devid[slot] = endpoint.device_id;
    dev.profileId[slot] = endpoint.profile_id;
    // Unused places become 0, the number of the Basic cluster; whoever walks these lists has to
    // allow for that.
    std::ranges::replace_copy(endpoint.clusters, dev.clusters[slot].begin(), ZB_NO_CLUSTER, 0);
    // Bits and not a counter, so a repeated descriptor doesn't count twice. With two endpoints,
    // slot 1 received twice leaves the mask at 2 and the count at 1; slot 0 then makes it 3, and
    // the step is complete.
    dev.sdMask = uint16_t(entry->described.set(slot).to_ulong());

    if (entry->described.count() < dev.ucEndNum) {
        PR_DEBUG(" Ssimple descriptor respones continue.");
    } else {
        PR_DEBUG(" Simple descriptor respones finish.");
        complete_descriptors(*entry);
    }
    return OPRT_OK;
}

int dev_reset_del_handle(const EUI64& eui64, bool app_deleted) {
    // Made from the address and not borrowed from the entry, so it outlives the deletion and can
    // still be reported. A removal that came from the app is not reported back.
    const std::string id = zb_eui64_text(eui64);
    PR_DEBUG("************ reset, del dev ***************");
    PR_NOTICE(" nodeEuistr = %s, app del: %s.", id.c_str(), app_deleted ? "true" : "false");
    PR_DEBUG(" Del dev table.");
    del_dev_z3_table(id);
    return app_deleted ? OPRT_OK : rori_gw_host_send_dev_removed(id, 0);
}

void dev_join_table_tick() {
    // Deleting a device calls back into the table, so it waits until after the walk.
    std::vector<Z3_DELETE_S> unannounced;
    for (auto next = dev_z3_table().begin(); next != dev_z3_table().end();) {
        // Moves on before the work, because the entry may be deleted below.
        ENTRY& entry = *next++;
        const std::string& id = entry.dev_if.nodeEuiStr;
        // The two checks exclude each other, so an entry that has just been deleted isn't looked
        // at again.
        if (plat_now_ms() >= step_due_ms(entry) && !step(entry)) {
            // Read before the deletion, as it decides how the end of the entry is reported.
            const bool is_announced = entry.dev_if.bindMsgState == Z3_BIND_MSG_SENT;
            (is_announced ? unsettled_announced : unsettled_cut_off)(entry.eui64);
            del_dev_z3_table(id);
        } else if (plat_now_ms() >= bind_msg_due_ms(entry) && !repeat_bind_msg(entry)) {
            unannounced.push_back({.id = id, .node_id = entry.dev_if.nodeId});
            del_dev_z3_table(id);
        }
    }
    // A leave that can't be sent has been logged.
    for (const Z3_DELETE_S& device : unannounced) (void)tal_zigbee_host_delete_device(0, device);
}

int64_t dev_join_next_deadline() {
    // Stays at INT64_MAX if the table is empty or no entry has a date. A result of 0 or in the
    // past means that the tick has work now. The dates come from the functions that the tick
    // itself tests, so waking at this time is enough.
    int64_t due_ms = INT64_MAX;
    for (const ENTRY& entry : dev_z3_table())
        due_ms = std::min({due_ms, step_due_ms(entry), bind_msg_due_ms(entry)});
    return due_ms;
}
