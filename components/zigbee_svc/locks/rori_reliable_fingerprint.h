// Fingerprints that were enrolled elsewhere, on their way from the cloud to a lock.
//
// Tasks come from the cloud's hourly list and from commands. One runs at a time, the
// newest first: its file is fetched and announced (0x50), the lock pulls it in blocks
// (0x51, 0x52) and ends with 0x53, or 45 s of silence do. A task that fails is not
// repeated. Nothing is stored. Call from any thread.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dev_if.h"

int rori_reliable_finger_init();

// `record`: of DP 44. It replaces a waiting task for the same finger. -2: too short;
// -1: 51 tasks are waiting.
int rori_reliable_finger_task_add(std::string_view dev_id, std::span<const uint8_t> record);

// The payloads of 0x51 and 0x53; -2: too short. The first sends its answer.
int rori_reliable_finger_block_data_rep(const DEV_IF_S& dev, std::span<const uint8_t> payload);
int rori_reliable_finger_send_result(const DEV_IF_S& dev, std::span<const uint8_t> payload);
