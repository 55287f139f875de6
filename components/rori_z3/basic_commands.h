// Commands that every device takes and that change nothing in it: read, show itself,
// wake up.
//
// All of them sleep and give the result of their send, see host_link.h.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "tal_zigbee_host_slabs/host_message.h"

// Always to the one device of `to`. Its `queryFlag` adds an attribute that nobody
// has, whose refusal tells the decoders who has asked.
constexpr uint16_t Z3_ATTR_GATEWAY_QUERY = 0xFEFE;
constexpr uint16_t Z3_ATTR_CLOUD_QUERY = 0xFEFD;
int rori_z3_read_attrs(uint16_t cluster, uint8_t endpoint, std::vector<uint16_t> attrs,
                       const TY_APS_FRAME_S& to);

constexpr uint8_t Z3_IDENTIFY_SWITCH = 0;  // without end; time 0 stops it
constexpr uint8_t Z3_IDENTIFY_TIMED = 1;   // time 0 means 3 s
int rori_z3_identify(uint8_t endpoint, uint8_t type, uint16_t time_s, const TY_APS_FRAME_S& to);

int rori_z3_dev_wakeup(std::string_view dev_id);  // -2: no device id
