// What the gateway's core wants of Zigbee devices, and what its events mean for them.
//
// All runs in the caller's or the publisher's thread, and may pause as the device
// layer's senders do. A reset waits until the host has done its share, because the
// program ends right afterwards.
#pragma once

#include "svc_gw_base/protocol_mgr.h"

ZIGBEE_CBS_S zigbee_cbs();

// A reset to the factory state is heard from its first moment, so before the device OS starts.
void zigbee_reset_subscribe();
// A power cut has ended one: the devices are still sent away, before another network is formed.
void zigbee_reset_resume();

// The gateway's events, and the radio's address for a replacement. Once.
void zigbee_callbacks_subscribe();
