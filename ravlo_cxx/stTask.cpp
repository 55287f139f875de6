#include "ravlo_cxx/stTask.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "ravlo_cxx/console.h"
#include "ravlo_cxx/thread_queue.h"
#include "ravlo_cxx/timeUtils.h"

namespace {

constexpr size_t NAME_MAX_LENGTH = 127;
constexpr uint32_t TICK_MS = 10;
constexpr int64_t TICK_US = TICK_MS * 1000;

struct TASK_S {
    std::string name;
    stTask_cb callback;
    uint32_t period_ms;
    uint32_t countdown_ms;                     // 1 to period between ticks
    pthque_list* messages = pthque_ListNew();  // cJSON trees, oldest first
};

struct SCHEDULER_S {
    std::mutex mtx;  // guards everything below
    // Callbacks register tasks while a tick walks the list: a deque keeps the
    // records in place.
    std::deque<TASK_S> tasks;
    std::condition_variable has_task;
};

SCHEDULER_S& scheduler() {
    static auto* sched = new SCHEDULER_S;
    return *sched;
}

TASK_S* find(SCHEDULER_S& sched, std::string_view name) {
    auto it = std::ranges::find(sched.tasks, name.substr(0, NAME_MAX_LENGTH), &TASK_S::name);
    return it == sched.tasks.end() ? nullptr : &*it;
}

void set_period(TASK_S& task, uint32_t period_ms) {
    task.period_ms = period_ms;
    task.countdown_ms = period_ms;
}

JSON_PTR take_message(TASK_S& task) {
    const pthque_node* oldest = pthque_ListNext(task.messages, nullptr);
    if (!oldest) return nullptr;
    JSON_PTR message(static_cast<cJSON*>(oldest->item));
    pthque_ListPop(task.messages);
    return message;
}

// Moves the countdown on and tells how often the task is due.
uint32_t count_down(TASK_S& task, uint32_t elapsed_ms) {
    if (task.period_ms == STTASK_OFF) return 0;
    uint32_t runs = elapsed_ms / task.period_ms;
    const uint32_t rest = elapsed_ms % task.period_ms;
    if (task.countdown_ms < rest) {
        task.countdown_ms += task.period_ms;
        runs++;
    }
    task.countdown_ms -= rest;
    if (task.countdown_ms == 0) {
        task.countdown_ms = task.period_ms;
        runs++;
    }
    return runs;
}

void run(TASK_S& task, std::unique_lock<std::mutex>& lock) {
    JSON_PTR message = take_message(task);
    lock.unlock();  // a callback may wait for a thread that posts
    const auto period_ms = static_cast<uint32_t>(task.callback(std::move(message)));
    lock.lock();
    if (period_ms != 0 && period_ms != task.period_ms) set_period(task, period_ms);
}

}  // namespace

void stTask_init() {
    scheduler();
}

void stTask_reg(std::string_view name, uint32_t period_ms, stTask_cb callback) {
    KIT_ASSERT(period_ms != 0);
    SCHEDULER_S& sched = scheduler();
    const std::lock_guard lock(sched.mtx);
    const bool name_is_free = !find(sched, name);
    KIT_ASSERT(name_is_free);
    sched.tasks.push_back(
        {std::string(name.substr(0, NAME_MAX_LENGTH)), std::move(callback), period_ms, period_ms});
    sched.has_task.notify_all();
}

void stTask_post(std::string_view name, const cJSON* message, bool flush_first) {
    JSON_PTR copy(cJSON_Duplicate(message, true));
    SCHEDULER_S& sched = scheduler();
    const std::lock_guard lock(sched.mtx);
    TASK_S* task = find(sched, name);
    if (!task) return;
    if (flush_first)
        while (take_message(*task)) continue;
    if (copy) pthque_ListAppend(task->messages, copy.release());
}

void stTask_setPeriod(std::string_view name, uint32_t period_ms) {
    if (period_ms == 0) {
        KIT_FAIL("%.*s: no period of 0", static_cast<int>(name.size()), name.data());
        return;
    }
    SCHEDULER_S& sched = scheduler();
    const std::lock_guard lock(sched.mtx);
    if (TASK_S* task = find(sched, name)) set_period(*task, period_ms);
}

void stTask_restart(std::string_view name) {
    SCHEDULER_S& sched = scheduler();
    const std::lock_guard lock(sched.mtx);
    if (TASK_S* task = find(sched, name)) task->countdown_ms = task->period_ms;
}

void stTask_tick(uint32_t elapsed_ms) {
    SCHEDULER_S& sched = scheduler();
    std::unique_lock lock(sched.mtx);
    for (size_t i = 0; i < sched.tasks.size(); i++) {
        TASK_S& task = sched.tasks[i];
        for (uint32_t runs = count_down(task, elapsed_ms); runs > 0; runs--) run(task, lock);
    }
}

void tickLoop() {
    {  // a hundred ticks a second are too many for nothing
        SCHEDULER_S& sched = scheduler();
        std::unique_lock lock(sched.mtx);
        sched.has_task.wait(lock, [&] { return !sched.tasks.empty(); });
    }
    int64_t begun_us = timeUtils_getTickUs();
    for (;;) {
        const int64_t now_us = timeUtils_getTickUs();
        // Below 0 when the system's clock was set back.
        const int64_t passed_us = std::max<int64_t>(now_us - begun_us, 0);
        const int64_t rest_us = std::max<int64_t>(TICK_US - passed_us, 0);
        if (rest_us > 0) timeUtils_sleepUs(rest_us);
        // By plan, not by another look at the clock: what a sleep overshoots
        // is taken off the next one.
        begun_us = now_us + rest_us;
        stTask_tick(TICK_MS);
    }
}
