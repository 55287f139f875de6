#include "zigbee_svc/device_layer.h"

#include "gw_cntl/dev_if.h"
#include "gw_cntl/gw_cntl.h"
#include "rori_z3/command/window.h"
#include "rori_z3/frames/last_states.h"
#include "rori_z3/groups/remote_groups.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/join/heartbeat.h"
#include "rori_z3/join/rounds.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/radio/link_quality.h"
#include "rori_z3/radio/radio.h"
#include "rori_z3/report/link_filter.h"
#include "rori_z3/z3_work.h"
#include "subdev/services/gw_debug_log.h"
#include "subdev/services/gw_msg_queue.h"
#include "subdev/services/gw_weather.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/join/rori_whitelist_mgr.h"
#include "zigbee_svc/master_only/rori_zigbee_smb_set.h"
#include "zigbee_svc/master_only/rori_zigbee_weather.h"
#include "zigbee_svc/needs.h"
#include "zigbee_svc/reliable/rori_reliable_trd_dev.h"

namespace {

constexpr int64_t USER_NOTIFY_AFTER_MS = 8000;

// --- heartbeats

int watch_device(const DEV_IF_S& dev) {
    if (dev.tp == DEV_TYPE_ZIGBEE) (void)rori_z3_heartbeat_set(dev);  // logged
    return 0;
}

// --- requests

void listen(const char* req_type, MQC_REQUEST_CB handler) {
    const int ret = mqc_app_reg_ext_proto(req_type, std::move(handler));
    if (ret != 0) PR_WARN("mqc_app_reg_ext_proto <%s> err: %d", req_type, ret);
}

// The devices work without any of these; each logs its own failure.
void start_requests() {
    constexpr char INSTALL_CODE[] = "snd_install_code";
    if (gw_mgr_get_engr_mode()) {
        const int ret = rori_iot_engr_reg_extra_lan(INSTALL_CODE, rori_z3_install_code_engr_handle);
        if (ret != 0) PR_WARN("rori_iot_engr_reg_extra_lan <%s> err: %d", INSTALL_CODE, ret);
    } else {
        (void)rori_z3_lqi_init();
        listen("device_add_with_mac", rori_z3_add_dev_with_mac_handle);
        listen(INSTALL_CODE, rori_z3_install_code_handle);
    }
    (void)gw_weather_init(WEATHER_TYPE_ZIGBEE, zigbee_weather_result_notify_cb);
    (void)rori_zigbee_smb_interval_report();
    (void)rori_whitelist_mgr_init(rori_z3_whitelist_add_cb, rori_z3_whitelist_done_cb);
    (void)rori_z3_local_group_relation_reg();
    (void)gw_debug_log_reg_handler("z3NetInfo", rori_z3_z3netinfo_provider);
    (void)gw_debug_log_reg_handler("wifi_rssi", rori_z3_wifi_rssi_provider);
    listen("ruleExecuteTimeInterval", rori_zigbee_smb_interval_handler);
}

}  // namespace

int rori_z3_dev_layer_start() {
    return rori_z3_dev_layer_init() == 0 ? 0 : OPRT_COM_ERROR;
}

int rori_z3_dev_layer_init() {
    (void)rori_reliable_trd_init();  // logs by itself, and only bridges need it
    rori_z3_set_tx_power_by_country();
    if (heart_work_queue_init() != 0) {
        PR_ERR("heart_work_queue_init error");
        return OPRT_COM_ERROR;
    }
    (void)subdev_core_dev_if_traversal(watch_device);  // it ends with 0
    rori_z3_last_states_load();
    rori_z3_permit_sync();
    if (const int ret = filterlink_disable_init(); ret != 0) {
        PR_ERR("filterlink_disable_init err:%d", ret);
        return ret;
    }
    rori_z3_rounds_start();
    rori_z3_gw_info_post_start();
    static auto* user_notify = new Z3Timer(rori_z3_user_dev_notify);
    user_notify->start(USER_NOTIFY_AFTER_MS);
    start_requests();
    return 0;
}
