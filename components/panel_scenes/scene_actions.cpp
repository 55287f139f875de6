/*
 * Runs the actions of a scene rule over the LAN. rori_scene_send_lan_cmd walks the rule, and
 * send() picks the sender for each type from a table; for a toggle it first builds the command
 * from the current value. A delay ends the walk: the ids done so far go into a timer of the rule.
 * When that fires, __tmm_delay_action_cb looks the rule up again, finds its place by those ids and
 * walks on from there. A run that was late once stays marked as late through its further delays.
 */
#include "panel_scenes/scene_actions.h"

#include <algorithm>

#include "infrared/ctrl_ir_air.h"
#include "panel_scenes/scene_store.h"
#include "panel_scenes/timer_store.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_ctrl_center/mirror/views.h"
#include "svc_ctrl_center/traffic/lan.h"
#include "svc_ctrl_center/traffic/send.h"

namespace {

constexpr std::string_view REMOTE_MARK = "-v-";  // in its node id, behind that of its blaster
constexpr std::string_view LOCK = "ms";          // the category of its product
constexpr int64_t TOO_LATE_FOR_LOCKS_MS = 30'000;

using ACTION_S = RORI_SCENE_ACTION_S;

int cid_of(const ACTION_S& action, std::string& cid) {
    std::string communicate;
    const int ret = rori_ctrl_center_get_dev_communicate_and_cid(action.devid, communicate, cid);
    if (ret == OPRT_OK)
        PR_DEBUG("get dev cid:%s.", cid.c_str());
    else
        PR_ERR("rori_ctrl_center_get_dev_communicate_and_cid failed:%d.", ret);
    return ret;
}

int to_device(const ACTION_S& action, const std::string& dps) {
    // `dps` goes in as JSON, while the id is quoted as a string: {"1":true} for "d1" gives
    // {"dps":{"1":true},"devId":"d1"}.
    const std::string text = "{\"dps\":" + dps + ",\"devId\":" + json_quoted(action.devid) + "}";
    return rori_ctrl_frame_send_async(action.lan_devid, text, true);
}

int to_sub_device(const ACTION_S& action, const std::string& dps) {
    std::string cid;
    if (const int ret = cid_of(action, cid)) return ret;
    const std::string text = "{\"dps\":" + dps + ",\"cid\":" + json_quoted(cid) + "}";
    return rori_ctrl_frame_send_async(scene_action_lan_id(action), text, true);
}

// Its "dps" are the whole command already.
int to_gateway_group(const ACTION_S& action, const std::string& dps) {
    return rori_ctrl_frame_send_async(action.lan_devid, dps, true);
}

int to_gateway_scene(const ACTION_S& action, const std::string&) {
    return rori_ctrl_lan_scene_exe(action.lan_devid, action.gid, action.sid);
}

// Never sent again: no report confirms a key, and twice "power" is off again.
int to_blaster(const ACTION_S& action, const std::string& dps) {
    std::string cid;
    (void)cid_of(action, cid);  // without one, the gateway is the blaster
    const std::string lan_id = scene_action_lan_id(action);
    const size_t mark = cid.find(REMOTE_MARK);
    // A remote is reached by the cid in front of the mark: "ab-v-7" has it at 2, so the cid is
    // "ab". With no mark, the command names the gateway itself.
    const std::string blaster = mark == cid.npos ? "\"devId\":" + json_quoted(lan_id)
                                                 : "\"cid\":" + json_quoted(cid.substr(0, mark));
    const int ret =
        rori_ctrl_frame_send_async(lan_id, "{" + blaster + ",\"dps\":" + dps + "}", false);
    if (ret == OPRT_OK) ctrl_ir_air_tell_sent(action.devid, dps);
    return ret;
}

// Builds the opposite of the current value: with dp 20 on, `dps` becomes {"20":false}. On failure
// `dps` is left alone, and send() gives up before the sender is called.
int toggled(const ACTION_S& action, std::string& dps) {
    TY_CTRL_DEV_DP_S dp;
    if (const int ret = rori_ctrl_center_get_dev_ctr_dp(action.devid, action.dp_id, dp)) {
        PR_ERR("rori_ctrl_center_get_dev_ctr_dp failed:%d.", ret);
        return ret;
    }
    const bool* is_on = std::get_if<bool>(&dp.value);
    if (!is_on) {
        PR_ERR("not find dp bool value.");
        return OPRT_NOT_FOUND;
    }
    PR_DEBUG("cur dp value:%d.", *is_on);
    dps = "{\"" + std::to_string(action.dp_id) + (*is_on ? "\":false}" : "\":true}");
    return OPRT_OK;
}

struct SENDER_S {
    RORI_SCENE_ACTION_E type;
    int (*send)(const ACTION_S& action, const std::string& dps);
    bool toggles = false;
};
// SCENE_ACTION_DELAY isn't here, since rori_scene_send_lan_cmd handles it before send(), which
// refuses a type without a row.
constexpr SENDER_S SENDERS[] = {
    {SCENE_ACTION_DEV, to_device},
    {SCENE_ACTION_SUB_DEV, to_sub_device},
    {SCENE_ACTION_TOGGLE, to_device, true},
    {SCENE_ACTION_SUB_TOGGLE, to_sub_device, true},
    {SCENE_ACTION_GROUP_MEMBER, to_device},
    {SCENE_ACTION_GW_GROUP, to_gateway_group},
    {SCENE_ACTION_GW_SCENE, to_gateway_scene},
    {SCENE_ACTION_MESH, to_device},
    {SCENE_ACTION_IR, to_blaster},
};

int send(const ACTION_S& action) {
    const auto sender = std::ranges::find(SENDERS, action.type, &SENDER_S::type);
    if (sender == std::end(SENDERS)) {
        PR_ERR("not vaild scene type:%d.", action.type);
        return OPRT_INVALID_PARM;
    }
    std::string dps = action.dps;
    const int ret = sender->toggles ? toggled(action, dps) : OPRT_OK;
    return ret != OPRT_OK ? ret : sender->send(action, dps);
}

// Who has tapped may be far away by now, and nobody there when the door opens.
bool is_too_late_for(const ACTION_S& action) {
    const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_dev_prod(action.devid);
    // A device whose product isn't known counts as no lock, so its command is sent even in a late
    // run.
    if (!prod || prod->category != LOCK) return false;
    PR_NOTICE("lock %s gets no command: its run is late", action.devid.c_str());
    return true;
}

// --- delays

int __scene_action_delay(const RORI_SCENE_RULE_S& rule, size_t index, bool is_late) {
    const ACTION_S& delay = rule.actions[index];
    PR_DEBUG("action index:%d, delay minutes:%d, seconds:%d", int(index), delay.minutes,
             delay.seconds);
    std::vector<std::string> done;  // the last one first
    // The index is unsigned, so the test comes before the step down: with the delay at 2, the ids
    // of 2, 1 and 0 are taken, its own included.
    for (size_t i = index + 1; i-- > 0;) done.push_back(rule.actions[i].action_id);
    // For example {"id":"s1","act_id":["d","b","a"]}, with "late" only in a late run;
    // __tmm_delay_action_cb reads the same names.
    const std::string continuation = "{\"id\":" + json_quoted(rule.info.id) +
                                     ",\"act_id\":" + json_text(json_array_of(done)) +
                                     (is_late ? ",\"late\":true}" : "}");
    // Widened before the multiplication, so many minutes can't overflow an int; 1 minute and 30
    // seconds give 90.
    return rori_tm_sto_insert_delay_timer(rule.info.id, int64_t{delay.minutes} * 60 + delay.seconds,
                                          continuation);
}

// Behind the latest of the actions done that the rule still has. A group has several with one id.
std::optional<size_t> next_index(const RORI_SCENE_RULE_S& rule,
                                 const std::vector<std::string>& done) {
    // With done d, b, a and a rule that is now a, x, b, d isn't found and b is the third, so the
    // result is 3. That may equal the number of actions, and then nothing is left to run.
    for (const std::string& id : done)
        for (size_t next = rule.actions.size(); next > 0; --next)
            if (rule.actions[next - 1].action_id == id) return next;
    return {};
}

void __tmm_delay_action_cb(const std::string& data, int64_t late_ms) {
    const JSON_PTR continuation = ctrl_parse(data);
    const char* id = json_find_text(continuation.get(), "id");
    const cJSON* done = json_find_array(continuation.get(), "act_id");
    if (!id || !done) {
        PR_ERR("%s", id ? "act_id is NULL or type is not array."
                        : "id is NULL or type is not string or id->valuestring is NULL.");
        PR_ERR("tm_data:%s __create_action_continue_struct_by_cjson failed.",
               uni_printable(data).c_str());
        return;
    }
    // The rule as it is now, which may have changed during the delay. If the scene is gone, the
    // run ends here.
    const auto node = scene_store_find(id);
    if (!node) {
        PR_ERR("%s is null!", "p_node");
        return;
    }
    const auto next = next_index(*node->rule, json_strings(done));
    // Exactly 30,000 ms isn't late yet, 30,001 is. The stored mark counts too, so a later pause
    // that ends on time doesn't bring the locks back.
    const bool is_late = late_ms > TOO_LATE_FOR_LOCKS_MS ||
                         cJSON_IsTrue(cJSON_GetObjectItem(continuation.get(), "late"));
    if (next)
        (void)rori_scene_send_lan_cmd(*node->rule, *next, is_late);  // it logs each failure
    else
        PR_NOTICE("scene:%s has none of the actions before its delay any more", node->id().c_str());
}

}  // namespace

int rori_scene_send_lan_cmd(const RORI_SCENE_RULE_S& rule, size_t first, bool is_late) {
    int ret = OPRT_OK;
    for (size_t i = first; i < rule.actions.size(); ++i) {
        const bool is_delay = rule.actions[i].type == SCENE_ACTION_DELAY;
        // A delay is kept in a late run, as the actions behind it still need their pause. When a
        // lock is left out, `ret` keeps the result of the action before it.
        if (is_late && !is_delay && is_too_late_for(rule.actions[i])) continue;
        ret = is_delay ? __scene_action_delay(rule, i, is_late) : send(rule.actions[i]);
        if (ret != OPRT_OK) PR_ERR("rori_scene_send_lan_cmd[%d] failed:%d.", int(i), ret);
        // Also when the timer could not be set: the actions behind would otherwise run without
        // their pause.
        if (is_delay) break;
    }
    return ret;
}

// A sub-device may have another gateway than when the scene was fetched, if that was replaced.
std::string scene_action_lan_id(const RORI_SCENE_ACTION_S& action) {
    constexpr RORI_SCENE_ACTION_E BEHIND[] = {SCENE_ACTION_SUB_DEV, SCENE_ACTION_SUB_TOGGLE,
                                              SCENE_ACTION_IR};
    std::string communicate, cid;
    // The lookup is done only for the types above; when it fails, the gateway stored with the
    // action is used.
    const bool is_known =
        std::ranges::count(BEHIND, action.type) > 0 &&
        rori_ctrl_center_get_dev_communicate_and_cid(action.devid, communicate, cid) == OPRT_OK;
    return is_known ? communicate : action.lan_devid;
}

GW_THRD_POOL_HDL scene_thread() {
    static const GW_THRD_POOL_HDL thr_hdl = [] {
        GW_THRD_POOL_HDL hdl = nullptr;  // with which every use fails
        LOG_CALL(gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "iot_scene", hdl));
        return hdl;
    }();
    return thr_hdl;
}

int rori_iot_scene_delay_init() {
    return rori_tm_sto_init();
}

int rori_iot_scene_create_timer(const RORI_SCENE_RULE_S& rule) {
    if (std::ranges::find(rule.actions, SCENE_ACTION_DELAY, &ACTION_S::type) == rule.actions.end())
        return OPRT_OK;
    // This is the rule id under which __scene_action_delay inserts its delay, so the two must
    // agree.
    return rori_tm_sto_create_timer(rule.info.id, scene_thread(), 0, __tmm_delay_action_cb);
}

int rori_iot_scene_destroy_timer(std::string_view id) {
    return rori_tm_sto_destroy_timer(id);
}
