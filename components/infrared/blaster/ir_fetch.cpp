#include "infrared/blaster/ir_fetch.h"

#include <algorithm>

#include "infrared/blaster/ir_storage.h"
#include "infrared/library_record.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr int TRIES = 3;
constexpr uint32_t RETRY_MS = 1000;
constexpr uint32_t BATCH_PAUSE_MS = 200;
constexpr size_t BATCH_SIZE = 100;
constexpr size_t KEYS_MAX = 16384;  // no database holds more

struct REQUEST_S {
    const char* api;
    const char* version;
    cJSON_bool (*is_sound)(const cJSON* result);
    const char* failure;  // the log text up to the code
};
const REQUEST_S HEAD = {"rori.device.infrared.emb.head.get", "2.0", cJSON_IsString,
                        "__http_get_ir_code_head error:"};
const REQUEST_S KEY_LIST = {"rori.device.infrared.key.flag.list.with.learn", "1.0", cJSON_IsObject,
                            "get ir key flag list error:"};
const REQUEST_S CODES = {"rori.device.infrared.code.data.with.learn", "3.0", cJSON_IsArray,
                         "get ir key code data error:"};

struct JOB_S {
    const IR_REMOTE_S& remote;
    const std::atomic<bool>& stop;

    // `members` stand between the two that all requests have. Null: it has failed.
    JSON_PTR ask(const REQUEST_S& request, const std::string& members) const {
        const std::string body =
            R"({"devId":)" + json_quoted(remote.vir_id) + members + R"(,"businessType":2})";
        for (int tried = 0; tried < TRIES && !stop; tried++) {
            if (tried > 0) tal_system_sleep(RETRY_MS);
            JSON_PTR result;
            const int ret =
                rori_iot_httpc_gw_common_post(request.api, request.version, body, {}, &result);
            if (ret == OPRT_OK && request.is_sound(result.get())) return result;
            PR_ERR("%s%d.", request.failure, ret == OPRT_OK ? OPRT_BAD_JSON : ret);
        }
        return nullptr;
    }
};

std::optional<IR_KEY_LIST_S> __get_ir_key_group(const JOB_S& job) {
    IR_KEY_LIST_S list;
    for (int start_id = 0; list.keys.size() <= KEYS_MAX;) {
        const JSON_PTR page = job.ask(KEY_LIST, R"(,"startId":)" + std::to_string(start_id));
        if (!page || (!ir_key_list_read(page.get(), list) && json_int(page.get(), "total", 1) > 0))
            break;
        const int next_id = json_int(page.get(), "nextStartId");
        if (!cJSON_IsTrue(cJSON_GetObjectItem(page.get(), "haveNext")) || next_id <= start_id)
            return list;
        start_id = next_id;
    }
    PR_ERR("__get_ir_key_group error:%d.", OPRT_COM_ERROR);
    return {};
}

std::string batch_members(const JOB_S& job, bool by_name, std::span<const std::string> keys) {
    std::string list;
    for (const std::string& key : keys)
        list += (list.empty() ? "" : ",") + (by_name ? json_quoted(key) : key);
    return (by_name ? R"(,"keys":[)" + list + ']' : R"(,"keyIds":[)" + list + R"(],"keys":"")") +
           R"(,"lang":)" + json_quoted(job.remote.lang);
}

std::string key_text(const TY_IR_LIB_KEY_S& key, const std::string& key_name, bool by_name) {
    std::string text = R"({"key_name":)" + json_quoted(key_name);
    text += by_name ? R"(,"keys":)" + json_quoted(key.key)
                    : R"(,"keyids":)" + std::to_string(key.keyId);
    text += key.learned ? R"(,"type":1,"num":)" + std::to_string(key.sendNum) + R"(,"freq":)" +
                              std::to_string(key.frequency)
                        : R"(,"type":0)";
    return text + R"(,"key_code":)" + json_quoted(key.code) + '}';
}

void add_key(const TY_IR_LIB_KEY_S& key, const std::string& key_name, bool by_name,
             IR_FETCHED_S& out) {
    const std::string record = by_name ? key.key : std::to_string(key.keyId);
    if (ir_storage_takes_key(record))
        out.keys.emplace_back(record, key_text(key, key_name, by_name));
}

bool fetch_batch(const JOB_S& job, const IR_KEY_LIST_S& list, std::span<const std::string> keys,
                 IR_FETCHED_S& out) {
    if (list.key_mode == IR_KEYS_TO_LEARN) {
        add_key({.key = keys[0], .keyId = list.by_name ? 0 : std::stoi(keys[0])}, "", list.by_name,
                out);
        return true;
    }
    const JSON_PTR codes = job.ask(CODES, batch_members(job, list.by_name, keys));
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, codes.get()) {
        const std::optional<TY_IR_LIB_KEY_S> key = ir_library_key_read(item);
        if (key && (list.by_name || cJSON_IsNumber(cJSON_GetObjectItem(item, "keyId"))))
            add_key(*key, json_string(item, "keyName"), list.by_name, out);
        else
            PR_ERR("cJSON is parse error.");
    }
    return codes != nullptr;
}

}  // namespace

bool ir_key_list_read(const cJSON* object, IR_KEY_LIST_S& list) {
    const cJSON* ids = cJSON_GetObjectItem(object, "keyIds");
    const cJSON* names = cJSON_GetObjectItem(object, "keys");
    if (!cJSON_IsArray(ids) && !cJSON_IsArray(names)) return false;
    if (list.keys.empty()) list.by_name = !cJSON_IsArray(ids) || !ids->child;
    if (list.by_name) {
        for (std::string& name : json_strings(names)) list.keys.push_back(std::move(name));
        return true;
    }
    for (const cJSON* id = cJSON_IsArray(ids) ? ids->child : nullptr; id; id = id->next)
        if (cJSON_IsNumber(id)) list.keys.push_back(std::to_string(id->valueint));
    return true;
}

std::optional<IR_FETCHED_S> ir_fetch(const IR_REMOTE_S& remote, const std::atomic<bool>& stop) {
    const JOB_S job = {remote, stop};
    const JSON_PTR head = job.ask(HEAD, "");
    if (!head) return {};
    const std::optional<IR_KEY_LIST_S> list =
        remote.wants_few_keys() ? remote.key_list : __get_ir_key_group(job);
    if (!list) return {};
    if (list->keys.empty()) PR_WARN("key list is empity.");

    IR_FETCHED_S fetched = {head->valuestring, {}};
    for (std::span<const std::string> left = list->keys; !left.empty();) {
        const size_t count = std::min(left.size(), BATCH_SIZE);
        if (!fetch_batch(job, *list, left.first(count), fetched)) return {};
        left = left.subspan(count);
        if (!left.empty()) tal_system_sleep(BATCH_PAUSE_MS);
    }
    return fetched;
}
