#include "svc_devos/dynamic_cfg.h"

#include <functional>
#include <memory>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "smart_frame/dp_rate.h"
#include "svc_rori_cloud/cloud_requests.h"

namespace {

// What can't be stored is in force all the same, and after the next start the
// cloud tells it again.
void store(const std::function<void(GW_AI&)>& change) {
    const int ret = gw_cntl_update(
        [&](GW_CNTL_S& gw) {
            change(gw.gw_ai);
            return 0;
        },
        GW_STORE_AI);
    if (ret != 0) PR_ERR("actv write err:%d", ret);
}

int take_time_zone(const char* zone) {
    if (const int ret = uni_set_time_zone(zone); ret != 0) {
        PR_ERR("set timezone err:%d", ret);
        return ret;
    }
    PR_DEBUG("timezone:%s", zone);
    store([&](GW_AI& ai) { ai.time_z = zone; });
    return 0;
}

// Only a time zone that is no good stops the rest: the gateway would do
// everything at the wrong time.
int take_times(cJSON* times) {
    cJSON* config = cJSON_GetObjectItem(times, "config");
    if (const char* zone = json_find_text(config, "stdTimeZone"))
        if (take_time_zone(zone) != 0) return DYNAMIC_CFG_NOT_TAKEN;
    const JSON_PTR periods(cJSON_DetachItemFromObject(config, "dstIntervals"));
    if (periods) (void)dynamic_cfg_take_summer_time(periods);
    return 0;
}

// The subscribers write to the disk, after the settings are confirmed.
void take_ability(cJSON* senior) {
    const std::shared_ptr<cJSON> ability(cJSON_DetachItemFromObject(senior, "ability"),
                                         cJSON_Delete);
    (void)tal_workq_schedule(WORKQ_SYSTEM, [ability] {  // logs its failure
        (void)ty_publish_event("senior.ability", ability.get());
    });
}

}  // namespace

int dynamic_cfg_fetch(uint32_t items) {
    JSON_PTR settings;
    if (const int ret = dynamic_cfg_get(items, settings); ret != 0) {
        PR_ERR("dynamic_cfg_get err:%d", ret);
        return ret;
    }
    if (!settings) return DYNAMIC_CFG_NOT_TAKEN;

    cJSON* times = cJSON_GetObjectItem(settings.get(), "timezone");
    if (const int ret = take_times(times); ret != 0) return ret;
    const std::string rate_rule_id = rori_devos_set_rate_rule(settings.get());
    cJSON* senior = cJSON_GetObjectItem(settings.get(), "seniorAbility");
    std::string ability_id;
    if (senior) {
        if (cJSON_GetObjectItem(senior, "ability")) ability_id = json_string(senior, "ackId");
        take_ability(senior);
    }

    const int ret = http_dynamic_cfg_ack(json_string(times, "ackId"), rate_rule_id, ability_id);
    if (ret != 0) PR_ERR("http_dynamic_cfg_ack err:%d", ret);  // then the cloud tells it again
    return 0;
}

int dynamic_cfg_take_summer_time(const JSON_PTR& periods) {
    const std::string text = json_text(periods);
    if (text.size() > SUMMER_TIME_MAX) return 0;
    if (const int ret = rori_devos_set_dst_tbl(text); ret != 0) return ret;  // logs it
    PR_DEBUG("summer_time_zone:%s", text.c_str());
    store([&](GW_AI& ai) { ai.s_time_z = text; });
    return 0;
}
