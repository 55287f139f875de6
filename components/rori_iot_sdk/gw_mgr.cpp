#include "rori_iot_sdk/gw_mgr.h"

#include <csignal>
#include <cstdint>
#include <mutex>
#include <utility>

#include "engineering/agent/engr_protocol.h"
#include "engineering/engr_site.h"
#include "engineering/engr_smart_frame.h"
#include "engineering/needs.h"
#include "engineering/rori_engr_api.h"
#include "gateway_replacement/states.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_relation.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "home_security/home_security.h"
#include "lan/rori_svc_lan.h"
#include "lan_cluster/lan_dev_base.h"
#include "network_link/events.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "scene_linkage/cloud/rule_sync.h"
#include "scene_linkage/cluster/lan_scene_linkage.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/scene_linkage.h"
#include "smart_frame/dp_codec.h"
#include "smart_frame/dp_command.h"
#include "storage/gw_kv_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/gw_subdev.h"
#include "subdev/subdev_base.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_devos/rori_svc_devos.h"
#include "svc_gw_base/gw_info_report.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"
#include "wifi_provisioning/svc_netcfg_qrcode.h"

namespace {

constexpr char SUBSCRIBER[] = "gw mq";
constexpr int UPGRADE_ALLOWED = 1;
constexpr int UPGRADE_REFUSED = 40;
constexpr uint32_t LAN_RECV_BUFFER_BYTES = 4096;
constexpr uint32_t LAN_CLIENTS_MAX = 32;
constexpr uint32_t LOG_SEQ_RECORDS = 42;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    GW_MGR_HOOKS_S hooks;
    uint8_t stat_at_start = GW_STAT_FACTORY;  // activation state at "dev.init"
    bool initialised = false;
    bool running = false;   // "dev.run" came
    bool services = false;  // the local services have started
    bool connected = false;
    bool news = false;     // about `connected`, for the services
    bool telling = false;  // some thread tells them
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

GW_MGR_HOOKS_S hooks() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.hooks;
}

// Sets a flag; false when it was set before.
bool first_time(bool STATE_S::*flag) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const bool first = !(st.*flag);
    st.*flag = true;
    return first;
}

// --- the data of a former home

void clear_home_data() {
    LOG_CALL(gw_subdev_sto_clear());
    LOG_CALL(group_scene_data_clear());
    LOG_CALL(gw_kv_db_reset());
    LOG_CALL(scene_linkage_rule_storage_clear_all());
    LOG_CALL(home_security_clear_save_data());
}

// The power failed while a reset began, and the gateway is still in its home: nothing goes.
// Else the device OS tells all modules of the reset when it starts.
void keep_home_data() {
    std::string mark;
    if (wd_common_read(GW_PROD_CHG_KEY, mark) != OPRT_OK) return;
    GW_WSM wsm;
    if (wd_gw_wsm_read(wsm) == OPRT_OK && wsm.stat >= GW_STAT_ACTIVE)
        LOG_CALL(wd_common_delete(GW_PROD_CHG_KEY));
}

// The mark goes last: after a power cut the clearing is done again.
int gw_mgr_prod_chg_cb(void*) {
    clear_home_data();
    return wd_common_delete(GW_PROD_CHG_KEY);
}

void gw_mgr_dev_reset_cb(GW_RESET_TYPE_E type) {
    lan_cluster_forget_home();
    const RESET_KIND_S& kind = reset_kind(type);
    if (kind.goes_on && kind.to_factory) return clear_home_data();
    LOG_CALL(fault_replace_stat_clear());
    const uint8_t stat = get_gw_active_stat();
    if (stat == GW_STAT_UNACTIVE) LOG_CALL(util_engr_reset());
    if (stat == GW_STAT_FACTORY)
        clear_home_data();
    else
        LOG_CALL(home_security_clear_save_data());
    LOG_CALL(gw_subdev_sigmesh_cfg_save());
}

// --- connections with the cloud

// They need the services of the running step, see below.
void sync_with_cloud() {
    constexpr uint32_t MIN_S = 180;
    constexpr uint32_t SPREAD_S = 420;  // not all homes at once after an outage
    const uint32_t delay_ms = (MIN_S + uni_random_range(SPREAD_S)) * 1000;
    LOG_CALL(scene_linkage_update_from_server(LINKAGE_OWN, delay_ms));
    LOG_CALL(lan_scene_linkage_master_stat_cb(1));
    LOG_CALL(gw_subdev_on_mq_con(1));
    LOG_CALL(group_scene_query_delay_start());
    LOG_CALL(group_scene_relation_query_start());
    LOG_CALL(home_security_init());
}

// They hear one word at a time, and the last one is true: the cloud may come and
// go while they start or while another thread still tells them.
void tell_services() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.services || st.telling) return;
    st.telling = true;
    while (std::exchange(st.news, false)) {
        const bool connected = st.connected;
        lock.unlock();
        if (connected)
            sync_with_cloud();
        else
            LOG_CALL(lan_scene_linkage_master_stat_cb(0));
        lock.lock();
    }
    st.telling = false;
}

void note_connection(bool connected) {
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        st.connected = connected;
        st.news = true;
    }
    tell_services();
}

int on_connect() {
    note_connection(true);
    // They log their failures; a wired gateway has no Wi-Fi channel, for instance.
    (void)gw_info_report_lan_ip();
    (void)gw_info_report_wifi_channel();
    (void)gw_info_report_once();
    return OPRT_OK;
}

int on_disconnect() {
    note_connection(false);
    return OPRT_OK;
}

void services_started() {
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        st.services = true;
        st.news = st.connected;  // that the cloud is away is what they expect
    }
    tell_services();
}

// --- the two steps of the start

uint32_t device_attributes() {
    constexpr uint32_t CAN_REPLACE = 0x400;
    constexpr uint32_t HAS_ALARM = 0x80;
    return (fault_replace_is_enabled() ? CAN_REPLACE : 0) |
           (home_security_get_alarm_flag() ? HAS_ALARM : 0);
}

int on_init() {
    if (!first_time(&STATE_S::initialised)) {
        PR_WARN("already inited");
        return OPRT_OK;
    }
    {
        const uint8_t stat = get_gw_cntl()->gw_wsm.stat;
        const std::lock_guard lock(state().mtx);
        state().stat_at_start = stat;
    }
    LOG_CALL(EVENT_MQTT_CON.listen(SUBSCRIBER, on_connect));
    LOG_CALL(EVENT_MQTT_DISC.listen(SUBSCRIBER, on_disconnect));
    set_gw_dev_attribute(device_attributes());
    LOG_CALL(gw_meta_cap_report());
    LOG_CALL(gw_subdev_init());
    LOG_CALL(gw_engineer_init_pre());
    LOG_CALL(log_seq_set_max_cnt(LOG_SEQ_RECORDS));
    return OPRT_OK;
}

int start_services() {
    rori_svc_upgrade_reg_pre_cb({});
    const bool restoring = fault_replace_is_restoring();
    const std::string path = wd_common_get_path();
    if (path.empty()) {
        PR_ERR("sto path is NULL");
        return OPRT_INVALID_PARM;
    }
    LOG_CALL(group_scene_serve_init(path));
    const std::string gw_id = get_gw_cntl()->gw_if.id;
    LOG_CALL(lan_dev_base_module_init(gw_id));
    if (restoring) scene_linkage_set_init_sync_cloud(0);
    LOG_CALL(scene_linkage_init());
    LOG_CALL(lan_scene_linkage_init(gw_id));
    LOG_CALL(home_security_init());
    if (restoring)
        PR_WARN("system in restore procedure,do not init sub-list.");
    else
        LOG_CALL(gw_subdev_active());
    if (const auto run = hooks().run) LOG_CALL(run());
    return OPRT_OK;
}

int on_run() {
    if (!first_time(&STATE_S::running)) {
        PR_WARN("already b_actived");
        return OPRT_OK;
    }
    if (gw_mgr_get_engr_mode()) {  // an installer's gateway stays away from the cloud
        mqc_app_reg_permit_conn_cb([] { return 0; });
        LOG_CALL(mqc_app_quit());
    }
    if (const int ret = start_services(); ret != OPRT_OK) return ret;
    services_started();
    return GW_EVT_GW_BASE_RUN.tell();
}

// The cloud may have reset the gateway's old home, which a replacement in progress must
// not bring back.
int on_activated(const cJSON& answer) {
    const bool cloud_reset = cJSON_IsTrue(cJSON_GetObjectItem(&answer, "resetFactory"));
    uint8_t stat;
    {
        const std::lock_guard lock(state().mtx);
        stat = state().stat_at_start;
    }
    PR_DEBUG("cloud_reset:%d local_reset:%d", cloud_reset, stat == GW_STAT_FACTORY);
    if (cloud_reset && stat != GW_STAT_FACTORY) LOG_CALL(fault_replace_stat_clear());
    return gw_subdev_sigmesh_sync();
}

// --- permission for upgrades

int may_upgrade(const FW_UG_S& info) {
    if (!fault_replace_upgrade_allow(info)) {
        PR_DEBUG("FAULT_REPLACE not allow upgrade");
        return UPGRADE_REFUSED;
    }
    if (!gw_engineer_upgrade_allow()) {
        PR_DEBUG("engr not allow upgrade");
        return UPGRADE_REFUSED;
    }
    return UPGRADE_ALLOWED;
}

int asked(int answer) {
    if (answer != UPGRADE_ALLOWED) PR_DEBUG("pre_gw_ug_cb ret %d", answer);
    return answer;
}

void ask_before_upgrades(GW_IOT_CBS_S& cbs) {
    cbs.pre_gw_ug_cb = [app = cbs.pre_gw_ug_cb](const FW_UG_S& info) {
        const int answer = app ? asked(app(info)) : UPGRADE_ALLOWED;
        return answer == UPGRADE_ALLOWED ? may_upgrade(info) : answer;
    };
    cbs.pre_dev_ug_cb = [app = cbs.pre_dev_ug_cb](std::string_view dev_id, const FW_UG_S& info) {
        const int answer = app ? asked(app(dev_id, info)) : UPGRADE_ALLOWED;
        return answer == UPGRADE_ALLOWED ? may_upgrade(info) : answer;
    };
}

// --- preparation

SUBDEV_SF_CBS_S engine_of_data_points() {
    if (gw_mgr_get_engr_mode()) return {engr_send_gw_dev_cmd, engr_sf_adapter_ops_reg};
    return {send_gw_dev_cmd, sf_reg_subdev_ops};
}

void set_up_lan_service() {
    LOG_CALL(lan_pro_cntl_set_cfg(LAN_CFG_RECV_BUFFER, LAN_RECV_BUFFER_BYTES));
    PR_DEBUG("set client num %u", unsigned(LAN_CLIENTS_MAX));
    LOG_CALL(lan_pro_cntl_set_cfg(LAN_CFG_CLIENT_NUM, LAN_CLIENTS_MAX));
    PR_DEBUG("ignore SIGPIPE");
    (void)std::signal(SIGPIPE, SIG_IGN);  // cannot fail for this signal
    PR_DEBUG("set lan closed CB");
    const auto closed = [] { return lan_dev_base_is_local_ctrl_allowed() ? 0 : 1; };
    LOG_CALL(lan_pro_cntl_set_cfg(LAN_CFG_CLOSED_CB, std::function<int()>(closed)));
}

}  // namespace

int gw_base_pre_init() {
    gw_base_start_time_take();
    LOG_CALL(gw_async_task_init());
    LOG_CALL(gw_reli_http_report_init());
    LOG_CALL(gw_http_report_meta_init());
    LOG_CALL(gw_http_report_meta_delay_init());
    LOG_CALL(gw_kv_db_init());
    LOG_CALL(gw_mq_ctrl_init());
    return OPRT_OK;
}

int gw_mgr_pre_init() {
    LOG_CALL(subdev_sto_gw_schema_restore());
    LOG_CALL(home_security_alarm_flag_migrate());
    LOG_CALL(subdev_base_reg_sf_cbs(engine_of_data_points()));

    LOG_CALL(EVENT_INIT.listen(SUBSCRIBER, on_init));
    LOG_CALL(EVENT_LAN_ENABLE.listen(SUBSCRIBER, gw_subdev_lansrv_enable));
    LOG_CALL(EVENT_ACTIVATE_POST.listen(SUBSCRIBER, on_activated));
    LOG_CALL(EVENT_RUN.listen(SUBSCRIBER, on_run));
    LOG_CALL(ty_subscribe_event("cad.update", SUBSCRIBER,
                                [](void*) { return subdev_sto_old_type_upgrade(); }));
    LOG_CALL(ty_subscribe_event("prod.chg", SUBSCRIBER, gw_mgr_prod_chg_cb));
    LOG_CALL(reset_listen(SUBSCRIBER, gw_mgr_dev_reset_cb));

    LOG_CALL(gw_base_pre_init());
    keep_home_data();
    set_up_lan_service();
    LOG_CALL(rori_dp_codec_init());
    return OPRT_OK;
}

void gw_mgr_iot_init(const GW_IOT_CBS_S& cbs) {
    const auto on_init_once = [] {
        LOG_CALL(cloud_operation_init());
        if (const auto init = hooks().upload_notification_init) LOG_CALL(init());
        return OPRT_OK;
    };
    const auto on_run_once = [] {
        if (const auto start = hooks().notification_check_start) LOG_CALL(start());
        return OPRT_OK;
    };
    const auto on_state_once = [](void* data) {
        const bool waits = reinterpret_cast<intptr_t>(data) == DEVOS_STATE_UNACTIVE;
        return waits ? svc_netcfg_qrcode_start() : OPRT_OK;
    };
    constexpr char NAME[] = "gw.mgr.iot";
    LOG_CALL(EVENT_INIT.listen(NAME, on_init_once, SUBSCRIBE_TYPE_ONETIME));
    LOG_CALL(EVENT_RUN.listen(NAME, on_run_once, SUBSCRIBE_TYPE_ONETIME));
    LOG_CALL(ty_subscribe_event("devos.stat.chg", NAME, on_state_once, SUBSCRIBE_TYPE_ONETIME));

    GW_IOT_CBS_S guarded = cbs;
    ask_before_upgrades(guarded);
    set_gw_iot_cbs(guarded);
}

int gw_mgr_set_engr_mode() {
    gw_base_engr_mode_enter();
    return com_protocol_engr_init();
}

void gw_mgr_set_hooks(GW_MGR_HOOKS_S new_hooks) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.hooks = std::move(new_hooks);
}
