#include "rori_iot_sdk/rori_iot_sdk.h"

#include <atomic>

#include "engineering/rori_engr_api.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "network_link/wired_link.h"
#include "rori_iot_sdk/gw_mgr.h"
#include "rori_iot_sdk/sdk_handlers.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/tal_file.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "smart_frame/sf_init.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/gw_subdev.h"
#include "svc_bt/ble_link.h"
#include "svc_devos/rori_devos_log_upd.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_devos/rori_svc_devos.h"
#include "svc_devos/rori_svc_devos_daemons.h"
#include "svc_gw_base/gw_func_mark.h"
#include "svc_gw_base/ncp_version.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/tls_ca_store.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/wifi_link.h"

namespace {

int seed_random(void*) {
    PR_NOTICE("uni_random_init...");
    return uni_random_init();
}

int open_stores(const std::string& path) {
    const STEP_S steps[] = {
        {"db init fails ", [&] { return ws_db_init(path); }},
        {"rcd db init fails ", [&] { return rcd_db_init(path); }},
    };
    return run_steps(steps);
}

GW_IOT_CBS_S core_callbacks() {
    GW_IOT_CBS_S cbs;
    sdk_handlers_fill_iot_cbs(cbs);
    protocol_mgr_fill_iot_cbs(cbs);
    return cbs;
}

struct ENTITY_S {
    uint8_t mthd;
    uint8_t wifi_start_mode;
    const std::string& product_id;
    const std::string& version;
    std::span<const GW_ATTACH_ATTR_S> attrs;
};

// A gateway that was never bound, or lost the record, starts with an empty one.
int read_wsm(GW_WSM& stored) {
    const int ret = wd_gw_wsm_read(stored);
    if (ret != OPRT_NOT_FOUND) return ret;
    stored = {};
    return wd_gw_wsm_write(stored);
}

int start_device_os(const ENTITY_S& entity, bool no_wifi) {
    DEVOS_INIT_PARAM_S param;
    param.no_wifi = no_wifi;
    param.product_key = entity.product_id;
    param.sw_ver = entity.version;
    param.attrs.assign(entity.attrs.begin(), entity.attrs.end());
    return rori_svc_devos_init(param);
}

int rori_iot_wired_wifi_entity_init(const ENTITY_S& entity) {
    if (entity.product_id.empty() || entity.version.empty()) return OPRT_INVALID_PARM;
    gw_mgr_iot_init(core_callbacks());
    GW_WSM stored;
    bool no_wifi = false;
    const STEP_S steps[] = {
        {"rori_svc_wired_get_link_stat ret:", rori_svc_wired_get_link_stat},
        {"rori_wifi_link_init ret:",
         [&] {
             const uint32_t modes = entity.mthd | entity.wifi_start_mode << 8;
             no_wifi = rori_wifi_link_init(modes) == OPRT_WIFI_STATE_RESET;
             return OPRT_OK;  // a gateway works without Wi-Fi
         }},
        {"rori_bt_link_init ret:", rori_bt_link_init},
        {"wd_gw_wsm_read ret:", [&] { return read_wsm(stored); }},
        {"rori_iot_wifi_netcfg_init ret:",
         [&] { return rori_iot_wifi_netcfg_init(entity.wifi_start_mode, stored); }},
        {"rori_svc_devos_init ret:", [&] { return start_device_os(entity, no_wifi); }},
    };
    return run_steps(steps);
}

}  // namespace

int rori_iot_init(const std::string& storage_path, const std::optional<RORI_INIT_PARAM_S>& param) {
    const RORI_INIT_PARAM_S used = param.value_or(RORI_INIT_PARAM_S{1, {}, storage_path});
    if (used.storage_mode == 1 && !storage_path.ends_with('/'))
        PR_WARN("storage path %s has no / at its end", storage_path.c_str());

    const STEP_S steps[] = {
        {"rori_os_adapter_init err ", rori_os_adapter_init},
        {"rori base utilities init err ", rori_base_utilities_init},
        {"subscribe db.init err ",
         [] {
             return ty_subscribe_event("db.init", "rand_init", seed_random, SUBSCRIBE_TYPE_ONETIME);
         }},
        {"uf_db_init err ", uf_db_init},
        {"open stores err ",
         [&] { return used.storage_mode == 1 ? open_stores(storage_path) : OPRT_OK; }},
        {"early.init err ",
         [] {
             (void)ty_publish_event("early.init");  // its subscribers answer for themselves
             return OPRT_OK;
         }},
        {"mqc app init fails ", mqc_app_init},
        {"smart frame init fails ", sf_init},
        {"rori_svc_online_log_init err ",
         [&] { return rori_svc_online_log_init(used.environment); }},
        {"log_seq_init err ", [&] { return log_seq_init(used.log_seq_path); }},
        {"ty_work_queue init fails ", tal_workq_init},
        {"remote reboot init fails ", rori_devos_rmt_reboot_hook_run},
        {"rori_log_upd_init init fails ", rori_log_upd_init},
        {"rori tls init fails ", [] { return rori_tls_init(tls_ca_expired); }},
    };
    return run_steps(steps);
}

int rori_iot_sdk_gw_enable(int enable) {
    if (enable) {
        PR_NOTICE("gw is enabled");
        LOG_CALL(rori_iot_gw_subdev_init());
        if (const int ret = rori_iot_gw_pre_init(protocol_mgr_subdev_cbs()); ret != OPRT_OK) {
            PR_ERR("rori_iot_gw_pre_init err: %d", ret);
            return ret;
        }
    }
    LOG_CALL(rori_iot_func_mark_init());
    return OPRT_OK;
}

int rori_iot_sdk_init(uint8_t /*mode*/, uint8_t mthd, uint8_t wifi_start_mode,
                      const std::string& product_id, const std::string& version,
                      std::span<const GW_ATTACH_ATTR_S> attrs) {
    // Without a list the stored attach modules stay as they are.
    if (attrs.empty()) rori_svc_devos_enable_attach_update(0);
    const int ret =
        rori_iot_wired_wifi_entity_init({mthd, wifi_start_mode, product_id, version, attrs});
    if (ret != OPRT_OK) {
        PR_ERR("rori_iot_wired_wifi_entity_init err: %d", ret);
        return ret;
    }
    if (attrs.empty()) rori_svc_devos_enable_attach_update(1);
    return OPRT_OK;
}

int rori_iot_sdk_engr_init(uint8_t net_mode, const std::string& product_id,
                           const std::string& version, std::span<const GW_ATTACH_ATTR_S> attrs) {
    return rori_engr_gw_entity_init(net_mode, core_callbacks(), {}, product_id, version, attrs);
}

int rori_iot_sdk_start() {
    static std::atomic<bool> started = false;
    if (started.exchange(true)) return OPRT_OK;

    // The heartbeat's settings, as sub-device management names them.
    constexpr uint32_t HB_QUERY_NUM = 3000;
    constexpr uint32_t HB_SEND_TIMES = 2;
    constexpr uint32_t HB_TIMEOUT_S = 28800;
    constexpr uint32_t SERVICES_UP = 2;

    PR_INFO("rori iot sdk start");
    LOG_CALL(rori_iot_gw_subdev_start());
    LOG_CALL(ncp_version_upload_start());
    sdk_handlers_subscribe();
    LOG_CALL(rori_gw_subdev_hb_cfg_start(protocol_mgr_hb_query, protocol_mgr_fake_off, HB_QUERY_NUM,
                                         HB_SEND_TIMES, HB_TIMEOUT_S));
    LOG_CALL(rori_iot_reg_online_notify_cb(1, protocol_mgr_online));
    LOG_CALL(gw_event_publish(GW_EVT_SUB_RUN));
    sdk_handlers_reg_requests();
    LOG_CALL(gw_event_publish(GW_EVT_INIT_STAT, SERVICES_UP));
    sdk_handlers_reg_lqi_query();
    LOG_CALL(rori_iot_gw_cap_report());
    return OPRT_OK;
}
