// Every ZCL and ZDO frame on its way to the radio: finding the node, and the header.
//
// A frame is dropped while the network is being restored and while its device is
// rejoining. A congested radio pauses the device layer's messages, and what it has
// refused to send to many waits for room (late_frames.h); nothing else is queued or
// repeated here. One without a network starts the restore (host_network.h). Host
// thread only.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// A TY_APS_FRAME_S of the device layer. 0: handed to the radio, or dropped during a
// recovery; 2: unknown cmdType; 255: refused.
int slabs_cmd_aps_handle(std::span<const uint8_t> payload);

// For read_answers.h: the frame's number, or none if the radio refuses it.
std::optional<uint8_t> host_read_rest(const TY_APS_FRAME_S& read);

void host_late_frames_step();  // sends one that waits, if the radio has room
int64_t host_late_frames_due_ms();

// `out` is what the radio gets: addressed, with the ZCL header in `data`.
// 0; 254: unknown cmdType; 255: no such node.
int rori_gw_host_aps_frame_decode(const TY_APS_FRAME_S& frame, TY_APS_FRAME_S& out);

// For the interview, which knows the node. The result is the radio's status.
int rori_gw_host_zcl_read_attr_send(const EUI64& eui64, uint8_t endpoint, uint16_t node_id,
                                    uint16_t cluster_id, std::span<const uint16_t> attributes);
// Only type 0x20, else 1. Sent without retries. `seq` gets the frame's number.
int rori_gw_host_zcl_write_attr_send(const EUI64& eui64, uint8_t endpoint, uint16_t node_id,
                                     uint16_t cluster_id, uint16_t attribute, uint8_t type,
                                     uint8_t value, uint8_t* seq = nullptr);
int rori_gw_host_zcl_report_cfg_send(std::string_view id, uint8_t endpoint, uint16_t node_id,
                                     uint16_t cluster_id, std::span<const uint8_t> records);
