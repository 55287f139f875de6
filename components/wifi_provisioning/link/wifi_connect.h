// Brings the station onto the configured network and keeps it there.
//
// A monitor counts the seconds without a router ("local"), and those with a router
// but neither cloud nor phone ("cloud"). It connects anew after 60 of the first
// kind (10 after a fast connect) or 300 of the second, unless a hook has acted.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

// From any thread.
int rori_wifi_connect_start();  // for the link's open: connects if there is a network
int rori_wifi_connect_queue();

// From any thread. Starts the activation; without a token, the return to the home
// that the gateway had before its last reset. Always 0.
int rori_wifi_link_activate(std::string_view token);

void netlink_monitor_enable();
void netlink_monitor_disable();

// Asked each second offline. 0: it has acted, and the counting begins anew.
using WIFI_OFFLINE_HOOK = std::function<int(uint32_t local_s, uint32_t cloud_s)>;
constexpr int OPRT_WIFI_HOOKS_FULL = -22;
int rori_wifi_connect_reg_offline_hook(WIFI_OFFLINE_HOOK hook);  // two places
// Whether it is time to act, for a hook that waits `period_s` for the router.
bool wifi_offline_is_due(uint32_t local_s, uint32_t cloud_s, uint32_t period_s);

int rori_wifi_connect_prepare();  // leaves the present network
int rori_wifi_reconnect();
bool rori_wifi_station_ready();

// The fast-connect record is stored once the cloud is reached. It is a secret.
void rori_wifi_fast_connect_update_start();
int ws_db_connect_ap_info_v2_write(const std::string& record);
int ws_db_connect_ap_info_read(std::string& record);
