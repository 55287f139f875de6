#include "rori_z3/network_state.h"

#include <condition_variable>
#include <mutex>

#include "runtime/plat_wait.h"

namespace {

struct STATE_S {
    std::mutex mtx;  // guards `globals`
    std::condition_variable changed;
    TY_Z3_GLOBALS_S globals;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

TY_Z3_GLOBALS_S rori_z3_get_globals() {
    const std::lock_guard lock(state().mtx);
    return state().globals;
}

std::string rori_z3_get_user_cfg_str() {
    return rori_z3_get_globals().net.nodeEuiStr;
}

bool rori_z3_host_is_connected() {
    const std::lock_guard lock(state().mtx);
    return state().globals.eTyZ3status >= TY_Z3_NET_INIT;
}

void rori_z3_globals_change(const std::function<void(TY_Z3_GLOBALS_S&)>& change) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    change(st.globals);
    lock.unlock();
    st.changed.notify_all();
}

bool rori_z3_globals_wait(TY_Z3_STATUS_E status, int64_t wait_ms) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    return plat_wait_for(st.changed, lock, wait_ms,
                         [&] { return st.globals.eTyZ3status == status; });
}
