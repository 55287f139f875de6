// The app's requests about the gateway's Wi-Fi networks, through the cloud.
//
//   wifiSecure         agree on a secret (wf_secure.h)
//   wifiInfo           the present network      wifiList           the backups
//   wifiSettingNew     add backups, sealed      wifiSettingBackup  keep only these
//   wifiSwitchNew      move there, sealed       wifiSwitchBackup   move to a backup
//
// A switch is answered at its end, with resCode 1 on the new network or 2 back on the
// old one; 3 refuses it. Requests are handled on the queue "wifi" (link/wifi_state.h).
#pragma once

#include "runtime/json_ptr.h"

constexpr int OPRT_WF_LIMIT = -923;  // an SSID or password is missing or too long

int wf_protect_init();  // from the link's open; requests are served from "dev.run" on

// One request, by its "reqType". -4: not known, or another curve; -9: a member is unfit.
int wf_protect_handle(const cJSON* request);
