#include "network_link/wired_link.h"

#include <mutex>
#include <optional>

#include "network_link/events.h"
#include "network_link/needs.h"
#include "runtime/tal_log.h"

namespace {

constexpr char SUBSCRIBER[] = "wired";
constexpr uint32_t OPERATION_CONNECT = 1;

struct STATE_S {
    std::mutex mtx;               // guards everything below; taken before the registry's lock
    std::optional<bool> port_up;  // as the port's watch has told last
    NET_STAT_CB hook;
    std::optional<uint8_t> told;
    bool telling = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// A session can outlive a short drop of the link.
uint8_t status_of(const STATE_S& st) {
    if (!st.port_up.value_or(false)) return WIRED_DOWN;
    return rori_svc_netmgr_get_net_stat() == NET_CLOUD ? WIRED_CLOUD : WIRED_UP;
}

// A thread that finds another one telling leaves its news to that one.
int tell_hook() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.port_up || st.telling) return OPRT_OK;
    st.telling = true;
    for (uint8_t status = 0; st.hook && st.told != (status = status_of(st));) {
        st.told = status;
        const NET_STAT_CB hook = st.hook;
        lock.unlock();
        (void)hook(status);  // nothing follows from its answer
        lock.lock();
    }
    st.telling = false;
    return OPRT_OK;
}

int open_link(uint32_t);

int connect_link(uint32_t operation, void* argument) {
    return operation == OPERATION_CONNECT ? tal_wired_connect(argument) : OPRT_OK;
}

int get_attr(uint32_t attr, NETMGR_ATTR_S& out) {
    switch (attr) {
        case NETMGR_ATTR_IP: {
            TKL_WIRED_IP_S address;
            const int ret = tal_wired_get_ip(address);
            if (ret == OPRT_OK) out.ip = address.ip;
            return ret;
        }
        case NETMGR_ATTR_MAC:
            return tal_wired_get_mac(out.mac);
        case NETMGR_ATTR_RSSI:
            return tal_wired_get_rssi(out.rssi);
        case NETMGR_ATTR_STATUS: {
            STATE_S& st = state();
            const std::lock_guard lock(st.mtx);
            out.status = status_of(st);
            return OPRT_OK;
        }
        default:
            return OPRT_OK;
    }
}

constexpr NETMGR_LINKAGE_S LINK = {.type = NETMGR_LINK_WIRED,
                                   .flags = NETMGR_FLAG_NETWORK,
                                   .open_cb = open_link,
                                   .connect_cb = connect_link,
                                   .get_attr_cb = get_attr};

void on_port(int status) {
    const bool is_up = status == 1;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.port_up = is_up;
    }
    tell_hook();
    (void)rori_svc_netmgr_linkage_set_status(&LINK, is_up);  // subscribers answer for themselves
}

// Also without phones the cloud needs the port watched.
int open_link(uint32_t) {
    const int results[] = {lan_pro_cntl_init(), tal_wired_set_status_cb(on_port)};
    for (const int ret : results)
        if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return results[0] != OPRT_OK ? results[0] : results[1];
}

}  // namespace

int rori_svc_wired_init() {
    return rori_svc_netmgr_linkage_register(&LINK);
}

int rori_svc_wired_reg_status_hook(NET_STAT_CB hook) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.hook = std::move(hook);
        st.told.reset();
    }
    for (const auto& event : {EVENT_MQTT_CON, EVENT_MQTT_DISC})
        (void)event.listen(SUBSCRIBER, tell_hook);  // can't fail
    return tell_hook();
}

int rori_iot_reg_wired_netstat_cb(NET_STAT_CB tell, uint32_t interval_s) {
    PR_DEBUG("register wired network monitor. interval:%u", unsigned(interval_s));
    if (!tell) return OPRT_INVALID_PARM;
    return rori_svc_wired_reg_status_hook([tell = std::move(tell)](uint8_t status) {
        PR_DEBUG("wired netstat changed to:%d  -->>", status);
        const int ret = tell(status);
        PR_DEBUG("wired netstat changed to:%d  <<--", status);
        return ret;
    });
}
