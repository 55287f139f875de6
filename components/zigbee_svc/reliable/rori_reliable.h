// Acknowledged exchanges with locks and devices that have an MCU: who gets a frame of
// the private cluster, how a command goes down, and the answers that all devices get.
//
// rori_reliable_cmd_process of rori_z3/needs/acknowledged.h runs on "delay_queue" and never sleeps:
// what sends is left to "z3_work", and its result is then 0. -4: not for this sender;
// -6: no such command. All else: any thread.
#pragma once

#include <cstdint>
#include <span>

#include "gw_cntl/dev_if.h"

// Once, before the SDK starts: to the engine, what a lock answers for is an event.
void rori_reliable_subscribe();

// `request`: the payload that is answered; empty: nobody has asked. Both send, but an
// unasked status is only queued. -1: time or zone are not known yet.
int rori_reliable_sync_time(const DEV_IF_S& dev, std::span<const uint8_t> request = {});
int rori_send_reliable_net_stat(const DEV_IF_S& dev, std::span<const uint8_t> request = {});

void rori_reliable_net_stat_notify_all();  // tells the locks whether the cloud is there
