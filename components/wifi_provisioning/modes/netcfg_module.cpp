#include "wifi_provisioning/modes/netcfg_module.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "wifi_provisioning/link/softap.h"
#include "wifi_provisioning/modes/frame_sniffer.h"
#include "wifi_provisioning/modes/frame_transporter.h"

namespace {

struct STATE_S {
    bool is_init = false;
    bool has_policy = false;
    std::vector<NETCFG_TYPE_S> types;  // the newest first
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// In this order, each once, if all bits of some registered id lie in its mask.
constexpr struct {
    uint32_t mask;
    int (*run)();
} POLICY[] = {
    {0x900D1, wifi_netcfg_transporter_scan_start},
    {0x10022, ap_netcfg_policy_start},
    {0x900D0, wifi_netcfg_sniffer_start_on_softap},
    {0x10001, wifi_netcfg_sniffer_start},
};

void apply_policy(const STATE_S& st) {
    for (const auto& entry : POLICY) {
        const auto needs_it = [&](const NETCFG_TYPE_S& type) {
            const bool is_set = (type.id & entry.mask) == type.id;
            PR_TRACE("type:0x%x,is_set:%d", unsigned(type.id), is_set);
            return is_set;
        };
        if (!std::ranges::any_of(st.types, needs_it)) continue;
        if (const int ret = entry.run(); ret != OPRT_OK) PR_ERR("ret:%d", ret);
    }
}

int stop(NETCFG_TYPE_S& type) {
    PR_DEBUG("netcfg module stop type:0x%x", unsigned(type.id));
    return std::exchange(type.is_started, false) ? type.stop(type.id) : OPRT_OK;
}

int stop_all() {
    if (!state().is_init) return OPRT_COM_ERROR;
    (void)wifi_netcfg_frame_transporter_get()->stop();  // fails when it doesn't hop
    (void)netcfg_stop_other_all(NETCFG_ALL);
    return netcfg_module_deinit();
}

}  // namespace

int netcfg_module_init() {
    state().is_init = true;
    wifi_netcfg_frame_transporter_init();
    wifi_netcfg_frame_sniffer_init();
    return OPRT_OK;
}

int netcfg_module_deinit() {
    STATE_S& st = state();
    st.is_init = false;
    st.types.clear();
    wifi_netcfg_frame_sniffer_deinit();
    wifi_netcfg_frame_transporter_destroy();
    return OPRT_OK;
}

int netcfg_module_register(uint32_t id, NETCFG_START_CB start, NETCFG_STOP_CB stop) {
    STATE_S& st = state();
    if (!st.is_init) return OPRT_COM_ERROR;
    if (netcfg_module_find(id)) return OPRT_INVALID_PARM;
    st.types.insert(st.types.begin(), {id, std::move(start), std::move(stop)});
    return OPRT_OK;
}

// Nothing to start: the application calls rori_wifi_netcfg_set_ap.
int user_netcfg_register() {
    const int ret = netcfg_module_register(
        NETCFG_USER, [](NETCFG_FINISH_CB, uint32_t) { return OPRT_OK; },
        [](uint32_t) { return OPRT_OK; });
    if (ret != OPRT_OK) PR_ERR("api_netcfg register failed,op_ret:%d", ret);
    return ret;
}

NETCFG_TYPE_S* netcfg_module_find(uint32_t id) {
    auto& types = state().types;
    const auto found = std::ranges::find(types, id, &NETCFG_TYPE_S::id);
    return found == types.end() ? nullptr : &*found;
}

int wf_nw_cfg_start(uint32_t id, NETCFG_FINISH_CB finish) {
    if (STATE_S& st = state(); !std::exchange(st.has_policy, true)) {
        apply_policy(st);
        (void)ty_publish_event("wifiStatUpdate");  // its subscribers answer for themselves
    }
    PR_DEBUG("netcfg module start type:0x%x", unsigned(id));
    NETCFG_TYPE_S* type = netcfg_module_find(id);
    if (!type) {
        PR_ERR("netcfg type 0x%x is not regist", unsigned(id));
        return OPRT_INVALID_PARM;
    }
    const int ret = type->start(std::move(finish), id);
    if (ret == OPRT_OK) type->is_started = true;
    PR_NOTICE("start 0x%x ret:%d", unsigned(id), ret);
    return OPRT_OK;
}

bool netcfg_module_started() {
    return state().has_policy;
}

int netcfg_module_stop(uint32_t id) {
    if (id == NETCFG_ALL) return stop_all();
    NETCFG_TYPE_S* type = netcfg_module_find(id);
    if (!type) return OPRT_INVALID_PARM;
    const int ret = stop(*type);
    if (ret != OPRT_OK) PR_ERR("netcfg module stop type:%d failed", int(id));
    return ret;
}

int netcfg_stop_other_all(uint32_t id) {
    STATE_S& st = state();
    if (!st.is_init) return OPRT_COM_ERROR;
    for (NETCFG_TYPE_S& type : st.types)
        if (type.id != id && type.is_started && stop(type) != OPRT_OK)
            PR_ERR("netcfg module stop type:0x%x fail", unsigned(type.id));
    return OPRT_OK;
}
