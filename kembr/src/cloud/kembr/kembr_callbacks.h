// What the core and home control tell the application.
//
// They run on those layers' threads, find the object in the registry, leave a copy in its
// inbox and return. Without the object they only log.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "kembr/src/cloud/kembr/hmi_lists.h"

namespace app {

// --- the core

void qzo_active_stat_cb(uint8_t status);  // GW_STATUS_E
void qzo_shourturl_cb(std::string_view url);
int qzo_upgrade_cb(const FW_UG_S& fw);            // only logged
void local_dev_obj_cmd(const SF_OBJ_CMD_S& cmd);  // neither applied nor reported back

// --- home control

void tamlo_rori_home_control_all_info_sync_event(uint8_t sync_type);  // TY_CTRL_INFO_SYNC_E
void dev_change_cb(const TY_CTRL_DEV_CHANGE_S& change);
void dev_name_update_cb(const TY_CTRL_DEV_NAME_EVENT_S& event);

// A thermostat is followed by its custom DPs, any other device by its standard ones.
RORI_HOME_CTRL_DEV_CBS_S device_callbacks(const HmiSource& source, bool is_thermostat);
RORI_HOME_CTRL_DEV_CBS_S own_device_callbacks();

}  // namespace app
