/*
 * Keeps two lists per device id in the key-value store, one of group ids and one of scene ids,
 * each as the text of a JSON array. The public functions check and convert the entries; the shared
 * helpers do the rest, told by a KIND_S which key prefix and log texts to use. A write checks the
 * ids, the device id and the count before it reaches the store. A read drops ids of the wrong
 * form, so callers get none that a write would refuse.
 */
#include "panel_scenes/gw_group_sto.h"

#include <algorithm>

#include "gw_cntl/dp_types.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "svc_ctrl_center/members.h"

namespace {

constexpr size_t GID_LEN = 5;
constexpr size_t SID_LEN = 3;
constexpr int TOO_MANY = -9;
constexpr int DELETE_FAILED = -17;

struct KIND_S {
    const char* prefix;  // with its "-": "grp_sce_list" is somebody else's
    const char* name;    // the others: for the log
    const char* delete_failed;
    const char* deleted;
};
constexpr KIND_S GROUPS = {"grp-", "group", "wd_common_delete fail", "group delete success"};
constexpr KIND_S SCENES = {"scene-", "scene", "kvs_del fail", "scene del success"};

// Prefix and device id make the key: "grp-" and "ab12" give "grp-ab12". With a bad id `key` stays
// as it was, and the callers return before they touch the store.
int key_of(const KIND_S& kind, std::string_view dev_id, std::string& key) {
    if (!ctrl_is_id(dev_id, DEV_ID_LEN)) {
        PR_ERR("para null");
        return OPRT_INVALID_PARM;
    }
    key = kind.prefix + std::string(dev_id);
    return OPRT_OK;
}

bool is_gid(std::string_view text) {
    return ctrl_is_id(text, GID_LEN);
}

bool is_scene(const GW_SCENE_ID_S& id) {
    return is_gid(id.gid) && ctrl_is_id(id.sid, SID_LEN);
}

int write_list(const KIND_S& kind, std::string_view dev_id, const JSON_PTR& list) {
    std::string key;
    if (const int ret = key_of(kind, dev_id, key)) return ret;
    // Checked before the write, so a list that is too long leaves the old record in place: 64
    // entries pass, 65 give -9.
    if (size_t(cJSON_GetArraySize(list.get())) > GW_STO_ENTRIES_MAX) return TOO_MANY;
    const std::string text = json_text(list);
    PR_DEBUG("%s write:%s", kind.name, text.c_str());
    const int ret = wd_common_write(key, with_nul(text));
    if (ret != OPRT_OK) PR_ERR("wd_common_write err:%d", ret);
    return ret;
}

int read_list(const KIND_S& kind, std::string_view dev_id, JSON_PTR& list) {
    std::string key, text;
    if (const int ret = key_of(kind, dev_id, key)) return ret;
    if (const int ret = wd_common_read(key, text)) return ret;
    // Undoes the with_nul() of write_list, before the text is logged and parsed.
    up_to_nul(text);
    PR_DEBUG("%s read:%s", kind.name, uni_printable(text).c_str());
    list = ctrl_parse(text);
    // Text that doesn't parse ends here too, as cJSON_IsArray is false for null.
    if (!cJSON_IsArray(list.get())) {
        PR_ERR("json null:%s", uni_printable(text).c_str());
        return OPRT_BAD_JSON;
    }
    return size_t(cJSON_GetArraySize(list.get())) > GW_STO_ENTRIES_MAX ? TOO_MANY : OPRT_OK;
}

int delete_list(const KIND_S& kind, std::string_view dev_id) {
    std::string key;
    if (const int ret = key_of(kind, dev_id, key)) return ret;
    if (const int ret = wd_common_delete(key)) {
        PR_ERR("%s:%s %d", kind.delete_failed, key.c_str(), ret);
        return DELETE_FAILED;
    }
    PR_DEBUG("dev:%s %s", std::string(dev_id).c_str(), kind.deleted);
    return OPRT_OK;
}

}  // namespace

int gw_group_sto_write(std::string_view dev_id, const GW_GROUP_STO_S& groups) {
    if (!std::ranges::all_of(groups.gid, is_gid)) return OPRT_INVALID_PARM;
    return write_list(GROUPS, dev_id, json_array_of(groups.gid));
}

int gw_group_sto_read(std::string_view dev_id, GW_GROUP_STO_S& groups) {
    JSON_PTR list;
    if (const int ret = read_list(GROUPS, dev_id, list)) return ret;
    groups.gid = json_strings(list.get());
    std::erase_if(groups.gid, [](const std::string& gid) { return !is_gid(gid); });
    return OPRT_OK;
}

int gw_group_sto_del(std::string_view dev_id) {
    return delete_list(GROUPS, dev_id);
}

int gw_group_sto_del_all() {
    const int ret = wd_common_fuzzy_delete(GROUPS.prefix);
    PR_DEBUG("fuzzy del finish:%d", ret);
    return ret;
}

int gw_scene_sto_write(std::string_view dev_id, const GW_SCENE_STO_S& scenes) {
    if (!std::ranges::all_of(scenes.scene, is_scene)) return OPRT_INVALID_PARM;
    const JSON_PTR list(cJSON_CreateArray());
    for (const GW_SCENE_ID_S& id : scenes.scene) {
        JSON_PTR entry(cJSON_CreateObject());
        // The group id is the name and the scene id its value: group "12" with scene "3" becomes
        // {"12":"3"}.
        cJSON_AddStringToObject(entry.get(), id.gid.c_str(), id.sid.c_str());
        // The array owns the entry from here on; without release() it would be freed twice.
        cJSON_AddItemToArray(list.get(), entry.release());
    }
    return write_list(SCENES, dev_id, list);
}

int gw_scene_sto_read(std::string_view dev_id, GW_SCENE_STO_S& scenes) {
    JSON_PTR list;
    if (const int ret = read_list(SCENES, dev_id, list)) return ret;
    // Filled apart from `scenes`, so the caller's list is unchanged when a later entry is bad.
    GW_SCENE_STO_S found;
    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, list.get()) {
        // An empty object has no child, and cJSON_IsString is false for null. Only the first
        // member of an entry is read.
        if (!cJSON_IsObject(entry) || !cJSON_IsString(entry->child)) {
            PR_ERR("child null");
            return OPRT_COM_ERROR;
        }
        const GW_SCENE_ID_S id = {entry->child->string, entry->child->valuestring};
        if (is_scene(id)) found.scene.push_back(id);
    }
    scenes = std::move(found);
    return OPRT_OK;
}

int gw_scene_sto_del(std::string_view dev_id) {
    return delete_list(SCENES, dev_id);
}

int gw_scene_sto_del_all() {
    const int ret = wd_common_fuzzy_delete(SCENES.prefix);
    PR_DEBUG("scene fuzzy del finish:%d", ret);
    return ret;
}
