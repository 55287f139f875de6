/*
 * Lets an answer and a timer compete to end a wait. Registration stores the callback with a
 * one-shot timer; an answer arrives through end(), a timeout through the lambda. Both call take(),
 * which empties the handle under its mutex, so whoever comes second finds nothing to call.
 */
#include "subdev/services/notify_handle.h"

#include <mutex>
#include <optional>
#include <utility>

#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"

// Each wait has a timer of its own, whose id also tells it from later ones.
struct NOTIFY_HANDLE_S {
    ~NOTIFY_HANDLE_S() {
        if (timer != 0) (void)sys_delete_timer(timer);
    }

    std::mutex mtx;  // guards everything below
    NOTIFY_CB callback;
    TIMER_ID timer = 0;
};

namespace {

// Ends the open wait, or only the one with this timer. Its callback, if any.
NOTIFY_CB take(NOTIFY_HANDLE_S& handle, std::optional<TIMER_ID> only = {}) {
    std::unique_lock lock(handle.mtx);
    // The expiry of a replaced timer carries an id that no longer matches, so it leaves the newer
    // wait alone.
    if (handle.timer == 0 || (only && *only != handle.timer)) return nullptr;
    const TIMER_ID timer = std::exchange(handle.timer, 0);
    NOTIFY_CB callback = std::exchange(handle.callback, nullptr);
    lock.unlock();
    if (sys_delete_timer(timer) != 0) PR_ERR("Stop tm err");
    return callback;
}

int end(const NOTIFY_HANDLE& handle, NOTIFY_STATUS_E status, int code) {
    if (!handle) return OPRT_INVALID_PARM;
    const NOTIFY_CB callback = take(*handle);
    if (!callback) {
        PR_WARN("func null");
        return OPRT_COM_ERROR;
    }
    callback(status, code);
    return 0;
}

}  // namespace

int create_notify_handle(NOTIFY_HANDLE& out) {
    out = std::make_shared<NOTIFY_HANDLE_S>();
    return 0;
}

int register_notify_handle(const NOTIFY_HANDLE& handle, NOTIFY_CB callback, uint32_t timeout_ms) {
    if (!handle || !callback) return OPRT_INVALID_PARM;
    // Shared with the lambda, because the id is known only after the lambda has been made.
    const auto timer = std::make_shared<TIMER_ID>();
    // Weak, so that a pending timer doesn't keep alive the handle whose destructor deletes it.
    const auto expire = [weak = std::weak_ptr(handle), timer] {
        const NOTIFY_HANDLE alive = weak.lock();
        if (const NOTIFY_CB open = alive ? take(*alive, *timer) : nullptr) open(NOTIFY_TIMEOUT, 0);
    };
    if (const int ret = sys_add_timer(expire, *timer); ret != 0) {
        PR_ERR("Add tm err");
        return ret;
    }
    std::unique_lock lock(handle->mtx);
    const int ret =
        sys_start_timer(*timer, timeout_ms, TIMER_ONCE);  // it can't end before the lock
    // The timer to delete below: on success that of the replaced wait, or 0 if none was open; on
    // failure the new one.
    const TIMER_ID unused = ret == 0 ? std::exchange(handle->timer, *timer) : *timer;
    // The former callback ends up in the parameter and so is destroyed after the unlock.
    if (ret == 0) handle->callback.swap(callback);
    lock.unlock();

    if (unused != 0) (void)sys_delete_timer(unused);  // it exists
    if (ret != 0) PR_ERR("Start tm err");
    return ret;
}

int notify_handle_finish(const NOTIFY_HANDLE& handle) {
    return end(handle, NOTIFY_FINISH, 0);
}

int notify_handle_error(const NOTIFY_HANDLE& handle, int code) {
    return end(handle, NOTIFY_ERROR, code);
}
