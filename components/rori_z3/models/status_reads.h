// The attributes that make up the state of each kind of device. Pure.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

struct Z3_STATUS_READ_S {
    bool (*applies)(uint32_t uddd);
    uint16_t cluster;
    uint8_t endpoint;
    std::initializer_list<uint16_t> attrs;
};

// Those of its category, in the order of sending. Empty: a category that isn't asked.
std::span<const Z3_STATUS_READ_S> rori_z3_ha_status_reads(uint32_t uddd);
std::span<const Z3_STATUS_READ_S> rori_z3_zll_status_reads(uint32_t uddd);

bool rori_z3_is_qandor_thermostat(uint32_t uddd);  // of a thermostat
