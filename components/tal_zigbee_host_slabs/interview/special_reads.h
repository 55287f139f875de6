// The interview's last question, for devices that are not known by their names:
// what kind of zone, plug, covering or occupancy sensor is it?
//
// The answer goes into `ucType`, and the device is announced. One that doesn't
// give a usable answer is never announced. Host thread only.
#pragma once

#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/join_table.h"

// Asks, as the first endpoint's device id wants it. True: an answer is awaited.
bool dev_spc_dev_read(TY_Z3_TABLE_TEMP_S& entry);
// Announces the device if nothing is awaited any more. True: it did.
bool dev_spc_done_check(TY_Z3_TABLE_TEMP_S& entry);

// Read Attributes Responses. 0: the interview has used it up; -1 or 1: it has not.
int dev_ias_zone_rsp(const TY_APS_FRAME_S& frame);
int dev_socket_rsp(const TY_APS_FRAME_S& frame);
int dev_cover_rsp(const TY_APS_FRAME_S& frame);
int dev_occupancy_rsp(const TY_APS_FRAME_S& frame);
