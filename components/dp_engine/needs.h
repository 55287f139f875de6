// What the translation engine calls in the installer's mode, above it. These are the
// doors to that mode's own tables of callbacks: two register for the tool's bind and
// requests, and one answers the tool.
#pragma once

#include <functional>
#include <string_view>

#include "zigbee_svc/needs.h"  // rori_iot_engr_reg_extra_lan

// How far the tool's request to bind the gateway has come.
enum ENGR_BIND_STAGE_E : int {
    ENGR_BIND_RECEIVED = 0,
    ENGR_BIND_HAS_PRODUCTS = 1,
    ENGR_BIND_DONE = 2,
    ENGR_BIND_FAILED = 3,
};
// Told on "lpc_task". The last one counts.
int app_agent_engr_reg_bind_cb(std::function<void(ENGR_BIND_STAGE_E stage)> tell);

int gw_engr_app_ext_report(std::string_view json);  // to the tool; -940: none is connected
