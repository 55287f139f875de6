#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "scene_linkage/cloud/rule_requests.h"
#include "scene_linkage/cloud/sync_passes.h"
#include "scene_linkage/cloud/takeover.h"
#include "scene_linkage/rule/rule_parse.h"
#include "scene_linkage/run/exe_log.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/store/rule_storage.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr size_t BATCH = 10;
constexpr int LIST_RETRIES = 3;
constexpr int64_t AFTER_NOTICE_MS = 2000;
constexpr int64_t AFTER_BAD_DETAILS_MS = 300'000;
constexpr int64_t AFTER_BAD_LIST_MS = 600'000;

// Only the passes touch these, and they take turns.
int failed_lists = 0;
bool has_synced[LINKAGE_RULE_NUM] = {};

struct SYNC_S {
    const int type;
    const uint32_t epoch = scene_linkage_rule_epoch(type);
    const uint32_t notices = rule_notice_count(type);
    int updated = 0;

    bool is_stale() const { return scene_linkage_rule_epoch(type) != epoch; }
};

// The gateway goes on with what it has.
CLOUD_DELAY give_up(int linkage_type) {
    scene_linkage_rule_local_parse(linkage_type, RULE_UPLOAD_E::yes);
    return {};
}

// --- the list

using LISTED = std::vector<std::pair<std::string, int64_t>>;  // id and modify time

std::optional<LISTED> read_list(const cJSON* list) {
    LISTED listed;
    for (const cJSON* entry = list->child; entry; entry = entry->next) {
        const cJSON* id = cJSON_GetObjectItem(entry, "ruleId");
        if (!cJSON_IsString(id) || !cJSON_IsNumber(cJSON_GetObjectItem(entry, "gmtModified"))) {
            PR_ERR("Fatal error, obj parse error");
            return std::nullopt;
        }
        listed.emplace_back(id->valuestring, rule_modify_time(entry));
    }
    return listed;
}

void remove_unlisted(int linkage_type, RULE_TIMES stored, const LISTED& listed) {
    for (const auto& [id, time] : listed) stored.erase(id);
    for (const auto& [id, time] : stored) {
        PR_DEBUG("ruleId %s need to be deleted", uni_printable(id).c_str());
        scene_linkage_rule_remove(linkage_type, id);
    }
}

std::vector<std::string> newer_ids(const RULE_TIMES& stored, const LISTED& listed) {
    std::vector<std::string> ids;
    for (const auto& [id, time] : listed) {
        const auto found = stored.find(id);
        const int64_t own_time = found == stored.end() ? 0 : found->second.value_or(0);
        PR_DEBUG("rule_id: %s, gmtModified: %lld, cur_gmtMod: %lld", uni_printable(id).c_str(),
                 (long long)time, (long long)own_time);
        if (time <= own_time) continue;
        PR_DEBUG("ruleId %s need to be %s", uni_printable(id).c_str(),
                 own_time == 0 ? "added" : "updated");
        ids.push_back(id);
    }
    if (ids.empty()) PR_DEBUG(" No Need Update Or Add");
    return ids;
}

// --- the details

int take_details(SYNC_S& sync, const cJSON* rules) {
    PR_DEBUG("__update_scene_lnkage, arr_sz: %d", cJSON_GetArraySize(rules));
    for (const cJSON* rule = rules->child; rule; rule = rule->next) {
        const char* id = json_find_text(rule, "id");
        if (!id) {
            PR_ERR("Can't found rule id");
            return RULE_NO_MEMBER;
        }
        const auto taken = scene_linkage_rule_take(sync.type, sync.epoch, id, json_text(rule));
        if (!taken) return OPRT_COM_ERROR;
        sync.updated++;
        if (taken->ret == 0) continue;

        PR_ERR("__update_one_rule error, ret: %d ", taken->ret);
        scene_linkage_seq_log_err(id, LINKAGE_ERR_OF_SYNC, taken->ret,
                                  std::string(taken->step) + "_2");
        // An unfit id is that rule's own fault, and must not keep the others out.
        if (taken->code == TAKEOVER_NOT_STORED && scene_linkage_storage_id_fits(id)) {
            PR_ERR("Storage Error, Return");
            return RULE_STORAGE_FAILED;
        }
        PR_ERR("Error, But Still Continue, Will Let Cloud Takeover Later");
    }
    return 0;
}

int fetch(SYNC_S& sync, std::span<const std::string> ids) {
    for (size_t at = 0; at < ids.size(); at += BATCH) {
        const auto batch = ids.subspan(at, std::min(BATCH, ids.size() - at));
        JSON_PTR rules;
        int ret = scene_linkage_http_rule_detail_get(batch, sync.type + 1, rules);
        if (ret != 0 || !cJSON_IsArray(rules.get())) {
            scene_linkage_seq_log_err({}, LINKAGE_ERR_OF_SYNC, ret, "get need rules detail");
            PR_ERR("get linkage fail %d. maybe network error. %d:%d", ret, int(at),
                   int(ids.size()));
            return OPRT_COM_ERROR;
        }
        if (ret = take_details(sync, rules.get()); ret != 0) return ret;
    }
    return 0;
}

// --- the pass

CLOUD_DELAY follow_list(SYNC_S& sync, const LISTED& listed) {
    RULE_TIMES stored;
    if (scene_linkage_rule_times_get(sync.type, stored) != 0)
        PR_ERR("Big Mistake, All Rule Will Be Updated");
    remove_unlisted(sync.type, stored, listed);
    const std::vector<std::string> ids = newer_ids(stored, listed);
    const int ret = fetch(sync, ids);
    (void)scene_linkage_storage_save(sync.type);  // logged, and tried again before a takeover
    PR_DEBUG(
        "scene linkage update info, rule_type=%d, total_num=%d, need_update_num=%d, "
        "real_update_num=%d",
        sync.type, int(listed.size()), int(ids.size()), sync.updated);
    if (sync.is_stale()) return {};

    // A power cut may have come between the storing of a rule and the word to the cloud.
    const bool is_first = !std::exchange(has_synced[sync.type], true);
    if (sync.updated > 0 || is_first) takeover_upload_schedule(sync.type);

    if (ret != 0 && ret != RULE_STORAGE_FAILED) {
        PR_ERR(
            "process rule detail fail and storage db is fine, retry "
            "scene_linkage_update_from_server");
        return AFTER_BAD_DETAILS_MS;
    }
    if (const uint32_t notices = rule_notice_count(sync.type); notices != sync.notices) {
        PR_INFO("scene linkage update all retry. rule_type:%d cnt:%u newcnt:%u ", sync.type,
                sync.notices, notices);
        return AFTER_NOTICE_MS;
    }
    PR_DEBUG("Thank God,  scene_linkage_update_from_server rule_type:%d over", sync.type);
    return {};
}

CLOUD_DELAY take_list(SYNC_S& sync, const cJSON* list) {
    if (!cJSON_IsArray(list)) {
        PR_ERR("get linkage rule list is null or error.");
        return give_up(sync.type);
    }
    PR_DEBUG("get linkage totalcnt:%d", cJSON_GetArraySize(list));
    if (!list->child) {
        PR_DEBUG("No Rule In Server");
        (void)scene_linkage_rule_type_clear(sync.type);  // logs
        return give_up(sync.type);
    }
    if (const auto listed = read_list(list)) return follow_list(sync, *listed);
    PR_ERR("__parse_simple_rule_list error, %d", OPRT_BAD_JSON);
    return AFTER_BAD_LIST_MS;
}

}  // namespace

CLOUD_DELAY rule_full_sync(int linkage_type) {
    if (get_gw_ext_stat() == GW_EXT_RESTORE) {
        PR_DEBUG("stat is restore, so not sync linkage.");
        return {};
    }
    PR_DEBUG("__tmm___update_scene_lnkage_cb, rule_type:%d", linkage_type);
    if (!get_mqc_conn_stat()) {
        if (linkage_type == LINKAGE_OWN) return (30 + uni_random_range(30)) * 1000;
        PR_WARN("Network is not good, so not try update lan scene_linkage");
        return give_up(linkage_type);
    }

    SYNC_S sync = {linkage_type};
    JSON_PTR list;
    if (const int ret = scene_linkage_http_rule_list_get(linkage_type + 1, list); ret != 0) {
        failed_lists++;
        PR_ERR("get linkage fail %d. maybe network error, num:%d.", ret, failed_lists);
        if (failed_lists <= LIST_RETRIES) return failed_lists * 1000;
        failed_lists = 0;
        (void)give_up(linkage_type);
        return AFTER_BAD_LIST_MS;  // else a change in the app would wait half a day
    }
    failed_lists = 0;
    return sync.is_stale() ? CLOUD_DELAY() : take_list(sync, list.get());
}
