/*
 * Handles what the radio host tells about devices apart from their data: leaving, reset results,
 * rejoining, logs, link quality, routes and the device limit. Most functions stand alone and
 * change the registry or a device's link record, while work for the cloud is posted to another
 * queue. There are two kinds of leaving: `rori_z3_dev_leave` unbinds the device, and
 * `rori_z3_user_dev_leave_recv` merely changes whether a registered device is online. The reset
 * flag in the link record is shared with the handling of data frames, which drops a device's
 * frames while it is set.
 */
#include "rori_z3/frames/host_reports.h"

#include <algorithm>

#include "gw_cntl/dev_if.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/frames/entry.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/groups/membership.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/join/join.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/mcu.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/radio/link_quality.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/report/link_filter.h"
#include "rori_z3/z3_work.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr int64_t LEFT_REPEAT_MS = 5000;  // the host tells of one leave several times
constexpr int LOG_CODE_LEFT = 1000;
constexpr size_t LOG_RECORDS_MAX = 15;
constexpr int64_t REJOIN_FILTER_MS = 15'000;
constexpr uint8_t ROUTE_FOR_LQI_LOG = 0xFF;
constexpr int64_t COUNT_LOG_MS = 5000;

// Declared ahead because the timer in STATE_S is built with it, while its body starts that same
// timer.
void rori_z3_dev_cnt_print();

struct STATE_S {
    std::string left_id;  // these two only on "ty_z3_msg"
    int64_t left_ms = 0;
    Z3Timer count_log{rori_z3_dev_cnt_print};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int user_dev_leave(std::string_view dev_id) {
    const int ret = rori_z3_user_dev_leave(dev_id);
    if (ret != 0) PR_ERR("rori_z3_user_dev_leave err: %d", ret);
    return ret;
}

void log_left(const std::string& id) {
    STATE_S& st = state();
    const int64_t now = plat_now_ms();
    // A repeat doesn't move the time, so the window runs from the leave that was logged: after one
    // at 0 ms, a repeat at 3000 is dropped and one at 6000 is logged. Just one id is kept, so a
    // leave of another device in between ends the window.
    if (st.left_id == id && now - st.left_ms <= LEFT_REPEAT_MS) return;
    st.left_id = id;
    st.left_ms = now;
    (void)z3_cloud_post([id] { subdev_log_seq_record(id, 0, LOG_CODE_LEFT); });  // logs by itself
    PR_FLOW(zb_flow::gateway_rep_dev_off, 0, " [ devId:%s ]", id.c_str());
}

struct HOP_QUALITY_S {
    std::string id;
    uint8_t lqi;
};

// A log for the cloud's technicians: what can't be written is missing there.
void write_lqi_log(const std::vector<HOP_QUALITY_S>& hops) {
    (void)rori_z3_lqi_state_set(uni_time_get_posix(), 0);
    // Hops take the odd numbers, and the closing record takes the next one: with three hops these
    // are 1, 3 and 5, then 7.
    uint8_t record = 1;
    for (const HOP_QUALITY_S& hop : hops) {
        (void)rori_z3_lqi_query_set(hop.id, hop.lqi, record);
        record += 2;
    }
    PR_DEBUG("zigbee_LQI_rpt_end");
    (void)rori_z3_lqi_eui_get("z3_gw", record);
}

void rori_z3_dev_cnt_print() {
    PR_DEBUG("\n@@@@ current dev cnt = %d@@@@", rori_iot_ext_subdev_num());
    PR_DEBUG("gw_is_subdev_cnt_over_max = %d", rori_iot_ext_subdev_over_limit());
    // Each run starts the next one, which keeps the counts coming every five seconds.
    state().count_log.start(COUNT_LOG_MS);
}

}  // namespace

int rori_z3_dev_leave(std::string_view dev_id) {
    const std::string id(dev_id);
    PR_NOTICE("device %s leave", id.c_str());
    // User devices belong to the application and have no registry record, so they must be sorted
    // out before the lookup below would call them missing.
    if (rori_z3_user_dev_find(id)) {
        PR_DEBUG("user device: %s leave", id.c_str());
        return user_dev_leave(id);
    }
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) {
        PR_ERR("do not found device dev_id:%s", id.c_str());
        return OPRT_COM_ERROR;
    }
    if (rori_z3_uddd_is_group_sender(dev->uddd, dev->uddd2)) {
        PR_DEBUG("dev need broadcast del gid, dev:%s, uddd:0x%x, uddd2:0x%x", id.c_str(),
                 unsigned(dev->uddd), unsigned(dev->uddd2));
        (void)__gw_grpid_delete_by_devid(id, true);  // it may have had no groups
    }
    rori_z3_dev_forget_keys(*dev);
    (void)rori_z3_dev_info_sto_del(id);  // most have no record
    // This result is the one returned. A failure doesn't stop the clean-up of a bridge's list, and
    // failures in the other steps don't change what the caller gets.
    const int ret = rori_iot_gw_unbind_dev(id);
    if (ret != 0) PR_ERR("rori_iot_gw_unbind_dev err:%d", ret);
    if (rori_z3_uddd_is_bridge(dev->uddd)) (void)rori_reliable_trd_clean_list(id);  // only queues
    return ret;
}

void rori_z3_dev_leave_handle(const TY_APS_FRAME_S& frame) {
    const std::string id = zb_eui64_text(frame.eui64);
    (void)rori_zigbee_lc_dev_leave_notify(id);  // always 0
    (void)rori_z3_dev_leave(id);                // logs by itself
}

void rori_z3_user_dev_leave_recv(const Z3_LEFT_S& left) {
    // An id that doesn't parse as an address is dropped before anyone is notified.
    if (!rori_z3_is_started() || !z3_eui64_parse(left.id)) return;
    // A `deleted` of 1 is taken as online, and other values as offline.
    const bool is_online = left.deleted == 1;
    (void)(is_online ? rori_zigbee_lc_dev_online_notify(left.id)  // always 0
                     : rori_zigbee_lc_dev_offline_notify(left.id));
    if (rori_z3_user_dev_find(left.id)) {
        PR_DEBUG("user deive: %s local leave", left.id.c_str());
        (void)user_dev_leave(left.id);  // logged
        return;
    }
    rori_z3_grp_note_owing(left.id);  // it was reset, and may come back
    // The registry is updated just when the state differs from the known one. If the known state
    // can't be read, nothing is changed.
    if (bool was_online = false;
        gw_subdev_is_online(left.id, was_online) == 0 && was_online != is_online)
        (void)rori_iot_dev_online_stat_update(left.id, is_online, true);  // it may be gone by now
    log_left(left.id);
}

void rori_z3_leave_sent_recv(const Z3_LEAVE_SENT_S& sent) {
    const std::string text =
        "del_dev:" + zb_eui64_text(sent.eui64) + ",result:" + std::to_string(sent.result);
    PR_DEBUG("%s.", text.c_str());
    (void)log_seq_add_str_flush("zigbee", 1, LOG_SEQ_TEXT, text);  // it only explains afterwards
}

void rori_z3_reset_result_recv(const TY_APS_FRAME_S& frame) {
    PR_DEBUG("Recv reset factory result");
    const std::string id = zb_eui64_text(frame.eui64);
    if (!rori_z3_dev_del_unknown(id, false, false)) {
        PR_WARN("Join permit status is FALSE or gw is initing, so don't handle.");
        return;
    }
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) return;  // a user device
    // Noted before the result is looked at, because a reset that failed also shows that the device
    // is alive.
    rori_z3_dev_heard(id);
    // Both must hold: the answer is of the value kind, and its `sendMode` is 0. Otherwise the flag
    // stays set, and the next data frame causes another reset.
    const bool is_done = frame.cmdId == Z3_CMD_ID_VALUE && frame.sendMode == 0;
    if (!is_done || !rori_z3_uddd_has_reset_cmd(dev->uddd)) return;

    bool was_awaited = false;
    (void)subdev_link_update(id, [&](SUBDEV_LINK_S& link) {  // it may be gone by now
        // Read and cleared in one go, so a repeated result finds false and doesn't ask for the
        // state again.
        was_awaited = std::exchange(link.reset_flag, false);
    });
    if (!was_awaited) return;
    PR_DEBUG("dev[%s] reset flag clear", id.c_str());
    // Data frames were dropped while the flag was set, so the current state has to be asked for.
    const int ret = rori_Z3_GetDevStatusPro_process(id, dev->uddd);
    if (ret < 0) PR_ERR("rori_Z3_GetDevStatusPro_process err:%d", ret);
}

// What it reports now is its state, and no event.
void rori_z3_dev_rejoin_recv(const EUI64& eui64) {
    PR_DEBUG("sub-dev rejoin, restart filterlink");
    // Extended before the refresh is requested, so that the reports it brings fall within the 15
    // seconds.
    filterlink_extend(REJOIN_FILTER_MS);
    // All three log by themselves.
    (void)rori_z3_dev_dp_refresh_add(eui64);
    (void)z3_work_post([eui64] { (void)rori_reliable_mcu_ver_check(eui64); });
}

// The id goes with the last record, and ends the entry.
void rori_z3_log_seq_recv(const Z3_DEVICE_LOG_S& log) {
    // Records beyond the fifteenth are dropped. The last one passed on is therefore chosen by this
    // count and not by the size of the list.
    const size_t count = std::min(log.records.size(), LOG_RECORDS_MAX);
    // An empty log still needs a call with the id, or its entry would not be ended.
    if (count == 0) subdev_log_seq_record(log.id, 0, 0);
    for (size_t i = 0; i < count; ++i) {
        const Z3_DEVICE_LOG_S::RECORD_S& record = log.records[i];
        PR_DEBUG("cnt:%zu, uint_len:%d, i:%zu", log.records.size(), int(log.record_size), i);
        PR_DEBUG("tmp_time:%u, tmp_code:%d", unsigned(record.time), int(record.code));
        // Three records go out with the ids "", "" and the device's own.
        subdev_log_seq_record(i + 1 == count ? log.id : "", record.time, record.code);
    }
}

void rori_z3_neighbor_info_recv(const Z3_LINK_QUALITY_S& heard) {
    PR_DEBUG("Recv EUI64=%s, nodeID=%04X, RSSI=%d, LQI=%d, fNodeID=%04X",
             uni_printable(heard.id).c_str(), heard.node_id, heard.rssi, heard.lqi,
             heard.parent_node_id);
    // The parent isn't stored here, though it is logged: `rori_z3_route_path_recv` sets it from
    // the route.
    const int ret = subdev_link_update(heard.id, [&](SUBDEV_LINK_S& link) {
        link.node_id = heard.node_id;
        link.rssi = heard.rssi;
        link.lqi = heard.lqi;
    });
    // An id that matches no device may hold odd characters, so it is made printable first.
    if (ret != 0)
        PR_ERR("Failed to find dev:%s", uni_printable(heard.id).c_str());
    else
        PR_DEBUG("set EUI64=%s/%04X,fNodeID=%04X, RSSI=%d, LQI=%d ", heard.id.c_str(),
                 heard.node_id, heard.parent_node_id, heard.rssi, heard.lqi);
}

void rori_z3_route_path_recv(const Z3_ROUTE_S& route) {
    const std::vector<Z3_ROUTE_S::HOP_S>& hops = route.hops;
    PR_DEBUG("receive route table index[%d/%d] with %zu nodes", route.index, route.total,
             hops.size());
    std::vector<HOP_QUALITY_S> qualities;
    // The last entry is neither updated nor named as a parent. With A, B and G, A gets B as its
    // parent, B gets an empty one, and G is left out. Adding to `i` instead of subtracting from
    // the size keeps an empty list from wrapping.
    for (size_t i = 0; i + 1 < hops.size(); ++i) {
        const std::string& id = hops[i].id;
        const Z3_ROUTE_S::HOP_S parent = i + 2 < hops.size() ? hops[i + 1] : Z3_ROUTE_S::HOP_S{};
        const int ret = subdev_link_update(id, [&](SUBDEV_LINK_S& link) {
            link.parent_node_id = parent.node_id;
            link.parent_id = parent.id;
            // The quality is picked up while the record is at hand, so the log needs no second
            // lookup.
            qualities.push_back({id, link.lqi});
        });
        // One unknown hop ends the work: hops before it keep their new parents, later ones aren't
        // touched, and no quality log is written.
        if (ret != 0) {
            PR_ERR("!!ERROR!!:Failed to find dev:%s", uni_printable(id).c_str());
            return;
        }
        PR_DEBUG(">>>>Set node %s father node=%s sid=%x", id.c_str(),
                 uni_printable(parent.id).c_str(), parent.node_id);
    }
    // The list is captured by copy, because the posted job may run after this function has
    // returned.
    if (route.index == ROUTE_FOR_LQI_LOG && !qualities.empty())
        (void)z3_cloud_post([qualities] { write_lqi_log(qualities); });  // logs by itself
}

void rori_z3_route_eui_pkg_recv(const Z3_NODE_LIST_S& package) {
    // The index counts from 0, so the first of three packages is logged as 1/3.
    PR_DEBUG("receive route table eui64info index[%d/%d] with [%zu/%d] nodes", package.index + 1,
             package.packages, package.nodes.size(), package.total);
    (void)rori_z3_lqi_route_pkg_recv(package);  // logs by itself
}

void rori_z3_dev_limit_recv(uint8_t max_devices) {
    PR_DEBUG("sub-device max cnt set = %d", max_devices);
    (void)rori_iot_ext_subdev_limit_set(max_devices);  // the next count shows it
    // Sets the count log going; from then on it restarts itself.
    state().count_log.start(COUNT_LOG_MS);
}
