// Reports that a device repeats until the cloud has them, such as who has opened a door.
//
//   {sequence number, time flag, time} and DP records; the same 7 bytes acknowledge it
//
// Number and time name a report. One of the last ten that arrived is only acknowledged
// again. A repeat is ignored while the cloud's answer is awaited or the cloud is away,
// so phones and rules see the event at once, and not with each repeat. To rules, a later
// repeat only tells how things were, even after a restart. So does what a lock dates before the
// home was given its mode: an old opening must not disarm a home that was left since.
//
// Call from any thread; the reports wait for the cloud in a temporary one.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "tal_zigbee_host_slabs/host_message.h"

// Once, before the SDK starts: a device that is paired anew counts from the start.
void rori_reliable_reports_subscribe();

// Doesn't wait. -2: no such frame; else as rori_z3_dp_frame_decode, and then nothing is
// reported or acknowledged.
int rori_reliable_dp_rept_process(const TY_APS_FRAME_S& frame, const DEV_IF_S& dev);

// The device's last ten reports. REPT_CHECK gives -1 for one of them.
enum REPT_MODE_E { REPT_RECORD = 0, REPT_CHECK = 1 };
int gw_encrypt_rept_check(std::string_view dev_id, uint16_t seq, uint32_t time, REPT_MODE_E mode);

int rori_reliable_dp_rept_ack(const DEV_IF_S& dev, std::span<const uint8_t> header);  // sends
