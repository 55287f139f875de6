// One wired link that is always up.
#include "network_link/network_link.h"

#include <atomic>

#include "runtime/event_bus.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint32_t DEFAULT_ATTEMPTS = 10;
constexpr NETMGR_LINKAGE_S WIRED = {.type = NETMGR_LINK_WIRED};

std::atomic<bool> cloud_connected = false;

}  // namespace

int rori_svc_netmgr_linkage_init_all(uint32_t) {
    const auto track = [](const char* event, EVENT_SUBSCRIBE_CB note) {
        return ty_subscribe_event(event, "netmgr", std::move(note), SUBSCRIBE_TYPE_EMERGENCY);
    };
    const int ret = track("mqtt.con", [](void*) {
        cloud_connected = true;
        return 0;
    });
    if (ret != 0) return ret;
    return track("mqtt.disc", [](void*) {
        cloud_connected = false;
        return 0;
    });
}

int rori_svc_netmgr_linkage_reset_all(int) {
    return 0;
}

const NETMGR_LINKAGE_S* rori_svc_netmgr_linkage_get(uint32_t type) {
    return type == NETMGR_LINK_ACTIVE || type == WIRED.type ? &WIRED : nullptr;
}

bool rori_svc_netmgr_linkage_is_up(uint32_t type) {
    return rori_svc_netmgr_linkage_get(type) != nullptr;
}

int rori_svc_netmgr_linkage_get_attr(uint32_t attr, NETMGR_ATTR_S& out) {
    switch (attr) {
        case NETMGR_ATTR_IP:
            out.ip = "127.0.0.1";
            return 0;
        case NETMGR_ATTR_MAC:
            out.mac = {0x02, 0, 0, 0, 0, 0x01};
            return 0;
        case NETMGR_ATTR_RSSI:
            out.rssi = 99;
            return 0;
        case NETMGR_ATTR_STATUS:
            out.status = 1;
            return 0;
        default:
            return OPRT_INVALID_PARM;
    }
}

int rori_svc_netmgr_linkage_switch() {
    return 0;
}

int rori_svc_netmgr_get_net_stat() {
    return cloud_connected ? NET_CLOUD : NET_LINK_UP;
}

int rori_svc_netmgr_linkage_activate(const NETMGR_LINKAGE_S* link, const LINK_ACTIVATE_S& info) {
    PR_DEBUG("link[%u] stage[%d] type[%d] [%u]", unsigned(link ? link->type : NETMGR_LINK_DEFAULT),
             info.stage, info.type, unsigned(info.linkage));
    LINK_ACTIVATE_S copy = info;
    if (copy.timeout == 0) copy.timeout = DEFAULT_ATTEMPTS;
    (void)ty_publish_event("link.activate", &copy);  // what subscribers answer is theirs
    return 0;
}
