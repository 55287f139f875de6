// Queues that take work off the threads that receive from a radio.
//
// "delay_queue" is a thread of its own: its messages run in the order of posting, and
// their callbacks may wait for what they send, but for nothing else. Call from any thread.
#pragma once

#include <any>
#include <cstdint>
#include <span>

#include "runtime/gw_thread_pool.h"

int normal_queue_init();  // "delay_queue"; later calls do nothing
int gw_msg_queue_slow_init();

// -2 before normal_queue_init; OPRT_MSG_QUEUE_FULL with 1000 messages waiting.
int gw_msg_queue_reg_msgcb(MESSAGE_CB callback, uint16_t& id);
int gw_msg_queue_post_msg(uint16_t id, std::span<const uint8_t> bytes);  // a std::vector<uint8_t>
int gw_msg_queue_post_any(uint16_t id, std::any data);

// "wq_system".
int heart_work_queue_init();
int heart_work_queue_add(WORKQ_CB work);
