// The host (ble_host.h) as the gateway's own service uses it, and the queue "ble",
// which owns all state of that service.
//
// The host's events are copied there, so that a request which follows from one doesn't
// wait for the thread that told it. Timers and bus events only post, too. What the
// headers of this folder declare is called on that queue, unless they say otherwise.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "runtime/own_queue.h"
#include "svc_bt/ble_host.h"

OwnQueue& ble_queue();  // from any thread

// The gateway's one GATT service. The handles are learnt from the host's events.
struct BLE_CHARACTERISTIC_S {
    uint16_t uuid = 0;
    uint8_t properties = 0;
    uint8_t permission = 0;
    uint8_t value_bytes = 0;
    uint16_t handle = BLE_NO_HANDLE;
};
struct BLE_SERVICE_S {
    uint16_t uuid = 0;
    uint32_t declaration = 0;
    BLE_CHARACTERISTIC_S written;   // by the phone
    BLE_CHARACTERISTIC_S notified;  // to it
};

int tkl_ble_stack_init(uint8_t roles);  // BLE_ROLE_E, as bits
void tkl_ble_gap_callback_register(BLE_EVENT_CB tell);
void tkl_ble_gatt_callback_register(BLE_EVENT_CB tell);
void tkl_ble_service_register(BLE_SERVICE_S& service);  // it stays the caller's, for good

// Both wait for the host. -2: no data.
int tkl_ble_notify(uint16_t connection, uint16_t handle, std::span<const uint8_t> data);
int tkl_host_bt_gattc_write(uint16_t connection, uint16_t handle, std::span<const uint8_t> data);
