// What the core tells the application, and what the cloud asks about the
// gateway's network.
//
// The application's callbacks run on the core's threads (work queues, the MQTT
// thread): quick, or handing their work over. Each may be empty. They are
// registered before the SDK starts and may be replaced at any time.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "network_link/network_link.h"
#include "storage/gw_records.h"

struct GW_APP_CBS_S {
    // The gateway left its home (GW_RESET_TYPE_E): end the process, so that it
    // starts anew.
    std::function<void(int reset_type)> gw_reset_cb;
    std::function<void()> gw_reboot_cb;
    std::function<int(const FW_UG_S&)> gw_upgrade_cb;       // new firmware for this program
    std::function<void(uint8_t status)> gw_active_stat_cb;  // GW_STATUS_E
    std::function<void(std::string_view url)> gw_active_shorturl_cb;  // for a QR code
    std::function<std::string()> gw_fetch_log_path_cb;
};
int rori_iot_reg_gw_app_cb(const GW_APP_CBS_S& cbs);

// 1 connected, 0 not; the Wi-Fi one gets the link's status codes.
using APP_NETSTAT_CB = std::function<void(int status)>;
int rori_iot_sdk_reg_netstat_cb(APP_NETSTAT_CB internet, APP_NETSTAT_CB wired, APP_NETSTAT_CB wifi);

// Leaves the home. -1 until the device OS has loaded the gateway's records.
int rori_iot_gw_unactive();
int rori_iot_gw_unregister();  // and goes back to the factory state

int rori_iot_wifi_nw_monitor_reg(NET_STAT_CB tell, uint32_t interval_s);

// --- for the SDK's start

void sdk_handlers_fill_iot_cbs(GW_IOT_CBS_S& cbs);
void sdk_handlers_subscribe();      // schema updates, reboot, joining, reset
void sdk_handlers_reg_requests();   // "gwNetStat"
void sdk_handlers_reg_lqi_query();  // "qryLQI"
