// A scan of the channels: collects the networks that were heard and each
// channel's energy, and hands all to the device layer at the end. Host thread only.
#pragma once

#include <cstdint>

void rori_host_network_scan_start(uint32_t channel_mask);  // nothing while one runs

// Report callbacks. An energy result has PAN id 0xFFFF and LQI 255.
void rori_host_network_scan_cb(uint16_t pan_id, uint8_t channel, int8_t rssi, uint8_t lqi);
void rori_host_network_scan_status(uint8_t status);
