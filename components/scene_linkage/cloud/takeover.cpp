#include "scene_linkage/cloud/takeover.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "runtime/log_call.h"
#include "scene_linkage/cloud/rule_requests.h"
#include "scene_linkage/cloud/sync_passes.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/store/rule_storage.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr int64_t OFFLINE_MS = 10'000;
constexpr int64_t LIST_RETRY_MS = 60'000;
constexpr int64_t ABILITY_MS = 1000;
constexpr int64_t ABILITY_RETRY_MS = 20'000;
constexpr int ABILITY_TRIES = 3;

CLOUD_DELAY wait_for_broker() {
    return get_mqc_conn_stat() ? CLOUD_DELAY() : OFFLINE_MS;
}

CLOUD_DELAY upload_lists();
CLOUD_DELAY upload_ability();

struct STATE_S {
    CloudWorker lists{wait_for_broker, upload_lists, rule_sync_place()};
    CloudWorker ability{wait_for_broker, upload_ability, rule_sync_place()};
    std::atomic<bool> due[LINKAGE_RULE_NUM] = {};
    std::atomic<bool> ability_reported = false;
    std::atomic<int> ability_tries = 0;  // since it was last asked for
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int upload_list(int linkage_type) {
    RULE_TIMES stored;
    int ret = scene_linkage_rule_times_get(linkage_type, stored);
    if (ret == 0) ret = scene_linkage_storage_save(linkage_type);
    if (ret != 0) return ret;
    JSON_PTR list(cJSON_CreateArray());
    for (const auto& [id, time] : stored)
        if (time) cJSON_AddItemToArray(list.get(), scene_linkage_list_entry(id, *time).release());
    PR_DEBUG("update ruleId len:%d,  ruleid:%s.", int(json_text(list).size()),
             json_text(list).c_str());
    return scene_linkage_http_rule_takeover_all(linkage_type + 1, std::move(list), nullptr);
}

CLOUD_DELAY upload_lists() {
    if (get_gw_ext_stat() == GW_EXT_RESTORE) {
        PR_DEBUG("stat is restore, so not takeover");
        return {};
    }
    for (const int type : {LINKAGE_OWN, LINKAGE_CLUSTER}) {
        if (!state().due[type].exchange(false)) continue;
        if (const int ret = upload_list(type); ret != 0) {
            PR_DEBUG("gw update linkage rule localize error:%d. %d ", ret, type);
            PR_DEBUG("gw update linkage rule retry. %d ", type);
            state().due[type] = true;
            return LIST_RETRY_MS;
        }
        PR_DEBUG("gw update linkage rule localize success. %d ", type);
    }
    return {};
}

CLOUD_DELAY upload_ability() {
    STATE_S& st = state();
    if (st.ability_reported) {
        PR_DEBUG("report_ability already ok");
        return {};
    }
    if (st.ability_tries == ABILITY_TRIES) {
        PR_DEBUG("rpt ability failed. so not report");
        return {};
    }
    st.ability_tries++;
    PR_DEBUG("report_ability");
    JSON_PTR result;
    const int ret = scene_linkage_http_ability_report(result);
    st.ability_reported = ret == 0 && result;
    if (st.ability_reported) return {};
    PR_ERR("report linkage ability fail %d. ", ret);
    return ABILITY_RETRY_MS;
}

}  // namespace

void takeover_upload_schedule(int linkage_type) {
    state().due[linkage_type] = true;
    LOG_CALL(state().lists.start(0));
}

void scene_linkage_rule_local_parse(int linkage_type, RULE_UPLOAD_E upload) {
    const bool is_wanted = upload == RULE_UPLOAD_E::yes;
    if (!linkage_type_is_valid(linkage_type)) return;
    if (!scene_linkage_rule_load_first(linkage_type, is_wanted)) return;
    if (is_wanted)
        takeover_upload_schedule(linkage_type);
    else
        PR_DEBUG("no need upload takeover result");
}

void report_ability() {
    STATE_S& st = state();
    if (st.ability_reported) return;
    st.ability_tries = 0;
    LOG_CALL(st.ability.start(ABILITY_MS));
}
