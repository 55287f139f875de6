// Source routes: over which relays a node is reached, as its route records tell.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "platform/zigbee/zigbee_types.h"

constexpr size_t ZB_SOURCE_ROUTES_MAX = 250;  // then the oldest entry is replaced
constexpr uint8_t ZB_NO_ROUTE_INDEX = 255;

struct ZB_SOURCE_ROUTE_S {
    uint16_t node = ZB_NO_NODE;
    uint8_t closer = ZB_NO_ROUTE_INDEX;  // the entry of the next node towards us
};

uint8_t zb_source_route_table_size();                                        // entries in use
EmberStatus zb_source_route_entry(uint8_t index, ZB_SOURCE_ROUTE_S& entry);  // beyond: 2

// Relays stand nearest to the node first. None: a neighbour, or no route is known.
void zb_source_route_record(uint16_t node, std::span<const uint16_t> relays);
std::vector<uint16_t> zb_source_route(uint16_t node);
void zb_source_routes_clear();
