// From a device's data points (DPs) to its entries and their state.
//
// One table of rows serves the first reading and each later report. Thermostats go by their
// own DP ids, all others by standard codes. Nothing here has state.
#pragma once

#include <optional>
#include <span>

#include "home_control/dev_dp.h"
#include "kembr/src/cloud/kembr/hmi_records.h"

namespace app {

// A standard DP or a custom one, as the rows look at it.
struct HmiDp {
    explicit HmiDp(const RORI_HOME_CTRL_DP_S& dp);
    explicit HmiDp(const RORI_HOME_CTRL_CUSTOM_DP_S& dp);
    bool is_custom() const { return code.empty(); }

    std::string code;
    uint32_t id = 0;
    TY_CTRL_PROP_TP type;
    int32_t number = 0;  // also a bool's
    std::string text;
};

// The entries with their values, called by the device's name. `slots`: its product's roles.
std::vector<HmiDevice> get_devs_info(const RORI_HOME_CTRL_DEV_BRIEF_S& brief, uint32_t slots,
                                     std::span<const HmiDp> dps);
std::vector<HmiDevice> get_wk_devs_info(const RORI_HOME_CTRL_DEV_BRIEF_S& brief, uint32_t slots,
                                        std::span<const HmiDp> dps);

// The user's name for a gang, a track or a channel; empty without one, and for other entries.
std::string hmi_dp_name(const HmiDevice& entry, std::span<const RORI_HOME_CTRL_DP_NAME_S> names);

bool hmi_takes_custom_dp(const HmiDevice& entry, const HmiDp& dp);
// Stores the DP of an entry that takes it, and gives the attribute to tell: NONE for an item
// without any, nothing when the screen isn't told at all.
std::optional<HmiAttr> hmi_apply_dp(HmiDevice& entry, const HmiDp& dp);

// Whether the DP decides which entries there are: a zone's presence, a gang's use for a scene.
bool hmi_dp_shapes_entries(uint32_t slots, const HmiDp& dp);

}  // namespace app
