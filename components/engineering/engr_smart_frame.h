// Data points in the installer's mode. The engine is the one of smart_frame/, with the
// tool as its only receiver: what goes there counts as confirmed, also when no tool
// is connected. Call from any thread.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "rori_z3/network/requests.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_sync.h"
#include "svc_rori_cloud/needs.h"

int engr_smart_frame_init();
void engr_sf_rept_hook_reg();
int engr_sf_adapter_ops_reg(const SF_SUBDEV_OPS_S& ops);
int engr_send_gw_dev_cmd(DP_CMD_TYPE_E cmd_from, JSON_PTR cmd);

inline int sf_respone_obj_dp_query(const cJSON* cids, const cJSON* dpids) {
    return sf_handle_dp_query(DP_CMD_LAN, cids, dpids);
}
inline std::string engr_sf_pack_local_obj_data(DEV_CNTL_S& dev) {
    return sf_pack_local_obj_data(dev);
}
inline int engr_sf_report_async(std::string_view text) {
    return report_async(text);
}
inline uint32_t engr_sf_get_serial_no() {
    return sf_get_serial_no();
}

// --- the buttons of a scene panel

struct ENGR_PANEL_S {
    std::string cid;
    std::vector<Z3_PANEL_SCENE_S> binds;

    bool count_fits() const { return !binds.empty() && binds.size() < 10; }
};
// {"cid":...,"binds":[{"btnId":1,"gid":"7","sid":"1","ruleName":...}]}; none: one is missing.
std::optional<ENGR_PANEL_S> engr_panel_read(const cJSON* request);

// Queues such a request, which takes up to 10 s for each button. The tools get the result.
int sf_send_scene_panel_cmd(DP_CMD_TYPE_E from, JSON_PTR request);
std::string engr_panel_failure(const std::string& cid,
                               const std::string& reason);  // as they get it
