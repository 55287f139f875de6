#include "lan_cluster/home/local_keys.h"

#include <map>
#include <mutex>

#include "lan/lan_frame.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "storage/gw_kv_db.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr char RECORD[] = "cls_lck_key_a";
constexpr char OLD_RECORD[] = "cls_local_key";
constexpr size_t KEYS_MAX = 64;
constexpr size_t PV_MAX = 10;

using TEXTS = std::map<std::string, std::string, std::less<>>;  // by gateway

struct STATE_S {
    std::mutex mtx;  // guards everything below; taken before the record store's
    TEXTS keys;
    TEXTS versions;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

TEXTS parse(const std::string& text) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!cJSON_IsObject(root.get())) {
        PR_ERR("ty_cJSON_Parse [%s] error", "***");
        return {};
    }
    TEXTS keys;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, root.get()) {
        const std::string id = lan_cluster_node_id(item->string);
        const std::string key = cJSON_IsString(item) ? item->valuestring : "";
        if (!id.empty() && key.size() == LAN_KEY_SIZE) keys[id] = key;
    }
    return keys;
}

void store(const TEXTS& keys) {
    const JSON_PTR root(cJSON_CreateObject());
    for (const auto& [id, key] : keys) cJSON_AddStringToObject(root.get(), id.c_str(), key.c_str());
    const int ret = keys.empty() ? gw_kv_db_sec_delete(RECORD)
                                 : gw_kv_db_sec_write(RECORD, with_nul(json_text(root)));
    if (ret != OPRT_OK && ret != OPRT_NOT_FOUND)
        PR_ERR("write gw_kv_db_sec_write err. key:%s ret:%d", RECORD, ret);
}

int get(TEXTS STATE_S::*which, std::string_view id, std::string& out) {
    if (id.empty()) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = (st.*which).find(id);
    if (it == (st.*which).end()) return OPRT_NOT_FOUND;
    out = it->second;
    return OPRT_OK;
}

}  // namespace

int lan_cluster_local_key_init() {
    if (bool exists = false; wd_common_exist(OLD_RECORD, exists) == OPRT_OK && exists)
        (void)wd_common_delete(OLD_RECORD);  // else at the next start
    std::string text;
    const int ret = gw_kv_db_sec_read(RECORD, text);
    if (ret == OPRT_NOT_FOUND)
        PR_DEBUG("read local key err:%d", ret);
    else if (ret != OPRT_OK)
        PR_ERR(" load error:%d", ret);
    TEXTS keys = ret == OPRT_OK ? parse(text) : TEXTS{};
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.keys = std::move(keys);
    return OPRT_OK;
}

int lan_cluster_save_local_key(std::span<const LAN_CLUSTER_NODE_KEY_S> keys) {
    if (keys.empty()) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const TEXTS before = st.keys;
    if (st.keys.size() > KEYS_MAX) {
        PR_WARN("lan cluster node cache num %d", int(st.keys.size()));
        st.keys.clear();
    }
    for (const LAN_CLUSTER_NODE_KEY_S& key : keys)
        if (key.allowed && key.local_key.size() == LAN_KEY_SIZE) st.keys[key.id] = key.local_key;
    if (st.keys != before) store(st.keys);
    return OPRT_OK;
}

void lan_cluster_local_key_delete(std::string_view id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.versions.erase(std::string(id));
    if (st.keys.erase(std::string(id)) > 0) store(st.keys);
}

void lan_cluster_local_key_clear() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.keys.clear();
    st.versions.clear();
    store(st.keys);
}

int lan_cluster_local_key_get(std::string_view id, std::string& key) {
    return get(&STATE_S::keys, id, key);
}

std::vector<LAN_CLUSTER_NODE_KEY_S> lan_cluster_local_key_list() {
    STATE_S& st = state();
    std::vector<LAN_CLUSTER_NODE_KEY_S> list;
    const std::lock_guard lock(st.mtx);
    for (const auto& [id, key] : st.keys) list.push_back({id, key, true});
    return list;
}

int lan_cluster_node_pv_set(std::string_view id, std::string_view pv) {
    if (id.empty() || pv.empty()) {
        PR_ERR("%s null", id.empty() ? "id" : "pv");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.versions[std::string(id)] = pv.substr(0, PV_MAX);
    return OPRT_OK;
}

int lan_cluster_node_pv_get(std::string_view id, std::string& pv) {
    return get(&STATE_S::versions, id, pv);
}

int lan_mq_ctrl_get_key_cb(std::string_view gw_id, std::string& local_key, std::string& pv) {
    const int ret = lan_cluster_node_pv_get(gw_id, pv);
    return ret != OPRT_OK ? ret : lan_cluster_local_key_get(gw_id, local_key);
}
