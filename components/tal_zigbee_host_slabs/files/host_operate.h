// The operate callbacks: how the layer over the radio reaches the host's files,
// and asks the gateway for a reboot or a hard reset of the radio.
#pragma once

int rori_gw_host_operate_init();  // registers them; host thread only
