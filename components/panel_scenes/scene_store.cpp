/*
 * Holds the scenes and the hide list in two maps under one mutex, with two record sets on disk
 * beside them. At the start the cloud's items are loaded first and make the nodes, then the
 * panel's own data is laid over them. Later, scene_store_put changes the memory alone and the
 * write functions change the disk alone, so a caller who wants both calls both. Erasing does all
 * of it: memory first, then records and timers once the lock is free.
 */
#include "panel_scenes/scene_store.h"

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <utility>

#include "panel_scenes/scene_actions.h"
#include "panel_services/rcd_encap.h"
#include "runtime/log_call.h"
#include "runtime/tal_file.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/store.h"

namespace {

constexpr char SCENE_RCD_FILE[] = "scene_sto";
constexpr char SCENE_DATA_RCD_FILE[] = "scene_data";
constexpr uint16_t ICON_PATH_LEN = 128;

struct STATE_S {
    HomeJobs jobs;  // its lock comes first
    std::atomic<uint32_t> storage_limit = 0;

    // Held for work on the maps only. File and timer calls are made without it, so that a reader
    // on the screen does not wait for them.
    std::mutex mtx;  // guards everything below
    std::map<std::string, RORI_SCENE_NODE_S, std::less<>> nodes;
    std::map<std::string, RORI_SCENE_INFO_S, std::less<>> hide_list_map;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// One table serves writing and reading, so both use the same names and sizes. It holds pointers to
// the caller's variables, which must live until the call that uses it is over.
std::array<TY_DB_RW_S, 4> data_fields(std::string& id, RORI_SCENE_NODE_S& node) {
    return {{{"id", &id, RORI_SCENE_ID_LEN + 1},
             {"frequency", &node.frequency},
             {"icon_path", &node.icon_path, ICON_PATH_LEN + 1},
             {"is_hide", &node.is_hide}}};
}

void __trave_all_cb(const std::string& id, const std::string& text) {
    const RORI_SCENE_RULE_PTR rule = scene_rule_parse(ctrl_parse(text).get());
    // The id inside the item must be the key it is stored under. Otherwise the node would go by
    // one id and its records by another.
    if (rule && rule->info.id == id)
        scene_store_put({rule});
    else
        PR_ERR("%s parse fail", uni_printable(id).c_str());
}

// The text passed in is not used; rori_scene_data_read fetches the record by its key and does the
// decoding. `node` is a copy, so it is put back at the end.
void __trave_all_data_cb(const std::string& key, const std::string&) {
    auto node = scene_store_find(key);
    if (!node) {
        PR_DEBUG("scene id:%s not find scene.", uni_printable(key).c_str());
        return;
    }
    if (const int ret = rori_scene_data_read(key, *node)) {
        PR_ERR("__scene_st_2_json  fail %d.", ret);
        return;
    }
    // The file may be gone while the record still names it. An empty path then stands for an icon
    // that is not there.
    if (!uni_fs_is_exist(node->icon_path)) node->icon_path.clear();
    PR_DEBUG("__add_scene_data_to_list_unlock:%s, id:%s, frequency:%u",
             uni_printable(node->rule->info.name).c_str(), key.c_str(), node->frequency);
    scene_store_put(*node);
}

int rori_scene_rcd_storage_init() {
    const int ret = rcd_encap_create(SCENE_RCD_FILE);
    return ret != OPRT_OK ? ret : rcd_encap_create(SCENE_DATA_RCD_FILE);
}

int delete_record(const char* set, const std::string& id) {
    const int ret = rcd_entry_kv_delete(set, id);
    // A record that was not there counts as deleted.
    if (ret != OPRT_OK && ret != OPRT_NOT_FOUND) {
        PR_ERR("rcd_entry_kv_delete fails %s %d", id.c_str(), ret);
        return OPRT_CTRL_RCD_FAILED;
    }
    PR_DEBUG("rcd delete %s  success", id.c_str());
    return OPRT_OK;
}

}  // namespace

HomeJobs& scene_jobs() {
    return state().jobs;
}

int rori_iot_scene_data_init() {
    int ret = rori_scene_rcd_storage_init();
    if (ret == OPRT_OK) ret = rcd_encap_traversal_all_obj(SCENE_RCD_FILE, __trave_all_cb);
    // Must come second: data whose scene is not in memory yet is skipped.
    if (ret == OPRT_OK) ret = rcd_encap_traversal_all_obj(SCENE_DATA_RCD_FILE, __trave_all_data_cb);
    return ret;
}

int rori_iot_scene_set_storage_limit(uint32_t limit) {
    state().storage_limit = limit;
    return OPRT_OK;
}

bool scene_store_allows(uint32_t written) {
    // Read once, so that both tests see the same value. With a limit of 3, the counts 0, 1 and 2
    // pass and 3 does not.
    const uint32_t limit = state().storage_limit;
    return limit == 0 || written < limit;
}

std::optional<RORI_SCENE_NODE_S> scene_store_find(std::string_view id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto found = st.nodes.find(id);
    // The copy shares the rule through its pointer, so the rule stays valid even if the node is
    // replaced or erased meanwhile.
    return found == st.nodes.end() ? std::nullopt : std::optional(found->second);
}

std::vector<RORI_SCENE_NODE_S> scene_store_all() {
    std::vector<RORI_SCENE_NODE_S> all;
    const std::lock_guard lock(state().mtx);
    for (const auto& [id, node] : state().nodes) all.push_back(node);
    return all;
}

RORI_SCENE_LIST scene_store_hidden() {
    RORI_SCENE_LIST hidden;
    const std::lock_guard lock(state().mtx);
    for (const auto& [id, info] : state().hide_list_map) hidden.push_back(info);
    return hidden;
}

bool scene_store_is_hidden(std::string_view id) {
    const std::lock_guard lock(state().mtx);
    return state().hide_list_map.contains(id);
}

void scene_store_put(const RORI_SCENE_NODE_S& node) {
    LOG_CALL(rori_iot_scene_create_timer(*node.rule));  // before anybody can run it
    const std::lock_guard lock(state().mtx);
    // Replaces the whole node. To change one field, start from a copy by scene_store_find, or the
    // others fall back to their defaults.
    state().nodes[node.id()] = node;
}

int rori_scene_list_write(std::string_view id, const cJSON* item) {
    const int ret = rcd_entry_kv_write(SCENE_RCD_FILE, id, with_nul(json_text(item)));
    if (ret != OPRT_OK) PR_ERR("rcd_entry_kv_write %s fail %d.", std::string(id).c_str(), ret);
    return ret;
}

int rori_scene_data_write(const RORI_SCENE_NODE_S& node) {
    // data_fields wants variables it could write to, hence the copies of node and id.
    RORI_SCENE_NODE_S copy = node;
    std::string id = node.id();
    std::string text;
    int ret = wd_utils_serialize(data_fields(id, copy), text);
    if (ret == OPRT_OK) ret = rcd_entry_kv_write(SCENE_DATA_RCD_FILE, id, with_nul(text));
    if (ret != OPRT_OK) PR_ERR("rcd_entry_kv_write %s error: %d", id.c_str(), ret);
    return ret;
}

int rori_scene_data_read(std::string_view id, RORI_SCENE_NODE_S& node) {
    std::string text, stored_id;
    if (const int ret = rcd_entry_kv_read(SCENE_DATA_RCD_FILE, id, text)) return ret;
    up_to_nul(text);
    // Decoded into a copy, so a record that fails halfway leaves the caller's node alone. The copy
    // also brings the rule along, which the record does not have. The id read goes to stored_id
    // and is not used.
    RORI_SCENE_NODE_S found = node;
    const int ret = wd_utils_deserialize(text, data_fields(stored_id, found));
    if (ret == OPRT_OK) node = std::move(found);
    return ret;
}

int rori_scene_list_delete(std::string_view id) {
    return delete_record(SCENE_RCD_FILE, std::string(id));
}

int rori_scene_data_delete(std::string_view id) {
    return delete_record(SCENE_DATA_RCD_FILE, std::string(id));
}

void scene_store_erase(std::string_view id) {
    const std::string key(id);
    std::unique_lock lock(state().mtx);
    // For an id that is not in memory nothing more happens; its records, if there are any, stay.
    if (state().nodes.erase(key) == 0) return;
    lock.unlock();
    LOG_CALL(rori_scene_list_delete(key));
    LOG_CALL(rori_scene_data_delete(key));
    LOG_CALL(rori_iot_scene_destroy_timer(key));
}

void rori_scene_storage_delete_all() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // The nodes are moved out, as their ids are still needed to end the timers after the lock is
    // released.
    const auto nodes = std::exchange(st.nodes, {});
    st.hide_list_map.clear();
    lock.unlock();

    for (const auto& [id, node] : nodes) LOG_CALL(rori_iot_scene_destroy_timer(id));
    LOG_CALL(rcd_encap_delete(SCENE_RCD_FILE));
    LOG_CALL(rcd_encap_delete(SCENE_DATA_RCD_FILE));
    // The sets were deleted as a whole, so they are made anew for the scenes to come.
    LOG_CALL(rori_scene_rcd_storage_init());
}

void scene_store_hide(const RORI_SCENE_INFO_S& info) {
    const std::lock_guard lock(state().mtx);
    state().hide_list_map[info.id] = info;
}

void scene_store_unhide(std::string_view id) {
    const std::lock_guard lock(state().mtx);
    state().hide_list_map.erase(std::string(id));
}

void scene_store_set_hidden(const RORI_SCENE_LIST& hidden) {
    const std::lock_guard lock(state().mtx);
    // Clearing and filling share one lock, so a reader gets the old list or the new one and no
    // half of either. Of two entries with one id the later stays.
    state().hide_list_map.clear();
    for (const RORI_SCENE_INFO_S& info : hidden) state().hide_list_map[info.id] = info;
}
