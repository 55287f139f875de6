/*
 * Carries reports and reachability from the LAN service to the receiving side of the mirror, and
 * tells the service which ids to watch. Its callbacks are registered once the gateway's base runs;
 * events about syncs, fetched values and changed devices then keep the watched set and the online
 * states up to date. A sub-device's state comes from what the service knows of it, and is derived
 * from its gateway only when that is unknown. Devices that come within reach are asked for their
 * values.
 */
#include "svc_ctrl_center/traffic/lan.h"

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "lan_device/rori_lan_dev.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/views.h"
#include "svc_ctrl_center/traffic/receive.h"

namespace {

// The action goes into the command as a template argument of on_dps, so one function serves both
// the reports and the answers to queries.
constexpr uint8_t ACTION_REPORT = 0;
constexpr uint8_t ACTION_ANSWER = 1;

TY_CTRL_ONLINE_CODE_E sub_dev_code(std::string_view gw_id, std::string_view node_id,
                                   TY_CTRL_ONLINE_CODE_E otherwise) {
    LAN_SUBDEV_STATE_E state = LAN_SUBDEV_UNKNOWN;
    // A failed query counts like an unknown state: the caller's fallback is used in both cases.
    if (rori_lan_subdev_online_query(gw_id, node_id, state) || state == LAN_SUBDEV_UNKNOWN)
        return otherwise;
    return state == LAN_SUBDEV_ONLINE ? CTRL_ONLINE : CTRL_OFFLINE;
}

// `available`: the device itself, or the gateway before it.
TY_CTRL_ONLINE_CODE_E lan_code(const RORI_DEV_DATA_S& dev, bool available) {
    // For a device of its own, `available` decides. For a sub-device it only picks the fallback:
    // if its state is unknown, a reachable gateway makes it assumed online, and an unreachable one
    // leaves it unknown, not offline.
    if (!dev.is_sub) return available ? CTRL_ONLINE : CTRL_OFFLINE;
    return sub_dev_code(dev.communicate, dev.dev_if.node_id,
                        available ? CTRL_ONLINE_ASSUMED : CTRL_ONLINE_UNKNOWN);
}

// Remotes have none, and those of an unplugged device say nothing.
void ask_for_values(const RORI_DEV_DATA_S& dev) {
    // With `true` only a sub-device that is known to be offline is passed over; one that is merely
    // assumed online is still asked.
    if (dev.ir_ctrl.is_ir || lan_code(dev, true) == CTRL_OFFLINE) return;
    LOG_CALL(rori_lan_dev_dp_query(dev.communicate, dev.dev_if.node_id));
}

bool is_on_lan(const RORI_DEV_DATA_S& dev) {
    // The panel's own devices don't count, and the id that carries the traffic must be in the
    // service's list.
    return !dev.communicate.empty() && !rori_ctrl_is_local_gw(dev.communicate) &&
           rori_lan_dev_list_find(dev.communicate) == OPRT_OK;
}

// A sync may bring devices that the LAN has reached already. The service won't tell of them
// again, and they would go offline with the cloud. On "cc_frame", so that a loss comes after it.
void note_reached_devices() {
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs())
        if (is_on_lan(*dev))
            __dev_online_process(
                {CTRL_CHANNEL_LAN, dev->dev_if.id, lan_code(*dev, true), CTRL_ONLINE_LAN_NEW_DEV});
}

// --- what the service calls

template <uint8_t ACTION>
void on_dps(const std::string& dev_id, const std::string& dp_json) {
    JSON_PTR report = ctrl_parse(dp_json);
    if (!report) {
        PR_ERR("dev_virt_id:%s ty_cJSON_Parse err", uni_printable(dev_id).c_str());
        return;
    }
    // Must be read first: the braces below are evaluated from left to right, so the report would
    // already have been moved away when the time is needed.
    const uint32_t time = ctrl_time(report.get());
    if (const int ret =
            rori_ctrl_recv_cmd({CTRL_CHANNEL_LAN, ACTION, dev_id, std::move(report), time}))
        PR_ERR("dev_virt_id:%s rori_ctrl_recv_cmd err:%d dp_value:%s",
               uni_printable(dev_id).c_str(), ret, json_shown(dp_json).c_str());
}

void on_available(const std::string& lan_id, bool available) {
    PR_DEBUG("dev:%s lan avail:%d", uni_printable(lan_id).c_str(), available);
    // The id may be that of a gateway, so the news goes to all devices behind it. Their states are
    // handed over in a loop of their own, before the first of them is asked for values.
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs_behind(lan_id))
        LOG_CALL(rori_ctrl_recv_dev_lan_online(
            {CTRL_CHANNEL_LAN, dev->dev_if.id, lan_code(*dev, available), CTRL_ONLINE_LAN_DEV}));
    if (!available || rori_ctrl_is_local_gw(lan_id)) return;
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs_behind(lan_id)) ask_for_values(*dev);
}

void on_sub_devs(const std::string& gw_id, const LAN_ID_SET& online, const LAN_ID_SET& offline) {
    // All nodes of one call travel in a single command, the online ones first.
    TY_CTRL_MUL_ONLINE_CMD_S cmd = {CTRL_CHANNEL_LAN, CTRL_ONLINE_LAN_SUB_DEV};
    for (const std::string& node_id : online) cmd.add_node(gw_id, node_id, CTRL_ONLINE);
    for (const std::string& node_id : offline) cmd.add_node(gw_id, node_id, CTRL_OFFLINE);
    LOG_CALL(rori_ctrl_recv_dev_mul_online(std::move(cmd)));
    // The panel's own sub-devices aren't queried over the LAN.
    if (rori_ctrl_is_local_gw(gw_id)) return;
    // They have come back, and nobody asked them when the gateway did.
    for (const std::string& node_id : online) LOG_CALL(rori_lan_dev_dp_query(gw_id, node_id));
}

int get_con_info(const std::string& dev_id, LAN_DEV_CON_INFO_S& info) {
    // The service gets key and version from the mirror each time it asks, so nothing has to be
    // updated here when they change.
    return rori_ctrl_get_key_and_cardver(dev_id, info.local_key, info.cad_version);
}

// --- events

int __rori_ctrl_lan_dev_start() {
    LOG_CALL(rori_lan_reg_dp_report_cb(on_dps<ACTION_REPORT>));
    LOG_CALL(rori_lan_reg_dp_query_rsp_cb(on_dps<ACTION_ANSWER>));
    LOG_CALL(rori_lan_reg_dev_online_cb(on_available));
    LOG_CALL(rori_lan_dev_reg_get_con_info_cb(get_con_info));
    LOG_CALL(rori_lan_reg_subdev_online_cb(on_sub_devs));
    // Comes last, so that the callbacks are in place before the devices are watched. The results
    // of these calls don't stop the start.
    LOG_CALL(rori_ctrl_lan_watch_set());
    return OPRT_OK;
}

int __rori_ctrl_lan_dev_sync(void* data) {
    // Other stages of a sync are ignored, as the list of devices is complete only at the end. The
    // watched set is renewed before the reached devices are noted.
    if (!data || *static_cast<const uint8_t*>(data) != TY_CTRL_SYNC_FINISH) return OPRT_OK;
    LOG_CALL(rori_ctrl_lan_watch_set());
    LOG_CALL(ctrl_frame_post(note_reached_devices));
    return OPRT_OK;
}

// The cloud's values may be older than what the LAN has told: a gateway that has lost the
// cloud still reports here.
int on_fetched_values(void* data) {
    const auto* id = static_cast<const std::string*>(data);
    // Without an id the values of all devices were fetched, so each one on the LAN is asked.
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs())
        if ((!id || *id == dev->dev_if.id) && is_on_lan(*dev)) ask_for_values(*dev);
    return OPRT_OK;
}

int __rori_ctrl_lan_dev_change(void* data) {
    // The set is renewed for every kind of change, also for a removal, which needs nothing more.
    // Only an added device goes on to get a first state.
    const int ret = rori_ctrl_lan_watch_set();
    if (ret != OPRT_OK) return ret == OPRT_NOT_SUPPORTED ? OPRT_OK : ret;  // no service runs
    const auto* change = static_cast<const TY_CTRL_DEV_CHANGE_S*>(data);
    if (!change) return OPRT_INVALID_PARM;
    if (change->kind != TY_CTRL_DEV_ADD) return OPRT_OK;

    TY_CTRL_ONLINE_CODE_E code = CTRL_ONLINE_UNKNOWN;
    std::string gw_id;
    std::string node_id;
    // If the service says nothing of the node, a gateway in its list gives assumed online and one
    // that isn't there gives unknown. Unknown is also sent when the ids can't be found.
    if (rori_ctrl_center_get_dev_communicate_and_cid(change->dev_id, gw_id, node_id) == OPRT_OK)
        code = sub_dev_code(gw_id, node_id,
                            rori_lan_dev_list_find(gw_id) == OPRT_OK ? CTRL_ONLINE_ASSUMED : code);
    return rori_ctrl_recv_dev_lan_online(
        {CTRL_CHANNEL_LAN, change->dev_id, code, CTRL_ONLINE_LAN_NEW_DEV});
}

}  // namespace

int rori_ctrl_lan_dev_init() {
    constexpr std::pair<const char*, int (*)(void*)> EVENTS[] = {
        {TY_EVENT_CC_SYNC, __rori_ctrl_lan_dev_sync},
        {TY_EVENT_CC_DP_SYNC, on_fetched_values},
        {TY_EVENT_CC_DEV_CHANGE, __rori_ctrl_lan_dev_change},
    };
    // The first failure ends the loop and is returned; subscriptions made before it remain.
    for (const auto& [name, handler] : EVENTS) {
        const int ret = ty_subscribe_event(name, "ctrl_center_lan", handler);
        if (ret == OPRT_OK) continue;
        PR_ERR("call ty_subscribe_event(%s) return %d", name, ret);
        return ret;
    }
    return GW_EVT_GW_BASE_RUN.listen("ctrl_center_lan", __rori_ctrl_lan_dev_start);
}

int rori_ctrl_lan_watch_set() {
    const std::string own_id = get_gw_dev_id();
    if (own_id.empty()) {
        PR_ERR("get_gw_dev_cntl ");
        return OPRT_COM_ERROR;
    }
    LAN_ID_SET ids;
    // The set is built anew from the mirror at each call. A gateway with ten sub-devices enters it
    // once, since they all carry its id as the way to reach them.
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs())
        if (!dev->communicate.empty() && dev->communicate != own_id) ids.insert(dev->communicate);
    return rori_lan_watch_dev_dp_set(ids);
}

int rori_ctrl_lan_scene_exe(std::string_view dev_id, std::string_view group_id,
                            std::string_view scene_id) {
    return rori_lan_dev_scene_exe(dev_id, group_id, scene_id);
}
