// No sub-devices; keeps what is registered.
#include "subdev/gw_subdev.h"

#include "runtime/types.h"
#include "subdev/needs.h"

namespace {

struct STATE_S {
    GW_SUBDEV_MGR_CBS_S mgr_cbs;
    SUBDEV_SF_CBS_S sf_cbs;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

int rori_iot_gw_subdev_init() {
    return OPRT_OK;
}

int rori_iot_gw_pre_init(const GW_SUBDEV_MGR_CBS_S& cbs) {
    (void)gw_mgr_pre_init();  // reports its failures itself
    return gw_subdev_reg_mgr_cbs(cbs);
}

int rori_iot_gw_subdev_start() {
    return OPRT_OK;
}

int gw_subdev_init() {
    return OPRT_OK;
}

int gw_subdev_active() {
    return OPRT_OK;
}

int gw_subdev_lansrv_enable() {
    return OPRT_OK;
}

int gw_subdev_on_mq_con(int) {
    return OPRT_OK;
}

int gw_subdev_reg_mgr_cbs(const GW_SUBDEV_MGR_CBS_S& cbs) {
    state().mgr_cbs = cbs;
    return OPRT_OK;
}

const GW_SUBDEV_MGR_CBS_S& gw_subdev_get_mgr_cbs() {
    return state().mgr_cbs;
}

int subdev_base_reg_sf_cbs(const SUBDEV_SF_CBS_S& cbs) {
    state().sf_cbs = cbs;
    return OPRT_OK;
}

const SUBDEV_SF_CBS_S& subdev_base_get_sf_cbs() {
    return state().sf_cbs;
}

int rori_gw_subdev_hb_cfg_start(SUBDEV_HB_QUERY_CB, SUBDEV_HB_STATE_CB, uint32_t, uint32_t,
                                uint32_t) {
    return OPRT_OK;
}

int rori_iot_reg_online_notify_cb(int, std::function<void(std::string_view, bool)>) {
    return OPRT_OK;
}

int gw_subdev_sto_clear() {
    return OPRT_OK;
}

int subdev_sto_gw_schema_restore() {
    return OPRT_OK;
}

int subdev_sto_old_type_upgrade() {
    return OPRT_OK;
}

int gw_subdev_sigmesh_sync() {
    return OPRT_OK;
}

int gw_subdev_sigmesh_cfg_save() {
    return OPRT_OK;
}
