// The maker's cluster 0xEF00, on which a device speaks DPs: records of {id,
// type, length in two bytes, value}, most significant byte first.
//
// Command 0x00 is stored and answered by 0x01, 0x03 by 0x0A with all values; own
// changes go by 0x02. Each is a frame of the device's own, whose number counts
// up. Some makers' names ("_TZ42_") ask for two bytes of sequence in front.
#pragma once

#include "tools/radio/zcl.h"

constexpr size_t RADIO_DP_MAX = RADIO_FRAME_MAX - 9;  // bytes of one value

std::span<const RADIO_CLUSTER_COMMAND_S> dp_cluster_commands();
std::vector<RADIO_SLOT_S*> dp_cluster_values(RADIO_NODE_S& node,
                                             uint8_t endpoint);  // not empty ones
void dp_cluster_put(ByteWriter& out, const RADIO_VALUE_S& dp);
// Stores all records, or none if one is cut off.
std::vector<RADIO_SLOT_S*> dp_cluster_store(RADIO_NODE_S& node, uint8_t endpoint,
                                            std::span<const uint8_t> records);
void dp_cluster_tell(RADIO_NODE_S& node, const std::vector<RADIO_SLOT_S*>& changed);
