// Where the gateway decides for the kit: which commands it serves, who may join
// and who may fetch firmware, and when failed sends mean a sick radio.
//
// Host loop only.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/zigbee/zigbee_types.h"

// The kit's hooks `cluster_command`, `ota_command`, `mfglib_rx` and `send_done`.
uint8_t clusterSpecificCommandDispatch(ZB_COMMAND_S& command);
bool commandParse(ZB_COMMAND_S& command);
void mfglibTestRxCallback(uint8_t lqi, int8_t rssi, ZB_BYTES packet);
void tal_zg_msg_sent_handler(const ZB_SENT_S& sent);

// Lets devices join for so long: those with the well-known key or, in safe mode,
// with the gateway's own. 1 without a network, or without that key.
EmberStatus networkCreatorSecurityOpen(uint16_t seconds);

// The setting "safe_mode_key": 32 hexadecimal digits. Any other text leaves no key, and gives -2.
int host_safe_mode_key_set(std::string_view digits);

void nwkKeyUpdatePeriodicInit();
