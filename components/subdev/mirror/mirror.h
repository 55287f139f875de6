// Mirrored data points: a DP of one device follows that of another.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

int subdev_dp_subscribe_ext_reg();      // before the devices are loaded
int gw_subdev_dp_sync_transfer_init();  // after that

struct DP_SUBSCRIBER_S {
    std::string dev_id;
    uint8_t dpid = 0;
};
// Who follows this DP. After a failure `list` is as it was.
int gw_subdev_dp_subscribe_get(std::string_view dev_id, uint8_t dpid,
                               std::vector<DP_SUBSCRIBER_S>& list);
