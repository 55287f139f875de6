// Subscriptions to data points, an older way of coupling devices than mirror.h.
// No program loads or receives any, so nobody ever subscribes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

int subdev_dp_subscribe_ext_reg();  // gives each node its set of rule ids

struct DP_SUBSCRIBER_S {
    std::string dev_id;
    uint8_t dpid = 0;
};
// Who follows this DP. After a failure `list` is as it was; -1: there are no rules.
int gw_subdev_dp_subscribe_get(std::string_view dev_id, uint8_t dpid,
                               std::vector<DP_SUBSCRIBER_S>& list);
