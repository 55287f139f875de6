// Mirroring at work: a device's report, or a command to a group, becomes a command
// to each DP that follows. Values are copied, never scaled; an enum goes by its name.
//
// It runs in the thread of the report, or on "wq_subdev_cmd", and never waits: the
// commands are only queued. One lock covers the numbers of mirror_echo.h and the
// queueing, so commands leave in the order of their numbers. Under it the engine is
// asked for a DP's value, which takes the registry's lock and the device's.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

int mirror_run_init();  // once

struct DP_SYNC_DEST_S {
    uint16_t grp_id = 0;  // 0: a device
    std::vector<uint8_t> dpids;
    std::string id;  // who gets the command; for a group its first member
};
// Who follows this DP of a device, or of a group ("gid_10010"). -1: nobody.
int gw_dp_sync_transfer_target_get(std::string_view dev_id, uint8_t dpid,
                                   std::vector<DP_SYNC_DEST_S>& list);
