// What the tool can ask, one row for each frame type, and what it is told of devices.
//
// Anybody on the network can send frames. A request's text counts only when it opens
// under the key of the moment; without a text there are lists and the channel, which
// come sealed, the log, and leaving the site.
//
// Handlers run on "lpc_task" with no lock held; all else is for any thread. This file
// also defines app_agent_engr_reg_bind_cb of dp_engine/needs.h.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "dp_engine/needs.h"

void engr_lan_dispatch(int socket, uint32_t sequence, uint32_t type, std::string_view payload);

// For a type without a row. An `error` text is the reply; without one 0 is an empty
// reply, and any other result none. -24: there are 5.
using ENGR_LAN_FRAME_CB = std::function<int(const std::string& text, std::string& error)>;
int engr_lan_pro_cntl_register_cb(uint32_t type, ENGR_LAN_FRAME_CB handler);

void app_agent_engr_bind_notify(ENGR_BIND_STAGE_E stage);

// As engr_lan_data_report_cb; -2 without an id.
int engr_lan_report_bind(std::string_view dev_id, std::string_view pid);
int engr_lan_report_unbind(std::string_view dev_id);
int engr_lan_report_gw_reset();
