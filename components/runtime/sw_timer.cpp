#include "runtime/sw_timer.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "runtime/callback.h"
#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"

namespace {

constexpr int64_t HOUR_MS = 3'600'000;
constexpr uint64_t MAX_PERIOD_MS = 100ull * 365 * 24 * HOUR_MS;  // sums stay in 64 bits

struct TIMER_S;
using TIMER_PTR = std::shared_ptr<TIMER_S>;
using SCHEDULE = std::multimap<int64_t, TIMER_PTR>;  // by expiry

struct TIMER_S {
    const P_TIMER_FUNC callback;
    int64_t period_ms = 0;
    bool cyclic = false;
    bool running = false;
    SCHEDULE::iterator place{};  // while running
};

struct STATE_S {
    std::mutex mtx;  // guards everything below, the timers included
    std::condition_variable changed;
    std::condition_variable idle;
    uint64_t sleeps = 0;  // how often the thread has found nothing due
    std::unordered_map<TIMER_ID, TIMER_PTR> timers;
    SCHEDULE schedule;
    TIMER_ID last_id = 0;
    int64_t wake_ms = 0;                 // until when the thread sleeps
    const void* callback_now = nullptr;  // null between callbacks
};

// Never destroyed: the timer thread runs until the process ends.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

TIMER_PTR find(const STATE_S& st, TIMER_ID id) {
    const auto it = st.timers.find(id);
    return it == st.timers.end() ? nullptr : it->second;
}

void unschedule(STATE_S& st, TIMER_S& timer) {
    if (timer.running) st.schedule.erase(timer.place);
    timer.running = false;
}

// Among equal expiries the one put in last comes first.
void schedule(STATE_S& st, const TIMER_PTR& timer, int64_t expiry_ms) {
    unschedule(st, *timer);
    timer->place = st.schedule.emplace_hint(st.schedule.lower_bound(expiry_ms), expiry_ms, timer);
    timer->running = true;
}

// Wakes the thread when it would sleep too long. It sleeps by the real clock;
// where a test moves the clock by hand, the next call of any timer function
// finds the expiry passed.
void wake_if_due(STATE_S& st) {
    if (st.schedule.empty()) return;
    const int64_t first_ms = st.schedule.begin()->first;
    if (first_ms < st.wake_ms || first_ms <= plat_now_ms()) st.changed.notify_one();
}

void sleep_until_due(STATE_S& st, std::unique_lock<std::mutex>& lock, int64_t now_ms) {
    const int64_t idle_until_ms = now_ms + HOUR_MS;
    st.wake_ms =
        st.schedule.empty() ? idle_until_ms : std::min(st.schedule.begin()->first, idle_until_ms);
    st.sleeps++;
    st.idle.notify_all();
    st.changed.wait_for(lock, std::chrono::milliseconds(plat_real_ms(st.wake_ms - now_ms)));
}

// The next expired timer, re-armed or stopped, or null.
TIMER_PTR take_expired(STATE_S& st, int64_t now_ms) {
    if (st.schedule.empty() || st.schedule.begin()->first > now_ms) return nullptr;
    const auto [expiry_ms, timer] = *st.schedule.begin();
    if (timer->cyclic)
        schedule(st, timer, expiry_ms + timer->period_ms);
    else
        unschedule(st, *timer);
    return timer;
}

[[noreturn]] void run_timers() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    for (;;) {
        const int64_t now_ms = plat_now_ms();
        TIMER_PTR timer = take_expired(st, now_ms);
        if (!timer) {
            sleep_until_due(st, lock, now_ms);
            continue;
        }
        st.callback_now = callback_address(timer->callback);
        lock.unlock();
        timer->callback();
        timer.reset();  // the callback may have deleted it, and this is the last owner
        lock.lock();
        st.callback_now = nullptr;
    }
}

int start_thread() {
    return tal_thread_start(
        {.stack_size = 4096, .priority = 5, .name = "sys_timer", .is_shared = true}, run_timers);
}

}  // namespace

int tal_sw_timer_init() {
    static const int ret = start_thread();
    return ret;
}

int sys_add_timer(P_TIMER_FUNC callback, TIMER_ID& id) {
    if (!callback) return OPRT_INVALID_PARM;
    if (const int ret = tal_sw_timer_init(); ret != 0) return ret;

    auto timer = std::make_shared<TIMER_S>(TIMER_S{std::move(callback)});
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    id = ++st.last_id;
    st.timers.emplace(id, std::move(timer));
    wake_if_due(st);
    return 0;
}

int sys_start_timer(TIMER_ID id, uint64_t period_ms, TIMER_TYPE_E type) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const TIMER_PTR timer = find(st, id);
    if (!timer) return OPRT_INVALID_PARM;
    const bool cyclic = type == TIMER_CYCLE;
    // Without a period it would be due for ever, and no other timer would run.
    if (cyclic && period_ms == 0 && timer->period_ms == 0) return OPRT_INVALID_PARM;

    if (period_ms != 0) timer->period_ms = static_cast<int64_t>(std::min(period_ms, MAX_PERIOD_MS));
    timer->cyclic = cyclic;
    schedule(st, timer, plat_now_ms() + timer->period_ms);
    wake_if_due(st);
    return 0;
}

int sys_start_idle_timer(TIMER_ID id, uint64_t delay_ms) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const TIMER_PTR timer = find(st, id);
    if (!timer) return OPRT_INVALID_PARM;
    if (!timer->running) {
        timer->cyclic = false;
        schedule(st, timer, plat_now_ms() + int64_t(delay_ms));
    }
    wake_if_due(st);
    return 0;
}

int sys_stop_timer(TIMER_ID id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const TIMER_PTR timer = find(st, id);
    if (!timer) return OPRT_INVALID_PARM;
    unschedule(st, *timer);
    wake_if_due(st);
    return 0;
}

int sys_timer_is_running(TIMER_ID id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const TIMER_PTR timer = find(st, id);
    if (!timer) return OPRT_INVALID_PARM;
    wake_if_due(st);
    return timer->running;
}

int sys_trigger_timer(TIMER_ID id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const TIMER_PTR timer = find(st, id);
    if (!timer) return OPRT_INVALID_PARM;
    if (timer->running) schedule(st, timer, plat_now_ms());
    wake_if_due(st);
    return 0;
}

int sys_delete_timer(TIMER_ID id) {
    STATE_S& st = state();
    TIMER_PTR timer;  // outlives the lock: what its callback captured may call back in
    const std::lock_guard lock(st.mtx);
    timer = find(st, id);
    if (!timer) return OPRT_INVALID_PARM;
    unschedule(st, *timer);
    st.timers.erase(id);
    wake_if_due(st);
    return 0;
}

void tal_sw_timer_settle() {
    if (tal_sw_timer_init() != 0) return;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.changed.notify_one();
    st.idle.wait(lock, [&st, before = st.sleeps] { return st.sleeps != before; });
}

int tal_sw_timer_get_num() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int count = static_cast<int>(st.schedule.size());
    const void* callback = st.callback_now;
    wake_if_due(st);
    lock.unlock();
    if (callback) {
        PR_NOTICE("last_cb %p", callback);
        (void)ty_publish_event("timeq.blocked", const_cast<void*>(callback));
    }
    return count;
}
