// Block transfer: frames too long for the air, to and from devices that can take them so.
//
//   sender                                  receiver
//   notify {id, total, cluster, command} -->
//                                        <-- accepted
//                                        <-- block request {offset}
//   block {offset, bytes, sum}           --> ...
//                                        <-- result
//   its acknowledgement                  -->
//
// A request is sent three times, 3 s apart. What has come in whole is handled as one frame
// of the device. Call from any thread; nothing waits, since all the work is done by the
// thread "rori_packet_trans". What the device layer calls stands in rori_z3/needs/block_transfer.h.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "rori_z3/needs/block_transfer.h"
#include "tal_zigbee_host_slabs/host_message.h"

struct PACKET_SRC_S {
    std::span<const uint8_t> data = {};  // 1 to 2048 bytes, else -1
    std::string path = {};               // or a file
};

// In percent after each block; 100 when the device has it all, -1 when it has failed or
// could not begin. Runs in the transfer's thread; a result that is not 0 is logged.
constexpr int PACKET_FAILED = -1, PACKET_DONE = 100;
using PACKET_PROGRESS_CB =
    std::function<int(std::string_view dev_id, uint16_t packet_id, int progress)>;

// `to` gives device, cluster and command. 0: it is queued. Only a file may have a
// callback, else -2.
int rori_svc_packet_send(const TY_APS_FRAME_S& to, const PACKET_SRC_S& source, uint16_t* packet_id,
                         PACKET_PROGRESS_CB progress);
int rori_svc_packet_cancel(std::string_view dev_id, uint16_t packet_id);  // it ends as failed
