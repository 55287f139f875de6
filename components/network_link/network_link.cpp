#include "network_link/network_link.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "network_link/events.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"

namespace {

constexpr char SUBSCRIBER[] = "netmgr";
constexpr uint32_t DEFAULT_ATTEMPTS = 10;
constexpr NETMGR_LINKAGE_S DEFAULT_LINK = {.type = NETMGR_LINK_DEFAULT,
                                           .flags = NETMGR_FLAG_ACTIVATE};

struct STATE_S {
    std::atomic<bool> cloud_connected = false;

    std::mutex mtx;  // guards everything below; no other lock is taken under it
    std::vector<const NETMGR_LINKAGE_S*> links;
    const NETMGR_LINKAGE_S* active = nullptr;
    uint32_t status = 0;  // bit n: links[n] is up
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int index_of(const STATE_S& st, const NETMGR_LINKAGE_S* link) {
    if (st.links.empty()) return OPRT_INVALID_PARM;
    const auto found = std::ranges::find(st.links, link);
    return found == st.links.end() ? OPRT_COM_ERROR : int(found - st.links.begin());
}

const NETMGR_LINKAGE_S* find(const STATE_S& st, uint32_t type) {
    if (type == NETMGR_LINK_ACTIVE) return st.active;
    const auto found = std::ranges::find(st.links, type, &NETMGR_LINKAGE_S::type);
    return found == st.links.end() ? nullptr : *found;
}

bool is_up(const STATE_S& st, const NETMGR_LINKAGE_S* link) {
    const int index = index_of(st, link);
    return index >= 0 && (st.status >> index & 1);
}

std::vector<const NETMGR_LINKAGE_S*> all_links() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.links;
}

// `only_if_down` looks again, since another thread may have switched meanwhile.
int switch_link(bool only_if_down) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const NETMGR_LINKAGE_S* const before = st.active;
    if (!before) return OPRT_INVALID_PARM;
    if (only_if_down && is_up(st, before)) return OPRT_OK;
    const auto start = size_t(index_of(st, before));
    for (size_t i = 1; i < st.links.size(); i++) {
        const NETMGR_LINKAGE_S* next = st.links[(start + i) % st.links.size()];
        if (!is_up(st, next)) continue;
        st.active = next;
        lock.unlock();
        const int ret = EVENT_LINK_SWITCH.tell();
        PR_NOTICE("active linkage switch from %u to %u", unsigned(before->type),
                  unsigned(next->type));
        return ret;
    }
    return OPRT_OK;
}

template <bool CONNECTED>
int note_cloud() {
    state().cloud_connected = CONNECTED;
    return OPRT_OK;
}

}  // namespace

int rori_svc_netmgr_linkage_register(const NETMGR_LINKAGE_S* link) {
    if (!link || link->type == NETMGR_LINK_ACTIVE || link->type > NETMGR_LINK_DEFAULT)
        return OPRT_INVALID_PARM;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.links.empty()) st.links.push_back(&DEFAULT_LINK);
    if (find(st, link->type)) return OPRT_NOT_SUPPORTED;
    const size_t index = st.links.size();
    st.links.push_back(link);
    if (!st.active && (link->flags & NETMGR_FLAG_NETWORK)) st.active = link;
    lock.unlock();
    PR_DEBUG("link[%u] is registered [%zu]", unsigned(link->type), index);
    return OPRT_OK;
}

int rori_svc_netmgr_linkage_index(const NETMGR_LINKAGE_S* link) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return index_of(st, link);
}

int rori_svc_netmgr_linkage_set_status(const NETMGR_LINKAGE_S* link, bool is_up) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int index = index_of(st, link);
    if (index < 0) return OPRT_INVALID_PARM;
    if (!(link->flags & NETMGR_FLAG_NETWORK)) return OPRT_NOT_SUPPORTED;
    const uint32_t before = st.status;
    const uint32_t after = st.status = is_up ? before | 1u << index : before & ~(1u << index);
    const NETMGR_LINKAGE_S* const active = st.active;
    const int active_index = index_of(st, active);
    lock.unlock();

    PR_NOTICE("link[%u][%d] is_up[%d] active_link[%u][%d] status[%x]", unsigned(link->type), index,
              is_up, unsigned(active->type), active_index, unsigned(before));
    int ret = OPRT_OK;
    if ((before == 0) != (after == 0)) ret = (after ? EVENT_LINK_UP : EVENT_LINK_DOWN).tell();
    const bool needs_switch = after != 0 && !(after >> active_index & 1);
    return needs_switch ? switch_link(true) : ret;
}

int rori_svc_netmgr_linkage_switch() {
    return switch_link(false);
}

int rori_svc_netmgr_linkage_init_all(uint32_t flags) {
    // Neither can fail. They come first, so that other subscribers read the new state.
    (void)EVENT_MQTT_CON.listen(SUBSCRIBER, note_cloud<true>, SUBSCRIBE_TYPE_EMERGENCY);
    (void)EVENT_MQTT_DISC.listen(SUBSCRIBER, note_cloud<false>, SUBSCRIBE_TYPE_EMERGENCY);
    for (const NETMGR_LINKAGE_S* link : all_links())
        if (link->open_cb) (void)link->open_cb(flags);  // each logs its own failure
    return OPRT_OK;
}

int rori_svc_netmgr_linkage_reset_all(int reset_type) {
    int ret = OPRT_OK;
    for (const NETMGR_LINKAGE_S* link : all_links())
        if (link->reset_cb) ret |= link->reset_cb(reset_type);
    return ret;
}

const NETMGR_LINKAGE_S* rori_svc_netmgr_linkage_get(uint32_t type) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return find(st, type);
}

bool rori_svc_netmgr_linkage_is_up(uint32_t type) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return is_up(st, find(st, type));
}

int rori_svc_netmgr_linkage_get_attr(uint32_t attr, NETMGR_ATTR_S& out) {
    if (attr > NETMGR_ATTR_STATUS) return OPRT_INVALID_PARM;
    const NETMGR_LINKAGE_S* link = rori_svc_netmgr_linkage_get(NETMGR_LINK_ACTIVE);
    if (!link) return OPRT_NOT_FOUND;
    return link->get_attr_cb ? link->get_attr_cb(attr, out) : OPRT_NOT_SUPPORTED;
}

int rori_svc_netmgr_get_net_stat() {
    STATE_S& st = state();
    if (st.cloud_connected) return NET_CLOUD;
    const std::lock_guard lock(st.mtx);
    return st.status != 0 ? NET_LINK_UP : NET_OFFLINE;
}

int rori_svc_netmgr_linkage_activate(const NETMGR_LINKAGE_S* link, const LINK_ACTIVATE_S& info) {
    if (!link) link = &DEFAULT_LINK;
    PR_DEBUG("link[%u] stage[%d] type[%d] [%u]", unsigned(link->type), info.stage, info.type,
             unsigned(info.linkage));
    if (rori_svc_netmgr_linkage_index(link) < 0) return OPRT_INVALID_PARM;
    if (!(link->flags & (NETMGR_FLAG_ACTIVATE | NETMGR_FLAG_ACTIVATE_BLE)))
        return OPRT_NOT_SUPPORTED;

    LINK_ACTIVATE_S copy = info;
    if (copy.timeout == 0) copy.timeout = DEFAULT_ATTEMPTS;
    if (copy.data && copy.data->empty()) copy.data = nullptr;
    (void)EVENT_LINK_ACTIVATE.tell(copy);  // what subscribers answer is theirs
    return OPRT_OK;
}
