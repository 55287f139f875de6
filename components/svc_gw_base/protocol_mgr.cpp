#include "svc_gw_base/protocol_mgr.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_model.h"
#include "svc_gw_base/needs.h"

namespace {

constexpr size_t USER_DP_MAX = 5;
constexpr int OPRT_TOO_MANY = -22;
constexpr int NOTICE_NOT_TAKEN = 1;  // the manager has no callback for it

using MANAGER_PTR = std::shared_ptr<const ZIGBEE_CBS_S>;  // complete before anybody sees it

struct NODE_S {
    uint8_t type;
    MANAGER_PTR cbs;
};

struct STATE_S {
    std::mutex mtx;                    // guards everything below
    std::vector<GW_DP_CBS_S> user_dp;  // in the order of registration, as are the managers
    std::vector<NODE_S> managers;
    // Of devices that a comparison with the cloud's list has dropped.
    std::map<std::string, MANAGER_PTR, std::less<>> let_go;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- who is asked

std::vector<GW_DP_CBS_S> user_dp_sets() {
    const std::lock_guard lock(state().mtx);
    return state().user_dp;
}

std::vector<NODE_S> managers() {
    const std::lock_guard lock(state().mtx);
    return state().managers;
}

MANAGER_PTR manager_of_type(uint8_t type) {
    const std::lock_guard lock(state().mtx);
    const auto& nodes = state().managers;
    const auto it = std::ranges::find(nodes, type, &NODE_S::type);
    return it == nodes.end() ? nullptr : it->cbs;
}

MANAGER_PTR manager_of(std::string_view dev_id) {
    if (dev_id.empty()) return nullptr;
    const auto dev = rori_iot_get_dev_if(dev_id);
    return dev ? manager_of_type(dev->tp) : nullptr;
}

int register_manager(const ZIGBEE_CBS_S& cbs, uint8_t type) {
    auto complete = std::make_shared<const ZIGBEE_CBS_S>(cbs);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto it = std::ranges::find(st.managers, type, &NODE_S::type);
    const bool known = it != st.managers.end();
    if (known)
        it->cbs.swap(complete);  // the old one is released after the lock
    else
        st.managers.push_back({type, std::move(complete)});
    lock.unlock();
    PR_DEBUG("user device(type=%d) manager service %s.", type, known ? "replace" : "add");
    return OPRT_OK;
}

// --- commands and queries

// The same slot for one kind of command at both receivers.
template <class CMD>
void dispatch(const CMD& cmd, std::function<void(const CMD&)> GW_DP_CBS_S::*own_slot,
              std::function<void(const CMD&)> ZIGBEE_CBS_S::*manager_slot) {
    if (!gw_is_self_dev_id(cmd.cid)) {
        const auto manager = manager_of(cmd.cid);
        if (manager && (*manager).*manager_slot) ((*manager).*manager_slot)(cmd);
        return;
    }
    CMD own = cmd;
    own.cid.clear();  // queries carry the gateway's own id
    for (const auto& set : user_dp_sets())
        if (set.*own_slot) (set.*own_slot)(own);
}

void on_obj_cmd(const SF_OBJ_CMD_S& cmd) {
    dispatch(cmd, &GW_DP_CBS_S::obj_cmd_cb, &ZIGBEE_CBS_S::dev_obj_cmd);
}

void on_raw_cmd(const SF_RAW_CMD_S& cmd) {
    dispatch(cmd, &GW_DP_CBS_S::raw_cmd_cb, &ZIGBEE_CBS_S::dev_raw_cmd);
}

void on_dp_query(const SF_DP_QUERY_S& query) {
    dispatch(query, &GW_DP_CBS_S::dp_query_cb, &ZIGBEE_CBS_S::dev_dp_query);
}

// --- what happens to a device

template <class DATA>
void publish(const GwEvent<DATA>& event, const DATA& data) {
    const int ret = gw_event_publish(event, data);
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
}

void publish_operation(std::string_view dev_id, GW_SUB_OPT_E operation) {
    const GW_SUB_OPT_S done = {std::string(dev_id), operation};
    publish(GW_EVT_SUB_OPT_STAT, done);
}

int on_upgrade(std::string_view dev_id, const FW_UG_S& info) {
    const auto manager = manager_of(dev_id);
    if (!manager) return OPRT_INVALID_PARM;
    return manager->dev_upgrade ? manager->dev_upgrade(dev_id, info) : OPRT_NOT_SUPPORTED;
}

void on_reset(std::string_view dev_id, int type) {
    const auto manager = manager_of(dev_id);
    if (!manager) return;
    if (manager->dev_reset) manager->dev_reset(dev_id, type);
    if (type == 0) publish_operation(dev_id, GW_SUB_RESET);
}

// The cloud takes a device off its list and says so. When the gateway compares the list
// first, the manager only lets go of the device, and has still to send it away.
MANAGER_PTR manager_for_deletion(std::string_view dev_id, int type) {
    const auto manager = manager_of(dev_id);
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (type != 0 && manager) st.let_go.insert_or_assign(std::string(dev_id), manager);
    if (type != 0) return manager;
    const auto let_go = st.let_go.extract(std::string(dev_id));
    return manager || !let_go ? manager : let_go.mapped();
}

void on_delete(std::string_view dev_id, int type) {
    const auto manager = manager_for_deletion(dev_id, type);
    if (!manager) return;
    if (manager->dev_del) manager->dev_del(dev_id, type);
    publish_operation(dev_id, type == 0 ? GW_SUB_DELETED : GW_SUB_DELETED_BY_SYNC);
}

int on_bind_result(std::string_view dev_id, int result) {
    const auto manager = manager_of(dev_id);
    if (!manager) return OPRT_OK;
    if (manager->dev_bind_ifm) manager->dev_bind_ifm(dev_id, result);
    publish_operation(dev_id, result == 0 ? GW_SUB_BOUND : GW_SUB_BIND_FAILED);
    return OPRT_OK;
}

int on_group(int action, std::string_view dev_id, std::string_view group_id) {
    const auto manager = manager_of(dev_id);
    if (!manager) return OPRT_INVALID_PARM;
    return manager->dev_grp_op ? manager->dev_grp_op(action, dev_id, group_id) : OPRT_NOT_SUPPORTED;
}

int on_scene(int action, std::string_view dev_id, std::string_view group_id,
             std::string_view scene_id) {
    auto manager = manager_of(dev_id);
    if (!manager) manager = manager_of_type(DEV_TYPE_ZIGBEE);  // scenes of all devices at once
    if (!manager) return OPRT_INVALID_PARM;
    if (!manager->dev_scene_op) return OPRT_NOT_SUPPORTED;
    return manager->dev_scene_op(action, dev_id, group_id, scene_id);
}

int on_mesh_moved(std::string_view dev_id) {
    const auto manager = manager_of(dev_id);
    if (!manager) return OPRT_OK;
    return manager->dev_mesh_moved ? manager->dev_mesh_moved(dev_id) : NOTICE_NOT_TAKEN;
}

int on_wakeup(std::string_view dev_id, uint32_t seconds) {
    const auto manager = manager_of(dev_id);
    if (!manager) return OPRT_OK;
    return manager->dev_wakeup ? manager->dev_wakeup(dev_id, seconds) : NOTICE_NOT_TAKEN;
}

int on_cloud_notice(std::string_view json) {
    const auto manager = manager_of_type(DEV_TYPE_BT);
    if (!manager) return OPRT_OK;
    return manager->cloud_notice ? manager->cloud_notice(json) : NOTICE_NOT_TAKEN;
}

// --- joining

// Nobody smuggles a device in while the alarm system is armed.
bool alarm_forbids_joining() {
    HOME_SECURITY_ALARM_INFO_S info;
    const int ret = rori_iot_home_secruity_get_alarm_info(info);
    if (ret != OPRT_OK) {
        PR_ERR("rori_iot_home_secruity_get_alarm_info err:%d", ret);
        return true;
    }
    const bool disarmed = info.alarm_mode.empty() || info.alarm_mode == "0";
    if (disarmed && info.alarm_status != 1 && info.alarm_flag != 1) return false;
    PR_WARN("security mode, no permit dev add");
    return true;
}

int on_permit_join(uint8_t type, bool permit, uint32_t timeout_s) {
    if (permit && alarm_forbids_joining()) return 0;
    for (const auto& node : managers())
        if (node.cbs->dev_add_permit) (void)node.cbs->dev_add_permit(type, permit, timeout_s);
    const GW_PERMIT_STAT_S stat = {type, permit, timeout_s};
    publish(GW_EVT_ADD_PERMIT_STAT, stat);
    return 1;
}

// --- commands of this program

JSON_PTR enum_to_json(const SF_OBJ_CMD_S& cmd, const OBJ_DP_S& dp) {
    const auto cntl = get_dev_dp_cntl(cmd.cid, dp.dpid);
    if (!cntl) {
        PR_ERR("dpid %d not found", dp.dpid);
        return nullptr;
    }
    const auto& names = cntl->schema->names;
    if (dp.value.dp_enum >= names.size()) {
        PR_ERR("dp enum value not match, dp_enum: %u, enum cnt: %zu", unsigned(dp.value.dp_enum),
               names.size());
        return nullptr;
    }
    return JSON_PTR(cJSON_CreateString(names[dp.value.dp_enum].c_str()));
}

JSON_PTR value_to_json(const SF_OBJ_CMD_S& cmd, const OBJ_DP_S& dp) {
    switch (dp.type) {
        case PROP_BOOL:
            return JSON_PTR(cJSON_CreateBool(dp.value.dp_bool != 0));
        case PROP_VALUE:
            return JSON_PTR(cJSON_CreateNumber(dp.value.dp_value));
        case PROP_STR:
            return JSON_PTR(cJSON_CreateString(dp.value.dp_str.c_str()));
        case PROP_ENUM:
            return enum_to_json(cmd, dp);
        case PROP_BITMAP:
            return JSON_PTR(cJSON_CreateNumber(dp.value.dp_bitmap));
        default:
            return nullptr;  // structs and arrays have no form here
    }
}

// {"cid":"d1","dps":{"1":true,"2":300}}
JSON_PTR command_to_json(const SF_OBJ_CMD_S& cmd) {
    JSON_PTR root(cJSON_CreateObject());
    if (!cmd.cid.empty()) cJSON_AddStringToObject(root.get(), "cid", cmd.cid.c_str());
    cJSON* dps = cJSON_AddObjectToObject(root.get(), "dps");
    for (const auto& dp : cmd.dps) {
        JSON_PTR value = value_to_json(cmd, dp);
        if (value) cJSON_AddItemToObject(dps, std::to_string(dp.dpid).c_str(), value.release());
    }
    return root;
}

}  // namespace

int rori_gw_user_dp_reg(const GW_DP_CBS_S& cbs) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (st.user_dp.size() < USER_DP_MAX) {
            st.user_dp.push_back(cbs);
            return OPRT_OK;
        }
    }
    PR_WARN("out of range, max: %zu", USER_DP_MAX);
    return OPRT_TOO_MANY;
}

int rori_subdev_zigbee_type_reg(const ZIGBEE_CBS_S& cbs) {
    PR_DEBUG("zigbee gateway service support.");
    return register_manager(cbs, DEV_TYPE_ZIGBEE);
}

int rori_subdev_user_dev_type_reg(const GW_USER_DEV_CBS_S& cbs, uint8_t type) {
    if (type < DEV_TYPE_USER_MIN || type > DEV_TYPE_USER_MAX) {
        PR_ERR("not support this user device type = %d", type);
        return OPRT_INVALID_PARM;
    }
    return register_manager(cbs, type);
}

int rori_iot_send_local_obj_cmd(const SF_OBJ_CMD_S& cmd, int mode) {
    PR_DEBUG("send obj cmd in local");
    if (mode != 0) return send_gw_dev_cmd(DP_CMD_LAN, command_to_json(cmd));
    on_obj_cmd(cmd);
    return OPRT_OK;
}

GW_SUBDEV_MGR_CBS_S protocol_mgr_subdev_cbs() {
    return {.dev_add_permit = on_permit_join,
            .dev_del = on_delete,
            .gw_dev_grp_cb = on_group,
            .gw_dev_scene_cb = on_scene,
            .dev_bind_ifm = on_bind_result,
            .topo_address = {},
            .dev_mesh_moved = on_mesh_moved,
            .dev_wakeup = on_wakeup,
            .cloud_notice = on_cloud_notice,
            .dev_bind_virtual = {}};
}

void protocol_mgr_fill_iot_cbs(GW_IOT_CBS_S& cbs) {
    cbs.obj_cmd_cb = on_obj_cmd;
    cbs.raw_cmd_cb = on_raw_cmd;
    cbs.dp_query_cb = on_dp_query;
    cbs.dev_upgrade_cb = on_upgrade;
    cbs.dev_reset_cb = on_reset;
}

void protocol_mgr_hb_query(std::string_view dev_id) {
    const auto manager = manager_of(dev_id);
    if (manager && manager->dev_hb_query) manager->dev_hb_query(dev_id);
}

void protocol_mgr_fake_off(int value, std::string_view dev_id) {
    const GW_DEV_STAT_S stat = {std::string(dev_id), uint32_t(value)};
    publish(GW_EVT_DEV_FAKE_OFF, stat);
}

void protocol_mgr_online(std::string_view dev_id, bool online) {
    const auto manager = manager_of(dev_id);
    if (!manager) return;
    if (manager->dev_online_stat) manager->dev_online_stat(dev_id, online);
    const GW_DEV_STAT_S stat = {std::string(dev_id), online};
    publish(GW_EVT_DEV_ONLINE, stat);
}
