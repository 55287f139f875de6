/*
 * Decides from a rule's last run and its state whether it may run now. A rest or a pending
 * deferral is looked at first, then the spacing of a second, then the two paces. The code here
 * moves a rule only to idle or resting; the deferred and retry states are set by the caller.
 */
#include "scene_linkage/run/flow_control.h"

#include "runtime/tal_log.h"

namespace {

constexpr int64_t SPACING_MS = 1000;
constexpr int64_t REST_S = 9;
constexpr int64_t DEFERRAL_LOST_S = 30;  // a full queue has dropped its expiry

struct PACE_S {
    std::optional<int64_t> FLOW_S::*start_s;
    int64_t gap_s;    // the longest between two runs
    int64_t limit_s;  // for which it may go on
    const char* name;
};

constexpr PACE_S PACES[] = {
    {&FLOW_S::short_start_s, 2, 20, "Short"},
    {&FLOW_S::long_start_s, 5, 60, "Long"},
};

bool is_held(FLOW_S& flow, int64_t now_s, int64_t last_s) {
    const long long now = now_s;
    const long long last = last_s;
    if (flow.state == FLOW_RESTING) {
        if (now - last <= REST_S) {
            PR_WARN("stop exe rule after flow ctrl:%lld %lld", now, last);
            return true;
        }
        PR_DEBUG("flow over. rule is idle");
    } else if (flow.state == FLOW_DEFERRED) {
        if (now - last <= DEFERRAL_LOST_S) {
            PR_WARN("cur st: %d not alow to exe", flow.state);
            return true;
        }
        PR_WARN("cur st: %d. recover to idle, %lld %lld", flow.state, now, last);
    }
    flow.state = FLOW_IDLE;
    return false;
}

// The clock starts at the first run that follows closely and is cleared by a longer gap. At the
// short pace, with a run each second from 0 s, it starts at 1 s; the run at 21 s still passes (20
// s), the one at 22 s doesn't.
bool is_too_long(FLOW_S& flow, const PACE_S& pace, int64_t now_s, int64_t last_s) {
    std::optional<int64_t>& start_s = flow.*pace.start_s;
    if (now_s - last_s > pace.gap_s)
        start_s.reset();
    else if (!start_s)
        start_s = now_s;
    if (!start_s || now_s - *start_s <= pace.limit_s) return false;
    PR_WARN("%s flow control of scene.", pace.name);
    return true;
}

FLOW_VERDICT_S judge(FLOW_S& flow, int64_t now_ms, int64_t last_ms, bool from_outside) {
    // A retry skips the pace checks, whose old start times would refuse it again. The rest after
    // it outlasts both gaps, which clears them.
    if (flow.state == FLOW_RETRY) {
        flow.state = FLOW_RESTING;
        return {FLOW_VERDICT_S::run};
    }
    const int64_t now_s = now_ms / 1000;
    const int64_t last_s = last_ms / 1000;
    if (is_held(flow, now_s, last_s)) {
        if (flow.state != FLOW_RESTING || !from_outside) return {FLOW_VERDICT_S::hold};
        // Ends in the first whole second that `is_held` lets pass: last run at 5300 ms, now 8000
        // ms, gives 15000 - 8000 = 7000 ms.
        return {FLOW_VERDICT_S::space, (last_s + REST_S + 1) * 1000 - now_ms};
    }
    if (const int64_t delay_ms = last_ms + SPACING_MS - now_ms; delay_ms > 0) {
        PR_WARN("cur:%lld. last:%lld need delay: %lld ms", (long long)now_ms, (long long)last_ms,
                (long long)delay_ms);
        return {FLOW_VERDICT_S::space, delay_ms};
    }
    for (const PACE_S& pace : PACES)
        if (is_too_long(flow, pace, now_s, last_s)) return {FLOW_VERDICT_S::back_off};
    return {FLOW_VERDICT_S::run};
}

}  // namespace

FLOW_VERDICT_S flow_step(FLOW_S& flow, int64_t now_ms, bool from_outside) {
    const auto verdict = flow.last_ms ? judge(flow, now_ms, *flow.last_ms, from_outside)
                                      : FLOW_VERDICT_S{FLOW_VERDICT_S::run};
    // Only a run moves `last_ms`, so refused attempts don't prolong a rest.
    if (verdict.what == FLOW_VERDICT_S::run) flow.last_ms = now_ms;
    return verdict;
}
