// The interview's first question: the Basic cluster, with maker and model.
//
// A maker that is not ours is also asked for attribute 0xFFC0, where devices that
// are sold under another name keep ours. Host thread only.
#pragma once

#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"

// `restart` gives the question all its repeats again.
void z3_telink_ReadBasicInfo(TY_Z3_TABLE_TEMP_S& entry, bool restart);
void read_dev_basic_ffc0(TY_Z3_TABLE_TEMP_S& entry, bool restart);

// With the last answer a device that is known by its names is announced, and the
// discovery of the endpoints begins. Of a device that is not interviewed the
// answer is a sign of life: -1.
int dev_basic_attr_rsp_handle(const TY_APS_FRAME_S& frame);
// Passes on the device's heartbeat time, if the answer holds it.
void dev_basic_time_attr_handle(const TY_APS_FRAME_S& frame);
