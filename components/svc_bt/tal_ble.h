// The GATT adapter: owns the gateway's service, and makes one kind of event of the
// host's two.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "svc_bt/ble_discovery.h"
#include "svc_bt/tkl_ble.h"

constexpr int OPRT_BLE_INIT_FAILED = -28678;
constexpr int OPRT_BLE_CANNOT_NOTIFY = -28689;  // no phone, or its handle is not known yet

// The numbers without a name mean nothing here.
enum TAL_BLE_EVENT_E : uint32_t {
    TAL_BLE_READY = 1,
    TAL_BLE_PHONE_CONNECTED = 4,
    TAL_BLE_DISCOVERED = 5,  // or not: see `result`
    TAL_BLE_DISCONNECTED = 6,
    TAL_BLE_ADV_REPORT = 7,
    TAL_BLE_WRITTEN = 15,
    TAL_BLE_CENTRAL_CONNECTED = 20,
};

// The host's event under that number; `central` is what is known of the central's peer.
using TAL_BLE_EVENT_CB =
    std::function<void(const BLE_EVENT_S& event, const BLE_CENTRAL_S& central)>;

constexpr uint32_t TAL_BLE_PERIPHERAL = 1;
constexpr uint32_t TAL_BLE_CENTRAL = 2;
constexpr uint32_t TAL_BLE_BEACON = 4;
int tal_ble_adapter_init(uint32_t roles, TAL_BLE_EVENT_CB tell);
inline int tal_ble_adapter_deinit() {  // the host has no end
    return OPRT_OK;
}

const BLE_SERVICE_S& tal_ble_service();  // with the handles as they are now

int tal_ble_adv_start_req(BLE_ADV_PARAMS_S params);  // on all three channels
int tal_ble_adv_stop_req();
int tal_ble_adv_data_req(BLE_ADV_DATA_S payloads);
int tal_ble_disconnect_req(uint16_t connection);
int tal_ble_notify_req(std::span<const uint8_t> data);
// From any thread. -2 outside 23 to 247.
int tal_ble_client_exchange_mtu_request(uint16_t connection, uint16_t mtu);
