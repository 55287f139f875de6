#include "svc_bt/ble_host.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <utility>

#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

constexpr size_t WAITING_MAX = 1000;

struct STATE_S {
    std::atomic<bool> is_ready = false;
    std::mutex mtx;  // guards everything below
    std::condition_variable pushed;
    std::deque<BLE_REQUEST_S> waiting;
    BLE_EVENT_CB gap, gatt, written;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void keep(BLE_EVENT_CB STATE_S::*place, BLE_EVENT_CB callback) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (callback) st.*place = std::move(callback);
}

void tell(BLE_EVENT_CB STATE_S::*place, const BLE_EVENT_S& event) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const BLE_EVENT_CB callback = st.*place;
    lock.unlock();
    if (callback) callback(event);
}

}  // namespace

int rori_ble_mid_sync_req(BLE_REQUEST_S request, std::span<uint8_t>* response) {
    if (!state().is_ready) {
        PR_TRACE("ble host is not ready");
        return OPRT_BLE_HOST_NOT_READY;
    }
    const auto result = std::make_shared<std::promise<int>>();
    std::future<int> future = result->get_future();
    request.done = [result, response](int ret, std::span<const uint8_t> bytes) {
        PR_TRACE("sync cb op_ret: %d", ret);
        if (response && !bytes.empty() && bytes.size() <= response->size()) {
            *response = response->first(bytes.size());
            std::ranges::copy(bytes, response->begin());
        }
        result->set_value(ret);
    };
    const int ret = rori_bt_ez_queue_push(std::move(request));
    return ret == OPRT_OK ? future.get() : ret;
}

int rori_ble_mid_async_req(BLE_REQUEST_S request) {
    const bool can_wait = request.code == BLE_REQ_EARLY ||
                          (request.code >= BLE_REQ_ADV_START && request.code <= BLE_REQ_ADV_DATA);
    return state().is_ready || can_wait ? rori_bt_ez_queue_push(std::move(request)) : OPRT_OK;
}

int rori_bt_ez_queue_push(BLE_REQUEST_S request) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.waiting.size() < WAITING_MAX) {
        st.waiting.push_back(std::move(request));
        st.pushed.notify_one();
        return OPRT_OK;
    }
    lock.unlock();
    PR_WARN("queue max num:%d,out of limit,can not push in.", int(WAITING_MAX));
    return OPRT_COM_ERROR;
}

size_t rori_bt_ez_queue_count() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.waiting.size();
}

int rori_ble_mid_req_2004(const MESH_HOST_REQ_S& request) {
    return rori_ble_mid_sync_req({.code = BLE_REQ_MESH_VENDOR, .params = request});
}

int rori_ble_mid_req_2005(const MESH_HOST_REQ_S& request) {
    return rori_ble_mid_sync_req({.code = BLE_REQ_MESH_CONFIG, .params = request});
}

int rori_ble_mid_req_2008(uint8_t first, uint8_t second) {
    return rori_ble_mid_async_req(
        {.code = BLE_REQ_MESH_TRANSMISSION, .params = BLE_NUMBERS{first, second}});
}

int rori_ble_mid_not_supported() {
    return OPRT_NOT_SUPPORTED;
}

void rori_ble_mid_gap_cb_register(BLE_EVENT_CB tell) {
    PR_DEBUG("tkl_ble_gap_callback_register");
    keep(&STATE_S::gap, std::move(tell));
}

void rori_ble_mid_gatt_cb_register(BLE_EVENT_CB tell) {
    PR_DEBUG("tkl_ble_gatt_callback_register");
    keep(&STATE_S::gatt, std::move(tell));
}

void gattc_write_req_callback_register(BLE_EVENT_CB tell) {
    PR_DEBUG("gattc_write_req_callback_register");
    keep(&STATE_S::written, std::move(tell));
}

void ble_host_set_ready() {
    state().is_ready = true;
}

std::optional<BLE_REQUEST_S> ble_host_take(int64_t timeout_ms) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!plat_wait_for(st.pushed, lock, timeout_ms, [&] { return !st.waiting.empty(); })) return {};
    BLE_REQUEST_S request = std::move(st.waiting.front());
    st.waiting.pop_front();
    return request;
}

void rori_ble_mid_sync_done(const BLE_REQUEST_S& request, int result,
                            std::span<const uint8_t> response) {
    if (request.done) request.done(result, response);
}

void ble_host_tell_gap(const BLE_EVENT_S& event) {
    tell(&STATE_S::gap, event);
}

void ble_host_tell_gatt(const BLE_EVENT_S& event) {
    tell(&STATE_S::gatt, event);
}

void ble_host_tell_written(uint16_t connection, int result) {
    tell(&STATE_S::written, {.connection = connection, .result = result});
}
