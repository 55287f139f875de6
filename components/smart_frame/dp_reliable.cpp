#include "smart_frame/dp_reliable.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "gw_cntl/gw_cntl.h"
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

using enum LAST_CMD_E;

constexpr uint64_t TICK_MS = 200;
constexpr int64_t SETTLE_MS = 100;  // an older report may still arrive this long
constexpr uint32_t FAST_REPEATS = 2;
constexpr int64_t SLOW_MS = 10000;
constexpr uint32_t REPEATS_MAX = 5;
constexpr int64_t STARTING_MS = 5000;
constexpr int64_t SAYS_POWERED_MS = 10000;  // at most so long behind its announcement
constexpr int64_t LATE_MS = 24 * 3'600'000;
constexpr int64_t ASK_MS = 60'000;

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
    LAST_CMD_E state;
    std::string member = {};  // the command to repeat, such as "1":true
};

// What can't be confirmed is repeated for a moment, in case a frame was lost.
uint32_t repeats_max(const DP_CNTL_S& dp) {
    return dp.pv_stat == PV_NONE ? FAST_REPEATS : REPEATS_MAX;
}

bool is_open(const DP_CNTL_S& dp) {
    return dp.state == told || dp.state == repeated || dp.state == missed;
}

bool is_repeated(const DP_CNTL_S& dp) {
    return dp.state == repeated || dp.state == answered;
}

void repeat_from(DEV_CNTL_S& dev, DP_CNTL_S& dp, int64_t send_ms) {
    dp.state = repeated;
    dp.send_ms = send_ms;
    dp.send_count = 0;
    dev.reliable_pending = true;
    check_later();
}

void end(DP_CNTL_S& dp) {
    if (dp.state != none) dp.state = over;
}

void look_at(DP_CNTL_S& dp, int64_t now, int64_t interval_ms, std::vector<FOUND_S>& found) {
    const int64_t since = now - dp.send_ms;
    if (dp_reliable_is_taken(dp)) {
        found.push_back({dp.dp_desc.id, dp.send_count, answered});
        if (since >= SETTLE_MS) dp.state = over;
        return;
    }
    // Not before this look: only now has the last repetition left the queue.
    if (dp.send_count >= repeats_max(dp)) {
        found.push_back({dp.dp_desc.id, dp.send_count, dp.state = missed});
        return;
    }
    if (dp.send_count < FAST_REPEATS ? since < interval_ms : since <= SLOW_MS) return;

    FOUND_S again = {dp.dp_desc.id, ++dp.send_count, repeated};
    // Such values came from a command, so each has its text.
    (void)dp_print_member(*dp.schema, dp.set_prop, DP_PRINT_REPORT, again.member);
    found.push_back(std::move(again));
    dp.send_ms = now;
}

void send_again(const std::string& dev_id, const FOUND_S& found, int64_t interval_ms) {
    std::string text = "{\"cid\":";
    dp_json_text(dev_id, text);
    text.append(",\"dps\":{").append(found.member).append("}}");
    PR_DEBUG("%dms reliable transfer", int(found.repeats <= FAST_REPEATS ? interval_ms : SLOW_MS));
    PR_DEBUG("id:%s, cmd:%s.", dev_id.c_str(), json_shown(text).c_str());
    if (found.repeats == REPEATS_MAX) PR_WARN("node_id:%s dp_id:%d.", dev_id.c_str(), found.dpid);
    const int ret = send_gw_dev_cmd(DP_CMD_RELIABLE, JSON_PTR(cJSON_Parse(text.c_str())));
    if (ret != 0) PR_ERR("send_gw_dev_cmd err:%d", ret);
}

// It may have obeyed, and tell nothing unasked: then it has missed nothing.
void ask_for_value(const std::string& dev_id, uint8_t dpid) {
    const auto gw = get_gw_cntl();
    if (gw->cbs.dp_query_cb)
        gw->cbs.dp_query_cb({.cmd_tp = DP_CMD_RELIABLE, .cid = dev_id, .dpid = {dpid}});
}

bool wants(const DP_CNTL_S& dp, bool on) {
    return dp.dp_desc.prop_tp == PROP_BOOL && bool(dp.set_prop.prop_bool.value) == on;
}

// A value that has never been told can't be missed: the device may have no such state.
bool is_missed(const DP_CNTL_S& dp) {
    return dp.state == missed && dp.pv_stat != PV_NONE;
}

// The late "off": a heater that was out of reach would stay on for good. But after a day nobody
// expects that, and one that has been without power since may hang elsewhere. One that won't go
// off, though it hears us, is told ever less often.
bool is_off_due(const DEV_CNTL_S& dev, const DP_CNTL_S& dp, int64_t now_ms) {
    const int64_t age_ms = now_ms - dp.set_ms;
    const bool is_wanted = age_ms <= LATE_MS && dev.powered_ms - dp.set_ms <= STARTING_MS;
    const bool is_time = now_ms - dp.send_ms >= std::max(SLOW_MS, age_ms / 4);
    return dp.state == missed && wants(dp, false) && is_wanted && is_time;
}

// A plug that has just announced itself may yet say that it was without power.
void make_off_good(DEV_CNTL_S& dev, DP_CNTL_S& dp, int64_t now_ms) {
    const bool has_spoken =
        dev.appliance == APPLIANCE_E::siren || now_ms - dev.announced_ms >= SAYS_POWERED_MS;
    if (has_spoken && is_off_due(dev, dp, now_ms))
        repeat_from(dev, dp, now_ms - SLOW_MS);  // so it goes out at the next check
}

// An old command must not move a device that comes back days later.
void forget(DEV_CNTL_S& dev) {
    const std::lock_guard lock(dev.mtx);
    for (DP_CNTL_S& dp : dev.dps)
        if (is_repeated(dp)) dp.state = dp_reliable_is_taken(dp) ? over : missed;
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
            if (!is_repeated(dp)) continue;
            waits = true;
            look_at(dp, now, interval_ms, found);
        }
        dev.reliable_pending = waits;
    }
    for (const FOUND_S& f : found) {
        if (f.state == answered)
            PR_DEBUG("re_id:%s, dpid:%d, rept_num:%u.", dev.id.c_str(), f.dpid,
                     unsigned(f.repeats));
        else if (f.state == repeated)
            send_again(dev.id, f, interval_ms);
        else
            ask_for_value(dev.id, f.dpid);
    }
    if (dev.reliable_pending) check_later();
}

// Asks about each member of a command's "dps", which is compared with the last command for its
// DP. The device's mutex is held meanwhile.
using QUESTION = std::function<bool(DP_CNTL_S& dp, const OBJ_DP_S& value)>;
bool ask(DEV_CNTL_S& dev, const cJSON* json, const QUESTION& question) {
    DP_CNTL_S* dp = dev.find(dp_id_parse(json->string));
    OBJ_DP_S value;
    if (!dp || dp->dp_desc.type != T_OBJ || !dp_json_fits(dp->dp_desc.prop_tp, json) ||
        dp_value_from_json(*dp->schema, json, value) != 0)
        return false;
    const std::lock_guard lock(dev.mtx);
    return question(*dp, value);
}

bool ask_any(const cJSON* cmd, const QUESTION& question) {
    const auto dev = get_dev_cntl(json_string(cmd, "cid"));
    const cJSON* dps = dev ? cJSON_GetObjectItem(cmd, "dps") : nullptr;
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, dps)
        if (ask(*dev, dp, question)) return true;
    return false;
}

// A blind's "open", "close" and "stop" and the percentage next to them move one motor. The other
// DPs beside them, such as its direction, don't.
DP_SET motors_of(const DEV_CNTL_S& dev, const DP_SET& dpids) {
    DP_SET others;
    for (const DP_CNTL_S& way : dev.dps) {
        if (!std::ranges::count(way.schema->names, "stop")) continue;
        const uint8_t id = way.dp_desc.id;
        for (const DP_CNTL_S& to : dev.dps) {
            const uint8_t next = to.dp_desc.id;
            if (to.dp_desc.prop_tp != PROP_VALUE || std::abs(next - id) != 1) continue;
            if (dpids[id]) others.set(next);
            if (dpids[next]) others.set(id);
        }
    }
    return others;
}

void tick() {
    if (sf_subdev_cmd_schedule(dp_reliable_check) != 0)
        (void)sys_start_timer(state().timer, TICK_MS, TIMER_ONCE);  // the queue is full
}

}  // namespace

APPLIANCE_E dp_reliable_appliance(std::string_view dev_id) {
    const auto ops = sf_get_subdev_ops();
    return ops && !dev_id.empty() ? ops->appliance(dev_id) : APPLIANCE_E::none;
}

void dp_reliable_mark(DEV_CNTL_S& dev, DP_CNTL_S& dp, const OBJ_DP_S& value, bool repeat,
                      int64_t now_ms) {
    dp.is_answer = dp.is_answer && dp_value_equal(dp.set_prop, value);
    dp_value_store(value, dp.set_prop);
    dp.set_ms = dp.send_ms = now_ms;
    dp.state = told;
    if (repeat) repeat_from(dev, dp, now_ms);
}

void dp_reliable_told(std::string_view dev_id, const cJSON* json) {
    const auto dev = get_dev_cntl(dev_id);
    if (!dev) return;
    const APPLIANCE_E appliance = dp_reliable_appliance(dev_id);
    (void)ask(*dev, json, [&](DP_CNTL_S& dp, const OBJ_DP_S& value) {
        dev->appliance = appliance;
        dp_reliable_mark(*dev, dp, value, false, plat_now_ms());
        const bool may_do_harm = appliance != APPLIANCE_E::none && wants(dp, false);
        if (may_do_harm && !dp_reliable_is_taken(dp)) dp.state = missed;
        return true;
    });
}

void dp_reliable_supersede(DEV_CNTL_S& dev, const DP_SET& dpids) {
    ++dev.orders;
    // "All on" is a newer wish for each gang.
    const bool may_concern_all = std::ranges::any_of(dev.dps, [&](const DP_CNTL_S& dp) {
        return dpids[dp.dp_desc.id] && dp.dp_desc.type == T_OBJ && dp.pv_stat == PV_NONE;
    });
    const DP_SET newer = dpids | motors_of(dev, dpids);
    for (DP_CNTL_S& dp : dev.dps)
        if (newer[dp.dp_desc.id] || (is_repeated(dp) ? dp.pv_stat == PV_NONE : may_concern_all))
            end(dp);
}

void dp_reliable_supersede(std::string_view dev_id, const DP_SET& dpids) {
    const auto dev = get_dev_cntl(dev_id);
    if (!dev) return;
    const std::lock_guard lock(dev->mtx);
    dp_reliable_supersede(*dev, dpids);
}

void dp_reliable_restarted(std::string_view dev_id) {
    const auto dev = get_dev_cntl(dev_id);
    if (!dev) return;
    const int64_t now_ms = plat_now_ms();
    const std::lock_guard lock(dev->mtx);
    dev->announced_ms = now_ms;
    if (dev->appliance != APPLIANCE_E::none) return;
    for (DP_CNTL_S& dp : dev->dps)
        if (now_ms - dp.set_ms > STARTING_MS && !(dp.state == missed && wants(dp, true))) end(dp);
}

void dp_reliable_powered(std::string_view dev_id) {
    const auto dev = get_dev_cntl(dev_id);
    if (!dev) return;
    const std::lock_guard lock(dev->mtx);
    dev->powered_ms = std::max(dev->announced_ms, plat_now_ms() - SAYS_POWERED_MS);
}

void dp_reliable_heard(std::string_view dev_id) {
    const auto dev = get_dev_cntl(dev_id);
    if (!dev) return;
    const int64_t now_ms = plat_now_ms();
    std::vector<uint8_t> unsure;
    std::unique_lock lock(dev->mtx);
    for (DP_CNTL_S& dp : dev->dps) {
        const bool is_plug = dev->appliance == APPLIANCE_E::plug;
        const bool is_siren = dev->appliance == APPLIANCE_E::siren;
        // A plug may have told that it is on when it was too early for the "off".
        if ((is_siren && is_missed(dp)) || (is_plug && dp.update_ms > dp.send_ms)) {
            make_off_good(*dev, dp, now_ms);
        } else if (is_plug && now_ms - dp.ask_ms >= ASK_MS && is_off_due(*dev, dp, now_ms)) {
            // The answer is heard too, and need not tell this value. One that has just announced
            // itself may not answer yet, and is asked once more 10 s later.
            const int64_t since_ms = now_ms - dev->announced_ms;
            dp.ask_ms = now_ms - (since_ms < SAYS_POWERED_MS ? ASK_MS - SAYS_POWERED_MS : 0);
            unsure.push_back(dp.dp_desc.id);
        }
    }
    lock.unlock();
    for (const uint8_t dpid : unsure) ask_for_value(dev->id, dpid);
}

// The check may come seconds later, when somebody has switched the device by hand
// again: so the answer is noted here. One that is followed at once by another
// value belonged to an older command.
//
// A device that rounds a number or cuts a text has taken the command as well. But
// the value from before is no answer, unless it answered the same command then.
void dp_reliable_report(DEV_CNTL_S& dev, DP_CNTL_S& dp, const OBJ_DP_S& value, int64_t now_ms) {
    dp.update_ms = now_ms;
    const bool is_known = dp.pv_stat != PV_NONE;
    const bool is_news = !is_known || !dp_value_equal(dp.prop, value);
    const bool may_differ = dp.dp_desc.prop_tp == PROP_VALUE || dp.dp_desc.prop_tp == PROP_STR;
    if (dp_value_equal(dp.set_prop, value) ||
        (may_differ && is_open(dp) && (is_news || dp.is_answer))) {
        dp.is_answer = true;
        if (is_repeated(dp))
            dp.state = answered;
        else
            end(dp);
        return;
    }
    if (is_news) dp.is_answer = false;
    if (dp.state == answered) {
        if (!may_differ && now_ms - dp.send_ms < SETTLE_MS) dp.state = repeated;
    } else if (dp.state != repeated && is_known && is_news) {
        end(dp);  // by hand
    } else if (dev.appliance == APPLIANCE_E::plug) {
        make_off_good(dev, dp, now_ms);
    }
}

bool dp_reliable_is_taken(const DP_CNTL_S& dp) {
    return !is_open(dp) || (dp.pv_stat != PV_NONE && dp_value_equal(dp.prop, dp.set_prop));
}

JSON_PTR dp_reliable_missed(const cJSON* cmd) {
    const std::string cid = json_string(cmd, "cid");
    const auto dev = get_dev_cntl(cid);
    const auto ops = sf_get_subdev_ops();
    if (!dev || !ops || !ops->is_online(cid)) return nullptr;
    const auto was_missed = [](const DP_CNTL_S& dp, const OBJ_DP_S& value) {
        return is_missed(dp) && dp_value_equal(dp.set_prop, value);
    };
    JSON_PTR left(cJSON_Duplicate(cmd, true));
    cJSON* dps = cJSON_GetObjectItem(left.get(), "dps");
    cJSON* next = nullptr;
    for (cJSON* dp = dps ? dps->child : nullptr; dp; dp = next) {
        next = dp->next;
        if (!ask(*dev, dp, was_missed)) cJSON_Delete(cJSON_DetachItemViaPointer(dps, dp));
    }
    return dps && dps->child ? std::move(left) : nullptr;
}

bool dp_reliable_is_overruled(const cJSON* cmd, int64_t since_ms) {
    return ask_any(cmd, [since_ms](const DP_CNTL_S& dp, const OBJ_DP_S& value) {
        return dp.set_ms > since_ms && !dp_value_equal(dp.set_prop, value);
    });
}

void dp_reliable_take_back(JSON_PTR cmd) {
    const std::shared_ptr<cJSON> held(std::move(cmd));
    const auto take_back = [](DP_CNTL_S& dp, const OBJ_DP_S& value) {
        if (is_repeated(dp) && dp_value_equal(dp.set_prop, value)) end(dp);
        return false;  // the next one too
    };
    const int ret = sf_subdev_cmd_schedule([=] { (void)ask_any(held.get(), take_back); });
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
