// The descriptor word that a device's endpoints and clusters stand for. Pure.
#pragma once

#include <cstdint>

#include "tal_zigbee_host_slabs/z3_dev_if.h"

// -1: no endpoint that we know. `uddd` then holds the category, if that was found.
int rori_uddd_build(const TY_Z3_DEV_IF_S& dev, uint32_t& uddd);

// Light Link gives some device ids another meaning. -1: no such device.
int rori_z3_devid_category(uint16_t profile, uint16_t devid, uint8_t& category);

// The family of one maker, whose devices need frames of their own.
bool rori_z3_is_qandor_dev(uint32_t uddd);
