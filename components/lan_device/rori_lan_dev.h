// The Wi-Fi devices of the home, as the panels of a cluster reach them on the LAN.
#pragma once

int rori_lan_dev_init();  // by the gateway manager, after the cluster has started
