#include "svc_bt/bt_port.h"

#include <utility>

#include "svc_bt/tal_ble.h"

namespace {

struct STATE_S {
    BT_EVENT_CB tell;
    uint16_t phone = BLE_NO_HANDLE;  // its connection
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void bt_port_event_cb(const BLE_EVENT_S& event, const BLE_CENTRAL_S&) {
    STATE_S& st = state();
    const bool is_good = event.result == OPRT_OK;
    switch (event.type) {
        case TAL_BLE_READY:
            if (is_good) st.tell(BT_READY, {});
            return;
        case TAL_BLE_PHONE_CONNECTED:
            st.phone = is_good ? event.connection : BLE_NO_HANDLE;
            if (is_good) st.tell(BT_CONNECTED, {});
            return;
        case TAL_BLE_DISCONNECTED:
            if (event.connection != st.phone) return;  // a peer of the central
            st.phone = BLE_NO_HANDLE;
            return st.tell(BT_DISCONNECTED, {});
        case TAL_BLE_WRITTEN:
            const auto value = ble_params_as<BLE_VALUE_S>(event.params);
            if (value.handle == tal_ble_service().written.handle) st.tell(BT_DATA, value.data);
    }
}

}  // namespace

int bt_port_init(uint32_t roles, BT_EVENT_CB tell) {
    state().tell = std::move(tell);
    return tal_ble_adapter_init(roles, bt_port_event_cb);
}

int bt_port_deinit() {
    return tal_ble_adapter_deinit();
}

int bt_port_adv_start() {
    constexpr uint8_t CONNECTABLE = 1;
    return tal_ble_adv_start_req({.type = CONNECTABLE, .interval_min = 30, .interval_max = 60});
}

int bt_port_adv_stop() {
    return tal_ble_adv_stop_req();
}

int bt_port_adv_update(BLE_ADV_DATA_S payloads) {
    (void)bt_port_adv_stop();  // it may not have run
    const int ret = tal_ble_adv_data_req(std::move(payloads));
    return ret == OPRT_OK ? bt_port_adv_start() : ret;
}

int rori_hal_bt_send(std::span<const uint8_t> data) {
    return tal_ble_notify_req(data);
}

int bt_port_disconnect() {
    const uint16_t phone = state().phone;
    return phone == BLE_NO_HANDLE ? OPRT_OK : tal_ble_disconnect_req(phone);
}
