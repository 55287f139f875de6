/*
 * Keeps one hook for commands and one for each kind of action, and asks the fitting one whether an
 * action is to run on this gateway. An action without a gateway's id runs here without asking.
 * Registration and lookup share one mutex, which is not held during the hook's call.
 */
#include "scene_linkage/run/lan_hooks.h"

#include <map>
#include <mutex>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

struct STATE_S {
    std::mutex mtx;  // guards the hooks
    LINKAGE_LAN_CMD_CB command;
    std::map<LanHook, LINKAGE_LAN_ACTION_CB> actions;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int set(LanHook which, LINKAGE_LAN_ACTION_CB& hook) {
    const std::lock_guard lock(state().mtx);
    // The swap hands the old hook to the caller's parameter, so it is destroyed after the lock is
    // released. An empty hook unregisters.
    state().actions[which].swap(hook);
    return 0;
}

// An error counts as "not here", even if the hook has set `run_here`.
template <class Hook, class... Args>
bool runs_here(const Hook& hook, const Args&... args) {
    if (!hook) return true;
    bool run_here = false;
    const int ret = hook(args..., run_here);
    if (ret != 0) PR_ERR("lan_action_set_execute error:%d", ret);
    return ret == 0 && run_here;
}

}  // namespace

int scene_linkage_rule_reg_lan_dpissue_cb(LINKAGE_LAN_CMD_CB hook) {
    const std::lock_guard lock(state().mtx);
    state().command.swap(hook);
    return 0;
}

int scene_linkage_rule_reg_lan_toggle_cb(LINKAGE_LAN_ACTION_CB hook) {
    return set(LanHook::toggle, hook);
}

int scene_linkage_rule_reg_lan_rule_trigger_cb(LINKAGE_LAN_ACTION_CB hook) {
    return set(LanHook::rule_trigger, hook);
}

int scene_linkage_rule_reg_lan_scene_cb(LINKAGE_LAN_ACTION_CB hook) {
    return set(LanHook::scene, hook);
}

int scene_linkage_rule_reg_lan_dpstep_cb(LINKAGE_LAN_ACTION_CB hook) {
    return set(LanHook::dp_step, hook);
}

int scene_linkage_rule_reg_lan_group_cb(LINKAGE_LAN_ACTION_CB hook) {
    return set(LanHook::group, hook);
}

bool lan_action_runs_here(LanHook hook, const ACTION_S& action) {
    if (action.parent_id.empty()) return true;
    std::unique_lock lock(state().mtx);
    // A copy, so that the hook can be replaced while it runs and may itself register one. A kind
    // without a hook gives an empty one, and the action runs here.
    const LINKAGE_LAN_ACTION_CB found = state().actions[hook];
    lock.unlock();
    if (found) PR_DEBUG("gw id :%s", uni_printable(action.parent_id).c_str());
    return runs_here(found, action);
}

bool lan_command_runs_here(const ACTION_S& action, std::string_view cmd) {
    if (action.parent_id.empty()) return true;
    std::unique_lock lock(state().mtx);
    const LINKAGE_LAN_CMD_CB found = state().command;
    lock.unlock();
    return runs_here(found, action.parent_id, cmd, action.check);
}
