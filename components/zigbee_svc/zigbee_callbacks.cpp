#include "zigbee_svc/zigbee_callbacks.h"

#include <atomic>
#include <cstdlib>
#include <mutex>
#include <optional>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "rori_z3/basic_commands.h"
#include "rori_z3/command/data_down.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/command/window.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/firmware/firmware_download.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/groups/membership.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/join/join.h"
#include "rori_z3/models/describe.h"
#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/needs/start.h"
#include "rori_z3/network/start.h"
#include "rori_z3/network_state.h"
#include "rori_z3/radio/radio.h"
#include "runtime/log_call.h"
#include "runtime/tal_os.h"
#include "storage/rori_ws_db.h"
#include "subdev/services/subdev_data_cache.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/needs.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/devices/zigbee_data_query.h"
#include "zigbee_svc/locks/rori_encrypt.h"
#include "zigbee_svc/master_only/rori_zigbee_smb_set.h"
#include "zigbee_svc/needs.h"
#include "zigbee_svc/reliable/rori_reliable.h"
#include "zigbee_svc/reliable/rori_reliable_trd_dev.h"
#include "zigbee_svc/zigbee_cloud.h"
#include "zigbee_svc/zigbee_mgr.h"

namespace {

// --- the manager's slots

constexpr int GWDEV_DELTYPE_SYNC = 1;  // the cloud just doesn't know the device
constexpr size_t CHILD_ID_MIN = 20;    // of a device behind a bridge
enum { ACTION_ADD = 0, ACTION_REMOVE = 1, ACTION_RUN = 2 };

bool dev_add_permit(uint8_t type, bool permit, uint32_t timeout_s) {
    PR_DEBUG("tp: %d timeout: %u", type, timeout_s);
    const int ret = rori_z3_PermitJoin(type, permit, timeout_s);
    if (ret != 0) PR_ERR("rori_z3_PermitJoin err:%d", ret);
    return ret == 0;
}

void send_away(std::string_view id) {
    if (const int ret = rori_z3_dev_del(id); ret != 0) PR_ERR("rori z3 dev del err:%d", ret);
}

// This slot and the next are called on threads that all share.
void dev_del(std::string_view id, int type) {
    const Z3NoPause no_pause;
    if (id.empty())
        PR_ERR("invalid parm");
    else if (type == GWDEV_DELTYPE_SYNC)
        PR_WARN("GWDEV_DELTYPE_SYNC dont del %s", std::string(id).c_str());
    else
        send_away(id);
}

void dev_reset(std::string_view dev_id, int type) {
    const Z3NoPause no_pause;
    const std::string id(dev_id);
    PR_DEBUG("device reset:%s,reset type:%d", id.c_str(), type);
    rori_z3_grp_restore_cancel(id);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) {
        PR_ERR("Don't found device dev_id:%s, in reset factory process", id.c_str());
    } else if (rori_z3_uddd_has_reset_cmd(dev->uddd)) {
        PR_DEBUG("dev[%s] enter reset factory", id.c_str());
        if (const int ret = rori_z3_dev_reset(*dev, type); ret != 0)
            PR_ERR("dev reset failed :%d", ret);
    } else if (type == 0) {
        PR_DEBUG("dev[%s] enter device del", id.c_str());
        if (rori_z3_is_qandor_dev(dev->uddd)) rori_z3_qandor_dev_reset_write(*dev);
        send_away(id);
    }
}

void dev_bind_ifm(std::string_view id, int result) {
    if (id.empty()) {
        PR_ERR("invalid parm");
        return;
    }
    const bool is_child = id.size() >= CHILD_ID_MIN && rori_reliable_trd_dev_match(id, result) != 0;
    const bool bound = !is_child && result == 0;
    if (bound) LOG_CALL(rori_z3_dev_bind_inform(id));
    if (const auto& set_stat = zigbee_subdev_dp_cache_get_ops().set_stat)
        LOG_CALL(set_stat(id, bound ? SUBDEV_CACHE_DELIVER : SUBDEV_CACHE_DROP));
}

// The engine sees a failure of these by the missing report.
void dev_obj_cmd(const SF_OBJ_CMD_S& cmd) {
    PR_DEBUG("dev obj dp.");
    (void)rori_z3_dev_data_down(cmd.cid, {.obj = &cmd});
}

void dev_raw_cmd(const SF_RAW_CMD_S& cmd) {
    PR_DEBUG("dev raw dp.");
    (void)rori_z3_dev_data_down(cmd.cid, {.raw = &cmd});
}

void dev_dp_query(const SF_DP_QUERY_S& query) {
    PR_DEBUG("Rev DP Query Cmd");
    (void)zigbee_dev_dp_query(query);
}

int dev_wakeup(std::string_view id, uint32_t seconds) {
    PR_DEBUG("wake up dev:%s , for %u s.", std::string(id).c_str(), seconds);
    return rori_z3_dev_wakeup(id);
}

int unknown_action() {
    PR_ERR("value err");
    return OPRT_INVALID_PARM;
}

int logged(int action, int ret) {
    if (ret != 0) PR_ERR("action<%d> err:%d", action, ret);
    return ret;
}

int dev_grp_op(int action, std::string_view id, std::string_view group_id) {
    const std::string group(group_id);
    PR_DEBUG("action:%d dev_id:%s grp_id:%s", action, std::string(id).c_str(), group.c_str());
    const bool by_index = std::strtol(group.c_str(), nullptr, 10) > Z3_PLAIN_GROUP_MAX;
    if (action == ACTION_ADD)
        return logged(action,
                      (by_index ? gw_adapter_grp_add_by_index : gw_adapter_grp_add)(id, group));
    if (action == ACTION_REMOVE)
        return logged(action,
                      (by_index ? gw_adapter_grp_del_by_index : gw_adapter_grp_del)(id, group));
    return unknown_action();
}

int dev_scene_op(int action, std::string_view id, std::string_view group, std::string_view scene) {
    PR_DEBUG("action:%d dev_id:%s grp_id:%s sce_id:%s", action, std::string(id).c_str(),
             std::string(group).c_str(), std::string(scene).c_str());
    if (action == ACTION_ADD) return logged(action, gw_adapter_sce_add(id, group, scene));
    if (action == ACTION_REMOVE) return logged(action, gw_adapter_sce_del(id, group, scene));
    if (action == ACTION_RUN)
        return logged(action, rori_z3_scene_del_all("FFFFFFFFFFFFFFFF", group, scene));
    return unknown_action();
}

// The devices behind a bridge are online when it is.
void dev_online_stat(std::string_view id, bool online) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) {
        PR_ERR("do not found device dev_id:%s", std::string(id).c_str());
        return;
    }
    if (rori_z3_uddd_kind(dev->uddd) != Z3_KIND_BRIDGED || (dev->uddd & UDDD_SUBTYPE_BIT7)) return;
    PR_DEBUG("dev_id:%s, stat:%d", dev->id.c_str(), online);
    rori_reliable_trd_father_online_update(id, online);
}

// --- resets

constexpr int REASON_REPLACEMENT = 12;
constexpr uint32_t DELETE_PAUSE_MS = 1;
constexpr uint32_t LAST_WORDS_MS = 1000;      // until the radio has sent them
constexpr int DELETES_AT_ONCE = 50;           // the host's socket holds some 90 messages at least
constexpr char OWING_KEY[] = "z3-rst-owing";  // there while the devices are to be sent away

bool wait_for_host() {
    const bool answers = zigbee_host_catch_up();
    if (!answers) PR_ERR("the zigbee host has not answered before the reset");
    return answers;
}

// All that follows takes its time, and people pull the plug after a reset. So the keys go
// first. The radio itself keeps the network until the next start forms another one.
void on_home_ends(GW_RESET_TYPE_E type) {
    if (!reset_kind(type).to_factory || type == GW_RESET_CLOUD_FACTORY) return;
    LOG_CALL(rori_z3_network_forget());
    // While the gateway starts, this may be the rest of a reset that a power cut has ended.
    std::string region;
    const bool is_local =
        type == GW_RESET_LOCAL_FACTORY ||
        (type == GW_RESET_DATA_FACTORY && get_last_reset_region(region) == OPRT_OK);
    // After one by the cloud the devices may be another gateway's by now.
    if (is_local) LOG_CALL(wd_common_write(OWING_KEY, "1"));
}

// Whether this gateway is to take another one's place, with that one's address.
bool prepare_replacement() {
    int reason = 0;
    if (gw_get_reset_reason(reason) != 0 || reason != REASON_REPLACEMENT) return false;
    if (std::string mac; gw_get_transfer_mac(mac) == 0) {
        PR_NOTICE("gw_get_transfer_mac fault_replace set new mac");
        LOG_CALL(rori_z3_set_ncp_mac(mac));
    }
    PR_NOTICE("gw_get_reset_reason fault_replace create new nwk");
    LOG_CALL(rori_z3_net_create_random());
    (void)wait_for_host();  // logged
    return true;
}

void rori_zigbee_gw_reset_clear() {
    LOG_CALL(rori_z3_reset_files_clear());
    LOG_CALL(rori_z3_MsgSendTo(host_msg(TO_HOST_E::factory_reset)));
}

void delete_all_devices() {
    PR_NOTICE("gateway delete all devices start.");
    LOG_CALL(wd_common_write(OWING_KEY, "1"));
    SUBDEV_ITER_S walk;
    bool host_answers = true;
    for (int sent = 1; const DEV_IF_PTR dev = rori_iot_dev_if_traversal(walk); ++sent) {
        PR_DEBUG("delete:%s.", dev->id.c_str());
        LOG_CALL(rori_z3_dev_del(dev->id, DELETE_PAUSE_MS));
        if (sent % DELETES_AT_ONCE == 0 && host_answers) host_answers = zigbee_host_catch_up();
    }
    LOG_CALL(rori_zigbee_smb_set_del());
    rori_zigbee_gw_reset_clear();
    if (wait_for_host()) LOG_CALL(wd_common_delete(OWING_KEY));
    PR_NOTICE("gateway delete all devices end.");
}

void rori_zigbee_reset_data_channel() {
    if (uint8_t channel = 0; rori_zigbee_read_app_channel(channel) != 0) return;
    LOG_CALL(rori_zigbee_delete_zig_channel());
    uint32_t bound = 0, not_bound = 0;
    LOG_CALL(gw_subdev_get_num(bound, not_bound));
    if (bound + not_bound > 0)
        PR_NOTICE("subdev already exist, bind_num:%u,unbind_num:%u.", bound, not_bound);
    else
        LOG_CALL(rori_z3_net_create_random());
}

// --- events

constexpr uint8_t FIRMWARE_ZIGBEE = 3;

std::atomic<uint32_t> cloud_connected = 0;

int __gw_evt_cb_reset_all_dev(const uint32_t& type) {
    PR_NOTICE("__gw_evt_cb_reset type %u", type);
    const bool to_factory = type == GW_RESET_LOCAL_FACTORY || type == GW_RESET_REMOTE_FACTORY;
    const bool replacing = type == GW_RESET_REMOTE_FACTORY && prepare_replacement();
    if ((to_factory && !replacing) || type == GW_RESET_DATA_FACTORY) delete_all_devices();
    if (to_factory || type == GW_RESET_REMOTE_UNACTIVE) LOG_CALL(rori_zigbee_delete_zig_channel());
    if (type == GW_RESET_DATA_FACTORY) rori_zigbee_reset_data_channel();
    return OPRT_OK;
}

int __gw_evt_cb_active_stat(const uint32_t& status) {
    PR_DEBUG("gw status changed to %u ", status);
    // The next home's, or a site's, devices are to stay. Mostly there is no mark.
    if (status == GW_STATUS_ACTIVATED) (void)wd_common_delete(OWING_KEY);
    if (status == GW_STATUS_ACTIVATED || status == GW_STATUS_RUNNING) rori_z3_gw_info_post_start();
    if (status == GW_STATUS_ACTIVATED && !gw_mgr_get_engr_mode())
        LOG_CALL(rori_iot_ext_engr_dev_flag_create(false));
    if (status == GW_STATUS_RUNNING) rori_z3_set_tx_power_by_country();
    return OPRT_OK;
}

int __gw_evt_cb_net_stat(const uint32_t& now) {
    const uint32_t before = cloud_connected.exchange(now);
    PR_DEBUG("network status is:%u old_nw_stat:%u", now, before);
    if (now == 1)
        rori_encrypt_cloud_came();
    else if (before == 1)
        rori_reliable_net_stat_notify_all();
    return OPRT_OK;
}

int __gw_evt_cb_upgrade(const FW_UG_S& firmware) {
    if (firmware.tp == FIRMWARE_ZIGBEE) LOG_CALL(rori_z3_gw_ota_start(firmware));
    return OPRT_OK;
}

// --- the radio's address, while a gateway is replaced

constexpr uint32_t MAC_WAIT_MS = 1000;

struct MAC_CHANGE_S {
    std::mutex mtx;
    std::optional<std::string> wanted;  // until the radio has it
};

MAC_CHANGE_S& mac_change() {
    static auto* change = new MAC_CHANGE_S;
    return *change;
}

bool mac_is_changing() {
    const std::string present = rori_z3_get_user_cfg_str();
    MAC_CHANGE_S& change = mac_change();
    const std::lock_guard lock(change.mtx);
    if (change.wanted && z3_eui64_parse(*change.wanted) == z3_eui64_parse(present))
        change.wanted.reset();
    return change.wanted.has_value();
}

void __ncp_mac_update_set_cb(std::string_view mac) {
    if (!z3_eui64_parse(mac)) {
        PR_ERR("__ncp_mac_update_set_cb error: mac is NULL!");
        return;
    }
    PR_NOTICE("__ncp_mac_update_set_cb mac: %s", std::string(mac).c_str());
    LOG_CALL(rori_z3_set_ncp_mac(mac));
    const std::lock_guard lock(mac_change().mtx);
    mac_change().wanted = mac;
}

std::string __ncp_mac_update_get_cb() {
    if (mac_is_changing()) {
        PR_DEBUG("__ncp_mac_update_get_cb old mac: %s", rori_z3_get_user_cfg_str().c_str());
        LOG_CALL(rori_z3_net_info_req());
        if (mac_is_changing()) tal_system_sleep(MAC_WAIT_MS);
    }
    const std::string mac = rori_z3_get_user_cfg_str();
    PR_DEBUG("__ncp_mac_update_get_cb mac: %s", mac.c_str());
    return mac;
}

}  // namespace

ZIGBEE_CBS_S zigbee_cbs() {
    ZIGBEE_CBS_S cbs;
    cbs.dev_add_permit = dev_add_permit;
    cbs.dev_del = dev_del;
    cbs.dev_reset = dev_reset;
    cbs.dev_bind_ifm = dev_bind_ifm;
    cbs.dev_obj_cmd = dev_obj_cmd;
    cbs.dev_raw_cmd = dev_raw_cmd;
    cbs.dev_dp_query = dev_dp_query;
    cbs.dev_hb_query = rori_z3_dev_hb_query;
    cbs.dev_upgrade = rori_z3_dev_ota_start;
    cbs.dev_wakeup = dev_wakeup;
    cbs.dev_grp_op = dev_grp_op;
    cbs.dev_scene_op = dev_scene_op;
    cbs.dev_online_stat = dev_online_stat;
    return cbs;
}

void zigbee_reset_subscribe() {
    LOG_CALL(reset_listen("zigbee_mgr", on_home_ends));
}

void zigbee_reset_resume() {
    std::string mark;
    if (wd_common_read(OWING_KEY, mark) != 0) return;
    if (get_gw_active_stat() >= GW_STAT_ACTIVE) {  // what has joined since is to stay
        LOG_CALL(wd_common_delete(OWING_KEY));
        return;
    }
    delete_all_devices();
    tal_system_sleep(LAST_WORDS_MS);
}

void zigbee_callbacks_subscribe() {
    LOG_CALL(gw_event_subscribe(GW_EVT_ACTIVE_STAT, "zigbee_mgr", __gw_evt_cb_active_stat));
    LOG_CALL(gw_event_subscribe(GW_EVT_NET_STAT, "zigbee_mgr", __gw_evt_cb_net_stat));
    // The devices are readable only for those who come first.
    LOG_CALL(gw_event_subscribe(GW_EVT_RESET_STAT, "zigbee_mgr", __gw_evt_cb_reset_all_dev,
                                SUBSCRIBE_TYPE_EMERGENCY));
    LOG_CALL(gw_event_subscribe(GW_EVT_CTL_UPGRADE, "zigbee_mgr", __gw_evt_cb_upgrade));
    fault_replace_reg_zigbee_cb(__ncp_mac_update_get_cb, __ncp_mac_update_set_cb);

    const uint32_t connected =
        get_mqc_conn_stat() != 0;  // the cloud is often quicker than the radio
    LOG_CALL(__gw_evt_cb_net_stat(connected));
}
