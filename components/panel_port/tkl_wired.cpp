// The panel's "wired" network is whatever interface net_utils finds, most often its
// Wi-Fi, which the system has joined. Each call looks for it anew.
#include "runtime/tkl_wired.h"

#include <net/if.h>
#include <sys/sysinfo.h>

#include <algorithm>
#include <climits>
#include <mutex>
#include <utility>

#include "panel_port/net_utils.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"

namespace {

constexpr uint32_t POLL_MS = 1000;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::string iface_name;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Prints a problem when it is another one than the last time.
int poll_status(std::string& last_problem) {
    std::string problem;
    int status = 0;
    {
        const PortPrintCatcher catcher(problem);
        (void)net_utils_get_status(status);  // 0 when it fails
    }
    if (problem != last_problem) tkl_log_output(problem);
    last_problem = std::move(problem);
    return status;
}

[[noreturn]] void watch(const TKL_WIRED_STATUS_CB& tell) {
    std::string problem;
    for (int told = -1;; tal_system_sleep(POLL_MS)) {
        const int status = poll_status(problem);
        if (std::exchange(told, status) != status) tell(status);
    }
}

}  // namespace

int tkl_wired_get_status(int& status) {
    return net_utils_get_status(status);
}

int tkl_wired_watch_status(TKL_WIRED_STATUS_CB cb) {
    if (!cb) return OPRT_INVALID_PARM;
    return tal_thread_start({.stack_size = 4096, .priority = 3, .name = "wired_status"},
                            [cb = std::move(cb)] { watch(cb); });
}

int tkl_wired_get_ip(TKL_WIRED_IP_S& ip) {
    std::string name;
    if (const int ret = net_utils_get_devname(name)) return ret;
    return net_utils_get_ip(name, ip);
}

int tkl_wired_get_mac(TKL_WIRED_MAC& mac) {
    std::string name;
    if (const int ret = net_utils_get_devname(name)) return ret;
    PORT_PRINT("ifname=%s\n", name.c_str());
    return net_utils_get_mac(name, mac);
}

int tkl_wired_set_mac(const TKL_WIRED_MAC& mac) {
    PORT_PRINT("%02x:%02x:%02x:%02x:%02x:%02x\n", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
    std::string name;
    if (const int ret = net_utils_get_devname(name)) return ret;
    PORT_PRINT("ifname=%s\n", name.c_str());
    return net_utils_set_mac(name, mac);
}

int tkl_wired_set_iface_name(const std::string& name) {
    if (name.size() >= IFNAMSIZ) {
        PORT_PRINT("name is too long, max is %d\n", IFNAMSIZ - 1);
        return OPRT_COM_ERROR;
    }
    PORT_PRINT("set iface name %s \n", name.c_str());
    const std::lock_guard lock(state().mtx);
    state().iface_name = name;
    return OPRT_OK;
}

std::string net_utils_iface_name() {
    const std::lock_guard lock(state().mtx);
    return state().iface_name;
}

// Here, because every program that has this port links this file: only then does
// it win over the runtime's weak one.
int tal_system_get_free_heap_size() {
    struct sysinfo info = {};
    if (sysinfo(&info) != 0) return -1;
    return int(std::min<uint64_t>(uint64_t{info.freeram} * info.mem_unit, INT_MAX));
}
