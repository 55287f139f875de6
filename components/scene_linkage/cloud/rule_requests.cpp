#include "scene_linkage/cloud/rule_requests.h"

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "scene_linkage/run/dp_detect.h"
#include "scene_linkage/run/rule_set.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

JSON_PTR body_for(int cloud_type) {
    JSON_PTR body(cJSON_CreateObject());
    cJSON_AddStringToObject(body.get(), "devId", get_gw_dev_id().c_str());
    cJSON_AddNumberToObject(body.get(), "linkageType", cloud_type);
    return body;
}

void add(const JSON_PTR& body, const char* member, JSON_PTR value) {
    if (value) cJSON_AddItemToObject(body.get(), member, value.release());
}

int ask(std::string_view api, const std::string& body, JSON_PTR* result) {
    return rori_iot_httpc_gw_common_post(api, "1.0", body, {}, result);
}

}  // namespace

// Only what not every gateway can do is listed.
int scene_linkage_http_ability_report(JSON_PTR& result) {
    const std::string body = R"({"gwId":)" + json_quoted(get_gw_dev_id()) +
                             R"(,"abilityProperty":{"condType":[7,13],)"
                             R"("actionType":["dpStep","deviceGroupDpIssue"],)"
                             R"("unSupportActionType":["irIssue","irIssueVii"],)"
                             R"("preConditionSupport":["allDay","custom"],"offlineDelayTime":)" +
                             std::to_string(scene_linkage_dp_detect_get_offline_delay()) +
                             R"(,"allDpIssueForSimpleType":true,"statusCondType":3,)"
                             R"("condStrategyType":[1],"mqttAck":true,"supportMonthScope":true}})";
    PR_INFO("post_data: %s", body.c_str());
    return ask("rori.device.linkage.ability", body, &result);
}

int scene_linkage_http_rule_list_get(int cloud_type, JSON_PTR& result) {
    return ask("rori.device.linkage.rule.list", json_text(body_for(cloud_type)), &result);
}

int scene_linkage_http_rule_detail_get(std::span<const std::string> rule_ids, int cloud_type,
                                       JSON_PTR& result) {
    const JSON_PTR body = body_for(cloud_type);
    add(body, "ruleIds", json_array_of(rule_ids));
    return ask("rori.device.linkage.rule.detail", json_text(body), &result);
}

int scene_linkage_http_rule_takeover_single(const std::string& rule_id, int64_t modify_time,
                                            int cloud_type, std::string_view code) {
    JSON_PTR entry = scene_linkage_list_entry(rule_id, modify_time);
    cJSON_AddBoolToObject(entry.get(), "success", code == TAKEOVER_OK);
    if (!code.empty()) cJSON_AddStringToObject(entry.get(), "code", std::string(code).c_str());
    const JSON_PTR body = body_for(cloud_type);
    add(body, "result", std::move(entry));
    return ask("rori.device.linkage.rule.takeover.single", json_text(body), nullptr);
}

int http_gw_linakge_sig_rule_takeover_success(const std::string& rule_id, int64_t modify_time,
                                              int cloud_type) {
    return scene_linkage_http_rule_takeover_single(rule_id, modify_time, cloud_type, TAKEOVER_OK);
}

int scene_linkage_http_rule_takeover_all(int cloud_type, JSON_PTR success_list,
                                         JSON_PTR fail_list) {
    if (!success_list && !fail_list) return OPRT_INVALID_PARM;
    const JSON_PTR body = body_for(cloud_type);
    add(body, "successList", std::move(success_list));
    add(body, "failList", std::move(fail_list));
    return ask("rori.device.linkage.rule.takeover.all", json_text(body), nullptr);
}

JSON_PTR scene_linkage_list_entry(const std::string& rule_id, int64_t modify_time) {
    JSON_PTR entry(cJSON_CreateObject());
    cJSON_AddStringToObject(entry.get(), "ruleId", rule_id.c_str());
    cJSON_AddNumberToObject(entry.get(), "gmtModified", double(modify_time));
    return entry;
}
