#include "svc_bt/tkl_ble.h"

#include <utility>

#include "runtime/tal_log.h"
#include "subdev/mesh/mesh_adapter.h"

namespace {

struct WRITE_S {
    uint16_t connection = BLE_NO_HANDLE;
    uint16_t handle = BLE_NO_HANDLE;
};

struct STATE_S {
    BLE_EVENT_CB gap, gatt;
    BLE_SERVICE_S* service = nullptr;
    WRITE_S pending;
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void on_gap(const BLE_EVENT_S& event) {
    if (state().gap) state().gap(event);
}

void on_gatt(const BLE_EVENT_S& event) {
    STATE_S& st = state();
    if (st.service && event.type == BLE_GATT_NOTIFIABLE)
        st.service->notified.handle = uint16_t(ble_params_as<BLE_NUMBERS>(event.params)[0]);
    if (st.service && event.type == BLE_GATT_WRITTEN)
        st.service->written.handle = ble_params_as<BLE_VALUE_S>(event.params).handle;
    if (st.gatt) st.gatt(event);
}

void on_written(const BLE_EVENT_S& event) {
    const WRITE_S pending = std::exchange(state().pending, {});
    PR_DEBUG("res:%d,conn_handle:[%d,%d],char_handle:%d", int(event.result), pending.connection,
             event.connection, pending.handle);
    if (event.result == OPRT_OK && event.connection == pending.connection)
        rori_ble_master_mtu_set(pending.connection, pending.handle);
    else
        PR_ERR("gattc_write_cb result:0x%04x", unsigned(event.result));
}

// Writes and advertisements come at any rate that a stranger likes.
template <void (*HANDLE)(const BLE_EVENT_S&)>
void post(const BLE_EVENT_S& event) {
    const auto work = [event] { HANDLE(event); };
    if (std::holds_alternative<BLE_VALUE_S>(event.params) ||
        std::holds_alternative<BLE_ADV_REPORT_S>(event.params))
        return ble_queue().post_unless_flooded(work);
    (void)ble_queue().post(work);
}

int send_value(uint16_t code, uint16_t connection, uint16_t handle, std::span<const uint8_t> data) {
    if (data.empty()) {
        PR_ERR("Invalid length 0.");
        return OPRT_INVALID_PARM;
    }
    return rori_ble_mid_sync_req(
        {code, connection, BLE_VALUE_S{handle, {data.begin(), data.end()}}});
}

}  // namespace

// Never destroyed: it runs until the process ends.
OwnQueue& ble_queue() {
    static auto* queue = new OwnQueue("ble");
    return *queue;
}

int tkl_ble_stack_init(uint8_t roles) {
    PR_DEBUG("tkl_ble_stack_init,role:%d", roles);
    rori_ble_mid_gap_cb_register(post<on_gap>);
    rori_ble_mid_gatt_cb_register(post<on_gatt>);
    gattc_write_req_callback_register(post<on_written>);
    return OPRT_OK;
}

void tkl_ble_gap_callback_register(BLE_EVENT_CB tell) {
    if (tell) state().gap = std::move(tell);
}

void tkl_ble_gatt_callback_register(BLE_EVENT_CB tell) {
    if (tell) state().gatt = std::move(tell);
}

void tkl_ble_service_register(BLE_SERVICE_S& service) {
    state().service = &service;
}

int tkl_ble_notify(uint16_t connection, uint16_t handle, std::span<const uint8_t> data) {
    return send_value(BLE_REQ_NOTIFY, connection, handle, data);
}

int tkl_host_bt_gattc_write(uint16_t connection, uint16_t handle, std::span<const uint8_t> data) {
    state().pending = {connection, handle};
    return send_value(BLE_REQ_WRITE, connection, handle, data);
}
