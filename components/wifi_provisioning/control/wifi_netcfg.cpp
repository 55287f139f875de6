#include "wifi_provisioning/control/wifi_netcfg.h"

#include <algorithm>
#include <iterator>

#include "network_link/events.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/cloud_log.h"
#include "wifi_provisioning/ap/ap_netcfg.h"
#include "wifi_provisioning/control/wifi_reset.h"
#include "wifi_provisioning/ez/wf_nw_cfg.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_connect.h"
#include "wifi_provisioning/link/wifi_status.h"
#include "wifi_provisioning/link/wifi_switch.h"
#include "wifi_provisioning/modes/netcfg_module.h"
#include "wifi_provisioning/needs.h"

namespace {

// Not "devos": an activated device OS ends all subscriptions of that name.
constexpr char SUBSCRIBER[] = "netcfg";
constexpr size_t TOKEN_MIN = 10;  // region and token; the environment may be missing
constexpr uint32_t NETCFG_EZ_OTHER = 0x40001;

uint32_t finished_type = 0;  // on "wifi"; 0: none yet

// --- the finish

constexpr struct TYPE_S {
    uint32_t id;
    uint8_t nc_tp;
    const char* name;  // in the log sequence
} TYPES[] = {
    {NETCFG_EZ, NC_BY_EZ, "ez"},      {NETCFG_EZ_BESIDE_AP, NC_BY_EITHER, "ez"},
    {NETCFG_AP, NC_BY_AP, "ap"},      {NETCFG_AP_BESIDE_EZ, NC_BY_EITHER, "ap"},
    {NETCFG_BLE, NC_BY_EITHER, "bt"}, {NETCFG_EZ_OTHER, NC_BY_OTHER, nullptr},
};

TYPE_S type_of(uint32_t id) {
    const auto* found = std::ranges::find(TYPES, id, &TYPE_S::id);
    return found == std::end(TYPES) ? TYPE_S{id, NC_BY_EZ, nullptr} : *found;
}

int finish(uint8_t nc_tp, const WIFI_CREDENTIALS_S& credentials, uint32_t type) {
    const int ret = gw_nw_cfg_fin_proc(nc_tp, credentials);
    if (ret != OPRT_OK) PR_ERR("__gw_nw_cfg_fin_proc err:%d", ret);
    if (ret == OPRT_OK) finished_type = type;
    return ret;
}

int finish_once(uint8_t nc_tp, const WIFI_CREDENTIALS_S& credentials, uint32_t type) {
    if (finished_type != 0 || credentials.token.empty()) return OPRT_INVALID_PARM;
    return finish(nc_tp, credentials, type);
}

std::string shown_ssid(const WIFI_CREDENTIALS_S& credentials) {
    return uni_printable(credentials.network.ssid);
}

int user_finish(const WIFI_CREDENTIALS_S& credentials, uint32_t type) {
    PR_NOTICE("user Netcfg Finish type:0x%x ssid:%s passwd:%s cur_netcfg_type:%d", unsigned(type),
              shown_ssid(credentials).c_str(), WIFI_HIDDEN, int(finished_type));
    return finish_once(NC_BY_USER, credentials, type);
}

// --- the modes

void register_modes(uint8_t start_mode, uint8_t nc_tp) {
    const bool both = start_mode == WIFI_START_BOTH;
    const bool in_turn = start_mode == WIFI_START_AP_FIRST || start_mode == WIFI_START_EZ_FIRST;
    LOG_CALL(netcfg_module_init());
    LOG_CALL(user_netcfg_register());
    if (both || (in_turn ? nc_tp != NC_OFFERS_AP : start_mode == WIFI_START_EZ))
        LOG_CALL(wf_nw_cfg_register(start_mode));
    if (both || (in_turn ? nc_tp == NC_OFFERS_AP : start_mode == WIFI_START_AP))
        LOG_CALL(ap_netcfg_register(start_mode));
}

constexpr struct {
    uint8_t nc_tp;
    uint32_t type;
    int (*finish)(const WIFI_CREDENTIALS_S&, uint32_t);
} OFFERS[] = {
    {NC_OFFERS_EZ, NETCFG_EZ, rori_wifi_netcfg_ez_finish},
    {NC_OFFERS_AP, NETCFG_AP, ap_nw_cfg_proc},
    {NC_OFFERS_BOTH, NETCFG_AP_BESIDE_EZ, ap_nw_cfg_proc},
    {NC_OFFERS_BOTH, NETCFG_EZ_BESIDE_AP, rori_wifi_netcfg_ez_finish},
};

void start_modes(uint8_t nc_tp) {
    if (const int ret = wf_nw_cfg_start(NETCFG_USER, user_finish); ret != OPRT_OK)
        PR_ERR("user netcfg error:%d", ret);
    for (const auto& offer : OFFERS) {
        const int ret = offer.nc_tp == nc_tp ? wf_nw_cfg_start(offer.type, offer.finish) : OPRT_OK;
        if (ret != OPRT_OK) PR_ERR("wf_nw_cfg_start err:%d", ret);
    }
    rori_wifi_reset_timer_start();
}

// --- the activation

// `md` lets the special methods find back to this state after a reset.
void note_activation(GW_WSM& wsm, uint32_t linkage) {
    if (linkage != NETMGR_LINK_WIFI && linkage != NETMGR_LINK_BLE) wsm.nc_tp = NC_BY_USER;
    const bool by_one = wsm.nc_tp == NC_BY_EZ || wsm.nc_tp == NC_BY_AP;
    const bool by_either = wsm.nc_tp == NC_BY_EITHER || wsm.nc_tp == NC_META_BY_BLE;
    wsm.md = by_one ? wsm.nc_tp : by_either ? 3 : 0;
}

void store_activation(uint32_t linkage) {
    LOG_CALL(wifi_wsm_store([&](GW_WSM& wsm) { note_activation(wsm, linkage); }));
    const WF_CFG_MTHD_S& config = rori_wifi_get_nc_cfg();
    const auto gw = get_gw_cntl();
    PR_DEBUG("after activated mthd:%d start_mode:%d nc_tp [%d] md [%d]", config.mthd,
             config.wifi_start_mode, gw->gw_wsm.nc_tp, gw->gw_wsm.md);
}

int on_link_activate(const LINK_ACTIVATE_S& info) {
    constexpr uint8_t ERROR_BY_STAGE[] = {0, 9, 7, 8, 8};  // 9: activated
    PR_DEBUG("active event, type:%d, stage:%d info->linkage:%d", info.type, info.stage,
             int(info.linkage));
    const bool is_done = info.stage == LINK_ACTIVATE_DONE;
    // At the end too, for the begin may have come before the link was open.
    if (is_done || wifi_netcfg_is_ended_by(info)) (void)wifi_post(rori_wifi_netcfg_stop_all);
    wifi_netcfg_publish_error(info.stage < std::size(ERROR_BY_STAGE) ? ERROR_BY_STAGE[info.stage]
                                                                     : 0);
    if (is_done) store_activation(info.linkage);
    return OPRT_OK;
}

int on_activate_post(const cJSON&) {
    const uint8_t stat = get_gw_active_stat();
    PR_DEBUG("gw_wsm.stat[%d]", stat);
    if (stat != GW_STAT_META) return OPRT_OK;
    wifi_wsm_change([](GW_WSM& wsm) { wsm.nc_tp = NC_META; });
    return wifi_post(rori_wifi_status_update);
}

void join_set_network(bool is_another) {
    rori_wifi_netcfg_stop_all();
    wifi_switch_cancel();
    if (is_another) {
        (void)rori_wifi_connect_prepare();  // logs its failure
        // Until now the former network could be noted as the one to rejoin.
        LOG_CALL(wd_common_delete(WIFI_FAST_CONNECT_KEY));
    }
    (void)rori_wifi_status_update();
    PR_DEBUG("nc_tp:%d", NC_BY_USER);
    (void)rori_wifi_connect_queue();
}

}  // namespace

int rori_iot_wifi_netcfg_init(uint8_t wifi_start_mode, GW_WSM stored) {
    gw_upd_nc_type(stored);
    if (!wifi_is_offering(stored.nc_tp)) return OPRT_OK;
    return wifi_post([=, nc_tp = stored.nc_tp] { register_modes(wifi_start_mode, nc_tp); });
}

int rori_wifi_netcfg_start(bool enable) {
    const uint8_t nc_tp = get_gw_cntl()->gw_wsm.nc_tp;
    if (nc_tp == NC_IDLE) return wifi_post(rori_wifi_netcfg_to_idle);
    if (!enable || !wifi_is_offering(nc_tp)) return OPRT_OK;
    LOG_CALL(rori_wifi_netcfg_start_all());
    LOG_CALL(EVENT_LINK_ACTIVATE.listen(SUBSCRIBER, on_link_activate));
    LOG_CALL(EVENT_ACTIVATE_POST.listen(SUBSCRIBER, on_activate_post));
    return OPRT_OK;
}

int rori_wifi_netcfg_start_all() {
    uint8_t nc_tp = NC_IDLE;
    // Not on the queue: by its turn an activation over the cable may be done.
    wifi_wsm_change([&](GW_WSM& wsm) {
        PR_DEBUG("nc_tp:%d, md:%d", wsm.nc_tp, wsm.md);
        nc_tp = wsm.nc_tp;
        if (wifi_is_offering(nc_tp) && wsm.stat == GW_STAT_ACTIVE) wsm.stat = GW_STAT_UNACTIVE;
    });
    return wifi_post([nc_tp] { start_modes(nc_tp); });
}

bool rori_wifi_netcfg_is_unprovisioned() {
    return wifi_is_offering(get_gw_cntl()->gw_wsm.nc_tp);
}

bool wifi_netcfg_token_is_usable(std::string_view token) {
    return token.size() >= TOKEN_MIN && token.size() <= WIFI_TOKEN_MAX;
}

bool wifi_netcfg_is_ended_by(const LINK_ACTIVATE_S& info) {
    const bool has_token = info.type == LINK_ACTIVATE_BY_TOKEN && info.data;
    return info.stage == LINK_ACTIVATE_START && !(has_token && info.data->size() < TOKEN_MIN);
}

void wifi_netcfg_publish_error(uint8_t code) {
    // Its subscribers answer for themselves.
    (void)ty_publish_event("netcfg.error", reinterpret_cast<void*>(intptr_t{code}));
}

int rori_wifi_netcfg_set_ap(std::string_view ssid, std::string_view passwd) {
    const WIFI_NETWORK_S network = {std::string(ssid), std::string(passwd)};
    if (!network.is_usable()) return OPRT_INVALID_PARM;
    const bool is_another = network != wifi_configured_network();
    const int ret = wifi_store_network(network, NC_BY_USER);
    if (ret != OPRT_OK || !rori_svc_netmgr_linkage_get(NETMGR_LINK_WIFI)) return ret;
    return wifi_post([is_another] { join_set_network(is_another); });
}

void rori_wifi_netcfg_stop_all() {
    const int ret = netcfg_module_stop(NETCFG_ALL);  // fails when they have been stopped before
    if (ret != OPRT_OK) PR_DEBUG("all netcfg stop fail:%d", ret);
    rori_wifi_reset_timer_stop();
    PR_DEBUG("stop smt cfg mthd:%d, ret:%d", rori_wifi_get_nc_cfg().mthd, ret);
}

void rori_wifi_netcfg_to_idle() {
    wifi_wsm_change([](GW_WSM& wsm) { wsm.nc_tp = NC_IDLE; });
    LOG_CALL(rori_ble_service_enable(0));
    if (const int ret = wf_wk_mode_set(WIFI_MODE_IDLE); ret != OPRT_OK)
        PR_ERR("wf_wk_mode_set err:%d", ret);
    (void)ty_publish_event("wifiStatUpdate");  // its subscribers answer for themselves
}

int ap_nw_cfg_proc(const WIFI_CREDENTIALS_S& credentials, uint32_t type) {
    PR_NOTICE("Ap Netcfg Finish mthd:%d, type:0x%x ssid:%s passwd:%s,cur_netcfg_type:0x%x",
              rori_wifi_get_nc_cfg().mthd, unsigned(type), shown_ssid(credentials).c_str(),
              WIFI_HIDDEN, unsigned(finished_type));
    const uint8_t nc_tp = type == NETCFG_AP_BESIDE_EZ ? NC_BY_EITHER : NC_BY_AP;
    PR_DEBUG("<__ap_nw_cfg_proc> nc_tp:%d", nc_tp);
    return finish_once(nc_tp, credentials, type);
}

int rori_wifi_netcfg_ez_finish(const WIFI_CREDENTIALS_S& credentials, uint32_t type) {
    const uint8_t nc_tp = type_of(type).nc_tp;
    PR_NOTICE("Netcfg Finish. type:%d, new_type:0x%x, ssid:%s, passwd:%s, nc_tp:%d",
              int(finished_type), unsigned(type), shown_ssid(credentials).c_str(), WIFI_HIDDEN,
              nc_tp);
    return finish_once(nc_tp, credentials, type);
}

int rori_wifi_netcfg_ble_finish(const WIFI_CREDENTIALS_S& credentials, uint32_t type) {
    PR_NOTICE("Netcfg Finish. type:0x%x, ssid:%s", unsigned(type), shown_ssid(credentials).c_str());
    const bool is_meta = get_gw_active_stat() == GW_STAT_META;
    return finish(is_meta ? NC_META_BY_BLE : NC_BY_EITHER, credentials, type);
}

int gw_nw_cfg_fin_proc(uint8_t nc_tp, const WIFI_CREDENTIALS_S& credentials) {
    const auto& [network, token] = credentials;
    if (nc_tp == NC_IDLE || wifi_is_offering(nc_tp) || !network.is_usable() ||
        (!token.empty() && !wifi_netcfg_token_is_usable(token)))
        return OPRT_INVALID_PARM;
    // The network first: the activation stores what is in memory.
    wifi_wsm_change([&](GW_WSM& wsm) {
        LOG_CALL(wifi_wsm_set_network(wsm, credentials.network));
        wsm.nc_tp = nc_tp;
    });
    rori_wifi_netcfg_stop_all();
    if (!token.empty()) (void)rori_wifi_link_activate(token);
    (void)log_seq_add_str(WIFI_LOG_SEQUENCE, WIFI_LOG_TOKEN, LOG_SEQ_TEXT, WIFI_HIDDEN);
    (void)rori_wifi_status_update();
    return rori_wifi_connect_queue();
}

void wifi_netcfg_log_failure(uint8_t error) {
    const char* mode = type_of(finished_type).name;
    if (!mode) return;
    wifi_log_number(WIFI_LOG_ERROR, error);
    (void)log_seq_add_str_flush(WIFI_LOG_SEQUENCE, WIFI_LOG_MODE, LOG_SEQ_TEXT, mode);
}
