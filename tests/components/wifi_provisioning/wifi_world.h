// The world around the Wi-Fi link, for its tests: the port and the broker are played by
// the test. Store, events, link registry and the queue "wifi" are the real ones.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "wifi_provisioning/link/tkl_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"

using TEXTS = std::vector<std::string>;
constexpr char LOCAL_KEY[] = "0123456789abcdef";
constexpr char TOKEN[] = "AYabcdefghpro";
constexpr WIFI_MAC AP_MAC = {2, 0, 0, 1, 0xAB, 0xFC};
inline const WIFI_NETWORK_S HOME = {"home", "secret12"};

// Touch it only while the queue rests: before `boot`, and after any call below.
struct WIFI_WORLD_S {
    std::map<std::string, std::string> routers;  // passwords, by SSID
    std::vector<WIFI_AP_S> scan;
    bool has_cloud = true;  // behind the routers
    bool can_tune = true;
    std::string ap_ip;

    WIFI_WORK_MODE_E mode = WIFI_MODE_IDLE;
    WIFI_STATION_STATUS_E status = WIFI_STATION_IDLE;
    uint8_t channel = 1;
    WIFI_SNIFFER_CB sniffer;
    std::string record;  // for a fast connect

    TEXTS connects;  // "home", "fast home"
    std::vector<int> tunings;
    std::vector<std::vector<uint8_t>> sent;  // frames
    TEXTS replies;                           // to the cloud
    TEXTS tokens;                            // of activations; "" for a return
    bool has_ble = true;
};
extern WIFI_WORLD_S world;

template <class T>
T take(T& notes) {
    return std::exchange(notes, {});
}

GW_WSM member_of(const WIFI_NETWORK_S& network);  // activated, and provisioned with it
GW_WSM stored_wsm();
GW_WSM wsm_now();

void open_store(const std::string& folder);  // and stops the clock
// Starts and opens the link, as SDK and device OS do. The result of its init.
int boot(uint8_t mthd, uint8_t start_mode, const std::optional<GW_WSM>& stored = {});

void settle();  // until the queue has done what it has
int on_wifi(const std::function<int()>& work);
void pass(int64_t ms, int64_t step_ms = 1000);
void hear(const std::vector<uint8_t>& frame);  // if the sniffer is on
