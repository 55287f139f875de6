// Which attributes hold the data points of each kind of device. Pure, but for the log.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct Z3_QUERY_READ_S {
    uint16_t cluster = 0;
    std::vector<uint16_t> attrs;
    uint8_t endpoint = 0;  // 0: the one that carries `dpid`
    uint8_t dpid = 0;
};

// Appends the reads in the order of sending; a DP without an attribute is skipped.
// -4: a kind that can't be asked; -1: a dimmer switch has no such DP, and the reads end
// before it.
int zigbee_ha_dp_query(uint32_t uddd, std::span<const uint8_t> dpids,
                       std::vector<Z3_QUERY_READ_S>& reads);
int zigbee_zll_dp_query(uint32_t uddd, std::vector<Z3_QUERY_READ_S>& reads);
