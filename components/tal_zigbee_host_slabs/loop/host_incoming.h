// Frames from devices: which of them the device layer gets, and as what.
//
// Default responses, the Time cluster and repeats stay here. Some attributes of
// the Basic cluster become messages of their own. Host thread only.
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// 0: passed on, consumed, dropped or held until its sender is found; -2: too long; -1: the
// send failed.
int rori_z3_CommandReceivedCb(TY_APS_FRAME_S frame);
void host_take_read_answer(TY_APS_FRAME_S answer);  // also those that came as frames
void host_answers_step();  // for answers that come in parts, see read_answers.h
void host_sender_found(const EUI64& eui64, uint16_t node);

// Fills in the EUI-64 of a device that only the interview knows yet. False: the
// sender is unknown, or the gateway itself.
bool host_resolve_sender(TY_APS_FRAME_S& frame);

// Tells the device layer that a device is there: with `kind` 0 as `heard`, else
// as `heard_again`. `drop_history` forgets the sequence numbers that it has used.
int rori_z3_DevOnlineFresh(const EUI64& eui64, bool version_update, uint8_t app_version,
                           bool drop_history, int kind, bool route_refresh, uint8_t lqi);

void rori_gw_host_table_info_del(std::string_view id);  // forgets its sequence numbers

// A device that has just rejoined is sent nothing until it is heard, or for `window_s`.
void rori_gw_host_rejoin_mark(std::string_view id);
void rori_gw_host_rejoin_clear(std::string_view id);
bool rori_gw_host_rejoin_check(std::string_view id, int window_s);  // true: it may be sent to
