#include "svc_bt/tal_ble.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

constexpr uint8_t ALL_CHANNELS = 7;
constexpr uint32_t USER_ENDED = 0x13;  // the reason of a disconnection
constexpr uint16_t MTU_MIN = 23;
constexpr uint16_t MTU_MAX = 247;
constexpr uint32_t GATT_ONLY_IF_GOOD = 10;

struct STATE_S {
    TAL_BLE_EVENT_CB tell;
    uint16_t phone = BLE_NO_HANDLE;  // its connection
    BleDiscovery discovery;
    BLE_SERVICE_S service = {
        .uuid = 0x1910,
        .declaration = 0x2800,  // primary
        .written = {.uuid = 0x2B11, .properties = 0x0C, .permission = 6, .value_bytes = 244},
        .notified = {.uuid = 0x2B10, .properties = 0x10, .permission = 6, .value_bytes = 244},
    };
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Events that only get another number. Those that are not listed are dropped.
struct RENAME_S {
    uint32_t from, to;
};
constexpr RENAME_S GAP_EVENTS[] = {
    {BLE_GAP_READY, TAL_BLE_READY},
    {2, 2},
    {3, 3},
    {BLE_GAP_ADV_REPORT, TAL_BLE_ADV_REPORT},
    {9, 9},
    {10, 10},
    {11, 11},
};
constexpr RENAME_S GATT_EVENTS[] = {
    {1, 12}, {2, 13}, {BLE_GATT_NOTIFIABLE, 14}, {BLE_GATT_WRITTEN, TAL_BLE_WRITTEN},
    {8, 16}, {9, 17}, {GATT_ONLY_IF_GOOD, 18},   {11, 19},
};

void tell(uint32_t type, const BLE_EVENT_S& event, int result) {
    STATE_S& st = state();
    if (st.tell) st.tell({type, event.connection, result, event.params}, st.discovery.central());
}

void tell_renamed(std::span<const RENAME_S> table, const BLE_EVENT_S& event) {
    const auto row = std::ranges::find(table, event.type, &RENAME_S::from);
    if (row != table.end()) tell(row->to, event, event.result);
}

void on_connected(const BLE_EVENT_S& event) {
    STATE_S& st = state();
    if (ble_params_as<BLE_PEER_S>(event.params).role != BLE_PERIPHERAL)
        return tell(TAL_BLE_CENTRAL_CONNECTED, event, st.discovery.on_connected(event));
    st.phone = event.result == OPRT_OK ? event.connection : BLE_NO_HANDLE;
    tell(TAL_BLE_PHONE_CONNECTED, event, event.result);
}

void on_disconnected(const BLE_EVENT_S& event) {
    STATE_S& st = state();
    if (const auto ret = st.discovery.on_disconnected(event))
        return tell(TAL_BLE_DISCOVERED, event, *ret);
    if (event.connection == st.phone) st.phone = BLE_NO_HANDLE;
    tell(TAL_BLE_DISCONNECTED, event, event.result);
}

void on_gap(const BLE_EVENT_S& event) {
    if (event.type == BLE_GAP_CONNECTED) return on_connected(event);
    if (event.type == BLE_GAP_DISCONNECTED) return on_disconnected(event);
    if (ble_params_as<BLE_ADV_REPORT_S>(event.params).kind <= 1) tell_renamed(GAP_EVENTS, event);
}

void on_gatt(const BLE_EVENT_S& event) {
    if (event.type >= BLE_GATT_SERVICES && event.type <= BLE_GATT_DESCRIPTORS) {
        if (const auto ret = state().discovery.on_found(event))
            tell(TAL_BLE_DISCOVERED, event, *ret);
    } else if (event.type != GATT_ONLY_IF_GOOD || event.result == OPRT_OK) {
        tell_renamed(GATT_EVENTS, event);
    }
}

}  // namespace

int tal_ble_adapter_init(uint32_t roles, TAL_BLE_EVENT_CB tell) {
    STATE_S& st = state();
    st.tell = std::move(tell);
    tkl_ble_gap_callback_register(on_gap);
    tkl_ble_gatt_callback_register(on_gatt);
    const int peripheral = roles & (TAL_BLE_PERIPHERAL | TAL_BLE_BEACON) ? BLE_PERIPHERAL : 0;
    const int central = roles & TAL_BLE_CENTRAL ? BLE_CENTRAL : 0;
    if (tkl_ble_stack_init(uint8_t(peripheral | central)) != OPRT_OK) return OPRT_BLE_INIT_FAILED;
    if (roles & TAL_BLE_PERIPHERAL) tkl_ble_service_register(st.service);
    return OPRT_OK;
}

const BLE_SERVICE_S& tal_ble_service() {
    return state().service;
}

int tal_ble_adv_start_req(BLE_ADV_PARAMS_S params) {
    params.channel_map = ALL_CHANNELS;
    return rori_ble_mid_async_req({.code = BLE_REQ_ADV_START, .params = params});
}

int tal_ble_adv_stop_req() {
    return rori_ble_mid_async_req({.code = BLE_REQ_ADV_STOP});
}

int tal_ble_adv_data_req(BLE_ADV_DATA_S payloads) {
    return rori_ble_mid_async_req({.code = BLE_REQ_ADV_DATA, .params = std::move(payloads)});
}

int tal_ble_disconnect_req(uint16_t connection) {
    return rori_ble_mid_sync_req({BLE_REQ_DISCONNECT, connection, BLE_NUMBERS{USER_ENDED}});
}

int tal_ble_notify_req(std::span<const uint8_t> data) {
    const STATE_S& st = state();
    const uint16_t handle = st.service.notified.handle;
    if (st.phone == BLE_NO_HANDLE || handle == BLE_NO_HANDLE) return OPRT_BLE_CANNOT_NOTIFY;
    return tkl_ble_notify(st.phone, handle, data);
}

int tal_ble_client_exchange_mtu_request(uint16_t connection, uint16_t mtu) {
    if (mtu < MTU_MIN || mtu > MTU_MAX) return OPRT_INVALID_PARM;
    return rori_ble_mid_async_req({BLE_REQ_MTU, connection, BLE_NUMBERS{mtu}});
}
