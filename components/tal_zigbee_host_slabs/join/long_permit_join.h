// The long joining window, in which whole rooms join at once and some devices
// several times.
//
// A device that announces itself then waits here. It is admitted when its link
// key is verified, or 20 s after its last announcement, since older devices never
// verify; it is dropped when the exchange fails. Host thread only.
// ncp_start.h declares slabs_host_LPJ_start.
#pragma once

#include <cstdint>

#include "platform/zigbee/zigbee_types.h"

void slabs_host_LPJ_announce_add(uint16_t node_id, const EUI64& eui64, uint8_t lqi);
// -1 for an EUI-64 of no device, OPRT_NOT_FOUND for one that does not wait.
int slabs_host_LPJ_tc_link_key_status(const EUI64& eui64, uint8_t status);
bool slabs_host_LPJ_node_announced(uint16_t node_id);
void slabs_host_LPJ_forget(const EUI64& eui64);  // it has left, or is deleted
