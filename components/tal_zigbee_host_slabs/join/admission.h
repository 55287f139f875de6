// Admission: a device has shown itself. Is it new, back again, joining anew after
// a reset, or a stranger to be sent away?
//
// The decision goes to the report callbacks. Host thread only.
#pragma once

#include <cstdint>

#include "platform/zigbee/zigbee_types.h"

enum class JOIN_EVENT_E {
    trust_center,  // a rejoin; a first join is followed by an announcement
    announcement,
    network_address,   // responses, to our search for a device
    ieee_address,      // and to our question who a node is
    long_permit_join,  // one of the others, after its wait in long_permit_join.h
};
void NewDeviceJoinHandler(uint16_t node_id, const EUI64& eui64, uint8_t lqi, JOIN_EVENT_E event);

// A command has come. In an open network that is enough of a device that is in the network and
// not in the home: a sleeper answers no search.
void admission_hear(uint16_t node_id, const EUI64& eui64, uint8_t lqi);

// Whether another device has this node id. A parent still answers with it for a child that
// has gone.
bool admission_is_taken(uint16_t node_id, const EUI64& eui64);

// Who was deleted while out of reach is sent away whenever it is heard. False: it was not.
bool admission_send_away_again(uint16_t node_id, const EUI64& eui64);

void emberAfTrustCenterJoinCallback(const ZB_JOIN_S& join);
// Hands each ZDO message to whom it concerns. One that is cut off is dropped.
void ZDOMessageReceived(const ZB_MESSAGE_S& message);
