#include "lan_device/lan_dev_localkey.h"

#include <map>
#include <mutex>
#include <utility>

#include "lan/lan_frame.h"
#include "lan_cluster/cluster_runner.h"
#include "lan_device/rori_lan_dev_base.h"
#include "network_link/events.h"
#include "runtime/callback.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "storage/gw_kv_db.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char STORE_KEY[] = "lan_nd_attr";
constexpr size_t STORED_MAX = 64;
constexpr size_t CAD_VERSION_MAX = 10;
constexpr int FAILURES_MAX = 2;
constexpr int64_t GATHER_MS = 1000;
constexpr int64_t RETRY_MS = 3000;

struct KEY_S {
    LAN_DEV_CON_INFO_S info;
    uint64_t pending = 0;   // the number of the wish that is not replied yet; 0: none
    bool answered = false;  // since the last wish; or it comes from the store
    bool allowed = true;
    bool fresh = false;    // obtained since the start
    bool changed = false;  // by the cloud, and not replied yet

    bool is_usable() const { return allowed && !info.local_key.empty(); }
};

void start_sync();

struct STATE_S {
    Listener<LAN_DEV_KEY_CB> key_listener;
    Listener<LAN_DEV_CON_INFO_CB> con_info;
    LanServiceTimer sync_timer{start_sync};
    GW_THRD_TEMP_HDL syncs;
    int failures = 0;  // of the syncs alone, which never overlap

    std::mutex mtx;  // guards everything below
    std::map<std::string, KEY_S, std::less<>> keys;
    uint64_t wishes = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void sync_within(int64_t ms) {
    rori_lan_dev_post([ms] { state().sync_timer.within(ms); });  // logs its failure
}

bool has_strings(const cJSON* item, std::initializer_list<const char*> names) {
    for (const char* name : names)
        if (!cJSON_IsString(cJSON_GetObjectItem(item, name))) return false;
    return true;
}

// --- the store

void load() {
    bool is_in_the_clear = false;  // as an older program has kept it
    if (wd_common_exist(STORE_KEY, is_in_the_clear) == OPRT_OK && is_in_the_clear) {
        PR_NOTICE("key [%s] del. use rcd", STORE_KEY);
        LOG_CALL(wd_common_delete(STORE_KEY));
        LOG_CALL(wd_common_rebuild());
    }
    std::string text;
    if (gw_kv_db_sec_read(STORE_KEY, text) != OPRT_OK) {
        PR_DEBUG("no local key cache");
        return;
    }
    const JSON_PTR stored(cJSON_Parse(text.c_str()));
    if (!cJSON_IsArray(stored.get())) {
        PR_ERR("ty_cJSON_Parse [%s] error", "***");
        return;
    }
    STATE_S& st = state();
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, stored.get()) {
        if (!has_strings(item, {"id", "lk", "cad"})) {
            PR_ERR("node data item invalid");
            return;
        }
        const std::lock_guard lock(st.mtx);
        st.keys[json_string(item, "id")] = {
            .info = {json_string(item, "lk"), json_string(item, "cad")}, .answered = true};
    }
}

void __save_lan_dev_local_key() {
    STATE_S& st = state();
    const JSON_PTR stored(cJSON_CreateArray());
    size_t count = 0;
    std::unique_lock lock(st.mtx);
    const size_t known = st.keys.size();
    for (const auto& [id, key] : st.keys) {
        if (!key.is_usable() || (known > STORED_MAX && !key.fresh)) continue;
        if (++count > STORED_MAX) break;
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(stored.get(), item);
        cJSON_AddStringToObject(item, "id", id.c_str());
        cJSON_AddStringToObject(item, "lk", key.info.local_key.c_str());
        cJSON_AddStringToObject(item, "cad", key.info.cad_version.c_str());
    }
    lock.unlock();
    if (known > STORED_MAX) PR_WARN("lan node cache num %zu", known);
    if (const int ret = gw_kv_db_sec_write(STORE_KEY, json_text(stored) + '\0')) {
        PR_ERR("gw_kv_db_sec_write err. key:%s ret:%d", STORE_KEY, ret);
        PR_ERR("__save_lan_dev_local_key error %d", ret);
    }
}

// --- the cloud's answer

// An empty key is a refusal. Whether that is news; an id that nobody wants is none.
bool take_word(const std::string& id, const LAN_DEV_CON_INFO_S& info) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.keys.find(id);
    if (it == st.keys.end()) return false;
    KEY_S& key = it->second;
    const bool allowed = !info.local_key.empty();
    const bool is_news = key.allowed != allowed || key.info.local_key != info.local_key ||
                         key.info.cad_version != info.cad_version;
    key = {info, key.pending, true, allowed, allowed, key.changed || is_news};
    return is_news;
}

int __get_lk_rsp(const cJSON* result) {
    const cJSON* success = cJSON_GetObjectItem(result, "success");
    const cJSON* nodes = cJSON_GetObjectItem(result, "nodes");
    if (!cJSON_IsArray(success) || !cJSON_IsArray(nodes)) {
        PR_ERR("%s", success && nodes ? "__node_ack data format error. item format is invalid"
                                      : "__node_ack data format error, no item");
        return LAN_CLS_BAD_FORMAT;
    }
    const cJSON* node = nullptr;
    cJSON_ArrayForEach(node, nodes) {
        const std::string id = json_string(node, "devId");
        const LAN_DEV_CON_INFO_S info = {
            json_string(node, "localKey"),
            json_string(node, "cadVersion").substr(0, CAD_VERSION_MAX)};
        if (!has_strings(node, {"devId", "cadVersion"}) || info.local_key.size() != LAN_KEY_SIZE) {
            PR_ERR("node data item invalid");
            continue;
        }
        if (take_word(id, info))
            PR_DEBUG("node %s is get lk or cad changed", uni_printable(id).c_str());
        PR_DEBUG("node %s is get lc key ok", uni_printable(id).c_str());
    }
    for (const std::string& id : json_strings(cJSON_GetObjectItem(result, "fail"))) {
        take_word(id, {});
        PR_DEBUG("node %s is not allow", uni_printable(id).c_str());
    }
    return OPRT_OK;
}

// --- a sync, on a temporary thread. It replies to the wishes up to `last_wish`; a later
// one was not in its request.

bool is_owed(const KEY_S& key, uint64_t last_wish) {
    return key.pending != 0 && key.pending <= last_wish;
}

void ask_con_info(uint64_t last_wish) {
    STATE_S& st = state();
    const LAN_DEV_CON_INFO_CB get = st.con_info.get();
    if (!get) return;
    std::vector<std::string> ids;
    std::unique_lock lock(st.mtx);
    for (const auto& [id, key] : st.keys)
        if (is_owed(key, last_wish) && !key.answered) ids.push_back(id);
    lock.unlock();

    for (const std::string& id : ids) {
        LAN_DEV_CON_INFO_S info;
        if (get(id, info) != OPRT_OK) continue;
        if (!info.local_key.empty()) PR_DEBUG("dev %s get lk by cb", id.c_str());
        const std::lock_guard relock(st.mtx);
        const auto it = st.keys.find(id);
        if (it == st.keys.end()) continue;
        KEY_S& key = it->second;
        if (!info.local_key.empty()) key.info.local_key = info.local_key;
        if (!info.cad_version.empty()) key.info.cad_version = info.cad_version;
        key.fresh = true;
    }
}

void __localkey_get_rsp(uint64_t last_wish) {
    STATE_S& st = state();
    std::vector<LAN_DEV_KEY_REPLY_S> replies;
    std::unique_lock lock(st.mtx);
    for (auto& [id, key] : st.keys) {
        const bool owed = is_owed(key, last_wish);
        if (owed) key.pending = 0;
        if (owed || key.changed)
            replies.push_back({id, key.info, std::exchange(key.changed, false), key.answered});
    }
    lock.unlock();
    PR_DEBUG("__localkey_get_rsp num=%zu", replies.size());
    if (!replies.empty()) st.key_listener.tell(replies);
}

// False: it has failed, and that is counted.
bool __http_gw_lan_localkey_get(const std::vector<std::string>& ids) {
    STATE_S& st = state();
    JSON_PTR result;
    const std::string body = R"({"devIds":)" + json_text(json_array_of(ids)) + '}';
    int ret = rori_iot_httpc_gw_common_post("rori.device.lan.node.sync", "2.0", body, {}, &result);
    if (ret != OPRT_OK || !result) {
        st.failures++;
        PR_ERR("__http_gw_lan_localkey_get err %d %d", ret, st.failures);
        return false;
    }
    ret = __get_lk_rsp(result.get());
    st.failures = ret == OPRT_OK ? 0 : st.failures + 1;
    if (ret != OPRT_OK) PR_ERR("__get_lk_rsp err %d %d", ret, st.failures);
    return ret == OPRT_OK;
}

void sync_keys() {
    STATE_S& st = state();
    std::vector<std::string> ids;
    std::unique_lock lock(st.mtx);
    const uint64_t last_wish = st.wishes;
    for (const auto& [id, key] : st.keys) ids.push_back(id);
    lock.unlock();
    if (ids.empty()) {
        PR_DEBUG("no node");
        return;
    }

    if (!get_mqc_conn_stat()) {
        st.failures = 0;
        ask_con_info(last_wish);
    } else if (__http_gw_lan_localkey_get(ids)) {
        __save_lan_dev_local_key();
    } else if (st.failures > FAILURES_MAX) {
        ask_con_info(last_wish);
    } else {
        return sync_within(RETRY_MS);
    }
    __localkey_get_rsp(last_wish);
}

void start_sync() {
    LOG_CALL(gw_thread_pool_temp_add(state().syncs, sync_keys));
}

int on_cloud_connected() {
    if (!rori_lan_dev_is_master()) return OPRT_OK;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const uint64_t before = st.wishes;
    for (auto& [id, key] : st.keys)
        if (!key.answered) key.pending = ++st.wishes;
    if (st.wishes == before) return OPRT_OK;
    lock.unlock();
    const int delay_ms = int(10 + uni_random_range(20)) * 1000;  // all homes come back at once
    PR_DEBUG("delay %d to sync lk", delay_ms);
    sync_within(delay_ms);
    return OPRT_OK;
}

void forget_home(GW_RESET_TYPE_E) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.keys.clear();
    lock.unlock();
    (void)gw_kv_db_sec_delete(STORE_KEY);  // there may be none
}

int get_key_for_cluster(std::string_view dev_id, std::string& local_key) {
    const LAN_DEV_CON_INFO_CB get = state().con_info.get();
    LAN_DEV_CON_INFO_S info;
    if (!get || get(std::string(dev_id), info) != OPRT_OK || info.local_key.empty())
        return OPRT_NOT_FOUND;
    local_key = info.local_key;
    return OPRT_OK;
}

}  // namespace

int rori_lan_dev_localkey_mod_init() {
    if (const int ret = gw_thread_pool_temp_get(state().syncs)) {
        PR_ERR("gw_thread_pool_temp_get fail %d", ret);
        return ret;
    }
    load();
    int ret = EVENT_MQTT_CON.listen("lan lk", on_cloud_connected);
    if (ret == OPRT_OK) ret = reset_listen("lan lk", forget_home);
    if (ret != OPRT_OK) PR_ERR("__init_lan_dev_localkey %d", ret);
    return ret;
}

void rori_lan_dev_localkey_add_node(const std::string& dev_id) {
    PR_DEBUG("add node %s", dev_id.c_str());
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    KEY_S& key = st.keys[dev_id];
    key.pending = ++st.wishes;
    key.answered = false;
    lock.unlock();
    sync_within(GATHER_MS);
}

void rori_lan_dev_localkey_del_node(const std::string& dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.keys.find(dev_id);
    if (it != st.keys.end() && it->second.info.local_key.empty()) st.keys.erase(it);
}

void rori_lan_dev_reg_localkey_get_cb(LAN_DEV_KEY_CB tell) {
    state().key_listener.set(std::move(tell));
}

int rori_lan_dev_reg_get_con_info_cb(LAN_DEV_CON_INFO_CB get) {
    PR_DEBUG("reg_get_con_info_cb %p", callback_address(get));
    lan_master_report_reg_get_localkey_cb(get ? get_key_for_cluster : LAN_LOCALKEY_CB());
    state().con_info.set(std::move(get));
    return OPRT_OK;
}

int rori_lan_dev_localkey_get(std::string_view dev_id, LAN_DEV_CON_INFO_S& key_cache) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.keys.find(dev_id);
    if (it == st.keys.end() || !it->second.is_usable()) return OPRT_NOT_FOUND;
    key_cache = it->second.info;
    return OPRT_OK;
}
