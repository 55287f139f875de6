// A connection in which the gateway is the central: it finds the peer's service and
// characteristics, and switches its notifications on.
//
//   connected -> services -> characteristics, of up to three services -> descriptors
//
// On the queue "ble" (tkl_ble.h).
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "svc_bt/ble_host.h"

constexpr int OPRT_BLE_OTHER_CONNECTION = -28672;
constexpr int OPRT_BLE_CONNECT_FAILED = -28680;  // also: lost during the discovery
constexpr int OPRT_BLE_NO_SERVICE = -28686;
constexpr int OPRT_BLE_NO_DESCRIPTOR = -28688;

// The 16 bits by which a UUID is known here; 0xFFFF: none.
uint16_t tal_ble_uuid16_get(const BLE_UUID_S& uuid);

// What is known of the peer. A characteristic's handle is 0 until it is found.
struct BLE_CENTRAL_S {
    struct SERVICE_S {
        uint16_t uuid, first_handle, last_handle;
    };

    uint16_t connection = BLE_NO_HANDLE;
    uint16_t write = 0;
    uint16_t notify = 0;
    uint16_t read = 0;
    uint16_t descriptor = 0;  // once notifications are on
    uint16_t upgrade = 0;
    uint16_t mesh_in = 0;
    uint16_t firmware_version = 0;
    std::vector<SERVICE_S> services = {};  // the first six of those that matter
    bool skips_discovery = false;
    BLE_ADDRESS expected_peer{};  // any other one is disconnected
};

class BleDiscovery final {
public:
    int on_connected(const BLE_EVENT_S& event);  // the result of the connection

    // Both give the result of the discovery when the event has ended it.
    std::optional<int> on_disconnected(const BLE_EVENT_S& event);
    std::optional<int> on_found(const BLE_EVENT_S& event);  // the three GATT events

    const BLE_CENTRAL_S& central() const { return central_; }

private:
    // 0: the next step has been asked for, or there is none.
    int on_services(const BLE_EVENT_S& event);
    int on_characteristics(const BLE_EVENT_S& event);
    int on_descriptors(const BLE_EVENT_S& event);
    bool has(uint16_t service) const;
    int explore(uint16_t service) const;

    BLE_CENTRAL_S central_;
    bool is_running_ = false;
};
