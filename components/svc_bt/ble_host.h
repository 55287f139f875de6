// The boundary to a Bluetooth host, which runs beside the core and drives the
// controller. This system has none of its own.
//
//   the core: request -> queue -> the host: ble_host_take ... rori_ble_mid_sync_done
//   the core: registered callbacks <- the host: ble_host_tell_*
//
// A synchronous request waits without limit, so never make one from a callback of
// the host. Call from any thread.
//
// The requests of the mesh (subdev/needs.h) are defined here too.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "subdev/needs.h"

using BLE_BYTES = std::vector<uint8_t>;
using BLE_ADDRESS = std::array<uint8_t, 6>;
constexpr uint16_t BLE_NO_HANDLE = 0xFFFF;

// --- parameters of requests and events

struct BLE_ADV_PARAMS_S {
    uint8_t type = 0;
    uint8_t direct_address_type = 0;
    BLE_ADDRESS direct_address{};
    uint16_t interval_min = 0;  // in units of 0.625 ms
    uint16_t interval_max = 0;
    uint8_t channel_map = 0;
};

struct BLE_ADV_DATA_S {
    BLE_BYTES advertising;
    BLE_BYTES scan_response;
};

enum BLE_ROLE_E : uint8_t { BLE_PERIPHERAL = 1, BLE_CENTRAL = 2 };  // the gateway's
struct BLE_PEER_S {
    uint8_t role = 0;
    BLE_ADDRESS address{};  // of a connection
    uint8_t reason = 0;     // of its end
};

struct BLE_ADV_REPORT_S {
    uint32_t address_type = 0;
    uint8_t kind = 0;
    BLE_ADDRESS address{};
    int8_t rssi = 0;
    BLE_BYTES data;
};

enum BLE_UUID_TYPE_E : uint32_t { BLE_UUID_16 = 0, BLE_UUID_32 = 1, BLE_UUID_128 = 2 };
struct BLE_UUID_S {
    uint32_t type = BLE_UUID_16;
    std::array<uint8_t, 16> value{};  // low byte first
};
struct BLE_ATTRIBUTE_S {
    BLE_UUID_S uuid;
    uint16_t handle = 0;
    uint16_t end_handle = 0;  // of a service
};
using BLE_ATTRIBUTES = std::vector<BLE_ATTRIBUTE_S>;

struct BLE_VALUE_S {
    uint16_t handle = 0;  // of the characteristic
    BLE_BYTES data;
};

using BLE_NUMBERS = std::array<uint32_t, 4>;  // for whatever has only a few of them

using BLE_PARAMS = std::variant<BLE_NUMBERS, BLE_ADV_PARAMS_S, BLE_ADV_DATA_S, BLE_PEER_S,
                                BLE_ADV_REPORT_S, BLE_ATTRIBUTES, BLE_VALUE_S, MESH_HOST_REQ_S>;
template <class T>
T ble_params_as(const BLE_PARAMS& params) {  // empty when they are of another kind
    const T* held = std::get_if<T>(&params);
    return held ? *held : T{};
}

// --- requests

enum BLE_REQUEST_E : uint16_t {
    BLE_REQ_EARLY = 3,                 // means nothing here, but may come before the host is ready
    BLE_REQ_ADV_START = 0x1001,        // BLE_ADV_PARAMS_S
    BLE_REQ_ADV_STOP = 0x1002,         //
    BLE_REQ_ADV_DATA = 0x1003,         // BLE_ADV_DATA_S
    BLE_REQ_DISCONNECT = 0x1006,       // reason
    BLE_REQ_NOTIFY = 0x1008,           // BLE_VALUE_S
    BLE_REQ_SERVICES = 0x1009,         //
    BLE_REQ_CHARACTERISTICS = 0x100A,  // first and last handle
    BLE_REQ_DESCRIPTORS = 0x100B,      // the same
    BLE_REQ_MTU = 0x100D,              // the MTU
    BLE_REQ_WRITE = 0x100E,            // BLE_VALUE_S
    BLE_REQ_MESH_VENDOR = 0x2004,      // MESH_HOST_REQ_S
    BLE_REQ_MESH_CONFIG = 0x2005,      // the same
    BLE_REQ_MESH_TRANSMISSION = 0x2008,  // two bytes
};

struct BLE_REQUEST_S {
    uint16_t code = 0;
    uint16_t connection = BLE_NO_HANDLE;
    BLE_PARAMS params = {};
    std::function<void(int result, std::span<const uint8_t> response)> done = {};  // may be none
};

constexpr int OPRT_BLE_HOST_NOT_READY = MESH_HOST_NOT_READY;

// The host's result. A response that fits is copied, and `response` shrinks to it.
int rori_ble_mid_sync_req(BLE_REQUEST_S request, std::span<uint8_t>* response = nullptr);
// Until the host is ready, only advertising is kept for it; all else is dropped with 0.
int rori_ble_mid_async_req(BLE_REQUEST_S request);

int rori_bt_ez_queue_push(BLE_REQUEST_S request);  // -1: 1000 are waiting
size_t rori_bt_ez_queue_count();

// --- events

// The numbers without a name are passed on, and mean nothing here.
enum BLE_GAP_EVENT_E : uint32_t {
    BLE_GAP_READY = 1,
    BLE_GAP_CONNECTED = 4,     // BLE_PEER_S
    BLE_GAP_DISCONNECTED = 5,  // the same
    BLE_GAP_ADV_REPORT = 7,    // BLE_ADV_REPORT_S
};
enum BLE_GATT_EVENT_E : uint32_t {
    BLE_GATT_SERVICES = 3,         // BLE_ATTRIBUTES
    BLE_GATT_CHARACTERISTICS = 4,  // the same
    BLE_GATT_DESCRIPTORS = 5,      // the first one's handle
    BLE_GATT_NOTIFIABLE = 6,       // the handle to notify on
    BLE_GATT_WRITTEN = 7,          // BLE_VALUE_S
};

struct BLE_EVENT_S {
    uint32_t type = 0;
    uint16_t connection = BLE_NO_HANDLE;
    int32_t result = 0;
    BLE_PARAMS params = {};
};

// They run on the host's thread. An empty one changes nothing.
using BLE_EVENT_CB = std::function<void(const BLE_EVENT_S& event)>;
void rori_ble_mid_gap_cb_register(BLE_EVENT_CB tell);
void rori_ble_mid_gatt_cb_register(BLE_EVENT_CB tell);
void gattc_write_req_callback_register(BLE_EVENT_CB tell);  // connection and result of a write

// --- for the host

void ble_host_set_ready();
std::optional<BLE_REQUEST_S> ble_host_take(int64_t timeout_ms);  // the oldest one
// Once for each that it has taken.
void rori_ble_mid_sync_done(const BLE_REQUEST_S& request, int result,
                            std::span<const uint8_t> response = {});

void ble_host_tell_gap(const BLE_EVENT_S& event);
void ble_host_tell_gatt(const BLE_EVENT_S& event);
void ble_host_tell_written(uint16_t connection, int result);
