// Asking devices for their state. All of these sleep.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw_cntl/dev_if.h"

int rori_Z3_GetDevStatusPro_process(std::string_view dev_id, uint32_t uddd);
int rori_z3_power_val_read(std::string_view dev_id, uint32_t uddd);
int rori_z3_basic_ffcf_read(std::string_view dev_id, uint32_t uddd);
int rori_z3_version_broadcast_read();
int rori_z3_sub_report_ctr(std::string_view dev_id, bool on);  // without an id: all devices
int __set_dev_config(const DEV_IF_S& dev);
