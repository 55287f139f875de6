// The type code by which the cloud chooses the bridge file of a Zigbee device.
//
//   uddd bits 0-16    what kind of device it is
//   uddd2 bits 0-3    the class of a light, or the gangs of a switch
//
// The device layer has the second word filled in at the join, see rori_z3/needs/translation.h.
// Call from any thread. Results: 0, -1, or the registry's.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw_cntl/dev_if.h"

int gw_zigbee_bridge_cbs_init();  // registers the last two with the engine

// -1: its kind needs the gangs, which are not known yet; `code` is then the kind.
int gw_zigbee_bridge_dev_type_get(const DEV_IF_S& dev, int32_t& code);
int gw_zigbee_bridge_get_dev_type(std::string_view dev_id, int32_t& code);
// Only a device of the private protocol takes its kind from the cloud.
int gw_zigbee_bridge_set_dev_type(std::string_view dev_id, int32_t code);
