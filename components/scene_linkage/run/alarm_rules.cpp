/*
 * Ties alarm rules to the security mode of the home. alarm_rule_take judges the "$mode" conditions
 * of a rule once a device has matched, can report that device to home security, and tells whether
 * the rule may go on. alarm_rules_open_devices asks instead what already holds among the rules for
 * a mode, and returns the devices concerned. Both may change the states of a rule, which lie
 * beside its conditions under the same index.
 */
#include "scene_linkage/run/alarm_rules.h"

#include <algorithm>
#include <ranges>

#include "gw_cntl/gw_cntl.h"
#include "home_security/home_security.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "subdev/heartbeat/subdev_hb.h"

namespace {

// A result of its own, so that alarm_rule_take can tell an ignored device from an error.
constexpr int DEVICE_IGNORED = -1300;
constexpr int CAUSE_IN_MODE = 0;
constexpr int CAUSE_IN_ANY_MODE = 1;

// Null for a condition of another type, and for an operand that isn't text.
const std::string* mode_of(const CONDITION_S& cond) {
    return cond.trig_tp == TRIG_TP_SPECIAL ? std::get_if<std::string>(&cond.dp_exp.operand)
                                           : nullptr;
}

int judge_mode(const CONDITION_S& cond, COND_STATE_S& state, const std::string& dev_id,
               const cJSON* dp) {
    const DP_EXP_S& exp = cond.dp_exp;
    PR_DEBUG("spec express cid: %s.", uni_printable(dev_id).c_str());
    if (!dp_exp_is_sound(exp)) return OPRT_INVALID_PARM;
    if (exp.spc_str != "$mode" || !mode_of(cond)) {
        PR_ERR("condition don't support, spc_str:%s, tp:%d.", uni_printable(exp.spc_str).c_str(),
               int(exp.operand.index()));
        return OPRT_NOT_SUPPORTED;
    }
    if (home_security_is_ignore_device(dev_id)) {
        PR_DEBUG("home security dev:%s is ignore.", uni_printable(dev_id).c_str());
        return DEVICE_IGNORED;
    }
    cond_state_set(cond, dp_exp_compare(exp, home_security_get_mode()), state);
    // Read only after cond_state_set has judged the mode: the device is reported just when the
    // condition is ready.
    if (state.stat == CS_READY) LOG_CALL(home_security_alarm_dev_new(dev_id, dp, CAUSE_IN_MODE));
    return 0;
}

int judge_modes(RULE_EXE_S& exe, const std::string& dev_id, const cJSON* dp) {
    bool has_mode = false;
    for (size_t i = 0; i < exe.conditions.size(); ++i) {
        if (exe.conditions[i].trig_tp != TRIG_TP_SPECIAL) continue;
        has_mode = true;
        if (const int ret = judge_mode(exe.conditions[i], exe.states[i], dev_id, dp); ret != 0)
            return ret;
    }
    // A rule without a mode condition reports its device all the same, once, with the other cause.
    if (!has_mode) LOG_CALL(home_security_alarm_dev_new(dev_id, dp, CAUSE_IN_ANY_MODE));
    return 0;
}

bool is_movement(const CONDITION_S& cond) {
    return cond.dp_exp.operand == RULE_VALUE("pir");
}

bool holds_already(const CONDITION_S& cond) {
    const DP_EXP_S& exp = cond.dp_exp;
    if (!cond.watches_dp() || cond.trig_tp == TRIG_TP_DP_REPORT) return false;
    PR_DEBUG("get cid:%s dpid:%d info.", uni_printable(exp.cid).c_str(), exp.dpid);
    if (cond.skip_check > 0) {
        PR_DEBUG("skip check is true.");
        return false;
    }
    if (gw_is_self_dev_id(exp.cid)) {
        PR_DEBUG("gw id skip.");
        return false;
    }
    // What was last known of an offline device says nothing about now, so it doesn't count as
    // holding.
    if (bool online = false; gw_subdev_is_online(exp.cid, online) != 0 || !online) {
        PR_DEBUG("Dev:%s is offliine, will skip.", uni_printable(exp.cid).c_str());
        return false;
    }
    // That a lock was opened once doesn't leave it open, nor does whoever has passed a sensor.
    if (cond_is_event(cond) || is_movement(cond)) return false;
    const auto value = dp_exp_local_value_get(exp.cid, exp.dpid);
    return value && dp_exp_compare(exp, *value);
}

}  // namespace

bool alarm_rule_take(RULE_EXE_S& exe, std::span<const COND_MATCH_S> matches) {
    // matches must not be empty; the device of the first one stands for all.
    const COND_MATCH_S& first = matches.front();
    const int ret = judge_modes(exe, exe.conditions[first.index].dp_exp.cid, first.dp);
    if (ret == DEVICE_IGNORED) {
        PR_DEBUG("ignore cond");
        // Takes the matches back, so that they don't stay ready for a device that is ignored;
        // other errors leave the states as they are.
        for (const COND_MATCH_S& match : matches)
            if (COND_STAT_E& stat = exe.states[match.index].stat; stat == CS_READY)
                stat = CS_INVALID;
    } else if (ret != 0) {
        PR_ERR("__spec_express_proc is error:%d.", ret);
    }
    return ret == 0;
}

bool alarm_rule_asks_for_mode(const RULE_EXE_S& exe) {
    return std::ranges::any_of(exe.conditions, [](const auto& cond) { return mode_of(cond); });
}

std::string alarm_rule_mode(const RULE_EXE_S& exe) {
    // A mode condition in CS_INVALID is passed over: with "1" invalid and "2" ready the result is
    // "2". With none left it is empty.
    for (size_t i = 0; i < exe.conditions.size(); ++i)
        if (const std::string* mode = mode_of(exe.conditions[i]))
            if (exe.states[i].stat != CS_INVALID) return *mode;
    return {};
}

std::vector<std::string> alarm_rules_open_devices(std::string_view mode) {
    const auto asks_for_mode = [mode](const CONDITION_S& cond) {
        return mode_of(cond) && *mode_of(cond) == mode;
    };
    std::vector<std::string> ids;
    // From the last rule to the first, which also sets the order of the ids.
    for (const RULE_EXE_PTR& exe : rule_index_all(LINKAGE_OWN) | std::views::reverse) {
        if (std::ranges::none_of(exe->conditions, asks_for_mode)) continue;
        PR_DEBUG("home security found ignore dev.");
        for (size_t i = 0; i < exe->conditions.size(); ++i) {
            const CONDITION_S& cond = exe->conditions[i];
            COND_STATE_S& state = exe->states[i];
            // The next movement is news also when the sensor never says that one is over.
            if (is_movement(cond)) {
                state.known.reset();
                if (state.stat == CS_EXECUTED) state.stat = CS_INVALID;
            }
            if (!holds_already(cond)) continue;
            // An open door is none when it is told again.
            if (cond.trig_tp == TRIG_TP_DP_EXP && state.stat == CS_INVALID)
                state.stat = CS_EXECUTED;
            // Listed whatever its trigger type, while only TRIG_TP_DP_EXP can have its state
            // changed just above; a device that several conditions name appears once.
            if (std::ranges::count(ids, cond.dp_exp.cid) == 0) ids.push_back(cond.dp_exp.cid);
        }
    }
    return ids;
}
