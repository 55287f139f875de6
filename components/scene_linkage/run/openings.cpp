#include "scene_linkage/run/openings.h"

#include <map>
#include <mutex>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/commanded.h"
#include "smart_frame/dp_report.h"

namespace {

// A sleeping lock may get its command for 16 s, and then has to answer.
constexpr int64_t ANSWER_MS = 20'000;

struct STATE_S {
    std::mutex mtx;                         // guards the map
    std::map<DP_TARGET_S, int64_t> orders;  // when a rule gave the last command
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void note(const DP_TARGET_S& door, bool by_rule) {
    const std::lock_guard lock(state().mtx);
    if (by_rule)
        state().orders.insert_or_assign(door, plat_now_ms());
    else
        state().orders.erase(door);
}

}  // namespace

std::optional<ACTION_S> openings_check(const ACTION_S& action, RunCause cause) {
    return action_without(action, [cause](const auto& dp) {
        const DP_TARGET_S& door = dp.first;
        if (!sf_dp_is_event(door.id, door.dpid)) return false;
        if (cause != RunCause::opening) {
            note(door, cause == RunCause::rule);
            return false;
        }
        PR_NOTICE("%s stays shut: a rule has opened the door before it",
                  uni_printable(door.id).c_str());
        return true;
    });
}

bool opening_is_by_rule(std::string_view dev_id, uint8_t dpid) {
    const std::lock_guard lock(state().mtx);
    const auto order = state().orders.find({std::string(dev_id), dpid});
    return order != state().orders.end() && plat_now_ms() - order->second < ANSWER_MS;
}

int openings_see_command(uint16_t dpid, DP_CMD_TYPE_E from, std::string_view dev_id) {
    if (from != DP_CMD_AUTOMATION && from != DP_CMD_RELIABLE)
        note({std::string(dev_id), uint8_t(dpid)}, false);
    return 0;
}
