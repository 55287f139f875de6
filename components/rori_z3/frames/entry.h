// Where every frame of a device comes in, and who gets it.
//
// In this order: Green Power; the application, for its user devices; whoever
// waits for a group or a scene; a device script; then by cluster the private
// protocol with its encryption and acknowledged commands, the block transfer, or
// the decoders.
//
// Runs on "delay_queue", one frame at a time. No frame is written to the disk.
#pragma once

#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

void rori_z3_dev_data_report(TY_APS_FRAME_S& frame);

// A sign of life, for the heartbeat. Call from any thread.
void rori_z3_dev_heard(std::string_view dev_id);

// A remote has switched a group or called a scene, past the gateway. One member
// reports the new state for all, and the group's rules run.
void rori_z3_grp_scene_trigger(const Z3_GROUP_SCENE_S& command);
// Makes `frame` the report that the command would cause. -1: it isn't on, off or
// a level.
int _z3_cmd_change_to_report_data(TY_APS_FRAME_S& frame, const Z3_GROUP_SCENE_S& command);
