// The operate callbacks: how the layer over the radio reaches the host's files,
// and asks the gateway for a reboot or a hard reset of the radio.
#pragma once

#include "tal_zigbee_host_slabs/files/host_paths.h"

int rori_gw_host_operate_init();  // registers them; host thread only
// Sets the paths of the host's files, and registers them. Host thread only.
int rori_gw_host_set_path(const HOST_DIR_CFG_S& cfg);
