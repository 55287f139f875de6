// For the factory and the repair shop: the radio's test mode, and its tables in the log.
#pragma once

#include <vector>

#include "platform/zigbee/zigbee_types.h"

// --- Test mode. Channel and power are set by the commands of ezsp_commands.h.

// Kept by the hook `mfglib_rx`, which knows the packets that count.
struct ZB_TEST_RECEIVED_S {
    uint16_t count = 0;  // since the last zb_test_start
    uint32_t total = 0;
    uint8_t first_lqi = 0;
    int8_t first_rssi = 0;
    std::vector<uint8_t> first_packet{};
};
ZB_TEST_RECEIVED_S& zb_test_received();

EmberStatus zb_test_start(bool receive);
// -1 unless the packet has 3 to 16 bytes and `count` is not 0; else the first failure, or 0.
int zb_test_send(ZB_BYTES packet, uint16_t count);
EmberStatus zb_test_end();

// --- One line a row, and no keys.

void zb_print_counters();  // and clears them
void zb_print_routes();
void zb_print_source_routes();
void zb_print_neighbors();
void zb_print_children();
void zb_print_bindings();
void zb_print_network();
