#include "svc_devos/rori_devos_health.h"

#include <mutex>
#include <utility>
#include <vector>

#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/types.h"
#include "runtime/workq.h"
#include "svc_devos/runtime_report.h"

namespace {

constexpr int32_t PASS_S = 5;
constexpr size_t ITEMS_MAX = 129;
constexpr int LOW_HEAP_BYTES = 8192;
constexpr int QUEUE_MAX = 50;
constexpr int TIMERS_MAX = 100;
constexpr uint32_t REPORT_S = 3600;
const THREAD_CFG_S THREAD_CFG{.stack_size = 1536, .priority = 5, .name = "health_monitor"};

struct ITEM_S {
    uint32_t threshold = 0;  // problems in a row that raise the alarm
    uint32_t period_s = 0;   // 0: every pass
    std::function<bool()> check = {};
    std::function<void()> alarm = {};
    bool at_once = false;  // the alarm doesn't wait for "wq_system"
    int64_t left_s = 0;
    uint32_t count = 0;
};

struct STATE_S {
    std::mutex mtx;  // guards everything below
    bool is_running = false;
    std::vector<ITEM_S> items;  // by number; only grows
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int add(ITEM_S item) {
    item.left_s = item.period_s;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const size_t type = st.items.size();
    const bool is_running = st.is_running;
    if (is_running && type < ITEMS_MAX) st.items.push_back(std::move(item));
    lock.unlock();

    if (!is_running) {
        PR_ERR("p_health_monitor null");
        return OPRT_INVALID_PARM;
    }
    if (type >= ITEMS_MAX) {
        PR_ERR("global_type:%zu too large", type);
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("add new node,type:%zu", type);
    return int(type);
}

// --- the items that every gateway has

bool is_heap_low() {
    (void)tal_workq_schedule(WORKQ_SYSTEM, tal_thread_dump_watermark);  // logs its failure
    const int free_bytes = tal_system_get_free_heap_size();
    PR_DEBUG("cur free heap: %d", free_bytes);
    PR_DEBUG("cur runtime: %d", int(tal_system_get_millisecond() / 1000));
    return free_bytes > 0 && free_bytes < LOW_HEAP_BYTES;
}

void ask_for_reboot() {
    PR_ERR("health check found reset req!");
    (void)ty_publish_event("dev.reboot.req");
}

struct QUEUE_S {
    WORKQ_TYPE_E type;
    const char* name;     // in the log
    const char* blocked;  // in the event
};
constexpr QUEUE_S SYSTEM{WORKQ_SYSTEM, "system", "workq"};
constexpr QUEUE_S HIGHPRI{WORKQ_HIGHPRI, "highpri", "msgq"};

template <const QUEUE_S& QUEUE>
bool is_long() {
    const int waiting = tal_workq_get_num(QUEUE.type);
    PR_DEBUG("cur workq %s num: %d", QUEUE.name, waiting);
    return waiting > QUEUE_MAX;
}

// A long queue may still move: only one that stood still since the last alarm
// is blocked.
template <const QUEUE_S& QUEUE>
void tell_blocked() {
    tal_workq_dump(QUEUE.type);
    if (!tal_workqueue_check_blocked(tal_workq_get_handle(QUEUE.type))) return;
    PR_ERR("notify: %s is blocked", QUEUE.blocked);
    (void)ty_publish_event("health.notify", const_cast<char*>(QUEUE.blocked));
}

bool are_timers_many() {
    const int running = tal_sw_timer_get_num();
    PR_DEBUG("cur timeq num: %d", running);
    return running > TIMERS_MAX;
}

void show_events() {
    PR_DEBUG("cur event publish");
    ty_event_dump_last_cb();
}

// Their numbers are known to others: "health.alert" counts for 1 to 3, and
// added items follow behind 9.
int add_built_in(uint32_t detect_s) {
    const ITEM_S items[] = {
        {.threshold = 1, .period_s = detect_s, .check = is_heap_low, .alarm = ask_for_reboot},
        {.threshold = 1, .period_s = detect_s},
        {.threshold = 5, .period_s = detect_s},
        {.threshold = 5, .period_s = detect_s},
        {1, detect_s, is_long<SYSTEM>, tell_blocked<SYSTEM>, true},
        {1, detect_s, is_long<HIGHPRI>, tell_blocked<HIGHPRI>, true},
        {.threshold = 1, .period_s = detect_s, .check = are_timers_many},
        {},
        {.period_s = REPORT_S, .alarm = runtime_report},
        {.period_s = detect_s, .alarm = show_events},
    };
    for (const ITEM_S& item : items)
        if (const int type = add(item); type < 0) return type;
    return 0;
}

// --- the monitor

struct DUE_S {
    size_t type;
    ITEM_S item;  // a copy: checks and alarms run without the lock
};

std::vector<DUE_S> take_due() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    std::vector<DUE_S> due;
    for (size_t type = 0; type < st.items.size(); ++type) {
        ITEM_S& item = st.items[type];
        item.left_s -= PASS_S;
        if (item.left_s >= 1) continue;
        item.left_s = item.period_s;
        due.push_back({type, item});
    }
    return due;
}

// Counts the result of a check; true when the alarm is due. Without a check the
// events since the last look count, and start again at 0.
bool judge(size_t type, bool has_problem) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    ITEM_S& item = st.items[type];
    if (item.check) item.count = has_problem ? item.count + 1 : 0;
    const bool is_due = item.alarm && item.count >= item.threshold;
    if (is_due || !item.check) item.count = 0;
    return is_due;
}

void monitor() {
    for (;;) {
        tal_system_sleep(PASS_S * 1000);
        health_pass();
    }
}

int on_alert(void* data) {
    if (!data) {
        PR_ERR("data was null");
        return OPRT_INVALID_PARM;
    }
    const uint32_t type = *static_cast<const uint32_t*>(data);
    PR_DEBUG("recv evt updata,type:%u", unsigned(type));
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (type < st.items.size()) st.items[type].count++;
    return 0;
}

int on_reboot_ack(void*) {
    PR_NOTICE("recive reboot req ack! device will reboot!");
    tal_system_reset();
    return 0;
}

int start(uint32_t detect_s) {
    int ret = ty_subscribe_event("health.alert", "health_monitor", on_alert);
    if (ret == 0) ret = ty_subscribe_event("dev.reboot.ack", "health_monitor", on_reboot_ack);
    if (ret == 0) ret = add_built_in(detect_s);
    if (ret == 0) ret = tal_thread_start(THREAD_CFG, monitor);
    return ret;
}

}  // namespace

int rori_devos_health_init(uint32_t watchdog_s, uint32_t detect_s) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (std::exchange(st.is_running, true)) return 0;
    }
    PR_NOTICE("watch_dog_interval:%u, monitor_detect_interval:%u", unsigned(watchdog_s),
              unsigned(detect_s));
    const int ret = start(detect_s);
    if (ret == 0) return 0;

    PR_ERR("watch_dog_interval:%u, monitor_detect_interval:%u, ret:%d", unsigned(watchdog_s),
           unsigned(detect_s), ret);
    (void)ty_unsubscribe_event("health.alert", "health_monitor");
    (void)ty_unsubscribe_event("dev.reboot.ack", "health_monitor");
    const std::lock_guard lock(st.mtx);
    st.items.clear();
    st.is_running = false;
    return ret;
}

int rori_devos_health_add_node(uint32_t threshold, uint32_t period_s, std::function<bool()> check,
                               std::function<void()> alarm) {
    return add({threshold, period_s, std::move(check), std::move(alarm)});
}

void health_pass() {
    for (const auto& [type, item] : take_due()) {
        const bool has_problem = item.check && item.check();
        if (!judge(type, has_problem)) continue;
        PR_TRACE("do notify,type:%zu", type);
        if (item.at_once)
            item.alarm();
        else
            (void)tal_workq_schedule(WORKQ_SYSTEM, item.alarm);  // logs its failure
    }
}
