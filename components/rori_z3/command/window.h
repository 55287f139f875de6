// The joining window: whether devices may join now, and which.
//
//   closed         only rejoins and whitelisted devices
//   normal         for the seconds that were asked, perhaps for one device only
//   long           for an hour, when more than 254 s were asked
//   install code   for the one device that knows the code
//
// The radio closes by itself within 255 s, so it is opened again as long as the
// window lasts. A join keeps the window for another minute, in which interviews
// end. Then GW_EVT_CTL_DEVADD tells all radios to close, this one too.
//
// Call from any thread; no call sleeps. A message to the host goes out under the
// window's lock, so that a late re-opening can't overtake the close.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <span>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// Opens, or closes without `enable` or seconds. -1: not sent, or the layer has
// not started; nothing changes then.
int rori_z3_PermitJoin(uint8_t type, bool enable, uint32_t seconds);
bool rori_z3_permit_is_open();
void rori_z3_permit_end();  // before its time, for all radios
// Closes a radio that an earlier run of the program has left open.
void rori_z3_permit_sync();

// Only this device; others that join are sent away at the close. -2: no id.
int rori_z3_add_dev_with_whitelist(std::string_view dev_id, int timeout_s);
int rori_z3_install_code_join(const Z3_INSTALL_CODE_S& join);

// The requests {"mac":ID,"time":60} and, with "installCode" of 36 digits, the same
// for an install code; the installer has it under "data". -9: a member is missing.
constexpr int OPRT_Z3_BAD_FIELD = -9;
int rori_z3_add_dev_with_mac_handle(const cJSON* request);
int rori_z3_install_code_handle(const cJSON* request);
int rori_z3_install_code_engr_handle(std::string_view json);
int rori_z3_hex_str_to_bin(std::string_view text, std::span<uint8_t> out);  // -2: doesn't fit

// --- for the joins

bool rori_z3_dev_is_known(std::string_view dev_id);  // in the registry, or a user device
// False: the window is for another device, and this one is noted.
bool rori_z3_permit_admits(std::string_view dev_id);
void rori_z3_join_count_reset();  // a device has joined

void rori_z3_permit_stat_recv(uint16_t seconds);  // a device asks to open or close
