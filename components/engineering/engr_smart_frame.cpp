#include "engineering/engr_smart_frame.h"

#include "engineering/agent/engr_lan.h"
#include "engineering/agent/request.h"
#include "engineering/engr_callbacks.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_send.h"
#include "smart_frame/sf_init.h"

namespace {

// Never destroyed: threads may still use it while the process exits.
GW_THRD_TEMP_HDL& panel_runs() {
    static auto* runs = new GW_THRD_TEMP_HDL;
    return *runs;
}

void to_the_tool(const SF_MSG_PTR& message) {
    (void)app_agent_engr_send_by_lan(message);  // logs; a tool that comes later asks
}

void bind_panel(DP_CMD_TYPE_E from, const std::string& cid,
                const std::optional<ENGR_PANEL_S>& panel) {
    PR_DEBUG("Rev Cmd %d", from);
    const auto& gw_sce_panel_cb = gw_engineer_cbs_get().zigbee.sce_panel_set;
    std::string reason;
    if (!panel)
        reason = "cid or binds is no correct";
    else if (!panel->count_fits())
        reason = "bind_num is no correct";
    else if (!gw_sce_panel_cb)
        return;
    else if (const int ret = gw_sce_panel_cb(cid, panel->binds); ret != 0)
        reason = "gw_sce_panel_cb error:" + std::to_string(ret);

    // No tool may be there any more.
    if (reason.empty()) {
        (void)engr_lan_data_report_cb(ENGR_FRM_PANEL_BIND, ENGR_CODE_OK,
                                      R"({"cid":)" + json_quoted(cid) + '}');
        return;
    }
    PR_ERR("%s", reason.c_str());
    if (from == DP_CMD_LAN)
        (void)engr_lan_data_report_cb(ENGR_FRM_PANEL_BIND, ENGR_CODE_ERROR,
                                      engr_panel_failure(cid, reason));
}

}  // namespace

int engr_smart_frame_init() {
    const int ret = sf_init();
    return ret != 0 || panel_runs() ? ret : gw_thread_pool_temp_get(panel_runs());
}

void engr_sf_rept_hook_reg() {
    sf_set_local_channel(to_the_tool);
}

int engr_send_gw_dev_cmd(DP_CMD_TYPE_E cmd_from, JSON_PTR cmd) {
    return send_gw_dev_cmd(cmd_from, std::move(cmd));
}

int engr_sf_adapter_ops_reg(const SF_SUBDEV_OPS_S& ops) {
    return sf_reg_subdev_ops(ops);
}

std::optional<ENGR_PANEL_S> engr_panel_read(const cJSON* request) {
    ENGR_PANEL_S panel = {json_string(request, "cid"), {}};
    const cJSON* binds = cJSON_GetObjectItem(request, "binds");
    if (panel.cid.empty() || !cJSON_IsArray(binds)) return std::nullopt;
    PR_DEBUG("btn num:%d", cJSON_GetArraySize(binds));
    for (const cJSON* bind = binds->child; bind; bind = bind->next) {
        const auto button = engr_number(bind, "btnId", 0, INT32_MAX);
        const Z3_PANEL_SCENE_S scene = {uint32_t(button.value_or(0)), json_string(bind, "gid"),
                                        json_string(bind, "sid"), json_string(bind, "ruleName")};
        if (!button || scene.grp_id.empty() || scene.sce_id.empty()) return std::nullopt;
        PR_DEBUG("index:%d btnid:%d gid:%s sid:%s ruleName:%s", int(panel.binds.size()),
                 int(scene.button), uni_printable(scene.grp_id).c_str(),
                 uni_printable(scene.sce_id).c_str(), uni_printable(scene.sce_name).c_str());
        panel.binds.push_back(scene);
    }
    return panel;
}

int sf_send_scene_panel_cmd(DP_CMD_TYPE_E from, JSON_PTR request) {
    const auto run = std::bind_front(bind_panel, from, json_string(request.get(), "cid"),
                                     engr_panel_read(request.get()));
    return gw_thread_pool_temp_add(panel_runs(), run);
}

std::string engr_panel_failure(const std::string& cid, const std::string& reason) {
    return R"({"cid":)" + json_quoted(cid.empty() ? "xxxxxx" : cid) + R"(,"reason":)" +
           json_quoted(reason) + '}';
}
