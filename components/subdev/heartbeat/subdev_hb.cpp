#include "subdev/heartbeat/subdev_hb.h"

#include <utility>

#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "subdev/heartbeat/hb_state.h"
#include "subdev/heartbeat/hb_sweep.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_events.h"
#include "subdev/subdev_worker.h"

namespace {

constexpr uint32_t TIMEOUT_MIN_S = 60;
constexpr uint32_t QUERY_MAX_DEFAULT = 2;

void clear_queries(SUBDEV_HB_S& hb) {
    hb.query_cnt = 0;
    hb.query_exhaust_time.reset();
    hb.offline_query_cnt = 0;
    hb.next_query_time.reset();
}

void set_online(SUBDEV_HB_S& hb, bool online) {
    if (online && !hb.online) clear_queries(hb);
    hb.online = online;
}

int find(std::string_view id, SUBDEV_NODE_PTR& node) {
    const int ret = subdev_core_find_node(id, node);
    if (ret != 0) PR_WARN("node %.*s not exist ", int(id.size()), id.data());
    return ret;
}

// Runs `use` on a device's record with the lock held.
template <class Use>
int with_record(std::string_view id, Use use) {
    SUBDEV_NODE_PTR node;
    if (const int ret = find(id, node); ret != 0) return ret;
    const std::lock_guard lock(hb_state().mtx);
    use(node->hb);
    return 0;
}

// The same for a `change` that answers whether there is news to collect.
template <class Change>
int change_record(std::string_view id, Change change) {
    SUBDEV_NODE_PTR node;
    if (const int ret = find(id, node); ret != 0) return ret;
    std::unique_lock lock(hb_state().mtx);
    const bool news = change(node->hb);
    lock.unlock();
    if (news && node->state() == SUBDEV_BOUND) hb_collect_soon();
    return 0;
}

bool is_configured() {
    std::unique_lock lock(hb_state().mtx);
    if (hb_state().configured) return true;
    lock.unlock();
    PR_ERR("gw_subdev_sys_mag_hb_init need init");
    return false;
}

bool reads_online(const SUBDEV_HB_S& hb) {
    return hb.online || !hb_state().started;
}

// The device is no longer stored among the offline low-power ones.
void leave_low_power_set(SUBDEV_NODE_S& node) {
    std::unique_lock lock(hb_state().mtx);
    const bool was_in = std::exchange(node.hb.lp_offline, false);
    lock.unlock();
    if (was_in) hb_low_power_store_soon();
}

int on_unbind(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    if (const auto node = subdev_core_find_node(static_cast<SUBDEV_EVENT_S*>(data)->id))
        leave_low_power_set(*node);
    return 0;
}

}  // namespace

// Never destroyed: threads may still use it while the process exits.
HB_STATE_S& hb_state() {
    static auto* st = new HB_STATE_S;
    return *st;
}

bool hb_change(SUBDEV_HB_S& hb, bool online) {
    if (hb.rept_stat != SUBDEV_REPT_CHANGED && hb.online == online) return false;
    set_online(hb, online);
    hb.rept_stat = SUBDEV_REPT_CHANGED;
    return true;
}

bool hb_give_up(SUBDEV_HB_S& hb, int64_t now_ms) {
    const bool ran_out = hb.query_cnt >= hb.query_max && hb.query_exhaust_time &&
                         now_ms - *hb.query_exhaust_time > HB_GRACE_MS;
    return hb.online && ran_out && hb_change(hb, false);
}

// --- start

int subdev_hb_ol_init() {
    PR_DEBUG("subdev_hb_ol_init");
    if (const int ret = gw_subdev_base_init(); ret != 0) return ret;
    return ty_subscribe_event(SUBDEV_EVT_UNBIND, "subdev_hb", on_unbind);
}

int gw_subdev_sys_mag_hb_init(SUBDEV_HB_QUERY_CB query, uint32_t min_interval_ms) {
    HB_STATE_S& st = hb_state();
    std::unique_lock lock(st.mtx);
    st.query.swap(query);
    st.min_interval_ms = min_interval_ms;
    st.paused = false;
    if (std::exchange(st.configured, true)) return 0;
    st.started = false;
    lock.unlock();

    if (const int ret = hb_sweep_start(); ret != 0) {
        PR_ERR("start thread fail:%d", ret);
        lock.lock();
        st.started = true;
    }
    return 0;
}

int subdev_hb_ol_reg_notify_cb(int on, SUBDEV_ONLINE_CB tell) {
    if (on == 1 && !tell) {
        PR_ERR("notify_sned_cb is null");
        return OPRT_INVALID_PARM;
    }
    if (on != 1) tell = nullptr;
    const std::lock_guard lock(hb_state().mtx);
    hb_state().notify.swap(tell);
    return 0;
}

int subdev_hb_ol_reg_engr_cb(SUBDEV_HB_ENGR_CBS_S cbs) {
    if (!cbs.check || !cbs.sink) return OPRT_INVALID_PARM;
    const std::lock_guard lock(hb_state().mtx);
    std::swap(hb_state().engr, cbs);
    return 0;
}

// --- watching

int subdev_hb_ol_set_dev_hb_cfg(std::string_view id, uint32_t timeout_s, uint32_t query_max,
                                bool low_power) {
    if (id.empty() || timeout_s < TIMEOUT_MIN_S) {
        PR_ERR("dev_id null or hb_timeout[%d] must >%d", int(timeout_s), int(TIMEOUT_MIN_S));
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("set_dev_hb cfg %.*s %ul %u %d", int(id.size()), id.data(), timeout_s, query_max,
             low_power);
    const bool configured = is_configured();
    const int ret = with_record(id, [&](SUBDEV_HB_S& hb) {
        hb.low_power = low_power;
        if (!configured) return;
        hb.hb_timeout = timeout_s;
        hb.query_max = query_max == 0 ? QUERY_MAX_DEFAULT : query_max;
    });
    return ret == 0 && !configured ? OPRT_COM_ERROR : ret;
}

int subdev_hb_ol_fresh_dev_hb(std::string_view id) {
    if (!is_configured()) return OPRT_COM_ERROR;
    return change_record(id, [now_ms = plat_now_ms()](SUBDEV_HB_S& hb) {
        hb.hb_time = now_ms;
        clear_queries(hb);
        return hb_change(hb, true);
    });
}

int subdev_hb_ol_set_hb_stat(bool pause) {
    if (!is_configured()) return OPRT_COM_ERROR;
    PR_NOTICE("set_hb_stat:%d.", pause);
    const std::lock_guard lock(hb_state().mtx);
    hb_state().paused = pause;
    return 0;
}

// --- the state

int subdev_hb_ol_get_online(std::string_view id, bool& online) {
    return with_record(id, [&](const SUBDEV_HB_S& hb) { online = reads_online(hb); });
}

int gw_subdev_get_online_dev_list(std::vector<std::string>& online,
                                  std::vector<std::string>& offline) {
    const auto nodes = subdev_core_nodes(SUBDEV_BOUND);
    online.clear();
    offline.clear();
    const std::lock_guard lock(hb_state().mtx);
    for (const SUBDEV_NODE_PTR& node : nodes)
        (reads_online(node->hb) ? online : offline).push_back(node->id);
    return 0;
}

int gw_subdev_online_stat_update(std::string_view id, bool online, bool force) {
    if (id.empty()) {
        PR_ERR("param is NULL ");
        return OPRT_INVALID_PARM;
    }
    return change_record(id, [&](SUBDEV_HB_S& hb) {
        if (force) hb.rept_stat = SUBDEV_REPT_CHANGED;
        if (force && online) clear_queries(hb);
        return hb_change(hb, online);
    });
}

int subdev_hb_ol_tell_stat(std::string_view id, bool online, bool force) {
    const auto heard_ms = online ? std::optional(plat_now_ms()) : std::nullopt;
    if (const int ret = subdev_hb_ol_set_hb_time(id, heard_ms); ret != 0) return ret;
    return gw_subdev_online_stat_update(id, online, force);
}

void subdev_hb_ol_set_online(SUBDEV_NODE_S& node, bool online) {
    {
        const std::lock_guard lock(hb_state().mtx);
        set_online(node.hb, online);
    }
    if (online) leave_low_power_set(node);
}

int subdev_hb_ol_set_online(std::string_view id, bool online) {
    SUBDEV_NODE_PTR node;
    const int ret = find(id, node);
    if (ret == 0) subdev_hb_ol_set_online(*node, online);
    return ret;
}

void subdev_hb_ol_set_rept_stat(SUBDEV_NODE_S& node, SUBDEV_REPT_STAT_E stat) {
    const std::lock_guard lock(hb_state().mtx);
    node.hb.rept_stat = stat;
}

int subdev_hb_ol_set_rept_stat(std::string_view id, SUBDEV_REPT_STAT_E stat) {
    return with_record(id, [&](SUBDEV_HB_S& hb) { hb.rept_stat = stat; });
}

int subdev_hb_ol_set_hb_time(std::string_view id, std::optional<int64_t> heard_ms) {
    return with_record(id, [&](SUBDEV_HB_S& hb) { hb.hb_time = heard_ms; });
}

int subdev_hb_ol_get_hb_data(std::string_view id, SUBDEV_HB_S& out) {
    return with_record(id, [&](const SUBDEV_HB_S& hb) { out = hb; });
}

int subdev_hb_ol_set_hb_data(std::string_view id, const SUBDEV_HB_S& hb) {
    return with_record(id, [&](SUBDEV_HB_S& own) { own = hb; });
}
