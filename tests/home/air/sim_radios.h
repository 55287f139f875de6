// Simulated radios, for a gateway in a home whose air is laid (air_home.h). Each has a
// thread that runs until the process ends.
#pragma once

// The Wi-Fi port (tkl_wifi.h). All routers of air_routers() lead to the home's bridge:
// joining one gives `wlan0` its address, and the gateway's access point gives `ap0` its own.
// A frame is heard only while the sniffer is on and tuned to its channel.
bool sim_wifi_start();

// A Bluetooth host (ble_host.h) for one phone (phone_ble.h), without central and mesh.
bool sim_ble_host_start();
