#include "zigbee_svc/rori_zigbee_api.h"

#include <atomic>

#include "gw_cntl/gw_event.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/firmware/firmware_download.h"
#include "rori_z3/host_link.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network/start.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_gw_base/gw_info_report.h"
#include "svc_gw_base/ncp_version.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "zigbee_svc/locks/lock_keys.h"
#include "zigbee_svc/locks/rori_encrypt.h"
#include "zigbee_svc/reliable/reports.h"
#include "zigbee_svc/reliable/rori_reliable.h"
#include "zigbee_svc/zigbee_callbacks.h"
#include "zigbee_svc/zigbee_mgr.h"

namespace {

constexpr size_t DEV_NAME_MAX = 31;
constexpr uint8_t NCP_KIND = 3, RCP_KIND = 10;  // their upgrade channels
constexpr uint32_t NCP_DETECT_S = 15;
constexpr char NCP_MIN_VERSION[] = "1.0.9";
constexpr uint32_t COMPILE_TIME = 1750125597;  // of this version of the module

std::atomic<bool> initialised = false;
std::atomic<bool> started = false;
std::atomic<bool> ncp_ver_checked = false;
std::atomic<bool> is_rcp = false;

// Never destroyed: threads may still use it while the process exits.
Listener<ZIGBEE_PERMIT_JOIN_CB>& permit_listener() {
    static auto* listener = new Listener<ZIGBEE_PERMIT_JOIN_CB>;
    return *listener;
}

bool is_on(const cJSON* config, const char* name) {
    return json_number(config, name, 1) != 0;
}

void share_paths(const cJSON* config) {
    if (rori_config_is_loaded()) {
        PR_DEBUG("replace with global config");
        PR_DEBUG("change storage_path to %s", rori_get_config().storage_path.c_str());
        PR_DEBUG("change cache_path to %s", rori_get_config().cache_path.c_str());
        return;
    }
    PR_DEBUG("convert zigbee private config to global");
    const JSON_PTR paths(cJSON_CreateObject());
    for (const char* name : {"storage_path", "cache_path"})
        if (const char* path = json_find_text(config, name))
            cJSON_AddStringToObject(paths.get(), name, path);
    if (const int ret = rori_set_config(paths.get())) PR_ERR("rori_set_config err: %d", ret);
}

int take_rcp(const cJSON* rcp) {
    is_rcp = json_number(rcp, "enable") != 0;
    if (!is_rcp) return OPRT_OK;
    if (!cJSON_IsString(cJSON_GetObjectItem(rcp, "dev_name"))) {
        PR_ERR("physical serial port is missing");
        return OPRT_INVALID_PARM;
    }
    const int ret = rori_zigbee_srv_set_rcp_cfg({true, json_string(rcp, "dev_name"),
                                                 json_string(rcp, "ota_force_flag"),
                                                 json_string(rcp, "ota_force_file")});
    if (ret != 0) PR_ERR("rori_zigbee_srv_set_rcp_cfg err: %d", ret);
    return ret;
}

int __event_cb_dev_add(const GW_PERMIT_STAT_S& event) {
    const bool is_any_kind = event.dev_type == 0 || event.dev_type == 0xFF;
    if (is_any_kind || event.dev_type == DEV_TYPE_ZIGBEE)
        permit_listener().tell(event.permit != 0, event.timeout_s);
    return OPRT_OK;
}

int no_device() {
    PR_ERR("%s is null!", "dev_id");
    return OPRT_INVALID_PARM;
}

}  // namespace

int rori_zigbee_svc_init(const cJSON* config) {
    if (initialised) {
        PR_DEBUG("zigbee service had been initd");
        return OPRT_OK;
    }
    if (!config) {
        PR_NOTICE("invalid json");  // a device without a radio has none
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("++++++++>%s", rori_config_shown(config).c_str());
    share_paths(config);
    if (!cJSON_IsString(cJSON_GetObjectItem(config, "dev_name"))) {
        PR_ERR("serial port is not specified");
        return OPRT_INVALID_PARM;
    }
    const std::string dev_name = json_string(config, "dev_name").substr(0, DEV_NAME_MAX);
    if (const int ret = take_rcp(cJSON_GetObjectItem(config, "rcp"))) return ret;
    const bool is_cts = is_on(config, "cts");
    PR_NOTICE("zigbee uart name: %s, cts: %d", dev_name.c_str(), is_cts);

    // The cloud may speak of a lock before the radio has answered.
    lock_salts_load(config);
    rori_encrypt_subscribe();
    rori_reliable_reports_subscribe();
    rori_reliable_subscribe();
    zigbee_reset_subscribe();

    ZB_HOST_CFG_S zigbee_host_cfg =
        rori_zigbee_srv_create_host_cfg(dev_name, is_cts, is_on(config, "thread_mode"));
    zigbee_host_cfg.dev_txt_sta = json_number(config, "dev_txt_sta", 1) == 1;
    zigbee_host_cfg.safe_mode_key = json_string(config, "safe_mode_key");
    const int ret = rori_zigbee_srv_init(zigbee_host_cfg);
    PR_AT_LEVEL(ret == OPRT_ZIGBEE_DEFERRED ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR, "call %s return %d",
                "rori_zigbee_srv_init(&zigbee_host_cfg, &tid)", ret);
    return ret;
}

int rori_zigbee_svc_init_complete() {
    if (initialised.exchange(true)) {
        PR_DEBUG("zigbee service had been initd");
        return OPRT_OK;
    }
    LOG_CALL(gw_event_subscribe(GW_EVT_ADD_PERMIT_STAT, "zigbee_api", __event_cb_dev_add));
    // Both only inform the cloud, and log their own failures.
    (void)rori_iot_reg_ncp_ver_cb(
        {is_rcp ? RCP_KIND : NCP_KIND, NCP_DETECT_S, rori_zigbee_ncp_ver_get});
    const GW_APP_MODULE_S modules[] = {{"zigbee", "2.0.0-beta.209"}};
    (void)gw_info_report_set_app_info("g++ " __VERSION__, COMPILE_TIME, modules);
    return OPRT_OK;
}

int rori_zigbee_ncp_ver_get(std::string& version) {
    const int ret = rori_z3_get_coo_ver(version);
    // An older radio works too, but for a new address; that is logged.
    if (ret == 0 && !ncp_ver_checked.exchange(true))
        (void)rori_zigbee_srv_ncp_ver_set(version, NCP_MIN_VERSION);
    return ret;
}

int rori_zigbee_svc_start() {
    if (started.exchange(true))
        PR_WARN("zigbee service had beed started");
    else
        PR_NOTICE("rori_zigbee_svc_start");
    return OPRT_OK;
}

// --- callbacks

int rori_zigbee_reg_permit_join_cb(ZIGBEE_PERMIT_JOIN_CB tell) {
    permit_listener().set(std::move(tell));
    return OPRT_OK;
}

int rori_zigbee_reg_nwk_info_cb(std::function<void(std::string_view ncp_version)> tell) {
    return rori_z3_reg_nwk_info_cb(std::move(tell));
}

int rori_zigbee_reg_ncp_cbs(const TY_ZIGBEE_NCP_CBS_S& cbs) {
    NCP_OPS ops = {cbs.ncp_hard_reset_cb, {}};
    if (const auto tell = cbs.ncp_enter_bootloader_cb)
        ops.ncp_enter_bootloader = [tell](uint8_t) { tell(); };
    return rori_z3_reg_ncp_ops(std::move(ops));
}

int rori_zigbee_custom_dev_register(const Z3_USER_POLICY& policy,
                                    const TY_Z3_CUSTOM_DEV_CBS_S& cbs) {
    const int ret = rori_z3_user_dev_register(policy, cbs);
    if (ret != 0) PR_ERR("rori_z3_user_dev_register err: %d", ret);
    return ret;
}

// --- devices

int rori_zigbee_send_data(const TY_ZIGBEE_ZCL_FRAME_S& frame) {
    const std::string shown = uni_printable(frame.dev_id);
    PR_DEBUG("send zcl to device: %s", shown.c_str());
    const std::optional<EUI64> eui64 = z3_eui64_parse(frame.dev_id);
    const TY_APS_FRAME_S out = {.eui64 = eui64.value_or(EUI64{}),
                                .nodeId = frame.node_id,
                                .profileId = frame.profile_id,
                                .clusterId = frame.cluster_id,
                                .groupId = frame.group_id,
                                .mfrCode = frame.manu_code,
                                .srcEp = frame.src_ep,
                                .dstEp = frame.dst_ep,
                                .cmdType = uint8_t(frame.cmd_type + 1),
                                .cmdId = frame.command,
                                .sendMode = frame.frame_type,
                                .noApsRetry = frame.disable_ack == 1,
                                .data = frame.msg};
    if (!eui64 && !rori_z3_frame_floods(out)) return no_device();
    PR_DEBUG("dev_id: %s, profile_id: 0x%04x, cluster_id: 0x%04x", shown.c_str(), out.profileId,
             out.clusterId);
    PR_DEBUG(
        "src_ep[0x%02x] dst_ep[0x%02x] grp_id[0x%04x] cmd_type[0x%02x] msg_len[%d] cmd_id[0x%02x]",
        out.srcEp, out.dstEp, out.groupId, out.cmdType, out.msgLen(), out.cmdId);
    return rori_z3_send_zcl(out);
}

int rori_zigbee_del_dev(std::string_view dev_id) {
    if (dev_id.empty()) return no_device();
    PR_NOTICE("delete device: %s", uni_printable(dev_id).c_str());
    return rori_z3_dev_del(dev_id);
}

int rori_zigbee_upgrade_dev(std::string_view dev_id, const FW_UG_S& fw) {
    if (dev_id.empty()) return no_device();
    PR_NOTICE("upgrade device: %s, new version: %s", uni_printable(dev_id).c_str(),
              uni_printable(fw.sw_ver).c_str());
    return rori_z3_dev_ota_start(dev_id, fw);
}
