// What a device's own values mean in standard terms, for reports and for views. Pure.
#pragma once

#include <optional>

#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/products.h"

// The entry's value, by its strategy; without one, the device's own if the types agree.
// `dp` is the entry's DP in `dev`. 0 or the strategy's code.
int ctrl_std_value(const RORI_CTRL_PROD_STD_S& prod, const RORI_CTRL_STD_DP_CFG_S& entry,
                   const RORI_DEV_DATA_S& dev, const TY_CTRL_DEV_DP_S& dp, TY_CTRL_DP_VALUE& value);

// The product's switches that the device has, as bools.
std::vector<const TY_CTRL_DEV_DP_S*> ctrl_switch_dps(const RORI_CTRL_PROD_STD_S& prod,
                                                     const RORI_DEV_DATA_S& dev);
// Whether one of them is on, apart from `but_dp_id`; none when it has no such.
std::optional<bool> __get_dev_switch_stat(const RORI_CTRL_PROD_STD_S& prod,
                                          const RORI_DEV_DATA_S& dev, uint8_t but_dp_id = 0);
