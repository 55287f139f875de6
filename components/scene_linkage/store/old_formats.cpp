#include "scene_linkage/store/old_formats.h"

#include <cstdlib>

#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "scene_linkage/store/rule_storage.h"
#include "storage/rori_ws_db.h"

namespace {

struct OLD_KEYS_S {
    const char* sign;  // there while anything is left, so it is deleted last
    const char* rule_prefix;
    const char* count;
    const char* modify_time;
};

constexpr OLD_KEYS_S OLDEST = {"scene_unit", "scene_content_", "scene_linkage_cnt",
                               "sl_modify_time"};
constexpr OLD_KEYS_S BY_TYPE[LINKAGE_RULE_NUM] = {
    {"scn_lnk_ttl_cnt", "sclnk_", "scn_lnk_real_cnt", "sl_modify_time"},
    {"lanlnk_ttl_cnt", "lan_lnk_", "lanlnk_real_cnt", "lan_modify_time"},
};

bool is_there(const OLD_KEYS_S& keys) {
    std::string value;
    return wd_common_read(keys.sign, value) == 0;
}

void remove(const OLD_KEYS_S& keys) {
    LOG_CALL(wd_common_fuzzy_delete(keys.rule_prefix));
    for (const char* key : {keys.count, keys.modify_time, keys.sign})
        LOG_CALL(wd_common_delete(key));
}

// A value that is no rule is not worth keeping.
int copy_rule(int linkage_type, std::string json) {
    up_to_nul(json);
    const JSON_PTR root(cJSON_Parse(json.c_str()));
    const std::string id = json_string(cJSON_IsArray(root.get()) ? root->child : root.get(), "id");
    if (scene_linkage_storage_id_fits(id))
        return scene_linkage_storage_write(linkage_type, id, json);
    PR_WARN("get rule id err %d", root ? RULE_NO_MEMBER : OPRT_BAD_JSON);
    return 0;
}

int copy_rules(int linkage_type, const OLD_KEYS_S& keys) {
    for (int index = 1;;) {
        std::string json;
        int ret = wd_common_fuzzy_read(keys.rule_prefix, index, json);
        if (ret == OPRT_NOT_FOUND) return 0;
        if (ret != 0) PR_WARN("ddi fuzzy read fails %d %d", ret, index);
        if (ret == KVS_DAMAGED) {
            index++;
            continue;
        }
        if (ret == 0) ret = copy_rule(linkage_type, json);
        if (ret != 0) return ret;
    }
}

int migrate_type(int linkage_type, const OLD_KEYS_S& keys) {
    PR_DEBUG("trans old rule simple in old DB");
    if (const int ret = copy_rules(linkage_type, keys); ret != 0) return ret;
    LINKAGE_STO_META_S meta;
    if (const int ret = scene_linkage_storage_get_meta(linkage_type, meta); ret != 0) return ret;
    // Without the key, a power cut has come between this and the last deletion.
    if (std::string time; wd_common_read(keys.modify_time, time) == 0)
        meta.last_time = uint32_t(std::strtoll(time.c_str(), nullptr, 10));
    const int ret = scene_linkage_storage_set_meta(linkage_type, meta, true);
    return ret != 0 ? ret : scene_linkage_storage_save(linkage_type);
}

}  // namespace

void scene_linkage_old_data_clean(bool migrate) {
    bool removed = false;
    if (is_there(OLDEST)) {
        PR_DEBUG("remove old rule.");
        remove(OLDEST);
        removed = true;
    }
    for (const int type : {LINKAGE_OWN, LINKAGE_CLUSTER}) {
        if (!is_there(BY_TYPE[type])) continue;
        if (const int ret = migrate ? migrate_type(type, BY_TYPE[type]) : 0; ret != 0) {
            PR_ERR("old rules of type %d stay: %d", type, ret);
            continue;
        }
        PR_DEBUG("remove old rule simple in old DB");
        remove(BY_TYPE[type]);
        removed = true;
    }
    if (!removed) return;
    PR_ERR("simplekv_rebuild ");
    LOG_CALL(wd_common_rebuild());
}
