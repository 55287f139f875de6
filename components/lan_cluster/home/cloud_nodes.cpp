#include "lan_cluster/home/cloud_nodes.h"

#include <algorithm>

#include "lan/lan_frame.h"
#include "lan_cluster/home/local_keys.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr size_t IDS_IN_A_REQUEST = 50;

std::vector<std::string> ids_of(const cJSON* result, const char* member) {
    std::vector<std::string> ids;
    for (const std::string& text : json_strings(cJSON_GetObjectItem(result, member)))
        if (std::string id = lan_cluster_node_id(text); !id.empty()) ids.push_back(std::move(id));
    return ids;
}

std::string key_of(const cJSON* item) {
    const std::string key = cJSON_IsString(item) ? item->valuestring : "";
    return key.size() == LAN_KEY_SIZE ? key : "";
}

// Whether it has the array "success", and a member of that name and kind.
bool has_form(const cJSON* result, const char* member, cJSON_bool (*is_kind)(const cJSON*)) {
    const cJSON* success = cJSON_GetObjectItem(result, "success");
    const cJSON* other = cJSON_GetObjectItem(result, member);
    if (cJSON_IsArray(success) && is_kind(other)) return true;
    PR_ERR("%s", success && other ? "__node_ack data format error. item format is invalid"
                                  : "__node_ack data format error, no item");
    return false;
}

void __save_localkey_info_to_db(const cJSON* result) {
    if (!has_form(result, "nodes", cJSON_IsArray)) return;
    std::vector<LAN_CLUSTER_NODE_KEY_S> keys;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(result, "nodes")) {
        const std::string id = lan_cluster_node_id(json_string(item, "devId"));
        const std::string key = key_of(cJSON_GetObjectItem(item, "localKey"));
        if (id.empty() || key.empty() || !cJSON_IsString(cJSON_GetObjectItem(item, "cadVersion"))) {
            PR_ERR("node data item invalid");
            continue;
        }
        keys.push_back({id, key, true});
        if (const std::string pv = json_string(item, "pv"); !pv.empty())
            (void)lan_cluster_node_pv_set(id, pv);  // can't fail with both
    }
    (void)lan_cluster_save_local_key(keys);  // there may be none
}

int __http_gw_lan_info_get(std::span<const std::string> ids, HOME_ANSWER_S& answer) {
    JSON_PTR result;
    const std::string body = R"({"devIds":)" + json_text(json_array_of(ids)) + '}';
    const int ret =
        rori_iot_httpc_gw_common_post("rori.device.lan.node.sync", "2.0", body, {}, &result);
    if (ret != OPRT_OK) return ret;
    const auto has = [&](const char* list) {
        return cJSON_IsArray(cJSON_GetObjectItem(result.get(), list));
    };
    if (!has("success") && !has("fail")) return LAN_CLS_BAD_FORMAT;

    __save_localkey_info_to_db(result.get());
    std::ranges::move(ids_of(result.get(), "success"), std::back_inserter(answer.same));
    std::ranges::move(ids_of(result.get(), "fail"), std::back_inserter(answer.others));
    return OPRT_OK;
}

}  // namespace

int http_gw_lan_node_report(std::span<const std::string> ids,
                            std::vector<LAN_CLUSTER_NODE_KEY_S>& acks) {
    JSON_PTR result;
    const std::string body = R"({"devIds": )" + json_text(json_array_of(ids)) + '}';
    const int ret =
        rori_iot_httpc_gw_common_post("rori.device.lan.node.report", "1.0", body, {}, &result);
    if (ret != OPRT_OK) {
        PR_ERR("call %s return %d", "http_gw_lan_node_report", ret);
        return ret;
    }
    if (result) return __node_ack(result.get(), acks);
    PR_ERR("http_gw_lan_node_report result_json is empty.");
    return LAN_CLS_BAD_FORMAT;
}

int __node_ack(const cJSON* result, std::vector<LAN_CLUSTER_NODE_KEY_S>& acks) {
    if (!has_form(result, "keyMap", cJSON_IsObject)) return LAN_CLS_BAD_FORMAT;
    const cJSON* keys = cJSON_GetObjectItem(result, "keyMap");
    acks.clear();
    for (const std::string& id : ids_of(result, "success"))
        acks.push_back({id, key_of(cJSON_GetObjectItemCaseSensitive(keys, id.c_str())), true});
    for (const std::string& id : ids_of(result, "fail")) acks.push_back({id, "", false});
    (void)lan_cluster_save_local_key(acks);  // there may be none
    return OPRT_OK;
}

int __thread_sync_cloud(std::span<const std::string> ids, HOME_ANSWER_S& answer) {
    if (ids.size() > IDS_IN_A_REQUEST)
        PR_DEBUG("to query num %d, use sync so many", int(ids.size()));
    while (!ids.empty()) {
        const size_t count = std::min(ids.size(), IDS_IN_A_REQUEST);
        if (const int ret = __http_gw_lan_info_get(ids.first(count), answer); ret != OPRT_OK)
            return ret;
        ids = ids.subspan(count);
    }
    return OPRT_OK;
}
