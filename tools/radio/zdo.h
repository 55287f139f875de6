// What a simulated device answers on endpoint 0: addresses, descriptors,
// bindings, its neighbours, and the request to leave.
#pragma once

#include "tools/radio/device.h"

void radio_zdo_receive(RADIO_NODE_S& node, const RADIO_FRAME_S& frame);
