// What the gateway advertises. An unbound one shows its product; a bound one only what
// the phones of its home can recognise. Pure.
#pragma once

#include <string>
#include <string_view>

#include "svc_bt/ble_host.h"
#include "svc_bt/ble_keys.h"

struct BLE_IDENTITY_S {
    std::string product_id;  // 16 characters at most; may be empty
    uint8_t product_id_type = 0;
    BLE_BLOCK device_id{};
    bool is_packed = false;  // the device id holds a uuid of 20 characters
};
BLE_IDENTITY_S ble_identity_of(std::string_view uuid, std::string_view product_id, uint8_t type);

struct BLE_ADV_STATE_S {
    bool is_bound = false;
    BLE_SHORT_KEY login_key{};
    bool has_cloud = false;
    bool has_cable = false;
};
BLE_ADV_DATA_S rori_ble_adv_build(const BLE_IDENTITY_S& identity, const BLE_ADV_STATE_S& now);

constexpr uint16_t ble_capabilities(bool has_cable) {
    return has_cable ? 0x020C : 0x000C;
}
