// The panel has no Wi-Fi link of its own: its system joins the network.
#include "runtime/types.h"
#include "svc_gw_base/needs.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/link/wifi_state.h"
#include "wifi_provisioning/link/wifi_status.h"
#include "wifi_provisioning/wifi_link.h"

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

int rori_iot_wifi_netcfg_init(uint8_t, GW_WSM) {
    return OPRT_OK;
}
