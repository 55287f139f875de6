#include "scene_linkage/cloud/rule_sync.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/uni_random.h"
#include "scene_linkage/cloud/sync_passes.h"
#include "scene_linkage/cloud/takeover.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/store/rule_storage.h"

namespace {

std::atomic<bool> inited = false;
std::atomic<bool> sync_at_init = true;

// By chance, so that not all homes ask at once.
int64_t some_seconds_ms(uint32_t least_s, uint32_t spread_s) {
    return int64_t{1000} * (least_s + uni_random_range(spread_s));
}

void on_cycle();

struct TIMERS_S {
    CloudWorker full_syncs[LINKAGE_RULE_NUM] = {
        {{}, [] { return rule_full_sync(LINKAGE_OWN); }, rule_sync_place()},
        {{}, [] { return rule_full_sync(LINKAGE_CLUSTER); }, rule_sync_place()},
    };
    QueueTimer cycle{rule_sync_place().thread, on_cycle};
};

TIMERS_S& timers() {
    static auto* made = new TIMERS_S;
    return *made;
}

void on_cycle() {
    constexpr uint32_t HALF_DAY_S = 43200;
    const int64_t next_ms = some_seconds_ms(HALF_DAY_S, HALF_DAY_S);
    PR_DEBUG("update all cycle, next_time_s %d", int(next_ms / 1000));
    timers().cycle.within(next_ms);
    for (CloudWorker& sync : timers().full_syncs) LOG_CALL(sync.start(0));
}

// A gateway that has rules can wait.
void ask_for_first_sync() {
    LINKAGE_STO_META_S meta;
    LOG_CALL(scene_linkage_storage_get_meta(LINKAGE_OWN, meta));
    const int64_t delay_ms = some_seconds_ms(12, meta.real_cnt > 0 ? 290 : 15);
    LOG_CALL(scene_linkage_update_from_server(LINKAGE_OWN, uint32_t(delay_ms)));
}

}  // namespace

// After a failure its handles refuse every call.
const CLOUD_PLACE_S& rule_sync_place() {
    static const auto* place = [] {
        auto* made = new CLOUD_PLACE_S;
        int ret = gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "lkg_rule_up", made->thread);
        if (ret != 0) PR_ERR("gw_thread_pool_get fail:%d", ret);
        ret = gw_thread_pool_temp_get(made->passes);
        if (ret != 0) PR_ERR("gw_thread_pool_temp_get fail:%d", ret);
        return made;
    }();
    return *place;
}

bool rule_sync_is_up() {
    if (!inited) PR_ERR("sceme don't init.");
    return inited;
}

void scene_linkage_set_init_sync_cloud(int on) {
    PR_DEBUG("set_init_sync_cloud %d", on);
    sync_at_init = on != 0;
}

int scene_linkage_rule_sync_init() {
    if (inited) {
        PR_DEBUG("the scene linkage is inited");
        return 0;
    }
    PR_DEBUG("scene_linkage_rule_sync_init");
    scene_linkage_rule_local_parse(LINKAGE_OWN, RULE_UPLOAD_E::no);
    timers().cycle.within(some_seconds_ms(7200, 3600));
    if (const int ret = timers().cycle.result(); ret != 0) {
        PR_ERR("gw_thread_pool_start_tm_msg inited fail:%d", ret);
        return ret;
    }
    inited = true;
    if (sync_at_init) ask_for_first_sync();
    return 0;
}

int scene_linkage_update_from_server(int linkage_type, uint32_t delay_ms) {
    if (!rule_sync_is_up()) return OPRT_INVALID_PARM;
    if (!linkage_type_is_valid(linkage_type)) {
        PR_ERR("scene_linkage_update_from_server linkage_type:%d LINKAGE_RULE_NUM:%d", linkage_type,
               LINKAGE_RULE_NUM);
        return OPRT_INVALID_PARM;
    }
    if (get_gw_ext_stat() == GW_EXT_RESTORE) {
        PR_DEBUG("stat is restore, so not update_from_server.");
        return 0;
    }
    report_ability();
    PR_DEBUG("scene_linkage_update_from_server linkage_type:%d delaymS:%u", linkage_type, delay_ms);
    return timers().full_syncs[linkage_type].start(delay_ms);
}

void scene_linkage_rule_parse_later(int linkage_type) {
    if (!rule_sync_is_up()) return;
    LOG_CALL(gw_thread_pool_temp_add(rule_sync_place().passes, [linkage_type] {
        scene_linkage_rule_local_parse(linkage_type, RULE_UPLOAD_E::no);
    }));
}
