/*
 * Runs the fetches that renew the mirror, each kind by the same path: a timer goes off, post()
 * queues at most one waiting job for that kind, and the job clears its mark and runs. A full sync
 * runs rooms, products and devices in order, then publishes the changes and fetches icons; if it
 * fails, retry() starts the timer again with a higher count. The force flag and the count live in
 * the shared state, not in the job, so a job uses what they hold when it reads them.
 */
#include "svc_ctrl_center/cloud/sync.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "panel_services/base_info.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/steps.h"
#include "svc_ctrl_center/cloud/ability.h"
#include "svc_ctrl_center/cloud/display.h"
#include "svc_ctrl_center/cloud/fetch.h"
#include "svc_ctrl_center/cloud/fetch_products.h"
#include "svc_ctrl_center/cloud/fetch_rooms.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/mirror/icons.h"
#include "svc_ctrl_center/mirror/store.h"
#include "svc_ctrl_center/mirror/views.h"

namespace {

constexpr uint32_t TY_SYNC_DISPLAY_DEV_DELAY_TM = 10;
constexpr uint32_t FORCE_ACTIVE_SYNC_MS = 15;

// These values index timers, waiting and JOBS, so the initialisers of timers and JOBS must keep
// this order.
enum KIND_E { ALL, DISPLAY, ROOMS, ACTIVATION, KIND_COUNT };

void post(KIND_E kind);
void post_forced();

QueueTimer timer_of(KIND_E kind) {
    return {ctrl_timer_thread(), [kind] { post(kind); }};
}

struct STATE_S {
    QueueTimer timers[KIND_COUNT] = {timer_of(ALL), timer_of(DISPLAY), timer_of(ROOMS),
                                     timer_of(ACTIVATION)};
    // Apart from timers[ALL], so that starting a plain sync leaves a pending forced one alone.
    // Both end in the same ALL job.
    QueueTimer force_timer{ctrl_timer_thread(), post_forced};
    std::atomic<bool> waiting[KIND_COUNT] = {};  // its job is posted and has not begun
    std::atomic<bool> force = true;
    std::atomic<int> times = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int start(QueueTimer& timer, uint32_t delay_ms) {
    timer.start(delay_ms);
    return timer.result();
}

// --- the steps

int sync_rooms() {
    if (const int ret = rori_ctrl_http_get_room_list()) return ret;
    const TY_CTRL_ROOM_CHANGE_S change = {TY_CTRL_ROOM_ALL};
    rori_ctrl_publish(TY_EVENT_CC_ROOM_CHANGE, &change);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_ROOMS);
    return OPRT_OK;
}

// `changes` may already hold entries when a later step fails. A failed schema fetch is only logged
// and does not fail the sync.
int sync_products(std::vector<TY_CTRL_PID_CHANGE_S>& changes) {
    const STEP_S steps[] = {
        {"call rori_ctrl_http_get_prod_std(NULL, 0, pid_change_list) return ",
         [&] { return rori_ctrl_http_get_prod_std({}, &changes); }},
        {"call rori_ctrl_http_get_prod_list(NULL, 0) return ",
         [] { return rori_ctrl_http_get_prod_list({}); }},
    };
    if (const int ret = run_steps(steps)) return ret;
    LOG_CALL(rori_ctrl_http_get_schema_by_pid({}));
    return OPRT_OK;
}

// Sends one event for each device of each changed product: two products with three devices and
// none give three events. A failed shortcut lookup just makes the last member false.
void publish_dps_changes(const std::vector<TY_CTRL_PID_CHANGE_S>& changes) {
    for (const TY_CTRL_PID_CHANGE_S& change : changes) {
        for (const std::string& id : __get_dev_set_by_pid(change.pid)) {
            RORI_SHORTCUT_INFO_S shortcut;
            const TY_CTRL_DPS_CHANGE_S event = {
                id, change.is_category_changed,
                rori_get_dev_shortcut_info(id, shortcut) == OPRT_OK};
            rori_ctrl_publish(TY_EVENT_CC_DPS_CHANGE, &event);
        }
    }
}

int sync_home(bool forced) {
    std::vector<TY_CTRL_PID_CHANGE_S> changes;
    const STEP_S steps[] = {
        {"call rori_ctrl_http_get_room_list(NULL) return ", sync_rooms},
        {"call sync_products() return ", [&] { return forced ? sync_products(changes) : OPRT_OK; }},
        {"call rori_ctrl_http_get_dev_list(NULL, NULL, NULL, force) return ",
         [&] { return rori_ctrl_http_get_dev_list(forced); }},
    };
    const int ret = run_steps(steps);
    if (ret == OPRT_OK) rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
    publish_dps_changes(changes);  // also after a failure: the next run finds them unchanged
    if (ret != OPRT_OK) return ret;

    // The mirror is complete by now, so devices are announced before the icons. An icon failure
    // still counts as a failure of the whole run, which is then retried.
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_ALL);
    const int img_ret = rori_ctrl_sync_img();
    if (img_ret != OPRT_OK) PR_ERR("call rori_ctrl_sync_img() return %d", img_ret);
    return img_ret;
}

// --- the jobs

void publish_sync(TY_CTRL_SYNC_E stage) {
    rori_ctrl_publish(TY_EVENT_CC_SYNC, &stage);
}

// One that was asked for meanwhile takes its place.
void sync_later(uint32_t delay_ms, int times) {
    STATE_S& st = state();
    // Starting the timer again would also overwrite the retry count of the sync that is already
    // due.
    if (st.waiting[ALL] || st.timers[ALL].is_running()) return;
    LOG_CALL(rori_ctrl_sync_all_info(delay_ms, times));
}

void retry() {
    const int times = state().times;
    // A run with a count of 0 waits home_retry_ms(0), and the next one carries 1. A delay of 0
    // ends the series, and a negative count asks for no retries; testing it first keeps it out of
    // the cast to size_t.
    const uint32_t delay_ms = times >= 0 ? home_retry_ms(size_t(times)) : 0;
    if (delay_ms > 0) sync_later(delay_ms, times + 1);
}

void run_all() {
    // Must come before the force flag is taken, so that a forced request made while the home is
    // inactive keeps its force for a later run.
    if (!rori_ctrl_get_active()) {
        PR_NOTICE("is not active, do not sync!");
        return;
    }
    STATE_S& st = state();
    const bool forced = st.force.exchange(false);
    PR_NOTICE("start dev sync, is forced: %d", forced);
    publish_sync(TY_CTRL_SYNC_START);
    LOG_CALL(rori_dev_info_async());
    if (sync_home(forced) == OPRT_OK) {
        publish_sync(TY_CTRL_SYNC_FINISH);
        PR_NOTICE(" end  dev sync");
        return;
    }
    // Set only if this run took it. Storing `forced` instead would wipe out a forced request that
    // arrived during an unforced run.
    if (forced) st.force = true;
    retry();
    publish_sync(TY_CTRL_SYNC_FAIL);
}

void run_display() {
    const int ret = rori_ctrl_http_get_show_dev_id_list({}, false);
    ctrl_sync_after("rori_ctrl_http_get_show_dev_id_list(NULL, NULL, FALSE)", ret);
    if (ret != OPRT_OK) return;
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_ALL);
}

void run_rooms() {
    ctrl_sync_after("rori_ctrl_http_get_room_list(NULL)", sync_rooms());
}

void rori_ctrl_force_active() {
    if (rori_ctrl_get_active()) return;
    PR_NOTICE("force active");
    LOG_CALL(ctrl_sync_activate(FORCE_ACTIVE_SYNC_MS));
}

constexpr void (*JOBS[KIND_COUNT])() = {run_all, run_display, run_rooms, rori_ctrl_force_active};

void post(KIND_E kind) {
    STATE_S& st = state();
    // Test and set are one step, so two threads cannot both post a job of the same kind.
    if (st.waiting[kind].exchange(true)) {
        if (kind == ALL)
            PR_DEBUG("1 tasks are waiting, cancel this synchronization task. is_force:%d",
                     st.force.load());
        if (kind == ROOMS) PR_DEBUG("1 tasks are waiting, cancel this room synchronization task");
        return;
    }
    const int ret = ctrl_job_post([&st, kind] {
        // Cleared before the work begins: a request that comes during the run may be too late for
        // what was already fetched, so it must be able to post another job.
        st.waiting[kind] = false;
        JOBS[kind]();
    });
    if (ret == OPRT_OK) return;
    PR_ERR("call ctrl_job_post() return %d", ret);
    // Without this, a failed post would block its kind from then on, as no job would be left to
    // clear the mark.
    st.waiting[kind] = false;
}

// The flag is set first because post() adds nothing when a sync is already waiting; that job then
// finds the flag and runs forced.
void post_forced() {
    state().force = true;
    post(ALL);
}

int on_screen_ability(void*) {
    PR_DEBUG("sync display dev delay: %d ms", int(TY_SYNC_DISPLAY_DEV_DELAY_TM));
    return start(state().timers[DISPLAY], TY_SYNC_DISPLAY_DEV_DELAY_TM);
}

int start_all(QueueTimer& timer, uint32_t delay_ms, int times) {
    PR_DEBUG("sync delay: %lu ms times:%d", static_cast<unsigned long>(delay_ms), times);
    state().times = times;
    return start(timer, delay_ms);
}

// Stops only what has not gone off yet; a job that is already posted still runs.
void stop_timers() {
    for (QueueTimer& timer : state().timers) timer.stop();
    state().force_timer.stop();
}

}  // namespace

int rori_ctrl_sync_init() {
    if (const int ret = state().force_timer.result()) return ret;
    return ty_subscribe_event(TY_EVENT_CC_SCREEN_ABILITY, TY_CTRL_EVENT_DESC, on_screen_ability);
}

int rori_ctrl_sync_uninit() {
    stop_timers();
    return ty_unsubscribe_event(TY_EVENT_CC_SCREEN_ABILITY, TY_CTRL_EVENT_DESC, on_screen_ability);
}

void ctrl_sync_forget() {
    stop_timers();
    state().force = true;
}

int rori_ctrl_sync_all_info(uint32_t delay_ms, int times) {
    return start_all(state().timers[ALL], delay_ms, times);
}

int rori_ctrl_force_sync_all_info(uint32_t delay_ms, int times) {
    return start_all(state().force_timer, delay_ms, times);
}

int rori_ctrl_sync_room(uint32_t delay_ms) {
    PR_DEBUG("sync room delay: %lu ms", static_cast<unsigned long>(delay_ms));
    return start(state().timers[ROOMS], delay_ms);
}

void ctrl_sync_after(const char* call, int result) {
    if (result == OPRT_OK) return;
    PR_ERR("call %s return %d", call, result);
    (void)ctrl_home_change(ctrl_home(), [] {  // or there is nothing left to make up for
        sync_later(home_retry_ms(0), 0);
        return OPRT_OK;
    });
}

int ctrl_sync_activate(uint32_t delay_ms) {
    return ctrl_home_change(ctrl_home(), [delay_ms] {
        // The home must be active before the sync starts, since run_all turns back otherwise. If
        // setting or storing that fails, it is logged and the sync is started all the same.
        LOG_CALL(rori_ctrl_set_active(true));
        LOG_CALL(rori_active_write("true"));
        return rori_ctrl_sync_all_info(delay_ms, 0);
    });
}

int rori_ctrl_delay_active(uint32_t delay_ms) {
    PR_DEBUG("delay active: %lu ms", static_cast<unsigned long>(delay_ms));
    return start(state().timers[ACTIVATION], delay_ms);
}

int rori_ctrl_sync_post_resource(std::span<const std::string> ids, TY_CTRL_RESOURCE_E type,
                                 const std::string& api_name) {
    if (ids.empty() || api_name.empty()) {
        PR_ERR("%s null", ids.empty() ? "array" : "api_name");
        return OPRT_INVALID_PARM;
    }
    const std::string own_id = get_gw_dev_id();
    if (own_id.empty()) {
        PR_ERR("dev_cntl null");
        return OPRT_COM_ERROR;
    }
    // Ids "a" and "b" as groups, from panel "p", give
    // {"resourceIds":["a","b"],"resourceType":1,"screenId":"p"}.
    const std::string body = R"({"resourceIds":)" + json_text(json_array_of(ids)) +
                             R"(,"resourceType":)" + std::to_string(type) + R"(,"screenId":)" +
                             json_quoted(own_id) + "}";
    PR_DEBUG("post api: %s \n\tpost_str: %s", api_name.c_str(), body.c_str());
    const int ret = ctrl_job_post([api_name, body] {
        (void)rori_ctrl_http_post(api_name, "1.0", {}, body, {}, nullptr);  // its notice tells
    });
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return ret == OPRT_OK ? OPRT_OK : OPRT_COM_ERROR;
}
