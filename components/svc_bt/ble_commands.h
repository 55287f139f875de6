// What the commands of a phone mean (BLE_CMD_E in ble_frame.h).
//
//   device information, pairing   always; answered in the mode of the request
//   network configuration         while provisioning is offered: "netcfg.data" takes it to
//                                 the Wi-Fi link, and "netcfg.error" brings the results
//   unbinding, time               once paired
//
// On the queue "ble" (tkl_ble.h).
#pragma once

#include "svc_bt/ble_frame.h"

int rori_ble_cmd_dispatch(const BLE_COMMAND_S& command);  // the first two; 0 for all others

// Provisioning, during which the gateway shows itself as unbound.
int bt_netcfg_start();
void bt_netcfg_stop();

// Unbinding and time.
int bt_dp_init();
void bt_dp_uninit();

int ble_time_req();  // of a member of a home that has no cloud to ask
void bt_set_time(const BLE_COMMAND_S& command);
