// The radio of the gateway's own access point. From any thread.
#pragma once

#include "wifi_provisioning/link/tkl_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"

int rori_wifi_softap_name(WIFI_NETWORK_S& name);    // no password: it is open
void rori_wifi_softap_fill_ip(WIFI_AP_CFG_S& cfg);  // with stations and beacon interval

int ap_netcfg_softap_start();
int ap_netcfg_policy_start();  // first gives up what the radio did before
