#include "components/rori_iot_sdk/sdk_world.h"

#include <future>
#include <utility>

#include "engineering/agent/engr_protocol.h"
#include "engineering/engr_site.h"
#include "engineering/engr_smart_frame.h"
#include "engineering/rori_engr_api.h"
#include "gateway_replacement/states.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_relation.h"
#include "home_security/home_security.h"
#include "lan/rori_svc_lan.h"
#include "lan_cluster/lan_dev_base.h"
#include "network_link/wired_link.h"
#include "rori_iot_sdk/rori_iot_sdk.h"
#include "rori_iot_sdk/sdk_handlers.h"
#include "runtime/event_bus.h"
#include "runtime/workq.h"
#include "scene_linkage/cloud/rule_sync.h"
#include "scene_linkage/cluster/lan_scene_linkage.h"
#include "scene_linkage/rule/scene_name.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/scene_linkage.h"
#include "smart_frame/needs.h"
#include "subdev/gw_subdev.h"
#include "subdev/needs.h"
#include "subdev/subdev_base.h"
#include "svc_bt/ble_link.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "svc_rori_cloud/https_client.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"
#include "svc_rori_cloud/tls_ca_store.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/link/wifi_state.h"
#include "wifi_provisioning/link/wifi_status.h"
#include "wifi_provisioning/svc_netcfg_qrcode.h"
#include "wifi_provisioning/wifi_link.h"

SDK_WORLD_S sdk_world;

void start_gateway(const std::string& folder, const std::string& uuid) {
    for (const char* event : {"db.init", "early.init", "prod.chg", "dev.init", "u@sub.run",
                              "u@stat.init", "devos.stat.chg", "dev.run", "gw.base.run"})
        (void)ty_subscribe_event(event, "sdk world", [=](void*) {
            note(std::string("event ") + event);
            return 0;
        });
    ASSERT_EQ(rori_iot_init(folder), 0);
    std::promise<void> started;
    ASSERT_EQ(tal_workq_schedule(WORKQ_HIGHPRI, [&] { started.get_future().wait(); }), 0);

    GW_BI identity;
    identity.uuid = uuid;
    identity.auth_key = "auth1";
    EXPECT_EQ(rori_iot_set_gw_prod_info(identity), 0);
    EXPECT_EQ(rori_iot_sdk_reg_netstat_cb({}, {}, {}), 0);
    EXPECT_EQ(rori_iot_sdk_gw_enable(1), 0);
    EXPECT_EQ(rori_iot_sdk_init("product1", "1.0.0"), 0);
    EXPECT_EQ(rori_iot_sdk_start(), 0);
    note("started");
    started.set_value();
    settle();
}

// A macro, because the note is the function's name.
#define NOTES(name, ...)    \
    int name(__VA_ARGS__) { \
        note(#name);        \
        return 0;           \
    }

// --- automation

NOTES(group_scene_serve_init, std::string_view)
NOTES(group_scene_query_delay_start)
NOTES(group_scene_relation_query_start)
NOTES(group_scene_data_clear)
void scene_linkage_set_init_sync_cloud(int) {}
NOTES(scene_linkage_init)
int scene_linkage_update_from_server(int, uint32_t) {
    note("scene_linkage_update_from_server");
    if (const auto meanwhile = std::exchange(sdk_world.during_sync, nullptr)) meanwhile();
    return 0;
}
NOTES(scene_linkage_rule_storage_clear_all)
NOTES(scene_linkage_set_app_inited, int)
NOTES(lan_scene_linkage_init, std::string_view)
int lan_scene_linkage_master_stat_cb(int connected) {
    note("lan_scene_linkage_master_stat_cb " + std::to_string(connected));
    return 0;
}
NOTES(home_security_init)
int home_security_get_alarm_flag() {
    return 0;
}
NOTES(home_security_alarm_flag_migrate)
NOTES(home_security_clear_save_data)
int rori_iot_home_secruity_get_alarm_info(HOME_SECURITY_ALARM_INFO_S&) {
    return 0;
}

// --- LAN, links, provisioning

int lan_pro_cntl_set_cfg(uint32_t option, const LAN_PRO_CFG_VALUE&) {
    note("lan option " + std::to_string(option));
    return 0;
}
NOTES(lan_dev_base_module_init, std::string_view)
int lan_dev_base_is_local_ctrl_allowed() {
    return 1;
}
int lan_pro_cntl_post_report(const SF_MSG_PTR&) {
    return OPRT_LAN_NO_CLIENT;
}
int lan_pro_cntl_valid_client_num() {
    return 0;
}

int rori_iot_reg_wired_netstat_cb(NET_STAT_CB tell, uint32_t) {
    sdk_world.wired_status = std::move(tell);
    return 0;
}
int rori_wifi_status_reg_cb(NET_STAT_CB tell, std::function<void(int)>) {
    sdk_world.wifi_status = std::move(tell);
    return 0;
}
NOTES(rori_svc_wired_init)
int rori_wifi_link_init(uint32_t) {
    note("rori_wifi_link_init");
    return OPRT_WIFI_STATE_RESET;
}
NOTES(rori_bt_link_init)
const WF_CFG_MTHD_S& rori_wifi_get_nc_cfg() {
    static constexpr WF_CFG_MTHD_S none;
    return none;
}
int get_cur_channel(uint8_t&) {
    return OPRT_NOT_SUPPORTED;
}

NOTES(svc_netcfg_qrcode_start)
NOTES(rori_iot_wifi_netcfg_init, uint8_t, GW_WSM)

// --- installer mode, gateway replacement

int rori_engr_gw_entity_init(uint8_t, const GW_IOT_CBS_S&, std::string_view, std::string_view,
                             std::string_view, std::span<const GW_ATTACH_ATTR_S>) {
    return OPRT_NOT_SUPPORTED;
}
NOTES(com_protocol_engr_init)
NOTES(gw_engineer_init_pre)
int gw_engineer_upgrade_allow() {
    return 1;
}
NOTES(util_engr_reset)
int engr_send_gw_dev_cmd(DP_CMD_TYPE_E, JSON_PTR) {
    return OPRT_NOT_SUPPORTED;
}
int engr_sf_adapter_ops_reg(const SF_SUBDEV_OPS_S&) {
    return 0;
}

int fault_replace_upgrade_allow(const FW_UG_S&) {
    return 1;
}
int fault_replace_is_enabled() {
    return 0;
}
int fault_replace_is_restoring() {
    return 0;
}
NOTES(fault_replace_stat_clear)

// --- sub-devices

std::shared_ptr<const DEV_IF_S> rori_iot_get_dev_if(std::string_view) {
    return nullptr;
}
NOTES(rori_iot_gw_subdev_init)
int rori_iot_gw_pre_init(const GW_SUBDEV_MGR_CBS_S& cbs) {
    (void)gw_mgr_pre_init();
    return gw_subdev_reg_mgr_cbs(cbs);
}
NOTES(rori_iot_gw_subdev_start)
NOTES(gw_subdev_init)
NOTES(gw_subdev_active)
NOTES(gw_subdev_lansrv_enable)
NOTES(gw_subdev_on_mq_con, int)
NOTES(gw_subdev_reg_mgr_cbs, const GW_SUBDEV_MGR_CBS_S&)
NOTES(subdev_base_reg_sf_cbs, const SUBDEV_SF_CBS_S&)
NOTES(rori_gw_subdev_hb_cfg_start, SUBDEV_HB_QUERY_CB, SUBDEV_HB_STATE_CB, uint32_t, uint32_t,
      uint32_t)
NOTES(rori_iot_reg_online_notify_cb, int, std::function<void(std::string_view, bool)>)
NOTES(gw_subdev_sto_clear)
NOTES(subdev_sto_gw_schema_restore)
NOTES(subdev_sto_old_type_upgrade)
NOTES(gw_subdev_sigmesh_sync)
NOTES(gw_subdev_sigmesh_cfg_save)

// --- the cloud connection

NOTES(mqc_app_init)
void mqc_app_reg_permit_conn_cb(std::function<int()>) {}
int mqc_app_reg_ext_proto(std::string_view name, MQC_REQUEST_CB handler) {
    note("request " + std::string(name));
    return mqc_app_reg_cmd_proto(name, std::move(handler));
}
int mqc_app_ext_proto_report(std::string_view json, int) {
    note(std::string(json));
    return 0;
}
int mqc_dp_report_async(uint32_t, std::string_view, uint32_t, MQC_DONE_CB) {
    return OPRT_MQTT_OFFLINE;
}
int mqc_obj_dp_query(uint32_t, std::string_view) {
    return OPRT_MQTT_OFFLINE;
}
int mqc_upgd_progress_rept(uint32_t, std::string_view, uint8_t, uint32_t) {
    return OPRT_MQTT_OFFLINE;
}
NOTES(gw_mq_ctrl_init)

NOTES(rori_tls_init, TLS_CERT_EXPIRED_CB)
void tls_ca_expired(int, std::string_view) {}

NOTES(log_seq_init, const std::string&)
NOTES(log_seq_set_max_cnt, uint32_t)
int log_seq_add_str_flush(std::string_view, uint8_t, uint8_t, std::string_view) {
    return 0;
}
NOTES(cloud_operation_init)
int cloud_operation_reg_app_log_path_cb(std::function<std::string()>) {
    return 0;
}
int cloud_operation_pull_log_enabled() {
    return 0;
}

void rori_svc_upgrade_reg_pre_cb(std::function<int(cJSON*)>) {}
int rori_svc_upgrade_start(std::string_view, const FW_UG_S&, GET_FILE_CB, UPGRADE_NOTIFY_CB, bool,
                           uint32_t) {
    return OPRT_NOT_SUPPORTED;
}
int iot_httpc_download_file(std::string_view, size_t, const HTTPS_BLOCK_CB&, int64_t,
                            std::string_view, std::string&) {
    return OPRT_NOT_SUPPORTED;
}

NOTES(gw_reli_http_report_init)
int gw_reli_http_report_data(RELI_HTTP_SEND_CB, uint32_t, size_t) {
    return 0;
}
int gw_http_report_meta(std::string_view, std::string_view) {
    return 0;
}
int gw_http_report_meta_delay(std::string_view, std::string_view) {
    return 0;
}
NOTES(gw_meta_cap_report)
