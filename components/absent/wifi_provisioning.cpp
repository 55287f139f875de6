// The panel has no Wi-Fi link of its own: its system joins the network.
#include "runtime/types.h"
#include "svc_gw_base/needs.h"

int rori_wifi_status_reg_cb(NET_STAT_CB, std::function<void(int)>) {
    return OPRT_OK;
}

int rori_wifi_link_init(uint32_t) {
    return OPRT_WIFI_STATE_RESET;
}

const WF_CFG_MTHD_S& rori_wifi_get_nc_cfg() {
    static constexpr WF_CFG_MTHD_S none;
    return none;
}

int get_cur_channel(uint8_t&) {
    return OPRT_NOT_SUPPORTED;
}

int gw_upd_nc_type(const GW_WSM&) {
    return OPRT_OK;
}

int netcfg_module_init() {
    return OPRT_OK;
}

int user_netcfg_register() {
    return OPRT_OK;
}

int wf_nw_cfg_register(uint8_t) {
    return OPRT_OK;
}

int ap_netcfg_register(uint8_t) {
    return OPRT_OK;
}
