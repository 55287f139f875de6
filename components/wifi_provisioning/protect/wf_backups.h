// Up to three backup networks, the record "wf_pt", and the search for one of them
// when the gateway has lost its router. On the queue "wifi" (link/wifi_state.h).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "wifi_provisioning/link/tkl_wifi.h"
#include "wifi_provisioning/link/wifi_switch.h"

constexpr size_t WF_BACKUPS_MAX = 3;
constexpr char WF_BACKUPS_KEY[] = "wf_pt";
using WF_BACKUPS = std::vector<WIFI_NETWORK_S>;  // the newest first

void wf_backups_load();
WF_BACKUPS wf_backups_get();
int wf_backups_save(WF_BACKUPS backups);  // they count only when they are stored

// At the front of a copy, unless it is there or has no SSID. The oldest one makes room.
void wf_backups_add(WF_BACKUPS& backups, const WIFI_NETWORK_S& network);

// The 32 bytes by which the app names a network without its password.
std::string wf_backups_hash(const WIFI_NETWORK_S& network);

// Configures a backup as the network, if there is none.
void wf_backups_start_directly(const WIFI_NETWORK_S& backup);

// The station is on `network`: it becomes the configured one, and that one a backup.
int wf_backups_commit(const WIFI_NETWORK_S& network);
// Runs a switch. When it fails, the station goes back to the configured network.
int wf_backups_switch(bool is_requested, std::vector<WIFI_TRY_S> tries);

// Those that the scan has found: the configured SSID first, then by their signal.
WF_BACKUPS wf_backups_candidates(const std::vector<WIFI_AP_S>& scan);
int wf_backups_on_offline(uint32_t local_s, uint32_t cloud_s);  // a WIFI_OFFLINE_HOOK
