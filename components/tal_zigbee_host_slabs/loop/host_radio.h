// The host's care for the radio itself: transmit power, CCA threshold, the radio
// test, and the looks at its buffers and its version. Host thread only.
#pragma once

#include <cstdint>

#include "tal_zigbee_host_slabs/host_message.h"

// Is set again after each reset of the radio. False: refused, and not kept.
bool host_radio_set_power(int8_t power_dbm);
int8_t host_tx_power_get();  // 0: none was set

// How much noise still counts as a free channel: grade 0, the least, to 4.
void rori_gw_host_set_cca(uint8_t grade);
void rori_gw_host_set_cca_on_form(uint8_t grade, uint16_t ncp_code);

// Sends a packet each 100 ms, and after the last the number of those received.
void host_radio_test(const Z3_RF_TEST_S& test);

// --- for the loop

void host_radio_step();
int64_t host_radio_due_ms();
