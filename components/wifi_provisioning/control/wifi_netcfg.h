// Provisioning control: which ways to hand over a network are offered, and what
// becomes of the network and the token that a phone brings.
//
// A finish takes the network into memory, stops all modes, posts the token and
// connects. Only the activation stores it, so after a wrong password a restart
// offers provisioning again; and a process takes one finish.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "network_link/network_link.h"
#include "storage/gw_records.h"
#include "wifi_provisioning/link/wifi_state.h"

// Registers the ways in which a phone can hand over the Wi-Fi's name and password.
int rori_iot_wifi_netcfg_init(uint8_t wifi_start_mode, GW_WSM stored);

// --- from any thread

constexpr uint32_t WIFI_OPEN_FOR_PROVISIONING = 2;  // among the flags of a link's open

// For the link's open: offers provisioning if `enable` and the state ask for it.
int rori_wifi_netcfg_start(bool enable);
int rori_wifi_netcfg_start_all();
bool rori_wifi_netcfg_is_unprovisioned();

bool wifi_netcfg_token_is_usable(std::string_view token);
// Whether this begins an activation. One that the device OS refuses at once doesn't.
bool wifi_netcfg_is_ended_by(const LINK_ACTIVATE_S& info);
// "netcfg.error": how the attempt to join or to activate went, in the data pointer.
void wifi_netcfg_publish_error(uint8_t code);

// Stores the network and, where the Wi-Fi link is registered, ends provisioning and
// joins it. -2: no SSID, or a text that is too long; else the store's result.
int rori_wifi_netcfg_set_ap(std::string_view ssid, std::string_view passwd = {});

// --- on "wifi"

void rori_wifi_netcfg_stop_all();  // modes and reset timers, for good
void rori_wifi_netcfg_to_idle();   // switches both radios off

// `type` is a NETCFG_TYPE_E. -2, and nothing changes: there was a finish before, or
// SSID or token are unfit. Over Bluetooth it may be a second one, and lack the token.
int ap_nw_cfg_proc(const WIFI_CREDENTIALS_S& credentials, uint32_t type);
int rori_wifi_netcfg_ez_finish(const WIFI_CREDENTIALS_S& credentials, uint32_t type);
int rori_wifi_netcfg_ble_finish(const WIFI_CREDENTIALS_S& credentials, uint32_t type);
int gw_nw_cfg_fin_proc(uint8_t nc_tp, const WIFI_CREDENTIALS_S& credentials);  // what they share

// Notes in the log sequence by which mode the network came that can't be joined.
void wifi_netcfg_log_failure(uint8_t error);
