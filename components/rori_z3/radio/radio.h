// The radio's side of the network: channel, power, routes.
//
// Call from any thread that may sleep; results as in host_link.h, unless noted.
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

constexpr bool rori_z3_is_channel(int64_t number) {
    return number >= 11 && number <= 26;
}

// --- a new network, without the devices of the old one

// -1 within 7 s of the last call, unless the host has answered that one.
int rori_z3_set_channel_limited(uint8_t channel);
void rori_z3_channel_guard_set(bool is_free);
int rori_z3_net_create_random();

// --- the channel of this network

int rori_z3_set_channel(uint8_t channel);   // -2: not 11 to 26
int rori_z3_get_channel(uint8_t& channel);  // as the host told it last, 0 before
int __z3_SetRadioChannel(uint8_t channel, uint32_t delay_ms);
int __z3_GetRadioChannel(uint32_t delay_ms);

// Tells the cloud, and waits for it. -1: not 11 to 26.
constexpr int OPRT_Z3_NO_INTERNET = -607;
int rori_z3_channel_post(uint8_t channel);
// Has that done in a second, and again until it works. Doesn't wait.
void rori_z3_gw_info_post_start();

// --- power, -70 to 20 dBm; -1 for another

int rori_z3_set_tx_power(int dbm);
int rori_z3_set_force_tx_power(int dbm);  // 0: back to the country's
void rori_z3_set_tx_power_by_country();   // or the forced one; doesn't wait

// --- routes; -4 while the gateway is not activated, or devices may join

int rori_z3_GetZ3RouteTable(std::string_view dev_id, uint16_t mode);  // Z3_ROUTE_*; -2: no id
int rori_z3_GetZ3RouteTableNodesEui64Info();

void rori_z3_scan_result_handle(const Z3_SCAN_S& scan);  // the host's message
