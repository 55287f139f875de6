/*
 * Turns an action into the JSON text that goes to another gateway, and on that gateway turns the
 * parsed message back into a call of the engine. The pack functions write their own members, leave
 * the outer object open and let ending() close it. Coming in, __lan_linkage_action_handle finds
 * the row of KINDS for "act_type", and the row's function checks the members before it acts. DP
 * commands, group commands and scenes carry the time "t", by which a second copy is dropped;
 * toggles, steps and local scenes are packed without one.
 */
#include "scene_linkage/cluster/remote_actions.h"

#include <algorithm>
#include <optional>

#include "group_scene/group_scene_cmd.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "scene_linkage/run/rule_dp_commands.h"
#include "scene_linkage/run/rule_manager.h"
#include "smart_frame/dp_copies.h"

namespace {

constexpr size_t CID_LEN = 25;
constexpr int STEP_DOWN = 0;
constexpr int STEP_UP = 1;

// --- packing

std::string ending(const char* act_type, bool check = false) {
    // What comes before must leave the outer object open, with at least one member in it. "toggle"
    // with a check adds `, "act_type": "toggle", "check": true}`; nullptr without one adds just
    // the brace, and the receiver then takes the message for a DP command.
    std::string text;
    if (act_type) text += R"(, "act_type": )" + json_quoted(act_type);
    if (check) text += R"(, "check": true)";
    return text + "}";
}

// The cloud may bring a second copy, and that must be known as one: see dp_copies.h.
std::string time_member() {
    return R"(,"t":)" + std::to_string(uni_time_get_posix());
}

// "t" has to go inside the command's own object, so the text is cut at its last brace:
// {"cid":"a001","dps":{"1":true}} becomes {"cid":"a001","dps":{"1":true},"t":...}. The command may
// not be an empty object, since the new member begins with a comma.
std::string with_time(std::string_view command) {
    return std::string(command.substr(0, command.rfind('}'))) + time_member() + "}";
}

// Still open for further members.
std::string naming_dp(const ACTION_S& action) {
    // Here "dps" is the bare number of the DP, not an object of values. The caller closes "dp_cmd"
    // with one brace and the message with ending().
    return R"({"dp_cmd":{"cid":)" + json_quoted(action.cid) + R"(,"dps":)" +
           std::to_string(action.dpid);
}

// --- carrying out

struct TARGET_S {
    std::string cid;
    uint8_t dpid;
};

const cJSON* command_of(const cJSON* message) {
    const cJSON* cmd = cJSON_GetObjectItem(message, "dp_cmd");
    return cJSON_IsObject(cmd) ? cmd : nullptr;
}

// Only a JSON true counts; a missing member, 1 or "true" means no check.
bool wants_check(const cJSON* message) {
    return cJSON_IsTrue(cJSON_GetObjectItem(message, "check"));
}

// The range must be tested while `dpid` is still an int: 257 cast to uint8_t would be 1 and reach
// another DP. The cid is copied, so the target does not depend on the message.
std::optional<TARGET_S> target_of(const cJSON* cmd) {
    const char* cid = json_find_text(cmd, "cid");
    const int dpid = json_int(cmd, "dps");
    if (!cid || std::string_view(cid).size() > CID_LEN || dpid < 1 || dpid > UINT8_MAX)
        return std::nullopt;
    return TARGET_S{cid, uint8_t(dpid)};
}

// Looked at here as well: the check may end it before the engine sees it.
int send(const cJSON* cmd, bool check) {
    // A second copy is reported as success, because the first one has already been taken on.
    if (dp_copy_is_second(DP_CMD_CLUSTER, cmd)) return 0;
    // The engine gets a deep copy that it can own; `cmd` remains part of the caller's message.
    return scene_linkage_dp_cmd_send(DP_CMD_CLUSTER, JSON_PTR(cJSON_Duplicate(cmd, true)), check);
}

int dp_cmd_execute(const cJSON* message) {
    if (const cJSON* cmd = command_of(message)) return send(cmd, wants_check(message));
    PR_ERR("ty_cJSON_Parse  error. no dp cmd");
    return OPRT_BAD_JSON;
}

int toggle_action_execute(const cJSON* message) {
    const auto target = target_of(command_of(message));
    if (!target) return OPRT_INVALID_PARM;
    return scene_linkage_toggle(DP_CMD_CLUSTER, target->cid, target->dpid, wants_check(message));
}

int dpstep_action_execute(const cJSON* message) {
    PR_DEBUG("dp step execute.");
    const cJSON* cmd = command_of(message);
    const auto target = target_of(cmd);
    // Asked before json_int reads them, as its plain int cannot tell a missing member from a
    // number that is there.
    const auto has = [cmd](const char* name) {
        return cJSON_IsNumber(cJSON_GetObjectItem(cmd, name));
    };
    if (!target || !has("min") || !has("max") || !has("step") || !has("type")) {
        PR_ERR("parse json error");
        return OPRT_INVALID_PARM;
    }
    const int direction = json_int(cmd, "type");
    // The direction travels as 0 or 1, the same constants that __dpstep_action_pack writes.
    // Another number is refused rather than taken as one of the two.
    if (direction != STEP_DOWN && direction != STEP_UP) {
        PR_ERR("not vild type.");
        return OPRT_COM_ERROR;
    }
    const DP_STEP_S step = {json_int(cmd, "min"), json_int(cmd, "max"), json_int(cmd, "step"),
                            direction == STEP_UP};
    return scene_linkage_dp_step(DP_CMD_CLUSTER, target->cid, target->dpid, step,
                                 wants_check(message));
}

int scene_execute(const cJSON* message) {
    const char* rule_id = json_find_text(message, "sceneId");
    if (!rule_id) return OPRT_INVALID_PARM;
    // A scene has its "t" beside "sceneId", so the whole message is compared, not a "dp_cmd" in
    // it.
    if (dp_copy_is_second(DP_CMD_CLUSTER, message)) return 0;
    PR_DEBUG("scene exe:%s", uni_printable(rule_id).c_str());
    return scene_linkage_rule_scene_execute(rule_id);
}

int local_scene_execute(const cJSON* message) {
    const char* gid = json_find_text(message, "gid");
    const char* sid = json_find_text(message, "sid");
    if (!gid || !sid) return OPRT_INVALID_PARM;
    PR_DEBUG("local scene exe gid:%s sid:%s", uni_printable(gid).c_str(),
             uni_printable(sid).c_str());
    return group_scene_exec_local_scene(gid, sid);
}

int __group_action_execute_in_dst_dev(const cJSON* message) {
    PR_DEBUG("dp group execute.");
    const cJSON* cmd = command_of(message);
    // Whatever goes wrong, be it a missing command or a failure in the engine, comes back as
    // OPRT_INVALID_PARM. No check is asked for, as __group_action_pack does not write one.
    return cmd && send(cmd, false) == 0 ? 0 : OPRT_INVALID_PARM;
}

struct KIND_S {
    std::string_view act_type;
    int (*execute)(const cJSON* message);
    const char* failure;  // the log text up to the code
};

// The names must match those the pack functions give to ending(). A name without a row would be
// handled as a plain DP command.
constexpr KIND_S KINDS[] = {
    {"toggle", toggle_action_execute, "do toggle_action_execute error:"},
    {"dpStep", dpstep_action_execute, "do dpstep_action_execute error:"},
    {"scene", scene_execute, "do scene_execute error:"},
    {"local_scene", local_scene_execute, "do local scene_execute error:"},
    {"group", __group_action_execute_in_dst_dev, "do __group_action_execute_in_dst_dev error:"},
};

}  // namespace

std::string __dp_cmd_action_pack(std::string_view cmd, bool check) {
    return R"({"dp_cmd":)" + with_time(cmd) + ending(nullptr, check);
}

std::string __toggle_action_pack(const ACTION_S& action) {
    return naming_dp(action) + "}" + ending("toggle", action.check);
}

std::string __dpstep_action_pack(const ACTION_S& action) {
    using std::to_string;
    // The receiver hands min, max and step on as it finds them, so the conversion has to happen
    // here.
    const DP_STEP_S by = scene_linkage_step_amount(action.step);
    return naming_dp(action) + (action.check ? R"(, "min":)" : R"(,"min":)") + to_string(by.min) +
           R"(, "max":)" + to_string(by.max) + R"(, "step":)" + to_string(by.step) +
           R"(, "type":)" + to_string(by.high ? STEP_UP : STEP_DOWN) + "}" +
           ending("dpStep", action.check);
}

std::string __scene_action_pack(const ACTION_S& action) {
    return R"({"sceneId":)" + json_quoted(action.rule_id) + time_member() + ending("scene");
}

std::string __local_scene_action_pack(const ACTION_S& action) {
    return R"({"gid":)" + json_quoted(action.scene->gid) + R"(, "sid":)" +
           json_quoted(action.scene->sid) + ending("local_scene");
}

std::string __group_action_pack(const ACTION_S& action) {
    return R"({"dp_cmd":)" + with_time(action.command) + ending("group");
}

int __lan_linkage_action_handle(const cJSON* message) {
    const auto kind = std::ranges::find(KINDS, json_string(message, "act_type"), &KIND_S::act_type);
    // Reached without "act_type" and also with an unknown one; if there is no "dp_cmd" either, the
    // result is OPRT_BAD_JSON.
    if (kind == std::end(KINDS)) return dp_cmd_execute(message);
    const int ret = kind->execute(message);
    if (ret != 0) PR_ERR("%s%d", kind->failure, ret);
    return ret;
}
