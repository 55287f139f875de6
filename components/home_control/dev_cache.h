// The state that dev_handles, dev_dp and dev_reports share. Nobody else includes it.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "home_control/dev_handles.h"

// The callbacks of one or more handles.
struct HOME_CB_SET_S {
    RORI_HOME_CTRL_DEV_CBS_S cbs;     // never change
    std::atomic<size_t> handles = 0;  // changed under `mtx`; 0: it is told no more
};
using HOME_CB_SETS = std::vector<std::shared_ptr<HOME_CB_SET_S>>;  // the newest first

struct HOME_VIEWS_S {
    TY_CTRL_CENTER_DEV_S standard;
    std::vector<RORI_HOME_CTRL_CUSTOM_DP_S> custom;  // none without a schema
};
// As the mirror has them now; none when the device is not in the home.
std::optional<HOME_VIEWS_S> home_ctrl_take_views(std::string_view dev_id);

// An open device, as its handles have last been told of it.
struct HOME_DEV_S {
    HOME_VIEWS_S views;
    bool is_gone = false;
    uint64_t rebuilds = 0;
    HOME_CB_SETS sets = {};
};

struct HOME_HANDLE_S {
    HOME_DEV_S* dev = nullptr;  // stays in `devs` as long as it has a handle
    std::shared_ptr<HOME_CB_SET_S> set;
    uint64_t rebuilds = 0;  // the device's, when its list of DPs was last read
};

struct HOME_CACHE_S {
    std::atomic<bool> inited = false;

    // Held by who brings news of a device, from before he takes a view until the last callback
    // has returned, so that nothing old follows something new. It is taken through `turnstile`:
    // else a refresh of all devices would take it again and again before a waiting report.
    std::mutex turnstile;
    std::mutex tell_mtx;

    // Guards everything below. Taken inside `tell_mtx`, and never held over a callback. An open
    // takes its views under it, or a report could fall between view and entry.
    std::mutex mtx;
    std::map<std::string, HOME_DEV_S, std::less<>> devs;
    std::map<RORI_HOME_CTRL_DEV_DES_S, HOME_HANDLE_S> handles;
    uint64_t last_fd = 0;
};

// Never destroyed: threads may still use it while the process exits.
inline HOME_CACHE_S& home_cache() {
    static auto* cache = new HOME_CACHE_S;
    return *cache;
}

// Both log their refusal.
bool home_ctrl_is_inited();
int home_ctrl_refuse_handle(RORI_HOME_CTRL_DEV_DES_S dev_des);

// Log lines show a handle like an address.
inline const void* home_ctrl_shown(RORI_HOME_CTRL_DEV_DES_S dev_des) {
    return reinterpret_cast<const void*>(uintptr_t(dev_des.fd));
}
