// The kit's device and zone tables on their way to and from the host's files.
//
// Without its operate callback, a save or a load does nothing. Host loop only.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/zigbee/device_table.h"
#include "platform/zigbee/ias_zone.h"

inline void deviceTableAlloc() {  // else at its first use
    zb_device_table();
}

// The entries in use.
std::vector<TAL_ZG_DEVICE_TABLE_S> deviceTableToRecords();
std::vector<TAL_ZG_IAS_TABLE_S> iasZoneTableToRecords();

// Call it after writing into an entry. It does nothing while the stored fields
// are as they were last saved or loaded.
void deviceTableSave();
void deviceTableLoad();
void iasZoneTableSave();
void iasZoneTableLoad();

// In 10 s this new sensor is told once more where to enrol: it may have missed that, or our
// answer, and would never notify.
void iasZoneInviteAgain(const EUI64& eui64);

// The kit's hooks `network_down` and `node_state`. A network that is gone takes
// the devices along, unless the keep-table flag is set.
void deviceTableNetworkDown(EmberStatus status);
void deviceTableUpdateState(uint16_t node, uint8_t state);
