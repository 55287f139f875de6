#include "smart_frame/dp_reliable.h"

#include <vector>

#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/plat_clock.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_json.h"
#include "smart_frame/dp_sync.h"
#include "smart_frame/dp_value.h"

namespace {

constexpr uint64_t TICK_MS = 200;
constexpr int64_t SETTLE_MS = 100;  // an older report may still arrive this long
constexpr uint32_t FAST_REPEATS = 2;
constexpr int64_t SLOW_MS = 10000;
constexpr uint32_t REPEATS_MAX = 5;

struct STATE_S {
    std::atomic<bool> pending = false;  // some device has a command that waits for a check
    TIMER_ID timer = 0;                 // of that check; set once, before the first command
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Called with a device's mutex held; the timers' own lock is a leaf. Most of the
// time nothing waits, and the timer rests.
void check_later() {
    STATE_S& st = state();
    if (st.pending.exchange(true)) return;
    (void)sys_start_timer(st.timer, TICK_MS, TIMER_ONCE);  // it exists
}

// What a check found out about one DP, to act on without the device's mutex.
struct FOUND_S {
    uint8_t dpid;
    uint32_t repeats;
    bool is_taken;
    std::string member;  // the command to repeat, such as "1":true
};

void look_at(DP_CNTL_S& dp, int64_t now, int64_t interval_ms, std::vector<FOUND_S>& found) {
    const int64_t since = now - dp.send_ms;
    if (dp_reliable_is_taken(dp)) {
        found.push_back({dp.dp_desc.id, dp.send_count, true, {}});
        if (since >= SETTLE_MS) dp.reliable = false;
        dp.send_count = 0;
        return;
    }
    if (dp.send_count < FAST_REPEATS ? since < interval_ms : since <= SLOW_MS) return;

    FOUND_S again = {dp.dp_desc.id, ++dp.send_count, false, {}};
    // Such values came from a command, so each has its text.
    (void)dp_print_member(*dp.schema, dp.set_prop, DP_PRINT_REPORT, again.member);
    found.push_back(std::move(again));
    dp.send_ms = now;
    if (dp.send_count < REPEATS_MAX) return;
    dp.send_count = 0;
    dp.reliable = false;
}

void repeat(const std::string& dev_id, const FOUND_S& found, int64_t interval_ms) {
    std::string text = "{\"cid\":";
    dp_json_text(dev_id, text);
    text.append(",\"dps\":{").append(found.member).append("}}");
    PR_DEBUG("%dms reliable transfer", int(found.repeats <= FAST_REPEATS ? interval_ms : SLOW_MS));
    PR_DEBUG("id:%s, cmd:%s.", dev_id.c_str(), json_shown(text).c_str());
    if (found.repeats == REPEATS_MAX) PR_WARN("node_id:%s dp_id:%d.", dev_id.c_str(), found.dpid);
    const int ret = send_gw_dev_cmd(DP_CMD_RELIABLE, JSON_PTR(cJSON_Parse(text.c_str())));
    if (ret != 0) PR_ERR("send_gw_dev_cmd err:%d", ret);
}

// An old command must not move a device that comes back days later.
void forget(DEV_CNTL_S& dev) {
    const std::lock_guard lock(dev.mtx);
    for (DP_CNTL_S& dp : dev.dps) {
        dp.reliable = false;
        dp.send_count = 0;
    }
    dev.reliable_pending = false;
}

void check_device(DEV_CNTL_S& dev, const SF_SUBDEV_OPS_S& ops) {
    if (!ops.is_online(dev.id)) return forget(dev);
    const int64_t interval_ms = ops.retry_interval_ms(dev.id);
    const int64_t now = plat_now_ms();
    std::vector<FOUND_S> found;
    {
        const std::lock_guard lock(dev.mtx);
        bool waits = false;
        for (DP_CNTL_S& dp : dev.dps) {
            if (!dp.reliable) continue;
            waits = true;
            look_at(dp, now, interval_ms, found);
        }
        dev.reliable_pending = waits;
    }
    if (dev.reliable_pending) check_later();
    for (const FOUND_S& f : found) {
        if (f.is_taken)
            PR_DEBUG("re_id:%s, dpid:%d, rept_num:%u.", dev.id.c_str(), f.dpid,
                     unsigned(f.repeats));
        else
            repeat(dev.id, f, interval_ms);
    }
}

void tick() {
    if (sf_subdev_cmd_schedule(dp_reliable_check) != 0)
        (void)sys_start_timer(state().timer, TICK_MS, TIMER_ONCE);  // the queue is full
}

}  // namespace

void dp_reliable_mark(DEV_CNTL_S& dev, DP_CNTL_S& dp, const OBJ_DP_S& value, bool repeat,
                      int64_t now_ms) {
    dp_value_store(value, dp.set_prop);
    dp.was_set = true;
    dp.set_reported = false;
    dp.reliable = repeat;
    if (!repeat) return;
    dp.send_ms = now_ms;
    dp.send_count = 0;
    dev.reliable_pending = true;
    check_later();
}

// The check may come seconds later, when somebody has switched the device by hand
// again: so the answer is noted here. One that is followed at once by another
// value belonged to an older command.
void dp_reliable_report(DP_CNTL_S& dp, const OBJ_DP_S& value, int64_t now_ms) {
    dp.update_ms = now_ms;
    if (dp_value_equal(dp.set_prop, value))
        dp.set_reported = true;
    else if (now_ms - dp.send_ms < SETTLE_MS)
        dp.set_reported = false;
}

// A device that rounds a number or cuts a text has taken the command as well.
bool dp_reliable_is_taken(const DP_CNTL_S& dp) {
    const DP_PROP_TP_E type = dp.dp_desc.prop_tp;
    if ((type == PROP_VALUE || type == PROP_STR) && dp.update_ms > dp.send_ms) return true;
    return dp.set_reported || (dp.pv_stat != PV_NONE && dp_value_equal(dp.prop, dp.set_prop));
}

void dp_reliable_check() {
    state().pending = false;
    const auto ops = sf_get_subdev_ops();
    if (!ops) return;
    std::vector<std::shared_ptr<DEV_CNTL_S>> waiting;
    ops->traverse([&](const std::shared_ptr<DEV_CNTL_S>& dev) {
        if (dev->reliable_pending) waiting.push_back(dev);
    });
    for (const auto& dev : waiting) check_device(*dev, *ops);
}

int dp_reliable_init() {
    return sys_add_timer(tick, state().timer);
}
