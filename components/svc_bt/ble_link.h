// The Bluetooth service: a phone nearby finds the gateway, pairs with it, and can hand
// over a Wi-Fi network, set its clock or unbind it (ble_commands.h).
//
// It advertises while the gateway has no cloud, and serves one phone, which has 30 s
// to pair. The gateway counts as bound except while provisioning is offered.
//
// From any thread: the init, the open, and two that are defined here,
// rori_ble_is_connected (smart_frame/needs.h) and rori_ble_service_enable
// (wifi_provisioning/needs.h).
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "smart_frame/needs.h"
#include "svc_bt/ble_adv.h"
#include "svc_bt/ble_frame.h"
#include "wifi_provisioning/needs.h"

int rori_bt_link_init();  // registers the link
int rori_bt_link_open(uint32_t open_flags);
void rori_bt_sdk_close();

// --- the state

enum BLE_CONN_STAT_E : uint32_t {
    BLE_UNBOUND_ALONE = 0,
    BLE_UNBOUND_CONNECTED = 1,
    BLE_BOUND_ALONE = 2,
    BLE_PAIRED = 3,  // or bound and connected
    BLE_CONN_UNKNOWN = 4,
};
BLE_CONN_STAT_E rori_ble_conn_stat_get();
void rori_ble_conn_stat_set(BLE_CONN_STAT_E stat);

bool rori_ble_bound_stat_get();
void rori_ble_bound_stat_set(bool is_bound);
void rori_ble_login_key_update(std::string_view local_key, bool is_bound);
void rori_ble_adv_update();

const BLE_IDENTITY_S& rori_ble_identity();
BLE_KEYS_S& rori_ble_keys();
void rori_ble_phone_is_known();  // it may stay, and is told the network state

// --- commands

// Both return when the frame is out, and give 0 without a phone. The first one chooses
// the mode by the command.
int rori_ble_sdk_send(BLE_COMMAND_S command);
int ble_send_data_to_app(const BLE_COMMAND_S& command);
int rori_ble_send_dev_nw_stat(uint8_t net_stat, bool force);

// Each handler hears every command of the phone, and passes over those of others.
using BT_DATA_CB = void (*)(const BLE_COMMAND_S& command);
constexpr int OPRT_BLE_HANDLERS_FULL = -22;
int rori_bt_sdk_handler_register(BT_DATA_CB on_data);  // ten places
void rori_bt_sdk_handler_free(BT_DATA_CB on_data);
