// What the service needs of Bluetooth: advertising, and one phone to talk to. On the
// queue "ble" (tkl_ble.h).
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "svc_bt/ble_host.h"

enum BT_EVENT_E { BT_DISCONNECTED = 0, BT_CONNECTED = 1, BT_DATA = 2, BT_READY = 3 };
using BT_EVENT_CB = std::function<void(BT_EVENT_E event, std::span<const uint8_t> data)>;

int bt_port_init(uint32_t roles, BT_EVENT_CB tell);
int bt_port_deinit();

int bt_port_adv_start();
int bt_port_adv_stop();
int bt_port_adv_update(BLE_ADV_DATA_S payloads);  // and starts it

int rori_hal_bt_send(std::span<const uint8_t> data);  // one notification
int bt_port_disconnect();                             // 0 also without a phone
