#include "wifi_provisioning/link/wifi_state.h"

#include "gw_cntl/config_text.h"
#include "runtime/tal_log.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/cloud_log.h"

// Never destroyed: it runs until the process ends.
OwnQueue& wifi_queue() {
    static auto* queue = new OwnQueue("wifi");
    return *queue;
}

namespace {

WF_CFG_MTHD_S method;

}  // namespace

const WF_CFG_MTHD_S& rori_wifi_get_nc_cfg() {
    return method;
}

void wifi_set_nc_cfg(const WF_CFG_MTHD_S& config) {
    method = config;
}

WIFI_NETWORK_S wifi_configured_network() {
    const auto gw = get_gw_cntl();
    return {gw->gw_wsm.ssid, gw->gw_wsm.passwd};
}

namespace {

int update(const std::function<void(GW_WSM&)>& change, uint32_t store) {
    const auto change_wsm = [&](GW_CNTL_S& gw) {
        change(gw.gw_wsm);
        return OPRT_OK;
    };
    return gw_cntl_update(change_wsm, store);
}

}  // namespace

void wifi_wsm_change(const std::function<void(GW_WSM&)>& change) {
    (void)update(change, 0);  // can't fail
}

int wifi_wsm_store(const std::function<void(GW_WSM&)>& change) {
    return update(change, GW_STORE_WSM);
}

int wifi_wsm_set_network(GW_WSM& wsm, const WIFI_NETWORK_S& network) {
    const bool stays = network == WIFI_NETWORK_S{wsm.ssid, wsm.passwd} && !network.ssid.empty();
    wsm.ssid = network.ssid;
    wsm.passwd = network.passwd;
    return stays ? OPRT_OK : wd_common_delete(WIFI_FAST_CONNECT_KEY);
}

int wifi_store_network(const WIFI_NETWORK_S& network, std::optional<uint8_t> nc_tp) {
    const auto change = [&](GW_CNTL_S& gw) {
        gw.gw_wsm.nc_tp = nc_tp.value_or(gw.gw_wsm.nc_tp);
        return wifi_wsm_set_network(gw.gw_wsm, network);
    };
    const int ret = gw_cntl_update(change, GW_STORE_WSM);
    if (ret != OPRT_OK) PR_ERR("upd ssid info err:%x", unsigned(ret));
    return ret;
}

WIFI_NETWORK_S wifi_network_of(const cJSON* object, const char* passwd_member) {
    return {json_string(object, "ssid"), json_string(object, passwd_member)};
}

std::string wifi_setting(const char* name, const char* otherwise) {
    return rori_config_text("netcfg", name, otherwise);
}

void wifi_log_number(WIFI_LOG_RECORD_E record, int value) {
    (void)log_seq_add_num(WIFI_LOG_SEQUENCE, record, LOG_SEQ_DECIMAL, value);  // only a log
}
