/*
 * Feeds the panel's own devices into the same receiving functions that serve the other channels.
 * Their reports are wrapped as message text, parsed again and queued as commands with the present
 * time, while online states come from gateway events or from a walk over the infrared devices.
 * Commands take the opposite way, to the gateway's own handling, and those for a group are also
 * posted back as a report.
 */
#include "svc_ctrl_center/traffic/local.h"

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_command.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/traffic/receive.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

// Whether the cloud got it doesn't matter.
int on_own_report(int, const SF_DP_REPT_S& report) {
    const std::string own_id = get_gw_dev_id();
    // Raw reports, empty ones and those of a panel without an id are passed over as a success,
    // since there is nothing to post.
    if (report.type == T_RAW_REPT || report.data.empty() || own_id.empty()) return OPRT_OK;
    std::string text = R"({"dps":)" + std::string(report.data);
    // Only another device is named. The report {"1":true} of a sub-device abc becomes
    // {"dps":{"1":true},"cid":"abc"}, and that of the panel itself just {"dps":{"1":true}}; both
    // are posted under the panel's id.
    if (!gw_is_self_dev_id(report.dev_id)) text += R"(,"cid":)" + json_quoted(report.dev_id);
    text += '}';
    PR_TRACE("retp post: cid:%s type:%d dp_data_json: %s cnt: %u",
             std::string(report.dev_id).c_str(), report.type, json_shown(text).c_str(), report.cnt);
    const int ret = rori_ctrl_local_post_mq(own_id, text);
    if (ret != OPRT_OK) PR_ERR("rori_ctrl_local_post_mq error: %d", ret);
    return ret;
}

int __sub_dev_online(const GW_DEV_STAT_S& stat) {
    if (stat.dev_id.empty()) return OPRT_INVALID_PARM;
    TY_CTRL_MUL_ONLINE_CMD_S cmd = {CTRL_CHANNEL_LOCAL, CTRL_ONLINE_LOCAL_SUB_DEV};
    // The panel stands as the gateway, and the event's device as the node behind it.
    cmd.add_node(get_gw_dev_id(), stat.dev_id, stat.value ? CTRL_ONLINE : CTRL_OFFLINE);
    return rori_ctrl_recv_dev_mul_online(std::move(cmd));
}

int _on_gw_base_run_cb() {
    (void)rori_ctrl_push_mul_local_ir_dev_online(CTRL_ONLINE_GW_BASE_RUN);  // or there are none
    return OPRT_OK;
}

}  // namespace

int rori_ctrl_local_dev_init() {
    // Without `want_data` a report that goes to nobody would have no text.
    const SF_DP_REPT_CBS_S rept_dps = {.dp_rept_post_cb = on_own_report, .want_data = true};
    // The steps refer to `rept_dps` on the stack, so they must run before this function returns.
    const STEP_S steps[] = {
        {"call rori_iot_regist_dp_rept_cb(&rept_dps) return ",
         [&] { return rori_iot_regist_dp_rept_cb(rept_dps); }},
        {"call gw_event_subscribe(dev.online) return ",
         [] {
             return gw_event_subscribe(GW_EVT_DEV_ONLINE, TY_CTRL_EVENT_DESC, __sub_dev_online);
         }},
        {"call ty_subscribe_event(gw.base.run) return ",
         [] { return GW_EVT_GW_BASE_RUN.listen(TY_CTRL_EVENT_DESC, _on_gw_base_run_cb); }},
    };
    return run_steps(steps);
}

int rori_ctrl_local_dev_send(std::string_view data) {
    JSON_PTR command = ctrl_parse(data);
    // Looked up before the command is moved away. A text that can't be parsed gives null, for
    // which cJSON finds no item.
    const bool is_for_group = cJSON_GetObjectItem(command.get(), "mbid") != nullptr;
    if (const int ret = send_gw_dev_cmd(DP_CMD_LAN, std::move(command))) {
        PR_ERR("sf send cmd error: %d", ret);
        return ret;
    }
    PR_DEBUG("send frame in local");
    // Only after the command was sent. The text is still whole, because the move took just the
    // parsed tree, and the result of the post doesn't change the answer.
    if (is_for_group) LOG_CALL(rori_ctrl_local_post_mq(get_gw_dev_id(), data));
    return OPRT_OK;
}

int rori_ctrl_local_post_mq(std::string_view id, std::string_view data, bool is_ahead) {
    // A text that can't be parsed is the one failure that the caller learns of. Channel and action
    // aren't named below and keep their defaults.
    JSON_PTR report = ctrl_parse(data);
    if (!report) {
        PR_ERR("json parse error");
        return OPRT_BAD_JSON;
    }
    (void)rori_ctrl_recv_cmd(  // logs
        {.id = std::string(id),
         .cmd_js = std::move(report),
         .time = uni_time_get_posix(),
         .is_ahead = is_ahead});
    return OPRT_OK;
}

int rori_ctrl_push_single_local_ir_dev_online(std::string_view id, bool online) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev) {
        PR_ERR("id:%s not found", uni_printable(id).c_str());
        return OPRT_NOT_FOUND;
    }
    // Other devices, and remotes behind another gateway, are left alone, which counts as success.
    if (!dev->ir_ctrl.is_ir || !rori_ctrl_is_local_gw(dev->communicate)) return OPRT_OK;
    return rori_ctrl_recv_dev_lan_online({CTRL_CHANNEL_LOCAL, dev->dev_if.id,
                                          online ? CTRL_ONLINE_ASSUMED : CTRL_OFFLINE,
                                          CTRL_ONLINE_LOCAL_IR});
}

int rori_ctrl_push_mul_local_ir_dev_online(TY_CTRL_ONLINE_SRC_E src) {
    TY_CTRL_MUL_ONLINE_CMD_S cmd = {CTRL_CHANNEL_LOCAL, src};
    // A remote that is a sub-device is only assumed online, while one that isn't is online
    // outright.
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs_behind(get_gw_dev_id()))
        if (dev->ir_ctrl.is_ir)
            cmd.devs.push_back({dev->dev_if.id, dev->is_sub ? CTRL_ONLINE_ASSUMED : CTRL_ONLINE});
    // Without such devices no command is queued, and the -1 tells the caller so.
    if (cmd.devs.empty()) {
        PR_DEBUG("rori_get_local_dev_cnt is 0");
        return OPRT_COM_ERROR;
    }
    LOG_CALL(rori_ctrl_recv_dev_mul_online(std::move(cmd)));
    return OPRT_OK;
}
