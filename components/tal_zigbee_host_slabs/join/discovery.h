// Discovery: asks a device for its endpoints and for each one's clusters, and
// enters them in the device table.
//
// One request goes out every 50 ms, however many devices join, so that their
// answers find room on the air. A question is repeated every 2 s and given up
// after a minute. Nothing of the queue is stored. Host thread only.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/zigbee/zigbee_types.h"

// Begins with the endpoints. -1 for an id that is no device's.
int z3_slabs_DevJoinStandardProcedure(uint16_t node_id, std::string_view dev_id);
void z3_slabs_QueuePurgeEui(const EUI64& eui64);

bool discovery_has_task(const EUI64& eui64);
// The device is being asked under this node id. With `begun`, a first question that
// still waits for its turn, or for its repeat, does not count.
bool discovery_asks(const EUI64& eui64, uint16_t node_id, bool begun);

// A response that is refused, cut off or not asked for changes nothing.
void discovery_active_ep_rsp(const ZB_MESSAGE_S& message);
void discovery_simple_desc_rsp(const ZB_MESSAGE_S& message);
