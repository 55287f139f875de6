#include "subdev/heartbeat/hb_settings.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "gw_cntl/gw_event.h"
#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_generic.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr int64_t LISTING_MS = 180'000;
constexpr int64_t REFRESH_APART_MS = 3000;

void list_nodes();

struct STATE_S {
    SubdevTimer listing{list_nodes};

    std::mutex mtx;  // guards everything below and `hb_order` of each node; a leaf
    bool inited = false;
    bool configured = false;
    uint32_t send_times = 2;
    uint32_t interval_s = 0;
    uint32_t timeout_s = 28800;
    uint32_t debug_log = 0;
    std::optional<int64_t> refreshed_ms;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool is_configured() {
    std::unique_lock lock(state().mtx);
    if (state().configured) return true;
    lock.unlock();
    PR_ERR("ty_gw_subdev_hb_config_init need init");
    return false;
}

int change_order(std::string_view id, const std::function<void(SUBDEV_HB_ORDER_S&)>& change) {
    if (!is_configured()) return OPRT_COM_ERROR;
    if (id.empty()) {
        PR_ERR("param is NULL ");
        return OPRT_INVALID_PARM;
    }
    SUBDEV_NODE_PTR node;
    if (const int ret = ty_gw_subdev_get_node(id, node); ret != 0) {
        PR_WARN("node %.*s not exist ", int(id.size()), id.data());
        return ret;
    }
    const std::lock_guard lock(state().mtx);
    change(node->hb_order);
    return 0;
}

int list_node(const SUBDEV_NODE_PTR& node) {
    std::unique_lock lock(state().mtx);
    const SUBDEV_HB_ORDER_S order = node->hb_order;
    lock.unlock();
    PR_NOTICE("device %s,type:%d,cur_time:%d,last_ol_time:%d,hb_timeout_time:%d.", node->id.c_str(),
              ty_gw_subdev_gen_tp(*node->dev_if()), int(plat_now_ms() / 1000),
              int(order.ol_time.value_or(0) / 1000), int(order.hb_timeout));
    return 0;
}

void list_nodes() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool wanted = st.debug_log != 0;
    lock.unlock();
    if (wanted) (void)ty_gw_subdev_traversal(list_node);  // fails only without a registry
    st.listing.within(LISTING_MS);
}

// --- the cloud's requests

// Both log an id that they don't know.
void force(std::string_view id, bool online) {
    (void)ty_gw_subdev_hb_set_online_stat(id, online);
    (void)subdev_hb_ol_tell_stat(id, online, true);
}

// True after "all", which means the Bluetooth devices and ends the request.
bool force_listed(const cJSON* ids, bool online) {
    for (const std::string& id : json_strings(ids)) {
        if (id != "all") {
            force(id, online);
            continue;
        }
        for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND))
            if (node->dev_if()->tp == DEV_TYPE_BT) force(node->id, online);
        return true;
    }
    return false;
}

int on_on_off(const cJSON* request) {
    const cJSON* data = cJSON_GetObjectItem(request, "data");
    if (!force_listed(cJSON_GetObjectItem(data, "online"), true))
        force_listed(cJSON_GetObjectItem(data, "offline"), false);
    return 0;
}

int on_parameters(const cJSON* request) {
    const cJSON* data = cJSON_GetObjectItem(request, "data");
    const auto take = [&](const char* member, uint32_t& setting) {
        return setting =
                   uint32_t(std::clamp<double>(json_number(data, member, setting), 0, INT32_MAX));
    };
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const uint32_t send_times = take("hb_send_times", st.send_times);
    const uint32_t timeout_s = take("hb_timeout_time", st.timeout_s);
    const uint32_t debug_log = take("hb_debug_log", st.debug_log);
    lock.unlock();
    PR_NOTICE("max_resend_times:%d,max_timeout_time:%d,hb_debug_log:%d", int(send_times),
              int(timeout_s), int(debug_log));
    return 0;
}

// The check would go over the marked devices, and there are none.
int refresh() {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    std::unique_lock lock(st.mtx);
    const bool too_soon = st.refreshed_ms && now_ms - *st.refreshed_ms < REFRESH_APART_MS;
    if (!too_soon) st.refreshed_ms = now_ms;
    lock.unlock();
    if (too_soon) PR_NOTICE("Aready fake offline checking too frequent,return.");
    return 0;
}

constexpr struct {
    const char* name;
    int (*handle)(const cJSON* request);
} REQUESTS[] = {
    {"subdev_on_off", on_on_off},
    {"subdevRefresh", [](const cJSON*) { return refresh(); }},
    {"subdevHbQueryParm", on_parameters},
};

}  // namespace

int ty_gw_subdev_hb_init() {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (std::exchange(st.inited, true)) return 0;
    }
    PR_DEBUG("ty_gw_subdev_hb_init");
    for (const auto& request : REQUESTS)
        if (const int ret = mqc_ng_reg_ext_proto(request.name, request.handle); ret != 0)
            PR_ERR("ret:%d", ret);
    return gw_event_subscribe(GW_EVT_DEV_REFRESH, "dev_hb", refresh);
}

int ty_gw_subdev_hb_config_init(uint32_t send_times, uint32_t timeout_s) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.send_times = send_times;
        st.timeout_s = timeout_s;
        st.configured = true;
    }
    PR_DEBUG("start subdev hb process cycle.");
    st.listing.within(LISTING_MS);
    return st.listing.result();
}

int ty_gw_subdev_hb_stop(bool pause) {
    if (!is_configured()) return OPRT_COM_ERROR;
    PR_NOTICE("ty_gw_subdev hb stop:%d.", pause);  // nothing here asks a device
    return 0;
}

int rori_gw_subdev_hb_stop(bool pause) {
    const int ret = ty_gw_subdev_hb_stop(pause);
    return ret + subdev_hb_ol_set_hb_stat(pause);
}

int ty_gw_subdev_hb_cfg_set(uint32_t interval_s, uint32_t timeout_s) {
    if (!is_configured()) return OPRT_COM_ERROR;
    const std::lock_guard lock(state().mtx);
    state().interval_s = interval_s;
    state().timeout_s = timeout_s;
    return 0;
}

int ty_gw_subdev_hb_set_online_stat(std::string_view id, bool online) {
    return change_order(id, [&](SUBDEV_HB_ORDER_S& order) {
        order.online = online;
        if (online) order.ol_time = plat_now_ms();
    });
}

int ty_gw_subdev_hb_dev_cfg_set(std::string_view id, uint32_t timeout_s, bool fake_online,
                                bool fake_offline, bool query) {
    return change_order(id, [&](SUBDEV_HB_ORDER_S& order) {
        order.hb_timeout = timeout_s;
        order.fake_online = fake_online;
        order.fake_offline = fake_offline;
        order.query = query;
    });
}

int ty_gw_subdev_hb_fake_offline_check(std::string_view id) {
    return change_order(id, [](SUBDEV_HB_ORDER_S&) {});
}
