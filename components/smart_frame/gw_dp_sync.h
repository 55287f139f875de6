// DP state sync: fetches values that somebody needs and the gateway hasn't seen
// since its start. Local automation asks for what its conditions watch.
//
//   gw_dp_sync_add(gw_id, dev_id, dpid);
//
// Values of this gateway's devices come from the cloud, eight devices a request,
// and enter the model as if the devices had reported them. Devices that wait
// two minutes after the start are also asked themselves. Values of other
// gateways' devices come from their gateway over the LAN and go to whoever
// registered for them.
//
// A device that sleeps can't be asked. What it has not told since the start comes from the
// cloud too, once that is there: gw_dp_sync_fill.
//
// Call from any thread; nothing here waits. Callbacks run with no lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

int gw_dp_sync_init();  // the first use does it too

// An empty `gw_id` is this gateway, an empty `dev_id` the gateway itself. -1:
// 32 DPs of the device are waiting already.
int gw_dp_sync_add(std::string_view gw_id, std::string_view dev_id, uint8_t dpid);

// All unknown values of this gateway's device, as far as the cloud has them. They are old,
// so nobody is told of them, and no movement is among them.
int gw_dp_sync_fill(std::string_view dev_id);

// `json` is {"cid":...,"dps":{...}}.
using GW_DP_SYNC_ANSWER_CB = std::function<void(std::string_view gw_id, std::string_view json)>;

// The way to the other gateways. All are required.
struct GW_DP_SYNC_LAN_CBS_S {
    std::function<void(std::string_view gw_id, std::string_view dev_id,
                       std::span<const uint8_t> dpids)>
        query;
    // Called once, with the handler that takes the answers.
    std::function<void(GW_DP_SYNC_ANSWER_CB handler)> reg_answer;
    std::function<int(std::string_view gw_id)> allow;  // not 0: it may be asked now
};
void gw_dp_sync_reg_lan_cbs(const GW_DP_SYNC_LAN_CBS_S& cbs);

// Told of each answer that has values.
void gw_dp_sync_reg_sta_cond_cb(GW_DP_SYNC_ANSWER_CB tell);
