// The second processor behind a device's Zigbee module: its version, and its update.
//
//   gateway                           device
//   0x10 which version?        --->
//                              <---   0x11
//   0x12 here is an image      --->
//                              <---   0x13 a block, please
//   0x14 up to 64 bytes        --->   ...
//                              <---   0x15 the result
//
// One update runs at a time; its flags and time-outs are those of
// rori_z3/network/firmware.h. None of these frames is encrypted. Call from a thread
// that may sleep; queries, see rori_z3/needs.h, are only queued.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "rori_z3/needs.h"

struct FW_UG_S;

// Reads the image, so its file may go afterwards. -4: the device has no MCU; -2: no such
// device, or a version that fits no byte; -1: no image of that size, or not sent. Each
// failure ends the update.
int rori_reliable_mcu_ug_start(std::string_view dev_id, const FW_UG_S& fw, const std::string& path);

// The payloads of 0x13 and 0x15; -2: too short.
int rori_reliable_mcu_ug_block_req(const DEV_IF_S& dev, std::span<const uint8_t> payload);
int rori_reliable_mcu_ug_result(const DEV_IF_S& dev, std::span<const uint8_t> payload);

bool rori_reliable_mcu_ver_is_unknown(const DEV_IF_S& dev);
// Whether this lock is asked for it after each network status.
bool rori_reliable_mcu_need_ver_query(std::string_view sw_ver, uint32_t uddd);
