#include "svc_devos/timer_task.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "smart_frame/dp_command.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/timer_record.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char STORE_KEY_NAME[] = "timer_arr";
constexpr uint32_t PROTOCOL_TIMERS_CHANGED = 13;
constexpr uint32_t MAX_TIMERS = 30;
constexpr uint32_t PAGE = 6;

constexpr int TICK_S = 15;
constexpr int SYNC_TICKS = 100;  // between two syncs
constexpr int RETRY_TICKS = 60;  // counted already after a failure
constexpr int PUSH_TICKS = 98;   // counted already when the cloud tells of a change
constexpr uint32_t MIN_WAIT_S = 60;
constexpr uint32_t MAX_WAIT_S = 600;

constexpr int64_t MINUTE_MS = 60'000;
constexpr int64_t MAX_MISSED = 5;  // minutes that are made up for

struct STATE_S {
    std::optional<int64_t> looked_ms;  // last look for due timers, by plat_now_ms; only for it

    // Only for the tick:
    bool summer = false;  // as last told
    int failures = 0;     // of syncs

    // Held from copying the set to the end of its write, so that no older set
    // overwrites a newer one. Taken before `mtx`.
    std::mutex store_mtx;
    std::atomic<bool> unsaved = false;  // each tick tries again

    std::mutex mtx;  // guards everything below
    bool started = false;
    TIMER_SET_S set;
    unsigned resets = 0;  // a sync that began before a reset has no say any more
    bool sync_now = false;
    bool pushed = false;  // the cloud told of a change since the last sync began
    int ticks = 0;        // towards the next sync
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void log_timers(const std::vector<TIMER_S>& timers, const char* what) {
    for (size_t i = 0; i < timers.size(); ++i)
        PR_DEBUG("[%zu]%s", i, timer_line(timers[i], what).c_str());
}

// --- the stored set

void save(STATE_S& st) {
    TIMER_SET_S set;
    int ret = 0;
    {
        const std::lock_guard storing(st.store_mtx);
        st.unsaved = false;  // before the copy: what changes after it is unsaved again
        {
            const std::lock_guard lock(st.mtx);
            set = st.set;
        }
        ret = wd_common_write(STORE_KEY_NAME, with_nul(timer_set_print(set)));
        if (ret != 0) st.unsaved = true;
    }
    if (ret != 0) PR_ERR("write err:%d", ret);
    log_timers(set.timers, "save");
}

TIMER_SET_S load() {
    std::string text;
    if (wd_common_read(STORE_KEY_NAME, text) != 0) {
        PR_DEBUG("no timer");
        return {};
    }
    up_to_nul(text);
    TIMER_SET_S set;
    (void)timer_set_parse(text, set);  // a damaged one counts as none: the cloud has it
    log_timers(set.timers, "load");
    return set;
}

// --- due timers

// The local times of this minute, and of those that passed since the last look:
// the queue may have been busy for longer than a minute. Measured by the steady
// clock, because what a correction of the time jumps over has not passed.
std::vector<UNI_TM_S> minutes_to_check(STATE_S& st) {
    const int64_t now_ms = plat_now_ms();
    const int64_t posix_ms = uni_time_get_posix_ms();
    const int64_t this_minute = posix_ms / MINUTE_MS;
    int64_t minute = this_minute;
    if (st.looked_ms) {
        const int64_t last_look = (posix_ms - (now_ms - *st.looked_ms)) / MINUTE_MS;
        minute = std::clamp(last_look + 1, this_minute - MAX_MISSED, this_minute);
    }
    st.looked_ms = now_ms;

    std::vector<UNI_TM_S> times;
    for (; minute <= this_minute; ++minute)
        std::ranges::copy(uni_schedule_times(static_cast<TIME_S>(minute * 60)),
                          std::back_inserter(times));
    return times;
}

// A minute is looked at four times, also after the clock was set back. A run that lies
// further ahead was by a wrong clock: it must not keep the timer from running until then.
bool just_ran(const TIMER_S& timer, TIME_S now) {
    const int64_t ago_s = int64_t{now} - timer.last_time;
    return ago_s <= 60 && ago_s >= -3600;
}

// Marks them as run.
std::vector<TIMER_S> take_due(STATE_S& st, const std::vector<UNI_TM_S>& minutes, TIME_S now) {
    std::vector<TIMER_S> due;
    const std::lock_guard lock(st.mtx);
    for (const UNI_TM_S& time : minutes)  // in their order, or "on" may come after "off"
        for (TIMER_S& timer : st.set.timers) {
            if (just_ran(timer, now) || !timer_matches(timer, time)) continue;
            due.push_back(timer);
            timer.last_time = now;
        }
    return due;
}

void tell_run(const cJSON* command) {
    const int ret = tal_workq_schedule(WORKQ_SYSTEM, [line = json_text(command)] {
        PR_DEBUG("up log:%s", json_shown(line).c_str());
        (void)online_log_runstat_pub(line);  // offline, nobody reads along
    });
    if (ret != 0) PR_ERR("up fail %d", ret);
}

void execute(const TIMER_S& timer, TIME_S now) {
    PR_NOTICE("%s", timer_line(timer, "exe").c_str());
    if (timer.dps.empty()) {
        PR_ERR("dps_info NULL");
        return;
    }
    JSON_PTR dps(cJSON_Parse(timer.dps.c_str()));
    if (!dps) {
        PR_ERR("parse fail");
        return;
    }
    JSON_PTR command(cJSON_CreateObject());
    cJSON_AddItemToObject(command.get(), "dps", dps.release());
    cJSON_AddStringToObject(command.get(), "id", timer.id.c_str());
    cJSON_AddNumberToObject(command.get(), "time", now);
    PR_DEBUG("exe timer: %s", json_shown(command.get()).c_str());
    tell_run(command.get());
    const int ret = send_gw_dev_cmd(DP_CMD_TIMER, std::move(command));
    if (ret != 0) PR_ERR("exe fail %d", ret);
}

void save_unsaved() {
    if (STATE_S& st = state(); st.unsaved) save(st);
}

// On "wq_highpri", where nothing waits for the cloud or the flash.
void run_due() {
    STATE_S& st = state();
    bool has_timers;
    {
        const std::lock_guard lock(st.mtx);
        has_timers = !st.set.timers.empty();
    }
    if (!has_timers) {
        st.looked_ms = plat_now_ms();
        return;
    }
    if (uni_time_check_time_sync() != 0) {
        PR_ERR("get timer err or not sync");
        st.looked_ms.reset();
        return;
    }
    const std::vector<UNI_TM_S> minutes = minutes_to_check(st);
    const TIME_S now = uni_time_get_sum_posix();
    const std::vector<TIMER_S> due = take_due(st, minutes, now);
    for (const TIMER_S& timer : due) execute(timer, now);
    if (due.empty()) return;
    st.unsaved = true;
    (void)tal_workq_schedule(WORKQ_SYSTEM, save_unsaved);  // else the next tick does it
}

// --- the cloud's set

// What a sync starts from.
struct SYNC_S {
    uint32_t last_fetch_time = 0;
    unsigned resets = 0;
};

SYNC_S sync_begin(STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    st.pushed = false;
    return {.last_fetch_time = st.set.last_fetch_time, .resets = st.resets};
}

void sync_end(STATE_S& st, int ticks) {
    const std::lock_guard lock(st.mtx);
    st.sync_now = false;
    st.ticks = ticks;
}

void sync_done(STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    st.sync_now = false;
    if (!st.pushed) st.ticks = 0;
}

void sync_failed(STATE_S& st) {
    sync_end(st, RETRY_TICKS);
    const int failures = ++st.failures;
    (void)log_seq_add_num_flush("svc_timer_task", 1, LOG_SEQ_DECIMAL, failures);  // only a note
}

// How long the cloud wants to be left alone; 0: not at all.
uint32_t flow_limit_s(const cJSON* answer) {
    if (json_string(answer, "code") != "5001") return 0;
    uint32_t wait_s = 0;
    const bool usable =
        json_uint(answer, "nextRequestSecond", MAX_WAIT_S, wait_s) && wait_s >= MIN_WAIT_S;
    return usable ? wait_s : MAX_WAIT_S;
}

int fetch_timers(uint32_t count, std::vector<TIMER_S>& out) {
    for (uint32_t offset = 0; offset < count; offset += PAGE) {
        PR_DEBUG("up timer: %u - %u", unsigned(offset), unsigned(count));
        JSON_PTR page;
        const int ret = http_gw_timer_get(offset, PAGE, page);
        const cJSON* list = cJSON_GetObjectItem(page.get(), "timers");
        // A set that misses timers must not replace a whole one.
        const int expected = static_cast<int>(std::min(PAGE, count - offset));
        if (ret != 0 || !cJSON_IsArray(list) || cJSON_GetArraySize(list) < expected) {
            PR_ERR("Get Item Fail %u %d", unsigned(offset), ret);
            return ret != 0 ? ret : OPRT_COM_ERROR;
        }
        const cJSON* item = nullptr;
        cJSON_ArrayForEach(item, list) {
            if (TIMER_S timer; timer_from_cloud(item, timer)) out.push_back(std::move(timer));
        }
    }
    return OPRT_OK;
}

// A timer that the cloud still has keeps its last run, so that a sync in the
// middle of its minute doesn't run it again.
void replace_set(STATE_S& st, const SYNC_S& sync, TIMER_SET_S set) {
    std::vector<TIMER_S> known;
    {
        const std::lock_guard lock(st.mtx);
        if (st.resets != sync.resets) return;
        for (TIMER_S& timer : set.timers) {
            const auto old = std::ranges::find(st.set.timers, timer.id, &TIMER_S::id);
            if (old == st.set.timers.end()) continue;
            timer.last_time = old->last_time;
            known.push_back(timer);
        }
        st.set = std::move(set);
    }
    for (const TIMER_S& timer : known)
        PR_DEBUG("restore timer_id:%s last_time:%u", timer.id.c_str(), unsigned(timer.last_time));
    save(st);
}

int update_set(STATE_S& st, const SYNC_S& sync, const cJSON* answer) {
    TIMER_SET_S set;
    if (!json_uint(answer, "lastFetchTime", UINT32_MAX, set.last_fetch_time)) {
        PR_ERR("NO lastFetchTime ");
        return OPRT_COM_ERROR;
    }
    if (set.last_fetch_time == sync.last_fetch_time) {
        PR_DEBUG("time eq skip:%u", unsigned(set.last_fetch_time));
        return OPRT_OK;
    }
    PR_DEBUG("time NOT eq %u %u", unsigned(set.last_fetch_time), unsigned(sync.last_fetch_time));
    uint32_t count = 0;
    if (!json_uint(answer, "count", UINT32_MAX, count)) {
        PR_ERR("NO count ");
        return OPRT_COM_ERROR;
    }
    if (count > MAX_TIMERS) {
        PR_ERR("timer cnt %u > MAX %u", unsigned(count), unsigned(MAX_TIMERS));
        return OPRT_COM_ERROR;
    }
    if (const int ret = fetch_timers(count, set.timers); ret != 0) return ret;
    replace_set(st, sync, std::move(set));
    return OPRT_OK;
}

void sync_with_cloud(STATE_S& st) {
    PR_NOTICE("Update Timer from cloud");
    if (const int stat = get_gw_cntl()->gw_wsm.stat; stat < GW_STAT_ACTIVE) {
        PR_NOTICE("not registered. skip:%d", stat);
        return;
    }
    const SYNC_S sync = sync_begin(st);
    JSON_PTR answer;
    if (const int ret = http_gw_timer_count_get(sync.last_fetch_time, answer); ret != 0) {
        PR_ERR("get cnt fail %d", ret);
        sync_failed(st);
    } else if (const uint32_t wait_s = flow_limit_s(answer.get())) {
        PR_WARN("flow limit, wait seconds:%u", unsigned(wait_s));
        sync_end(st, SYNC_TICKS - static_cast<int>(wait_s) / TICK_S);
    } else if (update_set(st, sync, answer.get()) != 0) {
        sync_failed(st);
    } else {
        sync_done(st);
    }
}

bool count_tick(STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    return ++st.ticks >= SYNC_TICKS || st.sync_now;
}

int on_push(cJSON* /*message*/) {
    STATE_S& st = state();
    int ticks;
    {
        const std::lock_guard lock(st.mtx);
        st.sync_now = false;  // the changes may come in a row: wait for the last one
        st.pushed = true;
        ticks = st.ticks = std::max(st.ticks, PUSH_TICKS);
    }
    PR_NOTICE("Recv Timer Mqtt %d", ticks);
    return 0;
}

// --- the tick

void check_summer(STATE_S& st) {
    if (uni_is_in_sum_zone(uni_time_get_posix()) == st.summer) return;
    st.summer = !st.summer;
    (void)ty_publish_event("summer.tz", reinterpret_cast<void*>(intptr_t{st.summer}));  // news
}

void tick() {
    STATE_S& st = state();
    check_summer(st);
    const bool wants_sync = count_tick(st);
    if (wants_sync && get_gw_nw_stat() == NET_CLOUD) {
        sync_with_cloud(st);
        (void)tal_workq_schedule(WORKQ_HIGHPRI, run_due);  // a new one may be due already
    }
    save_unsaved();
}

int start_ticks() {
    static DELAYED_WORK_HANDLE work;  // lives as long as the process
    int ret = tal_workq_init_delayed(
        WORKQ_HIGHPRI,
        [] {
            run_due();
            const int queued = tal_workq_schedule(WORKQ_SYSTEM, tick);
            if (queued != 0) PR_ERR("tick lost %d", queued);  // the next one makes up for it
        },
        work);
    if (ret != 0) {
        PR_ERR("create fail %d", ret);
        return OPRT_COM_ERROR;
    }
    ret = tal_workq_start_delayed(work, TICK_S * 1000, TIMER_CYCLE);
    if (ret == 0) return OPRT_OK;
    PR_ERR("start TIMEID err %d", ret);
    work.reset();
    return OPRT_COM_ERROR;
}

}  // namespace

int rori_svc_timer_task_init(size_t capacity) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (st.started) return OPRT_OK;
    }
    TIMER_SET_S set = load();
    set.timers.reserve(capacity);
    {
        const std::lock_guard lock(st.mtx);
        st.set = std::move(set);
        st.sync_now = true;
    }
    if (const int ret = start_ticks(); ret != 0) return ret;
    const int ret = iot_mqc_app_register_cb(PROTOCOL_TIMERS_CHANGED, on_push);
    if (ret != 0) PR_ERR("ret:%d", ret);  // changes are found without it, only later
    const std::lock_guard lock(st.mtx);
    st.started = true;
    return OPRT_OK;
}

void rori_svc_timer_task_reset() {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.set = {};
        ++st.resets;
    }
    save(st);
}
