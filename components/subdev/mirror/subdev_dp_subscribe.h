// Subscriptions to data points, an older way of coupling devices than mirror.h. No
// program calls subdev_dp_subscribe_rule_init, so in them nobody ever subscribes.
//
// The cloud sends the rules as the request "device_bind". Each is kept under the id
// of its source, and goes at the first lookup that finds the source gone:
//
//   {"from_dev_id":["a"],"to_dev_id":["b"],
//    "dp_mapping":[{"from":"1","to":"2","type":2}],"index":"a"}
//
// The types are those of mirror_rule.h. Call from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/json_ptr.h"
#include "runtime/uni_time.h"

int subdev_dp_subscribe_ext_reg();  // claims its slot at the nodes
inline int subdev_dp_subscribe_init() {
    return subdev_dp_subscribe_ext_reg();
}

// After gw_subdev_init; 0 at once after a success. `changed`, which may be empty, gets
// each new rule on "mqc".
using DP_SUBSCRIBE_RULE_CB = std::function<void(const cJSON* rule)>;
int subdev_dp_subscribe_rule_init(DP_SUBSCRIBE_RULE_CB changed);

struct DP_SUBSCRIBER_S {
    std::string dev_id;
    uint8_t dpid = 0;
    uint8_t type = 0;
    TIME_S last_use = 0;  // of the mapping, before this lookup
};
// Who follows this DP. After a failure `list` is as it was; -1: nobody does.
int gw_subdev_dp_subscribe_get(std::string_view dev_id, uint8_t dpid,
                               std::vector<DP_SUBSCRIBER_S>& list);
inline int subdev_dp_subscribe_get_sync_dev_list(std::string_view dev_id, uint8_t dpid,
                                                 std::vector<DP_SUBSCRIBER_S>& list) {
    return gw_subdev_dp_subscribe_get(dev_id, dpid, list);
}

// The array of the rules that it takes part in. -1: there are none.
int subdev_dp_subscribe_get_rule_map(std::string_view dev_id, JSON_PTR& rule_map);
