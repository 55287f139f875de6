/*
 * One thread repeats serve_once: it asks the registered services for their descriptors, polls
 * these together with a wake descriptor, and calls the owner of each one that is ready.
 * Registering a service, a change of the enabled flag and lan_net_svr_wake end a wait that is
 * under way, so the next round collects the descriptors anew. The list of services only grows. The
 * remaining functions open non-blocking UDP sockets and look up the address to bind them to.
 */
#include "lan/lan_net_svr.h"

#include <atomic>
#include <cerrno>
#include <mutex>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_wake.h"
#include "lan/rori_svc_lan.h"
#include "network_link/events.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "runtime/tal_os.h"

namespace {

constexpr char SUBSCRIBER[] = "lan lkg";
constexpr size_t SERVICES_MAX = 8;
constexpr size_t FDS_MAX = 2;
constexpr int64_t WAIT_MS = 10000;
constexpr int64_t RETRY_MS = 3000;  // also while no service has a socket yet
constexpr int NO_LINK_SOCKET = -5;

struct STATE_S {
    const LanWake wake;
    std::atomic<bool> started = false;
    std::atomic<bool> enabled = true;

    std::mutex mtx;  // guards the list; its entries never change or end
    std::vector<const LAN_LISTEN_SERV_S*> services;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Hands out a copy so that callbacks run without the lock and may register a service themselves.
// The pointers stay valid because entries are never freed.
std::vector<const LAN_LISTEN_SERV_S*> services(STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    return st.services;
}

std::vector<int> fds_of(const LAN_LISTEN_SERV_S& service) {
    if (!service.get_fds) return {};
    std::vector<int> fds = service.get_fds();
    if (fds.size() > FDS_MAX) {
        PR_WARN("listen fd num %zu", fds.size());
        // The cut comes before the filter below, so a negative descriptor uses up a place: {-1, 5,
        // 6} becomes {-1, 5} and then {5}.
        fds.resize(FDS_MAX);
    }
    // What nobody would read would end each wait at once.
    std::erase_if(fds, [&](int fd) { return fd < 0 || !service.on_read; });
    return fds;
}

void serve_once(STATE_S& st) {
    std::vector<pollfd> fds;
    // Runs parallel to `fds`: owners[i] belongs to fds[i]. The wake descriptor is added last and
    // has no owner, so the loop over the owners doesn't reach it.
    std::vector<const LAN_LISTEN_SERV_S*> owners;
    for (const LAN_LISTEN_SERV_S* service : services(st)) {
        if (!st.enabled) break;
        for (const int fd : fds_of(*service)) {
            fds.push_back({fd, POLLIN, 0});
            owners.push_back(service);
        }
    }
    fds.push_back(st.wake.to_poll());

    // The short wait is for services that may open a socket soon without a wake. While disabled
    // the long one will do, since set_enabled wakes the thread.
    const int ready = plat_poll(fds, owners.empty() && st.enabled ? RETRY_MS : WAIT_MS);
    if (ready < 0 && errno != EINTR) {
        const int error = tal_net_get_errno();
        PR_WARN("Select failed: %d,errno:%d", ready, error);
        return tal_system_sleep(RETRY_MS);
    }
    // Cleared before the callbacks run: a wake that arrives during one of them stays pending and
    // ends the next wait.
    if (fds.back().revents) st.wake.clear();
    // The flag is read again before each callback, so a disable in mid-round stops the rest. Data
    // left unread is reported by a later poll, once enabled.
    for (size_t i = 0; i < owners.size() && st.enabled; i++) {
        if (!fds[i].revents) continue;
        // A hang-up alone, POLLHUP, goes to `on_read`, where the read itself shows the end.
        const bool failed = (fds[i].revents & (POLLERR | POLLNVAL)) && owners[i]->on_error;
        (failed ? owners[i]->on_error : owners[i]->on_read)(fds[i].fd);
    }
}

void lan_nsvr() {
    PR_TRACE("begint to execute __lan_task_cb");
    for (STATE_S& st = state();;) serve_once(st);
}

int set_enabled(bool enabled) {
    PR_INFO("%s", enabled ? "lan enable" : "lan disable");
    STATE_S& st = state();
    // A repeated event ends here, so two "lan.disable" in a row call `on_disable` once.
    if (st.enabled.exchange(enabled) == enabled) return OPRT_OK;
    for (const LAN_LISTEN_SERV_S* service : services(st))
        if (const auto& tell = enabled ? service->on_enable : service->on_disable) tell();
    // Without this the thread could sit in its old wait for up to 10 seconds, with descriptors
    // that no longer fit the flag.
    st.wake.wake();
    return OPRT_OK;
}

// `out` is written only on success, and the caller then owns the socket. On failure the socket is
// closed here.
int open_udp(uint32_t ip, uint16_t port, int& out) {
    const int fd = tal_net_socket_create(true);
    if (fd < 0) {
        PR_ERR("rori_hal_net_socket_create udp errno:%d", tal_net_get_errno());
        return OPRT_COM_ERROR;
    }
    // Reuse must be set before the bind, or the bind fails on a port that another socket holds.
    if (tal_net_set_reuse(fd) != 0 || tal_net_set_block(fd, false) != 0) {
        PR_ERR("Failed to set reuse socket errno:%d", tal_net_get_errno());
    } else if (tal_net_bind(fd, ip, port) != 0) {
        PR_ERR("rori_hal_net_bind %d errno:%d", port, tal_net_get_errno());
    } else {
        out = fd;
        return OPRT_OK;
    }
    (void)tal_net_close(fd);
    return OPRT_COM_ERROR;
}

}  // namespace

int lan_net_svr_init() {
    STATE_S& st = state();
    if (!st.wake.ok()) {
        PR_ERR("__init_listen_server error [%d]", OPRT_COM_ERROR);
        return OPRT_COM_ERROR;
    }
    // The exchange lets one caller through, so there is a single thread and a single pair of
    // subscriptions.
    if (st.started.exchange(true)) return OPRT_OK;
    const int ret = tal_thread_start(
        {.stack_size = 4096, .priority = 4, .name = "lan_nsvr", .is_shared = true}, lan_nsvr);
    if (ret != OPRT_OK) {
        PR_ERR("CreateAndStart error:%d", ret);
        // Lets a later call try again.
        st.started = false;
        return ret;
    }
    // Neither can fail.
    (void)EVENT_LAN_ENABLE.listen(SUBSCRIBER, [] { return set_enabled(true); });
    (void)EVENT_LAN_DISABLE.listen(SUBSCRIBER, [] { return set_enabled(false); });
    return OPRT_OK;
}

int lan_listen_server_rsg(LAN_LISTEN_SERV_S service) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_full = st.services.size() == SERVICES_MAX;
    if (!is_full) st.services.push_back(new LAN_LISTEN_SERV_S(std::move(service)));
    // Released before the log and the wake, which don't need the list.
    lock.unlock();
    if (is_full) {
        PR_ERR("listen_serv num is full");
        return OPRT_COM_ERROR;
    }
    st.wake.wake();
    return OPRT_OK;
}

int lan_net_svr_is_enabled() {
    return state().enabled;
}

void lan_net_svr_wake() {
    state().wake.wake();
}

int __setup_udp_server_socket(uint16_t port, int& fd) {
    return open_udp(0, port, fd);
}

int lan_net_svr_udp_bind_lan_ip(uint16_t port, int& fd) {
    std::string ip;
    if (const int ret = lan_cluster_get_my_lan_ip(ip); ret != OPRT_OK) {
        PR_ERR("lan_cluster_get_my_lan_ip err %d", ret);
        return ret;
    }
    return open_udp(tal_net_str2addr(ip.c_str()), port, fd);
}

int lan_net_svr_udp_link_socket(int& fd) {
    if (!lan_pro_cntl_get_linkage() && !rori_svc_netmgr_linkage_get(NETMGR_LINK_ACTIVE)) {
        PR_ERR("Get linkage Fails");
        return NO_LINK_SOCKET;
    }
    std::string ip;
    if (lan_svc_link_ip(ip) != OPRT_OK) return NO_LINK_SOCKET;
    // Port 0 lets the system choose one. Each failure in this function is reported as -5, whatever
    // its cause.
    return open_udp(tal_net_str2addr(ip.c_str()), 0, fd) == OPRT_OK ? OPRT_OK : NO_LINK_SOCKET;
}

// While the link is down `ip` is left as it was.
int lan_cluster_get_my_lan_ip(std::string& ip) {
    const bool is_up = rori_svc_netmgr_linkage_is_up(NETMGR_LINK_ACTIVE);
    const int ret = is_up ? rori_devos_get_ip(ip) : OPRT_COM_ERROR;
    if (ret != OPRT_OK) PR_TRACE("Get IP Fails");
    return ret;
}
