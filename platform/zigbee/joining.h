// The window in which devices may join.
#pragma once

#include "platform/zigbee/zigbee_types.h"

// The link key that the standard gives to every device.
constexpr ZB_KEY ZB_WELL_KNOWN_KEY = {'Z', 'i', 'g', 'B', 'e', 'e', 'A', 'l',
                                      'l', 'i', 'a', 'n', 'c', 'e', '0', '9'};

// From the next tick on, the gateway and all routers permit joining for so long.
// A device also needs a transient link key that is its own.
void zb_network_open(uint16_t seconds);
bool zb_network_opening();  // the event that does so is started

// For 180 s, and for this device alone. ZB_FAILED without a network.
EmberStatus zb_network_open_with_key(const EUI64& eui64, const ZB_KEY& key);

// Once, for at most 254 s. 0 closes, and ends what zb_network_open began.
EmberStatus emberAfPermitJoin(uint8_t seconds, bool broadcast);

// For the rest of the kit. A node whose key failed its verification is sent away.
void zb_on_join(const ZB_JOIN_S& join);
void zb_on_key_status(const EUI64& eui64, uint8_t status);
void zb_joining_forget();
