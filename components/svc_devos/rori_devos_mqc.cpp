#include "svc_devos/rori_devos_mqc.h"

#include <strings.h>

#include <string>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/workq.h"
#include "svc_devos/dynamic_cfg.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/schema_upgrade.h"

namespace {

// In any case.
bool is_named(const std::string& text, const char* name) {
    return strcasecmp(text.c_str(), name) == 0;
}

// First the reset, so that a gateway which can't do it stays reachable.
int on_leave_home(cJSON* message) {
    const bool factory = is_named(json_string(message, "type"), "reset_factory");
    PR_NOTICE("%s", factory ? "reset factory, ungister" : "unactive");
    const GW_RESET_REQ_S by_cloud{.remote = 1};
    const int ret = factory ? gw_unregister(by_cloud) : gw_unactive(by_cloud);
    if (ret != 0) {
        PR_ERR("gw reset err:%d", ret);
        return OPRT_COM_ERROR;
    }
    (void)mqc_app_disconnect();  // the reset ends the session anyway
    return 0;
}

int on_summer_time(cJSON* message) {
    PR_DEBUG("Rev Set Summer Cmd");
    cJSON* data = cJSON_GetObjectItem(message, "data");
    const JSON_PTR periods(cJSON_DetachItemFromObject(data, "dstIntervals"));
    if (periods) return dynamic_cfg_take_summer_time(periods);
    PR_ERR("not found dstIntervals");
    return OPRT_COM_ERROR;
}

// The cloud's settings have changed; fetching them would hold up the messages
// behind this one.
int on_new_settings(cJSON* message) {
    const cJSON* data = cJSON_GetObjectItem(message, "data");
    const std::string type = json_string(data, "cfgType");
    if (type.empty()) {
        PR_ERR("no find cfg type");
        return OPRT_COM_ERROR;
    }
    if (is_named(type, "rateRule"))
        return tal_workq_schedule(WORKQ_SYSTEM,
                                  [] { (void)dynamic_cfg_fetch(DYNAMIC_CFG_RATE_RULE); });
    if (is_named(type, "schema"))
        return tal_workq_schedule(WORKQ_SYSTEM, [device = json_string(data, "cid")] {
            const int ret = rori_svc_schema_upgrade_start(device);
            if (ret != 0) PR_ERR("schema upgrade err:%d", ret);
        });
    return 0;
}

int on_signal_query(cJSON*) {
    PR_DEBUG("Rev sigQry Req");
    int8_t signal = 0;
    (void)rori_devos_get_rssi(signal);  // 0 without a link
    return mqc_app_cmd_proto_report(R"({"reqType":"sigQry","data":{"signal":)" +
                                    std::to_string(signal) + "}}");
}

}  // namespace

int rori_devos_mqc_init() {
    constexpr struct {
        uint32_t protocol;
        int (*handle)(cJSON* message);
    } COMMANDS[] = {{11, on_leave_home}, {27, on_new_settings}, {41, on_summer_time}};
    for (const auto& command : COMMANDS) {
        const int ret = iot_mqc_app_register_cb(command.protocol, command.handle);
        if (ret != 0) PR_ERR("register %u err:%d", unsigned(command.protocol), ret);
    }
    const int ret = mqc_app_reg_cmd_proto("sigQry", on_signal_query);
    if (ret != 0) PR_ERR("register sigQry err:%d", ret);
    return 0;
}
