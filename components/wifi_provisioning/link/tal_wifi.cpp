#include "wifi_provisioning/link/tal_wifi.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "runtime/event_bus.h"

namespace {

std::mutex radio_mtx;  // held while the port scans, or changes its sniffer or its mode
std::atomic<bool> has_mode = false;

void publish(const char* event) {
    (void)ty_publish_event(event);  // its subscribers answer for themselves
}

}  // namespace

int tal_wifi_scan_all(std::vector<WIFI_AP_S>& found) {
    const std::lock_guard lock(radio_mtx);
    return tkl_wifi_scan_all(found);
}

int tal_wifi_set_sniffer(bool on, WIFI_SNIFFER_CB tell) {
    const std::lock_guard lock(radio_mtx);
    return tkl_wifi_sniff(on, std::move(tell));
}

int wf_wk_mode_set(WIFI_WORK_MODE_E mode) {
    const std::lock_guard lock(radio_mtx);
    const int ret = tkl_wifi_set_work_mode(mode);
    has_mode = true;
    return ret;
}

int tal_wifi_get_work_mode(WIFI_WORK_MODE_E& mode) {
    if (has_mode) return tkl_wifi_get_work_mode(mode);
    mode = WIFI_MODE_UNKNOWN;
    return OPRT_OK;
}

int get_cur_channel(uint8_t& channel) {
    return tkl_wifi_get_channel(channel);
}

int tal_wifi_set_country(std::string_view code) {
    constexpr std::string_view CODES[] = {"CN", "US", "JP", "EU"};
    const auto* found = std::ranges::find(CODES, code);
    return tkl_wifi_set_country(found == std::end(CODES) ? 0 : int(found - CODES));
}

int tal_wifi_reg_station_status_cb(WIFI_EVENT_CB tell) {
    if (!tell) return OPRT_INVALID_PARM;
    return tkl_wifi_watch_station([tell = std::move(tell)](WIFI_EVENT_E event) {
        tell(event);
        if (event == WIFI_EVENT_CONNECTED) publish("wifi.con.ok");
        if (event == WIFI_EVENT_FAILED) publish("wifi.con.fail");
    });
}

int tal_wifi_station_connect(const std::string& ssid, const std::string& passwd) {
    if (ssid.empty()) return OPRT_INVALID_PARM;
    publish("wifi.con.start");
    return tkl_wifi_connect(ssid, passwd);
}

int tal_wifi_fast_connect(const std::string& record) {
    publish("wifi.con.start");
    return tkl_wifi_fast_connect(record);
}

int tal_wifi_connect_op(void* argument) {
    return argument ? tkl_wifi_connect_op(argument) : OPRT_INVALID_PARM;
}
