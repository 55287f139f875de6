// What the core tells about the panel as a device of its own, where the screen has
// no part in it. All is logged.
//
// Called on the core's threads.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw_cntl/dp_types.h"

void kembr_dp_raw_cmd_cb(const SF_RAW_CMD_S& cmd);
void kembr_dp_query_cb(const SF_DP_QUERY_S& query);

// Spares for a panel without a screen; kembr_callbacks.h has those that are registered.
int kembr_upgrade_cb(const FW_UG_S& fw);  // -4: nothing is installed
void kembr_active_stat_cb(uint8_t status);
void kembr_shorturl_cb(std::string_view url);
void kembr_dp_obj_cmd_cb(const SF_OBJ_CMD_S& cmd);  // reports the values back
