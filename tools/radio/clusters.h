// The commands that change a simulated device's attributes: Basic, Identify,
// On/Off, Level, Covering, Colour and the IAS zone. A move takes no time, unless
// the device is slow (step_ms).
#pragma once

#include "tools/radio/zcl.h"

constexpr uint16_t RADIO_BASIC = 0x0000, RADIO_BASIC_VERSION = 0x0001;
constexpr RADIO_ATTR_S RADIO_IDENTIFY_TIME = {0x0003, 0x0000}, RADIO_ON = {0x0006, 0x0000},
                       RADIO_LEVEL = {0x0008, 0x0000}, RADIO_HUE = {0x0300, 0x0000},
                       RADIO_SATURATION = {0x0300, 0x0001}, RADIO_MIREDS = {0x0300, 0x0007},
                       RADIO_ZONE_STATUS = {0x0500, 0x0002}, RADIO_POSITION = {0x0102, 0x0008};

constexpr RADIO_ATTR_S radio_on_endpoint(RADIO_ATTR_S at, uint8_t endpoint) {
    at.endpoint = endpoint;
    return at;
}
RADIO_ATTR_S radio_basic(const RADIO_NODE_S& node, uint16_t id);  // on the endpoint that has it

std::span<const RADIO_CLUSTER_COMMAND_S> cluster_commands();
void cluster_before_read(RADIO_NODE_S& node, RADIO_ATTR_S at);
void cluster_written(RADIO_NODE_S& node, RADIO_ATTR_S at);
// Of a brightness or position. A slow device goes in equal steps, the first one at once.
void cluster_move(RADIO_NODE_S& node, RADIO_ATTR_S at, uint8_t goal, int steps = 4);
// Reported together, because one of them alone is no colour.
void cluster_store_colour(RADIO_NODE_S& node, uint8_t endpoint, uint8_t hue, uint8_t saturation);
void cluster_zone_notify(RADIO_NODE_S& node, uint8_t endpoint);  // if it is enrolled
