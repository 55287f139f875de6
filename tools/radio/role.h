// Devices that hold conversations on the maker's clusters: locks, an MCU, a bridge, a blaster.
//
// A row of the catalogue names its role. The role's commands come before those of
// dp_cluster.h; each payload begins with a number of two bytes, which an answer repeats.
// What a device awaits an answer to, it asks again every few seconds.
#pragma once

#include "tools/radio/zcl.h"

struct RADIO_ROLE_S {
    std::string_view name;
    std::span<const RADIO_CLUSTER_COMMAND_S> commands;
    void (*wake)(RADIO_NODE_S& node) = nullptr;  // it has joined, or got its power back
    int (*press)(RADIO_NODE_S& node, uint8_t button) = nullptr;
};
extern const RADIO_ROLE_S RADIO_LOCK, RADIO_AUTH_LOCK, RADIO_MCU, RADIO_BRIDGE, RADIO_BLASTER;

const RADIO_ROLE_S* role_of(const RADIO_NODE_S& node);  // null: it has none
void role_wake(RADIO_NODE_S& node);

// A frame of the maker's cluster; the MCU sends a long one by block transfer.
void role_send(RADIO_NODE_S& node, uint8_t command, std::span<const uint8_t> payload);
// Runs `ask` now and every 3 s, until it gives false or the timer is started anew.
void role_repeat(RADIO_NODE_S& node, RADIO_TIMER& timer, const std::function<bool()>& ask);

void bridge_lose_child(RADIO_NODE_S& node, uint16_t address);
constexpr uint16_t RADIO_INFRARED_CLUSTER = 0xE004;

// For the devices that serve this cluster.
std::span<const RADIO_CLUSTER_COMMAND_S> block_transfer_commands();
void block_transfer_send(RADIO_NODE_S& node, uint8_t command, std::span<const uint8_t> payload);
constexpr uint16_t RADIO_BLOCK_CLUSTER = 0xED00;
constexpr size_t RADIO_LONG_DP_MAX = 2000;
