#include "smart_frame/sf_init.h"

#include <atomic>

#include "network_link/events.h"
#include "runtime/steps.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_reliable.h"
#include "smart_frame/dp_sync.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/schema_upgrade.h"

namespace {

constexpr uint32_t PRO_DP_CMD = 5;
constexpr uint32_t PRO_DP_QUERY = 31;

int check_schema(std::string_view schema) {
    std::shared_ptr<const DEV_SCHEMA_S> parsed;
    return gw_device_schema_parse(schema, parsed);
}

int start_engine() {
    schema_upgrade_reg_check_cb(check_schema);
    const STEP_S steps[] = {
        {"timer_init err:", tal_sw_timer_init},
        {"tal_workq_init err:", tal_workq_init},
        {"dp_sync_init err:", dp_sync_init},
        {"dp_reliable_init err:", dp_reliable_init},
        {"dp command err:", [] { return iot_mqc_app_register_cb(PRO_DP_CMD, mqc_dp_cmd_cb); }},
        {"dp query err:", [] { return iot_mqc_app_register_cb(PRO_DP_QUERY, mqc_dp_query_cb); }},
        {"mqtt.con err:", [] { return EVENT_MQTT_CON.listen("dp", sf_start_dp_sync); }},
        // The session outlives a cable that is out for a moment; reports don't.
        {"link.up err:", [] { return EVENT_LINK_UP.listen("dp", sf_start_dp_sync); }},
    };
    return run_steps(steps);
}

}  // namespace

int sf_init() {
    static std::atomic<bool> inited = false;
    if (inited.exchange(true)) PR_DEBUG("smart frame inited");
    static const int ret = start_engine();
    return ret;
}
