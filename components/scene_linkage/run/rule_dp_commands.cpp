/*
 * Builds commands for a device's DPs and hands them to the callback that the engine has
 * registered. A toggle or a step first takes a copy of the DP's type and values under the device's
 * lock, works out the new value from that copy, and then goes the same way as a ready-made
 * command: build, send. The sending function settles which device gets the command before it asks
 * whether the command is needed at all.
 */
#include "scene_linkage/run/rule_dp_commands.h"

#include <algorithm>

#include "group_scene/group_scene.h"
#include "runtime/number_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_model.h"
#include "subdev/subdev_base.h"

namespace {

struct DP_NOW_S {
    DP_PROP_TP_E type;
    std::optional<int32_t> current;
    std::optional<int32_t> coming;  // commanded, and not confirmed yet
};

// None for an unknown device, an unknown DP, or one that is not of type T_OBJ. The lock covers the
// reading of the values and is released on return, so the callers hold no lock while they send.
std::optional<DP_NOW_S> look_up(const std::string& cid, uint8_t dpid) {
    const auto dev = get_dev_cntl(cid);
    const DP_CNTL_S* dp = dev ? dev->find(dpid) : nullptr;
    if (!dp || dp->dp_desc.type != T_OBJ) {
        PR_ERR("dp cntl is null, cid:%s, dp_id:%d.", uni_printable(cid).c_str(), dpid);
        return std::nullopt;
    }
    DP_NOW_S now = {dp->dp_desc.prop_tp};
    const std::lock_guard lock(dev->mtx);
    if (dp->pv_stat != PV_NONE) now.current = dp->prop.prop_value.value;
    if (dp->state == LAST_CMD_E::repeated) now.coming = dp->set_prop.prop_value.value;
    return now;
}

// The member that the rule names may have left the home; any other serves its group too.
void name_a_member(cJSON* cmd) {
    // A command without a numeric "mbid", or whose "cid" is known here, stays as it is. So does
    // one whose group has no receiver.
    const auto group = number_of_text<uint16_t>(json_string(cmd, "mbid"));
    if (!group || get_dev_cntl(json_string(cmd, "cid"))) return;
    const std::string member = rori_iot_group_receiver(*group);
    if (!member.empty()) cJSON_ReplaceItemInObject(cmd, "cid", cJSON_CreateString(member.c_str()));
}

void warn_of_type(const std::string& cid, uint8_t dpid, DP_PROP_TP_E type, const char* action) {
    PR_WARN("cid:%s, dp id:%d, dp type:%d, don't support %s.", uni_printable(cid).c_str(), dpid,
            type, action);
}

}  // namespace

JSON_PTR scene_linkage_dp_cmd(const std::string& cid, uint8_t dpid, const RULE_VALUE& value) {
    JSON_PTR cmd(cJSON_CreateObject());
    cJSON_AddStringToObject(cmd.get(), "cid", cid.c_str());
    // release() gives the value to the tree, which frees it together with the command.
    cJSON_AddItemToObject(cJSON_AddObjectToObject(cmd.get(), "dps"), std::to_string(dpid).c_str(),
                          rule_value_to_json(value).release());
    return cmd;
}

int scene_linkage_dp_cmd_send(DP_CMD_TYPE_E from, JSON_PTR cmd, bool check) {
    // This comes before the check, so that the check looks at the same device that will get the
    // command.
    name_a_member(cmd.get());
    if (cmd && check && sf_dp_cmd_is_current(cmd.get())) {
        PR_DEBUG("this cmd don't set.");
        return 0;
    }
    const auto& send = subdev_base_get_sf_cbs().send_dev_cmd;
    const int ret = cmd && send ? send(from, std::move(cmd)) : OPRT_INVALID_PARM;
    if (ret != 0) PR_ERR("sf_send_gw_dev_cmd error:%d", ret);
    return ret;
}

int scene_linkage_toggle(DP_CMD_TYPE_E from, const std::string& cid, uint8_t dpid, bool check) {
    const auto now = look_up(cid, dpid);
    if (!now) return OPRT_COM_ERROR;
    if (now->type != PROP_BOOL) {
        warn_of_type(cid, dpid, now->type, "toggle");
        return 0;
    }
    // With 1 as the current value and 0 on its way, is_on is false and the command is "on": a
    // second toggle takes back the first, even before the device has confirmed it.
    const bool is_on = now->coming.value_or(now->current.value_or(0)) != 0;
    JSON_PTR cmd = scene_linkage_dp_cmd(cid, dpid, !is_on);
    PR_DEBUG("toggle action: %s", json_text(cmd).c_str());
    return scene_linkage_dp_cmd_send(from, std::move(cmd), check);
}

int scene_linkage_dp_step(DP_CMD_TYPE_E from, const std::string& cid, uint8_t dpid,
                          const DP_STEP_S& step, bool check) {
    const auto now = look_up(cid, dpid);
    if (!now) return OPRT_COM_ERROR;
    if (now->type != PROP_VALUE) {
        warn_of_type(cid, dpid, now->type, "dpstep");
        return OPRT_COM_ERROR;
    }
    if (!now->current) PR_WARN("dpStep pv_stat is invalid");
    // Unlike a toggle, a step starts from the current value and not from one on its way. The sum
    // is made in 64 bits, as two large ends could overflow an int32_t. A range of 10 to 1000 gives
    // 505.
    const int64_t before = now->current ? *now->current : (int64_t{step.min} + step.max) / 2;
    PR_DEBUG("dp_value:%d", int(before));
    // From 950, a step of 100 up gives 1050, which the next line cuts to a `max` of 1000. The
    // lower end is applied last, so it wins if the ends are swapped: min 100 and max 0 give 100.
    const int64_t moved = step.high ? before + step.step : before - step.step;
    // Not std::clamp: the ends may come in the wrong order.
    const auto after = int32_t(std::max<int64_t>(std::min<int64_t>(moved, step.max), step.min));
    PR_DEBUG("after step,dp_value:%d", int(after));
    JSON_PTR cmd = scene_linkage_dp_cmd(cid, dpid, after);
    PR_DEBUG("dpstep action: %s", json_text(cmd).c_str());
    return scene_linkage_dp_cmd_send(from, std::move(cmd), check);
}
