// Asking devices for their state: after a bind, a reset and the gateway's start.
//
// The answers come as reports, marked as the gateway's query. All of these sleep.
// A frame that can't be sent stops no other, and gives -1.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "tal_zigbee_host_slabs/host_message.h"

// -4: a kind of device that can't be asked; -1 also for an unknown kind of light.
int rori_Z3_GetDevStatusPro_process(std::string_view dev_id, uint32_t uddd);
int rori_z3_ha_status_query(uint32_t uddd, const TY_APS_FRAME_S& to);
int rori_z3_zll_status_query(uint32_t uddd, const TY_APS_FRAME_S& to);

int rori_z3_power_val_read(std::string_view dev_id, uint32_t uddd);   // its battery
int rori_z3_basic_ffcf_read(std::string_view dev_id, uint32_t uddd);  // how often it wakes
int rori_z3_version_broadcast_read();
int rori_z3_sub_report_ctr(std::string_view dev_id, bool on);  // without an id: all devices

// Starts the exchange of keys with a lock that was just bound.
int __set_dev_config(const DEV_IF_S& dev);
