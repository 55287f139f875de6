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
// rori_z3/firmware/firmware.h. None of these frames is encrypted. Call from a thread
// that may sleep; queries are only queued. They and the start are in rori_z3/needs/mcu.h.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dev_if.h"

// The payloads of 0x13 and 0x15; -2: too short.
int rori_reliable_mcu_ug_block_req(const DEV_IF_S& dev, std::span<const uint8_t> payload);
int rori_reliable_mcu_ug_result(const DEV_IF_S& dev, std::span<const uint8_t> payload);

bool rori_reliable_mcu_ver_is_unknown(const DEV_IF_S& dev);
// Whether this lock is asked for it after each network status.
bool rori_reliable_mcu_need_ver_query(std::string_view sw_ver, uint32_t uddd);
