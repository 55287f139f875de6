#include "svc_rori_cloud/mqtt_open.h"

#include <algorithm>
#include <limits>
#include <map>
#include <mutex>
#include <vector>

#include "runtime/plat_clock.h"
#include "runtime/sw_timer.h"
#include "runtime/types.h"

namespace {

constexpr int TIMED_OUT = OPRT_COM_ERROR;
constexpr int64_t NEVER = std::numeric_limits<int64_t>::max();

struct ENTRY_S {
    const void* owner;
    int64_t deadline_ms;
    MQTT_FINISH_CB finish;
};

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::map<uintptr_t, ENTRY_S> entries;
    uintptr_t last = 0;
    int64_t timer_ms = NEVER;  // when the timer fires

    TIMER_ID timer = 0;  // set once, before the first entry
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state();

template <class Which>
void end_which(Which which, int result) {
    STATE_S& st = state();
    std::vector<MQTT_FINISH_CB> over;
    std::unique_lock lock(st.mtx);
    for (auto it = st.entries.begin(); it != st.entries.end();) {
        if (!which(it->second)) {
            ++it;
            continue;
        }
        over.push_back(std::move(it->second.finish));
        it = st.entries.erase(it);
    }
    lock.unlock();
    for (const MQTT_FINISH_CB& finish : over) finish(result);
}

// Makes the timer fire at the earliest deadline. Started with the lock held, so
// that a later deadline never replaces an earlier one; the timers' own lock is
// a leaf.
void set_timer(STATE_S& st) {
    int64_t earliest_ms = NEVER;
    for (const auto& [mark, entry] : st.entries)
        earliest_ms = std::min(earliest_ms, entry.deadline_ms);
    if (earliest_ms >= st.timer_ms) return;
    st.timer_ms = earliest_ms;
    const int64_t wait_ms = std::max<int64_t>(earliest_ms - plat_now_ms(), 1);
    (void)sys_start_timer(st.timer, static_cast<uint64_t>(wait_ms), TIMER_ONCE);  // it exists
}

void on_timer() {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.timer_ms = NEVER;
    }
    const int64_t now_ms = plat_now_ms();
    end_which([&](const ENTRY_S& entry) { return entry.deadline_ms <= now_ms; }, TIMED_OUT);
    const std::lock_guard lock(st.mtx);
    set_timer(st);
}

STATE_S& state() {
    static auto* st = [] {
        auto* made = new STATE_S;
        (void)sys_add_timer(on_timer, made->timer);
        return made;
    }();
    return *st;
}

MQTT_FINISH_CB take(void* mark) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto node = st.entries.extract(reinterpret_cast<uintptr_t>(mark));
    return node ? std::move(node.mapped().finish) : nullptr;
}

}  // namespace

void* mqtt_open_add(const void* owner, int64_t timeout_ms, MQTT_FINISH_CB finish) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    do st.last++;
    while (st.last == 0 || st.entries.contains(st.last));
    const uintptr_t mark = st.last;
    const int64_t deadline_ms = plat_now_ms() + plat_peer_ms(timeout_ms);
    st.entries.emplace(mark, ENTRY_S{owner, deadline_ms, std::move(finish)});
    if (deadline_ms < st.timer_ms) set_timer(st);
    return reinterpret_cast<void*>(mark);
}

void mqtt_open_end(void* mark, int result) {
    if (const MQTT_FINISH_CB finish = take(mark)) finish(result);
}

void mqtt_open_end_all(const void* owner, int result) {
    end_which([&](const ENTRY_S& entry) { return entry.owner == owner; }, result);
}

bool mqtt_open_forget(void* mark) {
    return take(mark) != nullptr;
}
