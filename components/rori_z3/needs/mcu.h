// A device's MCU: its version, and its update. All of this may send.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "tal_zigbee_host_slabs/host_message.h"

struct FW_UG_S;

int rori_reliable_mcu_ver_query(std::string_view dev_id);
int rori_reliable_mcu_ver_check(const EUI64& eui64);
int rori_reliable_mcu_ver_update(const DEV_IF_S& dev, std::span<const uint8_t> payload);
// Reads the image, so its file may go afterwards. -4: the device has no MCU; -2: no such
// device, or a version that fits no byte; -1: no image of that size, or not sent. Each
// failure ends the update.
int rori_reliable_mcu_ug_start(std::string_view dev_id, const FW_UG_S& fw, const std::string& path);
void rori_reliable_mcu_ug_reset();  // ends with rori_z3_mcu_ug_end
