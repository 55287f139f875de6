#include "smart_frame/dp_reliable.h"

#include <algorithm>
#include <map>
#include <mutex>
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
constexpr int64_t STARTING_MS = 5000;

struct STATE_S {
    std::atomic<bool> pending = false;  // some device has a command that waits for a check
    TIMER_ID timer = 0;                 // of that check; set once, before the first command

    std::mutex mtx;                                       // a leaf; guards what follows
    std::map<std::string, uint32_t, std::less<>> orders;  // by device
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

// What can't be confirmed is repeated for a moment, in case a frame was lost.
uint32_t repeats_max(const DP_CNTL_S& dp) {
    return dp.pv_stat == PV_NONE ? FAST_REPEATS : REPEATS_MAX;
}

void end(DP_CNTL_S& dp, bool is_taken) {
    if (dp.reliable) dp.given_up = !is_taken && !dp_reliable_is_taken(dp);
    dp.reliable = false;
    dp.send_count = 0;
    if (is_taken) dp.set_reported = true;
}

// What a device never tells can't be confirmed, and counts as taken. But a plug that hasn't been
// heard since a start, so that its values aren't known yet, may have been out of reach.
bool counts_as_taken(const DEV_CNTL_S& dev, const DP_CNTL_S& dp, bool is_appliance) {
    return dp.pv_stat == PV_NONE && (!is_appliance || dev.heard_ms >= dp.set_ms);
}

void look_at(DP_CNTL_S& dp, int64_t now, int64_t interval_ms, bool as_taken,
             std::vector<FOUND_S>& found) {
    const int64_t since = now - dp.send_ms;
    if (dp_reliable_is_taken(dp)) {
        found.push_back({dp.dp_desc.id, dp.send_count, true, {}});
        if (since >= SETTLE_MS) dp.reliable = false;
        dp.send_count = 0;
        return;
    }
    // Not before this look: only now has the last repetition left the queue.
    if (dp.send_count >= repeats_max(dp)) return end(dp, as_taken);
    if (dp.send_count < FAST_REPEATS ? since < interval_ms : since <= SLOW_MS) return;

    FOUND_S again = {dp.dp_desc.id, ++dp.send_count, false, {}};
    // Such values came from a command, so each has its text.
    (void)dp_print_member(*dp.schema, dp.set_prop, DP_PRINT_REPORT, again.member);
    found.push_back(std::move(again));
    dp.send_ms = now;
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

bool wants(const DP_CNTL_S& dp, bool on) {
    return dp.dp_desc.prop_tp == PROP_BOOL && bool(dp.set_prop.prop_bool.value) == on;
}

// A value that has never been told can't be missed: the device may have no such state.
bool is_missed(const DP_CNTL_S& dp) {
    return dp.given_up && dp.pv_stat != PV_NONE;
}

// A heater that was out of reach when it was to go off would stay on for good.
bool is_missed_off(const DP_CNTL_S& dp) {
    return is_missed(dp) && wants(dp, false);
}

void note_owed(DEV_CNTL_S& dev, bool is_appliance) {
    const auto is_off = [](const DP_CNTL_S& dp) { return dp.given_up && wants(dp, false); };
    dev.is_owed = is_appliance && std::ranges::any_of(dev.dps, is_off);  // its value may come yet
}

// An old command must not move a device that comes back days later.
void forget(DEV_CNTL_S& dev, bool is_appliance) {
    const std::lock_guard lock(dev.mtx);
    for (DP_CNTL_S& dp : dev.dps) end(dp, false);
    note_owed(dev, is_appliance);
    dev.reliable_pending = false;
}

void check_device(DEV_CNTL_S& dev, const SF_SUBDEV_OPS_S& ops) {
    const bool is_appliance = ops.is_appliance(dev.id);
    if (!ops.is_online(dev.id)) return forget(dev, is_appliance);
    const int64_t interval_ms = ops.retry_interval_ms(dev.id);
    const int64_t now = plat_now_ms();
    std::vector<FOUND_S> found;
    {
        const std::lock_guard lock(dev.mtx);
        bool waits = false;
        for (DP_CNTL_S& dp : dev.dps) {
            if (!dp.reliable) continue;
            waits = true;
            look_at(dp, now, interval_ms, counts_as_taken(dev, dp, is_appliance), found);
        }
        note_owed(dev, is_appliance);
        dev.reliable_pending = waits;
    }
    for (const FOUND_S& f : found) {
        if (f.is_taken)
            PR_DEBUG("re_id:%s, dpid:%d, rept_num:%u.", dev.id.c_str(), f.dpid,
                     unsigned(f.repeats));
        else
            repeat(dev.id, f, interval_ms);
    }
    if (dev.reliable_pending) check_later();
}

// Compares a member of a command's "dps" with the last command for its DP. The device's mutex
// is held meanwhile.
using LAST_QUESTION = bool (*)(DP_CNTL_S& dp, bool is_same, int64_t since_ms);
bool ask_last(DEV_CNTL_S& dev, const cJSON* json, LAST_QUESTION question, int64_t since_ms = 0) {
    DP_CNTL_S* dp = dev.find(dp_id_parse(json->string));
    OBJ_DP_S value;
    if (!dp || dp->dp_desc.type != T_OBJ || dp_value_from_json(*dp->schema, json, value) != 0)
        return false;
    const std::lock_guard lock(dev.mtx);
    return question(*dp, dp_value_equal(dp->set_prop, value), since_ms);
}

bool was_given_up(DP_CNTL_S& dp, bool is_same, int64_t) {
    return is_same && is_missed(dp);
}

bool was_overruled(DP_CNTL_S& dp, bool is_same, int64_t since_ms) {
    return !is_same && dp.was_set && dp.set_ms > since_ms;
}

// Never ends the questions.
bool take_back(DP_CNTL_S& dp, bool is_same, int64_t) {
    if (is_same && dp.reliable) end(dp, true);
    return false;
}

bool ask_any(const cJSON* cmd, LAST_QUESTION question, int64_t since_ms = 0) {
    const auto dev = get_dev_cntl(json_string(cmd, "cid"));
    const cJSON* dps = dev ? cJSON_GetObjectItem(cmd, "dps") : nullptr;
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, dps)
        if (ask_last(*dev, dp, question, since_ms)) return true;
    return false;
}

void tick() {
    if (sf_subdev_cmd_schedule(dp_reliable_check) != 0)
        (void)sys_start_timer(state().timer, TICK_MS, TIMER_ONCE);  // the queue is full
}

}  // namespace

void dp_reliable_mark(DEV_CNTL_S& dev, DP_CNTL_S& dp, const OBJ_DP_S& value, bool repeat,
                      int64_t now_ms) {
    dp.is_answer = dp.is_answer && dp_value_equal(dp.set_prop, value);
    dp_value_store(value, dp.set_prop);
    dp.was_set = true;
    dp.set_reported = dp.given_up = false;
    dp.set_ms = now_ms;
    dp.reliable = repeat;
    if (!repeat) return;
    dp.send_ms = now_ms;
    dp.send_count = 0;
    dev.reliable_pending = true;
    check_later();
}

uint32_t dp_reliable_orders(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.orders.find(dev_id);
    return it == st.orders.end() ? 0 : it->second;
}

void dp_reliable_supersede(DEV_CNTL_S& dev, const DP_SET& dpids) {
    {
        const std::lock_guard lock(state().mtx);
        ++state().orders[dev.id];
    }
    // "All on" is a newer wish for each gang.
    const bool may_concern_all = std::ranges::any_of(dev.dps, [&](const DP_CNTL_S& dp) {
        return dpids[dp.dp_desc.id] && dp.dp_desc.type == T_OBJ && dp.pv_stat == PV_NONE;
    });
    for (DP_CNTL_S& dp : dev.dps) {
        if (may_concern_all || dpids[dp.dp_desc.id]) dp.given_up = false;
        if (dp.reliable && (dpids[dp.dp_desc.id] || dp.pv_stat == PV_NONE)) end(dp, true);
    }
}

void dp_reliable_supersede(std::string_view dev_id, const DP_SET& dpids) {
    const auto dev = get_dev_cntl(dev_id);
    if (!dev) return;
    const std::lock_guard lock(dev->mtx);
    dp_reliable_supersede(*dev, dpids);
}

void dp_reliable_restarted(std::string_view dev_id) {
    const auto dev = get_dev_cntl(dev_id);
    const auto ops = sf_get_subdev_ops();
    if (!dev || !ops || ops->is_appliance(dev_id)) return;
    const int64_t now_ms = plat_now_ms();
    const std::lock_guard lock(dev->mtx);
    for (DP_CNTL_S& dp : dev->dps) {
        if (now_ms - dp.set_ms <= STARTING_MS) continue;
        if (dp.reliable) end(dp, true);
        if (!wants(dp, true)) dp.given_up = false;
    }
}

// One that won't go off, though it hears us, is told ever less often.
void dp_reliable_heard(std::string_view dev_id) {
    const auto dev = get_dev_cntl(dev_id);
    if (!dev) return;
    const int64_t now_ms = plat_now_ms();
    dev->heard_ms = now_ms;
    if (!dev->is_owed) return;
    const std::lock_guard lock(dev->mtx);
    for (DP_CNTL_S& dp : dev->dps) {
        const int64_t pause_ms = std::max(SLOW_MS, (now_ms - dp.set_ms) / 4);
        if (!is_missed_off(dp) || now_ms - dp.send_ms < pause_ms) continue;
        dp.given_up = false;
        dp.reliable = dev->reliable_pending = true;
        dp.send_ms = now_ms - SLOW_MS;  // due at the next check
        check_later();
    }
}

void dp_reliable_group_off(std::string_view dev_id, uint8_t dpid) {
    const auto dev = get_dev_cntl(dev_id);
    const auto ops = sf_get_subdev_ops();
    DP_CNTL_S* dp = dev ? dev->find(dpid) : nullptr;
    if (!dp || dp->dp_desc.prop_tp != PROP_BOOL || !ops || !ops->is_appliance(dev_id)) return;
    const int64_t now_ms = plat_now_ms();
    const std::lock_guard lock(dev->mtx);
    dp_reliable_mark(*dev, *dp, {.dpid = dpid, .type = PROP_BOOL}, false, now_ms);
    dp->send_ms = now_ms;
    if (!dp_reliable_is_taken(*dp)) dp->given_up = dev->is_owed = true;
}

// The check may come seconds later, when somebody has switched the device by hand
// again: so the answer is noted here. One that is followed at once by another
// value belonged to an older command.
//
// A device that rounds a number or cuts a text has taken the command as well. But
// the value from before is no answer, unless it answered the same command then.
void dp_reliable_report(DP_CNTL_S& dp, const OBJ_DP_S& value, int64_t now_ms) {
    dp.update_ms = now_ms;
    const bool is_news = dp.pv_stat == PV_NONE || !dp_value_equal(dp.prop, value);
    const bool may_differ = dp.dp_desc.prop_tp == PROP_VALUE || dp.dp_desc.prop_tp == PROP_STR;
    const bool is_equal = dp_value_equal(dp.set_prop, value);
    if (is_equal || (is_news && dp.pv_stat != PV_NONE)) dp.given_up = false;  // or by hand
    if (is_equal || (may_differ && !dp.set_reported && (is_news || dp.is_answer))) {
        dp.set_reported = dp.is_answer = true;
        return;
    }
    if (is_news) dp.is_answer = false;
    if (!may_differ && dp.reliable && now_ms - dp.send_ms < SETTLE_MS) dp.set_reported = false;
}

bool dp_reliable_is_taken(const DP_CNTL_S& dp) {
    return dp.set_reported || (dp.pv_stat != PV_NONE && dp_value_equal(dp.prop, dp.set_prop));
}

JSON_PTR dp_reliable_missed(const cJSON* cmd) {
    const std::string cid = json_string(cmd, "cid");
    const auto dev = get_dev_cntl(cid);
    const auto ops = sf_get_subdev_ops();
    if (!dev || !ops || !ops->is_online(cid)) return nullptr;
    JSON_PTR missed(cJSON_Duplicate(cmd, true));
    cJSON* dps = cJSON_GetObjectItem(missed.get(), "dps");
    cJSON* next = nullptr;
    for (cJSON* dp = dps ? dps->child : nullptr; dp; dp = next) {
        next = dp->next;
        if (!ask_last(*dev, dp, was_given_up)) cJSON_Delete(cJSON_DetachItemViaPointer(dps, dp));
    }
    return dps && dps->child ? std::move(missed) : nullptr;
}

bool dp_reliable_is_overruled(const cJSON* cmd, int64_t since_ms) {
    return ask_any(cmd, was_overruled, since_ms);
}

void dp_reliable_take_back(JSON_PTR cmd) {
    const std::shared_ptr<cJSON> held(std::move(cmd));
    const int ret = sf_subdev_cmd_schedule([held] { (void)ask_any(held.get(), take_back); });
    if (ret != 0) PR_ERR("sf_subdev_cmd_schedule err:%d", ret);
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
