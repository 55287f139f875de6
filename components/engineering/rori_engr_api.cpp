#include "engineering/rori_engr_api.h"

#include <cstdio>

#include "engineering/agent/commands.h"
#include "engineering/agent/engr_lan.h"
#include "engineering/agent/extensions.h"
#include "engineering/agent/upgrade.h"
#include "engineering/engr_site.h"
#include "engineering/engr_smart_frame.h"
#include "engineering/hand_over.h"
#include "engineering/needs.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_cmd.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "lan/rori_svc_lan.h"
#include "lan_cluster/lan_cluster.h"
#include "network_link/wired_link.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_bind_engr.h"
#include "subdev/subdev_ext_api.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_devos/rori_svc_devos.h"
#include "wifi_provisioning/link/tal_wifi.h"

namespace {

constexpr uint8_t ABILITY = 1;

// --- the gateway's events, in both modes

void engineer_check_in_normal() {
    if (!rori_engr_is_engineer_mode())
        (void)gw_engineer_check(engr_folder(), engineer_dir_remove);  // most homes had no installer
}

int __gw_engr_upgrade_stat_report(const int& stat) {
    if (stat != 1) {
        PR_ERR("__gw_engr_upgrade_stat_report error %d", stat);
        return OPRT_INVALID_PARM;
    }
    return gw_engr_app_ext_report(
        R"({"data":{"reqType":"engr_gw_upgrade_status","updateStatus":1}})");
}

int on_active(const uint32_t& status) {
    const bool has_home = status == GW_STATUS_ACTIVATED || status == GW_STATUS_RUNNING;
    if (!has_home || rori_engr_is_engineer_mode()) return 0;
    PR_DEBUG("normal active, clean engr flag");
    return rori_iot_ext_engr_dev_flag_create(false);
}

// The radio serves both modes, and must not send away the devices of the other one.
int on_device_operation(const GW_SUB_OPT_S&) {
    engineer_check_in_normal();
    return rori_engr_is_engineer_mode() ? rori_iot_ext_engr_dev_flag_create(true)
                                        : rori_iot_ext_normal_dev_flag_create(true);
}

int on_init(const uint32_t&) {
    engineer_check_in_normal();
    return 0;
}

int on_reset(const uint32_t& type) {
    if (!reset_kind(int(type)).to_factory || rori_engr_is_engineer_mode()) return 0;
    LOG_CALL(engineer_dir_remove(engr_folder()));
    return rori_iot_ext_normal_dev_flag_create(false);
}

int engineer_gw_event_subscribe() {
    constexpr char SUBSCRIBER[] = "gw_engr";
    int ret = gw_event_subscribe(GW_EVT_ACTIVE_STAT, SUBSCRIBER, on_active);
    if (ret == 0) ret = gw_event_subscribe(GW_EVT_SUB_OPT_STAT, SUBSCRIBER, on_device_operation);
    if (ret == 0) ret = gw_event_subscribe(GW_EVT_INIT_STAT, SUBSCRIBER, on_init);
    if (ret == 0) ret = gw_event_subscribe(GW_EVT_RESET_STAT, SUBSCRIBER, on_reset);
    if (ret != 0 || !rori_engr_is_engineer_mode()) return ret;
    ret = gw_event_subscribe(GW_EVT_UPGRADE_STAT, SUBSCRIBER, __gw_engr_upgrade_stat_report);
    return ret == 0 ? user_engr_reg_extra_lan() : ret;
}

// --- what the tools are told; that none is connected is no failure

template <class Data>
int pass_on(const char* event, int (*report)(const Data&)) {
    return ty_subscribe_event(event, "gw_engineer", [report](void* data) {
        if (!data) {
            PR_ERR("engr_sub_dev_bind_report ddi is NULL");
            return OPRT_INVALID_PARM;
        }
        const int ret = report(*static_cast<const Data*>(data));
        return ret == OPRT_ENGR_NO_TOOL ? OPRT_OK : ret;
    });
}

void __gw_engineer_event_init() {
    LOG_CALL(pass_on<DEV_IF_S>(ENGR_EVT_DEV_BIND, [](const DEV_IF_S& dev) {
        return engr_lan_report_bind(dev.id, dev.pk);
    }));
    LOG_CALL(pass_on<std::string>(
        ENGR_EVT_DEV_UNBIND, [](const std::string& id) { return engr_lan_report_unbind(id); }));
    LOG_CALL(
        pass_on<ENGR_DATA_REPORT_S>(ENGR_EVT_DATA_REPORT, [](const ENGR_DATA_REPORT_S& report) {
            return engr_lan_data_report_cb(report.frame_type, ENGR_CODE_OK, report.text);
        }));
    PR_DEBUG("__gw_engineer_event_init finish");
}

int engineer_group_scene_cbs_init() {
    const auto reply = [](uint32_t type, int result, GRP_SCE_SOURCE_E source,
                          std::string_view text) {
        if (source == GRP_SCE_FROM_LAN) (void)engr_lan_data_report_cb(type, uint32_t(result), text);
    };
    return group_scene_reg_engr_cb({.scene = std::bind_front(reply, ENGR_FRM_SCENE_OPER),
                                    .group = std::bind_front(reply, ENGR_FRM_GROUP_OPER)});
}

// --- the start, before the device OS

int __engineer_cb_register(ENG_INFRA_CBS_S infra, std::optional<ENG_ZIG_CBS_S> zigbee) {
    if (!rori_engr_is_engineer_mode()) {
        PR_DEBUG("__engineer_cb_register not in engineer mode");
        return 0;
    }
    if (ENG_ZIG_CBS_S offered; rori_engineer_get_zig_cbs(offered) == 0) {
        PR_DEBUG("gateway use rori zigbee in engineer mode");
        zigbee = std::move(offered);
    } else if (zigbee) {
        PR_DEBUG("gateway use custom zigbee in engineer mode");
    } else {
        PR_ERR("rori_user_iot_engineer_register eng_zig_cbs is NULL");
        return OPRT_COM_ERROR;
    }
    gw_engineer_cbs_set({std::move(infra), std::move(*zigbee)});
    return 0;
}

int __gw_engineer_wifi_ap_start() {
    constexpr char ADDRESS[] = "192.168.176.1";
    (void)tal_wifi_ap_stop();  // there may be none
    WIFI_MAC mac;
    int ret = wf_wk_mode_set(WIFI_MODE_SOFTAP);
    if (ret == 0) ret = tal_wifi_get_mac(WIFI_IF_STATION, mac);
    if (ret != 0) return ret;
    const std::string ssid = uni_format("DurerIdav-%02X%02X", mac[4], mac[5]);
    ret = tal_wifi_ap_start({.ssid = ssid,
                             .channel = 6,
                             .security = WIFI_OPEN,
                             .max_stations = 10,
                             .beacon_interval_ms = 100,
                             .ip = {ADDRESS, "255.255.255.0", ADDRESS}});
    if (ret == 0)
        PR_NOTICE("start ap success:%s", ssid.c_str());
    else
        PR_ERR("start ap failed:%d", ret);
    return ret;
}

int start_groups() {
    const std::string path = wd_common_get_path();
    if (!path.empty()) return group_scene_serve_init(path);
    PR_ERR("sto path is NULL");
    return OPRT_INVALID_PARM;
}

int gw_engineer_init() {
    __gw_engineer_event_init();
    engr_sf_rept_hook_reg();
    const STEP_S steps[] = {
        {"engr_smart_frame_init fails ", engr_smart_frame_init},
        {"group_scene_serve_init fails ", start_groups},
        {"__gw_engineer_wifi_ap_start err:", __gw_engineer_wifi_ap_start},
    };
    const int ret = run_steps(steps);
    if (ret == 0) PR_DEBUG("gw_engineer_init return, because cur mode is engineer mode");
    return ret;
}

// --- the start, at "dev.init"

// The device OS has put the running versions into the record, but only in memory.
int gw_engineer_desc_refresh() {
    const auto change = [](GW_CNTL_S& gw) {
        if (gw.gw_if.abi < 2) gw.gw_if.dev_swv = gw.gw_if.swv;
        return 0;
    };
    return gw_cntl_update(change, GW_STORE_DI);
}

int serve_devices() {
    const auto tell_version = [](std::string_view id, std::string_view version,
                                 std::span<const SUBDEV_ATTR_S> parts, bool /*force*/) {
        (void)engr_lan_ug_version_report(id, version, parts);  // logs
    };
    return engineer_subdev_cbs_init({engr_gw_get_schema, engr_lan_ug_start_download, tell_version});
}

int gw_engineer_success_proc() {
    (void)lan_pro_cntl_disable();  // it may have been before
    const STEP_S steps[] = {
        {"desc write err:", gw_engineer_desc_refresh},
        {"engineer_subdev_cbs_init error:", serve_devices},
        {"engineer_group_scene_cbs_init error:", engineer_group_scene_cbs_init},
        {"engr_sdk_lan_ext_cmd_init error:", engr_sdk_lan_ext_cmd_init},
        {"lan_cluster_node_change_cb_reg error:",
         [] { return lan_cluster_node_change_cb_reg(gw_engineer_node_report); }},
        {"engr_lan_pro_cntl_init error:", engr_lan_pro_cntl_init},
    };
    if (const int ret = run_steps(steps); ret != 0) return ret;
    if (get_gw_active_stat() == GW_STAT_ACTIVE) LOG_CALL(util_engr_set_active(GW_STAT_ACTIVE));
    PR_DEBUG("enter success_proc");
    return 0;
}

// A new site has no record yet, and the device OS makes one.
int check_work_state() {
    GW_WSM stored;
    const int ret = wd_gw_wsm_read(stored);
    return ret == OPRT_NOT_FOUND ? 0 : ret;
}

}  // namespace

int rori_engr_mode_enable() {
    return gw_mgr_set_engr_mode();
}

int rori_engr_is_engineer_mode() {
    return gw_mgr_get_engr_mode();
}

int rori_user_iot_engineer_register(std::string_view normal_pid, ENG_INFRA_CBS_S infra,
                                    std::optional<ENG_ZIG_CBS_S> zigbee) {
    const STEP_S steps[] = {
        {"__engineer_cb_register failed , ",
         [&] { return __engineer_cb_register(std::move(infra), std::move(zigbee)); }},
        {"engineer_gw_event_subscribe failed , ", engineer_gw_event_subscribe},
    };
    if (const int ret = run_steps(steps); ret != 0) return ret;
    return rori_engr_is_engineer_mode() ? gw_engineer_init()
                                        : gw_engineer_normal_sync(normal_pid, ABILITY);
}

int rori_engr_gw_entity_init(uint8_t net_mode, const GW_IOT_CBS_S& cbs,
                             std::string_view firmware_key, std::string_view product_id,
                             std::string_view version, std::span<const GW_ATTACH_ATTR_S> attrs) {
    enum : uint8_t { WIRED, WIFI, BOTH };
    if (net_mode > BOTH) PR_ERR("rori_engr_gw_entity_init failed net_mode:%d", net_mode);
    if (net_mode > BOTH || product_id.empty() || version.empty()) return OPRT_INVALID_PARM;
    const DEVOS_INIT_PARAM_S param = {
        .abi = ABILITY,
        .firmware_key = std::string(net_mode == WIFI ? firmware_key : ""),
        .product_key = std::string(product_id),
        .sw_ver = std::string(version),
        .attrs = {attrs.begin(), attrs.end()},
    };
    gw_mgr_iot_init(cbs);
    const STEP_S steps[] = {
        {"ret:", [&] { return net_mode == WIFI ? 0 : rori_svc_wired_init(); }},
        {"ret:", [&] { return net_mode == WIRED ? 0 : check_work_state(); }},
        {"ret:", [&] { return rori_svc_devos_init(param); }},
    };
    return run_steps(steps);
}

int gw_engineer_init_pre() {
    util_engr_set_config_path(wd_common_get_path());
    return rori_engr_is_engineer_mode() ? gw_engineer_success_proc() : 0;
}

int gw_engineer_upgrade_allow() {
    PR_DEBUG("gw_engineer_upgrade_allow");
    return 1;
}
