// DP sync: after a connect, after the network's return and after a failed report,
// sends the cloud all values that it hasn't confirmed.
//
// A device's message holds some 300 characters; what doesn't fit follows two
// seconds later, and so do the values of a device that the cloud doesn't know
// yet. Values on their way are left alone for three such passes.
//
// Sub-devices are reached through operations that their registry registers.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "smart_frame/dp_model.h"

// All are required, and called with no lock held.
struct SF_SUBDEV_OPS_S {
    using VISIT_CB = std::function<void(const std::shared_ptr<DEV_CNTL_S>& dev)>;
    // Shows each sub-device. The visitor only takes note, so the registry may
    // keep its lock meanwhile.
    std::function<void(const VISIT_CB& visit)> traverse;
    std::function<bool(std::string_view dev_id)> is_online;
    std::function<uint32_t(std::string_view dev_id)> retry_interval_ms;  // between commands
    std::function<bool(std::string_view dev_id)> is_bind;
    std::function<APPLIANCE_E(std::string_view dev_id)> appliance;
};
using SUBDEV_ADAPTER_OPS_S = SF_SUBDEV_OPS_S;
using SUBDEV_DP_ADAPTER_OPS_S = SF_SUBDEV_OPS_S;

int sf_reg_subdev_ops(const SF_SUBDEV_OPS_S& ops);  // -2: one is missing
inline int gw_subdev_register_cb(const SF_SUBDEV_OPS_S& ops) {
    return sf_reg_subdev_ops(ops);
}
std::shared_ptr<const SF_SUBDEV_OPS_S> sf_get_subdev_ops();  // null: none yet

// Syncs in 2 s; a second call within this time starts it anew, for 10 s at most.
// Does nothing while the cloud is away: its return starts a sync too.
int sf_start_dp_sync();

// All known values of the device as a message, for a phone that asks for its
// state. Empty when none is known.
std::string sf_pack_local_obj_data(DEV_CNTL_S& dev);

// Appends the current value as a member of a "dps" object, which is empty at first
// and closed by the caller. False: the value has no text. Called with the
// device's mutex held.
bool dp_add_current(const DP_CNTL_S& dp, std::string& dps);

int dp_sync_init();  // by sf_init
