// How the tool, and the other gateways of the site, find this one: a broadcast to UDP
// 6667 on the cable and on the access point, at once and then every 5 s. It is sealed
// with the LAN's default key. While ten tools are connected there is none. It goes out on
// the timer thread.
#pragma once

int engr_lan_discovery_start();
