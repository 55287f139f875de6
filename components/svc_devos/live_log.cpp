#include "svc_devos/live_log.h"

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"

namespace {

constexpr uint64_t SEND_MS = 200;
constexpr size_t BUFFER_BYTES = 64 * 1024;

// Written with the log's lock held: nothing may be logged under `mtx`.
struct LINES_S {
    std::mutex mtx;  // guards everything below
    std::vector<std::string> list;
    size_t bytes = 0;
};

struct STATE_S {
    LINES_S lines;
    std::atomic<bool> is_queued = false;  // the next sending

    // For "wq_system" only.
    LIVE_LOG_S log;  // without `send`: none
    TIMER_ID timer = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void keep(std::string_view line) {
    LINES_S& lines = state().lines;
    const std::lock_guard lock(lines.mtx);
    if (lines.bytes + line.size() > BUFFER_BYTES) return;
    lines.bytes += line.size();
    lines.list.emplace_back(line);
}

std::vector<std::string> take_lines() {
    LINES_S& lines = state().lines;
    const std::lock_guard lock(lines.mtx);
    lines.bytes = 0;
    return std::exchange(lines.list, {});
}

void stop() {
    STATE_S& st = state();
    if (!st.log.send) return;
    (void)tal_log_del_output_term(st.log.output);  // both exist
    (void)sys_stop_timer(st.timer);
    st.log = {};
    (void)take_lines();
}

void send_lines() {
    STATE_S& st = state();
    st.is_queued = false;
    if (!st.log.send) return;
    if (!st.log.is_wanted()) return stop();
    const LogSilence silence;  // sending a line mustn't cause the next one
    for (const std::string& line : take_lines()) st.log.send(line);
}

// While the queue is busy one sending waits in it, not one for each tick.
void tick() {
    STATE_S& st = state();
    if (st.is_queued.exchange(true)) return;
    if (tal_workq_schedule(WORKQ_SYSTEM, send_lines) != 0) st.is_queued = false;
}

}  // namespace

int live_log_start(LIVE_LOG_S log) {
    STATE_S& st = state();
    stop();
    int ret = st.timer ? 0 : sys_add_timer(tick, st.timer);
    if (ret == 0) ret = tal_log_add_output_term(log.output, keep);
    if (ret != 0) return ret;
    st.log = std::move(log);
    return sys_start_timer(st.timer, SEND_MS, TIMER_CYCLE);
}
