// What the host tells about devices besides their frames: that they have left or
// were reset, their logs, and how well they are heard.
//
// host_receiver.cpp says in which thread each one runs.
#pragma once

#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// Forgets the device, also in the cloud, for which it waits. -1: unknown.
int rori_z3_dev_leave(std::string_view dev_id);
void rori_z3_dev_leave_handle(const TY_APS_FRAME_S& frame);
// It has left by itself: offline, but still bound.
void rori_z3_user_dev_leave_recv(const Z3_LEFT_S& left);
void rori_z3_leave_sent_recv(const Z3_LEAVE_SENT_S& sent);

void rori_z3_reset_result_recv(const TY_APS_FRAME_S& frame);
void rori_z3_dev_rejoin_recv(const EUI64& eui64);
void rori_z3_log_seq_recv(const Z3_DEVICE_LOG_S& log);

void rori_z3_neighbor_info_recv(const Z3_LINK_QUALITY_S& link);
void rori_z3_route_path_recv(const Z3_ROUTE_S& route);
void rori_z3_route_eui_pkg_recv(const Z3_NODE_LIST_S& package);

// From a diagnostic program; the count of devices is logged every 5 s from then on.
void rori_z3_dev_limit_recv(uint8_t max_devices);
