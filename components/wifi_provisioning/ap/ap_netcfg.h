// AP provisioning: the gateway opens an access point, announces itself there once a
// second, and a phone that has joined sends the credentials (ap_server.h).
//
// Beside EZ the radio hops, and comes back after each hop to send a beacon. The first
// phone that asks for this access point ends the hopping for good.
#pragma once

#include <cstdint>

#include "wifi_provisioning/modes/netcfg_module.h"

int ap_netcfg_register(uint8_t wifi_start_mode);

// What the registry calls. A board whose access point has no address opens no port: -6.
int ap_netcfg_start(NETCFG_FINISH_CB finish, uint32_t type);
int ap_netcfg_stop(uint32_t type);
