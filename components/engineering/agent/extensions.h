// The tool's requests by name. Frame 0x40, {"reqType":...,"data":{...}}, serves the
// cluster. Frame 0x22, {"data":{"reqType":...}}, serves whoever registers a name.
//
// Call from any thread, also while the agent runs; handlers run on "lpc_task". This
// file also defines what lower folders call, see their needs.h:
//   rori_z3    rori_iot_engr_reg_extra_lan; -2: there are 20. The first of a name counts.
//   dp_engine  gw_engr_app_ext_report, on frame 0x22
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "dp_engine/needs.h"

int engr_sdk_lan_ext_cmd_init();
int user_engr_reg_extra_lan();  // "engineer_abi" and "bind_panel_scene"

int engr_sdk_lan_ext_cmd_report(std::string_view json);          // on frame 0x40; -940: no tool
void gw_engineer_node_report(std::span<const std::string> ids);  // the cluster's members
