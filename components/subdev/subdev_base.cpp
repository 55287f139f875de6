#include "subdev/subdev_base.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "subdev/subdev_events.h"

namespace {

struct STATE_S {
    std::atomic<bool> inited = false;
    GW_SUBDEV_MGR_CBS_S mgr_cbs;
    SUBDEV_SF_CBS_S sf_cbs;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

int gw_subdev_reg_mgr_cbs(const GW_SUBDEV_MGR_CBS_S& cbs) {
    GW_SUBDEV_MGR_CBS_S wrapped = cbs;
    wrapped.dev_del = [app = cbs.dev_del](std::string_view id, int kind) {
        if (app) app(id, kind);
        subdev_event_publish(SUBDEV_EVT_DEL, id, kind);
    };
    wrapped.dev_bind_ifm = [app = cbs.dev_bind_ifm](std::string_view id, int result) {
        subdev_event_publish(SUBDEV_EVT_BIND_RET, id, result);
        return app ? app(id, result) : 0;
    };
    state().mgr_cbs = std::move(wrapped);
    return 0;
}

const GW_SUBDEV_MGR_CBS_S& gw_subdev_get_mgr_cbs() {
    return state().mgr_cbs;
}

int subdev_base_reg_sf_cbs(const SUBDEV_SF_CBS_S& cbs) {
    state().sf_cbs = cbs;
    return 0;
}

const SUBDEV_SF_CBS_S& subdev_base_get_sf_cbs() {
    return state().sf_cbs;
}

int subdev_base_note_inited() {
    state().inited = true;
    return 0;
}

bool gw_subdev_is_inited() {
    return state().inited;
}

int gw_subdev_sigmesh_is_enable() {
    constexpr int32_t CAP_MESH = 1 << 15;
    return (get_gw_cntl()->gw_ai.cloud_cap & CAP_MESH) != 0;
}

int gw_subdev_old_topo_api() {
    return state().mgr_cbs.topo_address != nullptr;
}

DEV_IF_S gw_subdev_sigmesh_dev_if_init(std::string_view id) {
    return {.id = std::string(id), .tp = DEV_TYPE_BT, .sigmesh_sync = true};
}
