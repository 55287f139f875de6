// Writes the "dps" object of a command, in the device's own terms: {"1":true,"2":"white"}. Pure.
//
// Each DP stands there once, with the last value that it was given.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_ctrl_center/mirror/schemas.h"

constexpr int OPRT_CTRL_NO_VALID_DP = -944;  // nothing is left to send
constexpr int OPRT_CTRL_DP_TYPE_DIFFERS = -945;

// Of standard DPs, with those that are related to them. `alternative`: an entry without a
// strategy for commands takes that for reports. The strategies see `dev`, which may be null.
// -2: no code is the product's, or a value isn't of its type; -1: a DP that has no such values.
int rori_ctrl_dp_composition(const RORI_CTRL_PROD_STD_S& prod,
                             std::span<const TY_CTRL_STD_DP_S> dps, bool alternative,
                             std::string& json, const RORI_DEV_DATA_S* dev = nullptr);
// Of the device's own DPs; those that the schema lacks are left out.
int rori_ctrl_dp_schema_composition(const TY_CTRL_SCHEMA_S& schema,
                                    std::span<const TY_CTRL_CUSTOM_DP_S> dps, std::string& json);

// Some DPs work only with others, as a colour does with the lamp's mode: their strategy then
// names all of them, with the values of the others. -2: a DP would be lost.
int rori_ctrl_dp_relation_expand(const RORI_CTRL_PROD_STD_S& prod,
                                 std::span<const TY_CTRL_STD_DP_S> dps,
                                 std::vector<TY_CTRL_STD_DP_S>& expanded);
// The value that such a strategy gives to one DP. -8: none.
int rori_ctrl_dp_strategy_value_get(const std::string& dp_code, TY_CTRL_PROP_TP type,
                                    std::string_view fun_strategy, TY_CTRL_DP_VALUE& dp_value);
