// No way to be told of a Wi-Fi network.
#include "runtime/types.h"
#include "svc_gw_base/needs.h"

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
