// The handlers of commands.cpp that pair, list, switch and group devices.
#pragma once

#include <string>
#include <string_view>

#include "engineering/agent/request.h"

ENGR_RESULT engr_on_command(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_query(ENGR_REQUEST_S& request);      // the values that the gateway knows
ENGR_RESULT engr_on_query_dps(ENGR_REQUEST_S& request);  // asks the device; reports follow

ENGR_RESULT engr_on_permit(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_device_list(ENGR_REQUEST_S& request);
ENGR_RESULT __lan_get_dev_line_stat(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_delete(ENGR_REQUEST_S& request);

ENGR_RESULT engr_on_group_command(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_local_scene(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_rule_run(ENGR_REQUEST_S& request);
// These take a while, and their results follow as reports of the same type.
ENGR_RESULT engr_on_group_operation(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_scene_operation(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_panel_bind(ENGR_REQUEST_S& request);

std::string engr_product_entry(std::string_view dev_id, std::string_view pid);  // {"cid","pid"}
