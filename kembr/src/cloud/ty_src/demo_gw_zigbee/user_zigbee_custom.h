// A Zigbee device that the panel drives itself, past the device layer: a switch of
// up to six gangs, whose data point N is the on/off state of its endpoint N.
//
// It is bound under the product key "rori"."zigbee"."custom_pid" of the
// configuration; without one, none is. An example to build on: no real device has
// the maker and model that it asks for.
#pragma once

#include "rori_z3/hooks/user_devices.h"
#include "svc_gw_base/protocol_mgr.h"

int user_zigbee_custom_init();  // before user_zigbee_svc_init

// What it registers.
TY_Z3_CUSTOM_DEV_CBS_S user_zigbee_custom_radio_cbs();
GW_USER_DEV_CBS_S user_zigbee_custom_gateway_cbs();
