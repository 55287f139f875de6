#include "wifi_provisioning/link/wifi_status.h"

#include <atomic>
#include <optional>
#include <utility>

#include "runtime/callback.h"
#include "runtime/tal_log.h"
#include "svc_rori_cloud/mqc_app.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"

namespace {

std::atomic<uint8_t> last_computed = WIFI_STATUS_IDLE;

struct STATE_S {
    std::optional<uint8_t> told;
    NET_STAT_CB tell;
    uint8_t error = 0;
    uint8_t told_error = 0;
    std::function<void(int error)> tell_error;
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// None: the station decides.
std::optional<uint8_t> status_by_mode(WIFI_WORK_MODE_E mode, uint8_t nc_tp) {
    if (mode == WIFI_MODE_IDLE || nc_tp == NC_IDLE) return WIFI_STATUS_IDLE;
    if (mode == WIFI_MODE_SNIFFER && nc_tp == NC_OFFERS_EZ) return WIFI_STATUS_OFFERS_EZ;
    if (mode == WIFI_MODE_SNIFFER || mode == WIFI_MODE_UNKNOWN) return {};
    if (nc_tp == NC_OFFERS_AP) return WIFI_STATUS_OFFERS_AP;
    if (nc_tp == NC_OFFERS_BOTH) return WIFI_STATUS_OFFERS_BOTH;
    if (mode == WIFI_MODE_SOFTAP) return WIFI_STATUS_OFFLINE;
    return {};
}

uint8_t status_of_station(WIFI_STATION_STATUS_E station, bool beside_ap) {
    if (station == WIFI_STATION_JOINED) return WIFI_STATUS_NO_ADDRESS;
    if (station != WIFI_STATION_GOT_IP)
        return beside_ap ? WIFI_STATUS_AP_OFFLINE : WIFI_STATUS_OFFLINE;
    if (get_mqc_conn_stat()) return beside_ap ? WIFI_STATUS_AP_CLOUD : WIFI_STATUS_CLOUD;
    return beside_ap ? WIFI_STATUS_AP_JOINED : WIFI_STATUS_JOINED;
}

int ask_station(WIFI_WORK_MODE_E mode, uint8_t& status) {
    if (mode == WIFI_MODE_UNKNOWN) return GW_NOT_READY;
    WIFI_STATION_STATUS_E station = WIFI_STATION_IDLE;
    if (const int ret = tal_wifi_get_station_status(station); ret != OPRT_OK) return ret;
    status = status_of_station(station, mode == WIFI_MODE_STATION_AP);
    const uint8_t before = last_computed.exchange(status);
    if (station != WIFI_STATION_GOT_IP && before > WIFI_STATUS_JOINED && before != status) {
        wifi_log_number(WIFI_LOG_STATUS_BEFORE, before);
        wifi_log_number(WIFI_LOG_STATUS_AFTER, status);
    }
    return OPRT_OK;
}

void tell_status(const STATE_S& st) {
    if (!st.tell || !st.told) return;
    PR_DEBUG("report wifi netstat[%d] to callback  -->>", *st.told);
    (void)st.tell(*st.told);  // nothing follows from its answer
}

}  // namespace

int get_wf_nw_status(uint8_t& status) {
    const auto gw = get_gw_cntl();
    if (!gw->is_init) return OPRT_INVALID_PARM;
    if (gw->ext_stat == GW_EXT_INVALID) {
        status = WIFI_STATUS_OFFERS_AP;
        return OPRT_OK;
    }
    WIFI_WORK_MODE_E mode = WIFI_MODE_UNKNOWN;
    if (const int ret = tal_wifi_get_work_mode(mode); ret != OPRT_OK) return ret;
    PR_TRACE("======get_wf_nw_status, mode:%d, nc_tp:%d", mode, gw->gw_wsm.nc_tp);
    if (gw->gw_wsm.nc_tp == NC_META) {
        status = WIFI_STATUS_META;
        return OPRT_OK;
    }
    const auto by_mode = status_by_mode(mode, gw->gw_wsm.nc_tp);
    if (!by_mode) return ask_station(mode, status);
    last_computed = status = *by_mode;
    return OPRT_OK;
}

int rori_wifi_status_update() {
    STATE_S& st = state();
    uint8_t status = 0;
    if (const int ret = get_wf_nw_status(status); ret != OPRT_OK) return ret;
    PR_DEBUG("cur stat:%d  0x%x -->>", status, unsigned(uintptr_t(callback_address(st.tell))));
    if (std::exchange(st.told, status) != status) {
        PR_NOTICE("wifi netstat changed to:%d  -->>", status);
        tell_status(st);
    }
    if (st.tell_error && st.error != st.told_error) {
        st.tell_error(st.error);
        PR_DEBUG("wifi net cfg err code %d changed to:%d  -->>", st.told_error, st.error);
        st.told_error = st.error;
    }
    return OPRT_OK;
}

int rori_wifi_status_reg_cb(NET_STAT_CB tell, std::function<void(int error)> provisioning_error) {
    return wifi_post([tell = std::move(tell), tell_error = std::move(provisioning_error)] {
        STATE_S& st = state();
        if (tell_error) st.tell_error = tell_error;
        if (!tell) return;
        st.tell = tell;
        tell_status(st);
    });
}

void rori_wifi_netcfg_set_err(uint8_t code) {
    state().error = code;
}
