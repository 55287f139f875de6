// What the translation engine knows of other makers' devices.
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/z3_dev_if.h"

// These three only compute: the last runs under the registry's lock.
void gw_zigbee_bridge_light_type_get(const TY_Z3_DEV_IF_S& dev, uint32_t& uddd2);
int gw_zigbee_bridge_set_uddd2_type_join(const TY_Z3_DEV_IF_S& dev, uint32_t uddd, uint32_t& uddd2);
int gw_zigbee_bridge_set_uddd2_type(const TY_Z3_DEV_IF_S& dev, uint32_t uddd, uint32_t& uddd2);
int gw_zigbee_bridge_bind_trans_file(std::string_view dev_id);  // may ask the cloud
