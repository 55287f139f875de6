#include "svc_bt/ble_discovery.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "svc_bt/tal_ble.h"

namespace {

enum SERVICE_E : uint16_t {
    DEVICE_INFORMATION = 0x180A,
    MESH_PROXY = 0x1828,
    OWN = 0x1910,
    UPGRADE = 0x1912,
    OWN_NEWER = 0xFD50,
};
constexpr uint16_t SERVICES[] = {DEVICE_INFORMATION, MESH_PROXY, OWN, UPGRADE, OWN_NEWER};
constexpr size_t SERVICES_MAX = 6;

enum CHARACTERISTIC_E : uint16_t {
    WRITE_NEWER = 1,
    NOTIFY_NEWER = 2,
    READ_NEWER = 3,
    FIRMWARE_VERSION = 0x2A26,
    MESH_IN = 0x2ADD,
    NOTIFY = 0x2B10,
    WRITE = 0x2B11,
    UPGRADE_DATA = 0x2B12,
};
constexpr struct KEPT_S {
    uint16_t uuid;
    uint16_t BLE_CENTRAL_S::*handle;
} CHARACTERISTICS[] = {
    {WRITE, &BLE_CENTRAL_S::write},     {WRITE_NEWER, &BLE_CENTRAL_S::write},
    {NOTIFY, &BLE_CENTRAL_S::notify},   {NOTIFY_NEWER, &BLE_CENTRAL_S::notify},
    {READ_NEWER, &BLE_CENTRAL_S::read}, {UPGRADE_DATA, &BLE_CENTRAL_S::upgrade},
    {MESH_IN, &BLE_CENTRAL_S::mesh_in}, {FIRMWARE_VERSION, &BLE_CENTRAL_S::firmware_version},
};

constexpr uint32_t DESCRIPTOR_REACH = 4;  // handles behind its characteristic
constexpr uint8_t NOTIFICATIONS_ON[] = {0x01, 0x00};

int or_else(int ret, int failure) {
    return ret == OPRT_OK ? OPRT_OK : failure;
}

}  // namespace

uint16_t tal_ble_uuid16_get(const BLE_UUID_S& uuid) {
    constexpr uint8_t COUNTING[] = {13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0};
    if (uuid.type != BLE_UUID_16 && uuid.type != BLE_UUID_128) return 0xFFFF;
    const std::span<const uint8_t> bytes = uuid.value;
    const bool in_front =
        uuid.type == BLE_UUID_16 || std::ranges::equal(bytes.subspan(2), COUNTING);
    return ByteReader(bytes.subspan(in_front ? 0 : 12)).le16();
}

int BleDiscovery::on_connected(const BLE_EVENT_S& event) {
    central_ = {.skips_discovery = central_.skips_discovery,
                .expected_peer = central_.expected_peer};
    is_running_ = false;
    if (event.result != OPRT_OK) return OPRT_BLE_CONNECT_FAILED;
    if (ble_params_as<BLE_PEER_S>(event.params).address != central_.expected_peer) {
        LOG_CALL(tal_ble_disconnect_req(event.connection));
        return OPRT_BLE_CONNECT_FAILED;
    }
    central_.connection = event.connection;
    if (central_.skips_discovery) return OPRT_OK;
    is_running_ = rori_ble_mid_sync_req({BLE_REQ_SERVICES, event.connection}) == OPRT_OK;
    return is_running_ ? OPRT_OK : OPRT_BLE_NO_SERVICE;
}

std::optional<int> BleDiscovery::on_disconnected(const BLE_EVENT_S& event) {
    const bool is_ours = ble_params_as<BLE_PEER_S>(event.params).role == BLE_CENTRAL &&
                         event.connection == central_.connection;
    if (is_ours && std::exchange(is_running_, false)) return OPRT_BLE_CONNECT_FAILED;
    return {};
}

std::optional<int> BleDiscovery::on_found(const BLE_EVENT_S& event) {
    const int ret = event.result != OPRT_OK                  ? event.result
                    : event.type == BLE_GATT_SERVICES        ? on_services(event)
                    : event.type == BLE_GATT_CHARACTERISTICS ? on_characteristics(event)
                                                             : on_descriptors(event);
    if (ret == OPRT_OK && event.type != BLE_GATT_DESCRIPTORS) return {};
    is_running_ = false;
    return ret;
}

int BleDiscovery::on_services(const BLE_EVENT_S& event) {
    for (const BLE_ATTRIBUTE_S& service : ble_params_as<BLE_ATTRIBUTES>(event.params)) {
        const uint16_t uuid = tal_ble_uuid16_get(service.uuid);
        if (std::ranges::count(SERVICES, uuid) != 0 && central_.services.size() < SERVICES_MAX)
            central_.services.push_back({uuid, service.handle, service.end_handle});
    }
    const bool is_mesh_node = has(UPGRADE) && has(DEVICE_INFORMATION) && has(MESH_PROXY);
    if (!has(OWN) && !has(OWN_NEWER) && !is_mesh_node) return OPRT_BLE_NO_SERVICE;
    return or_else(explore(has(OWN)         ? OWN
                           : has(OWN_NEWER) ? OWN_NEWER
                                            : UPGRADE),
                   OPRT_BLE_NO_SERVICE);
}

int BleDiscovery::on_characteristics(const BLE_EVENT_S& event) {
    bool is_newer = false;
    for (const BLE_ATTRIBUTE_S& found : ble_params_as<BLE_ATTRIBUTES>(event.params)) {
        const uint16_t uuid = tal_ble_uuid16_get(found.uuid);
        const auto* kept = std::ranges::find(CHARACTERISTICS, uuid, &KEPT_S::uuid);
        if (kept != std::end(CHARACTERISTICS)) central_.*kept->handle = found.handle;
        is_newer |= uuid == WRITE_NEWER || uuid == NOTIFY_NEWER;
        if (uuid == UPGRADE_DATA && has(DEVICE_INFORMATION))
            return or_else(explore(DEVICE_INFORMATION), OPRT_BLE_NO_DESCRIPTOR);
        if (uuid == FIRMWARE_VERSION && has(MESH_PROXY) && !has(OWN_NEWER))
            return or_else(explore(MESH_PROXY), OPRT_BLE_NO_DESCRIPTOR);
    }
    if (is_newer && has(OWN_NEWER) && has(DEVICE_INFORMATION) && has(MESH_PROXY))
        return or_else(explore(DEVICE_INFORMATION), OPRT_BLE_NO_DESCRIPTOR);

    const bool is_mesh_node = central_.upgrade && central_.firmware_version;
    const uint32_t from = central_.notify ? central_.notify : is_mesh_node ? central_.mesh_in : 0;
    if (from == 0) return OPRT_BLE_NO_DESCRIPTOR;
    const BLE_NUMBERS range = {from, from + DESCRIPTOR_REACH};
    return or_else(rori_ble_mid_sync_req({BLE_REQ_DESCRIPTORS, central_.connection, range}),
                   OPRT_BLE_NO_DESCRIPTOR);
}

int BleDiscovery::on_descriptors(const BLE_EVENT_S& event) {
    const auto handle = uint16_t(ble_params_as<BLE_NUMBERS>(event.params)[0]);
    if (tkl_host_bt_gattc_write(event.connection, handle, NOTIFICATIONS_ON) != OPRT_OK)
        return OPRT_BLE_NO_DESCRIPTOR;
    if (event.connection != central_.connection) return OPRT_BLE_OTHER_CONNECTION;
    central_.descriptor = handle;
    return OPRT_OK;
}

bool BleDiscovery::has(uint16_t service) const {
    return std::ranges::count(central_.services, service, &BLE_CENTRAL_S::SERVICE_S::uuid) != 0;
}

int BleDiscovery::explore(uint16_t service) const {
    const auto found =
        std::ranges::find(central_.services, service, &BLE_CENTRAL_S::SERVICE_S::uuid);
    const BLE_NUMBERS range = {found->first_handle, found->last_handle};
    return rori_ble_mid_sync_req({BLE_REQ_CHARACTERISTICS, central_.connection, range});
}
