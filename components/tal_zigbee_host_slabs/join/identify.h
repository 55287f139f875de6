// Identification by the maker's name and the model id alone.
//
// A device that is known by them is announced as soon as its Basic attributes
// are read; all others are left to the device layer, which goes by endpoints. Pure, but
// for the log.
#pragma once

#include <string_view>

#include "tal_zigbee_host_slabs/z3_dev_if.h"

// True: `isFastJoin`, `uddd`, `uddd2`, `pid` and `isOem` are set. Known or not,
// the model id may have been shortened and the power source put right.
bool dev_z3_table_identify(TY_Z3_DEV_IF_S& dev);

// Wall switches without a neutral wire, which call themselves battery devices.
bool fun_is_single_onoff_device(std::string_view model);
