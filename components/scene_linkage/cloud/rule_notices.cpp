#include <mutex>
#include <ranges>
#include <set>
#include <utility>
#include <vector>

#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/cloud/rule_requests.h"
#include "scene_linkage/cloud/rule_sync.h"
#include "scene_linkage/cloud/sync_passes.h"
#include "scene_linkage/cloud/takeover.h"
#include "scene_linkage/rule/rule_parse.h"
#include "scene_linkage/run/exe_log.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/store/rule_storage.h"

namespace {

constexpr int NOTICE_DELETED = 1;
constexpr int NOTICE_MANY = 6;  // the last; the others all mean "look at this rule"
constexpr size_t TOO_MANY = 5;  // for fetching them one by one
constexpr int64_t GATHER_MS = 2000;
constexpr uint32_t SYNC_AFTER_NOTICE_MS = 1500;
constexpr uint32_t SYNC_AT_ONCE_MS = 50;

struct NOTICES_S {
    uint32_t count = 0;
    std::vector<std::string> changed;  // the newest last
    std::set<std::string> deleted;
};

CLOUD_DELAY fetch_changed();
CLOUD_DELAY delete_again();

struct STATE_S {
    CloudWorker fetcher{{}, fetch_changed, rule_sync_place()};
    CloudWorker deleter{{}, delete_again, rule_sync_place()};
    std::mutex mtx;  // guards the notices
    NOTICES_S notices[LINKAGE_RULE_NUM];
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

template <class Member>
Member take(int linkage_type, Member NOTICES_S::*member) {
    const std::lock_guard lock(state().mtx);
    return std::exchange(state().notices[linkage_type].*member, {});
}

// --- one rule

int refuse(const std::string& rule_id, int code, const char* why, const char* log_prefix = "") {
    PR_ERR("%s%s", log_prefix, why);
    scene_linkage_seq_log_err(rule_id, LINKAGE_ERR_OF_SYNC, code, why);
    return OPRT_COM_ERROR;
}

int check_answer(const std::string& rule_id, const cJSON* rules) {
    if (const int count = cJSON_GetArraySize(rules); count > 1) {
        PR_ERR("array size more than 1,num:%d", count);
        return OPRT_COM_ERROR;
    }
    const cJSON* id = cJSON_GetObjectItem(rules->child, "id");
    if (!cJSON_IsString(id)) return refuse(rule_id, RULE_NO_MEMBER, "no id");
    if (id->valuestring != rule_id)
        return refuse(rule_id, OPRT_COM_ERROR, "id is wrong", "fatal error, ");
    if (!cJSON_IsNumber(cJSON_GetObjectItem(rules->child, "gmtModified")))
        return refuse(rule_id, RULE_NO_MEMBER, "gmtModified don't exist");
    return 0;
}

// The cloud stops running a rule that it is told of, so that must outlive a power cut.
int save_and_report(int linkage_type, const std::string& rule_id, int64_t modify_time,
                    RULE_TAKEN_S taken) {
    if (const int ret = scene_linkage_storage_save(linkage_type); ret != 0 && taken.ret == 0) {
        scene_linkage_rule_remove(linkage_type, rule_id);
        taken = {TAKEOVER_NOT_STORED, "scene linkage storage write", ret};
    }
    if (taken.ret != 0)
        scene_linkage_seq_log_err(rule_id, LINKAGE_ERR_OF_SYNC, taken.ret, taken.step);
    const int ret =
        scene_linkage_http_rule_takeover_single(rule_id, modify_time, linkage_type + 1, taken.code);
    if (ret == 0) return 0;
    PR_ERR("http_gw_linakge_sig_rule_takeover_success err:%d", ret);
    takeover_upload_schedule(linkage_type);
    return ret;
}

int update_rule(int linkage_type, const std::string& rule_id) {
    PR_DEBUG("scene_linkage_update_task rule_type:%d ruleId:%s ", linkage_type,
             uni_printable(rule_id).c_str());
    const uint32_t epoch = scene_linkage_rule_epoch(linkage_type);
    JSON_PTR rules;
    const int ret = scene_linkage_http_rule_detail_get({&rule_id, 1}, linkage_type + 1, rules);
    if (ret != 0 || !cJSON_IsArray(rules.get())) {
        scene_linkage_seq_log_err(rule_id, LINKAGE_ERR_OF_SYNC, ret, "get rule detail");
        PR_ERR("get linkage fail %d. maybe network error,begin whole linkage rules get.", ret);
        return ret;
    }
    if (!rules->child) {
        PR_DEBUG("no array size");
        return 0;
    }
    if (const int bad = check_answer(rule_id, rules.get()); bad != 0) return bad;

    const int64_t modify_time = rule_modify_time(rules->child);
    PR_DEBUG("ruleId: %s , gmtModified: %lld", uni_printable(rule_id).c_str(),
             (long long)modify_time);
    const auto taken = scene_linkage_rule_take(linkage_type, epoch, rule_id, json_text(rules));
    return taken ? save_and_report(linkage_type, rule_id, modify_time, *taken) : 0;
}

// --- the passes

// False: a full sync must do it.
bool update_rules(int linkage_type, const std::vector<std::string>& ids) {
    if (ids.size() >= TOO_MANY) {
        PR_DEBUG("Need update all rules,ll_update_list.type:%d, rule_num:%d", linkage_type,
                 int(ids.size()));
        return false;
    }
    scene_linkage_rule_load(linkage_type);
    for (const std::string& id : ids | std::views::reverse) {
        if (update_rule(linkage_type, id) == 0) continue;
        PR_DEBUG("__msg_update_single, restart timer 50ms, rule_type:%d", linkage_type);
        return false;
    }
    PR_DEBUG("__msg_update_single OK");
    return true;
}

CLOUD_DELAY fetch_changed() {
    for (const int type : {LINKAGE_OWN, LINKAGE_CLUSTER}) {
        const std::vector<std::string> ids = take(type, &NOTICES_S::changed);
        if (!ids.empty() && !update_rules(type, ids))
            LOG_CALL(scene_linkage_update_from_server(type, SYNC_AT_ONCE_MS));
    }
    return {};
}

// An answer that was on its way may have brought a deleted rule back.
CLOUD_DELAY delete_again() {
    for (const int type : {LINKAGE_OWN, LINKAGE_CLUSTER}) {
        const std::set<std::string> ids = take(type, &NOTICES_S::deleted);
        for (const std::string& id : ids) scene_linkage_rule_remove(type, id);
        if (!ids.empty()) (void)scene_linkage_storage_save(type);  // logs
    }
    return {};
}

// --- the notices

uint32_t count_notice(int linkage_type) {
    const std::lock_guard lock(state().mtx);
    return ++state().notices[linkage_type].count;
}

int sync_soon(int linkage_type, uint32_t count) {
    PR_DEBUG("Scene linkage update mutil rule. rule_type:%d update_cnt:%u", linkage_type, count);
    return scene_linkage_update_from_server(linkage_type, SYNC_AFTER_NOTICE_MS);
}

int note_deletion(int linkage_type, const std::string& rule_id) {
    STATE_S& st = state();
    scene_linkage_rule_remove(linkage_type, rule_id);
    {
        const std::lock_guard lock(st.mtx);
        st.notices[linkage_type].deleted.insert(rule_id);
    }
    return st.deleter.start(0);
}

int note_change(int linkage_type, const std::string& rule_id) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        NOTICES_S& notices = st.notices[linkage_type];
        notices.deleted.erase(rule_id);  // it is back
        if (notices.changed.size() < TOO_MANY) notices.changed.push_back(rule_id);
    }
    const int ret = st.fetcher.start(GATHER_MS);
    if (ret != 0)
        scene_linkage_seq_log_err(rule_id, LINKAGE_ERR_OF_SYNC, ret, "gw thread pool start tm_2");
    return ret;
}

int lacks(const char* member) {
    PR_ERR("Scene linkage update json param %s invalid.", member);
    return RULE_NO_MEMBER;
}

}  // namespace

uint32_t rule_notice_count(int linkage_type) {
    const std::lock_guard lock(state().mtx);
    return state().notices[linkage_type].count;
}

int scene_linkage_rule_update_notify(const cJSON* data) {
    if (!rule_sync_is_up()) return OPRT_INVALID_PARM;
    if (!data) {
        PR_ERR("param null.");
        return OPRT_INVALID_PARM;
    }
    if (!cJSON_IsNumber(cJSON_GetObjectItem(data, "noticeType"))) return lacks("noticeType");
    const int cloud_type = json_int(data, "linkageType", LINKAGE_OWN + 1);
    if (cloud_type < 1 || cloud_type > LINKAGE_RULE_NUM) {
        PR_ERR("rule_type[%d] invalid.", cloud_type);
        return OPRT_INVALID_PARM;
    }
    const int type = cloud_type - 1;
    const int notice = json_int(data, "noticeType");
    if (notice < 0 || notice > NOTICE_MANY) return 0;
    if (notice == NOTICE_MANY) {
        if (!cJSON_IsNumber(cJSON_GetObjectItem(data, "linkageType"))) return lacks("linkageType");
        return sync_soon(type, count_notice(type));
    }

    if (!cJSON_IsString(cJSON_GetObjectItem(data, "ruleId"))) return lacks("ruleId");
    const std::string id = json_string(data, "ruleId");
    if (id.empty()) return sync_soon(type, rule_notice_count(type));
    const uint32_t count = count_notice(type);
    PR_DEBUG("Scene linkage update signgle rule_type:%d ruleId:%s nt_type:%d update_cnt:%u.", type,
             uni_printable(id).c_str(), notice, count);
    return notice == NOTICE_DELETED ? note_deletion(type, id) : note_change(type, id);
}
