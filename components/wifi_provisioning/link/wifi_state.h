// The gateway's Wi-Fi state: the words for its part of the record "gw_wsm", and
// the queue "wifi", which owns all that is not in that record.
//
// Events of the port, of timers and of the bus, and the cloud's requests, only post
// to that queue. What the headers of these folders declare is called on it, unless
// they say otherwise. What stands here may be called from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_ptr.h"
#include "runtime/own_queue.h"

OwnQueue& wifi_queue();
inline int wifi_post(WORKQ_CB work) {
    return wifi_queue().post(std::move(work));
}

// `nc_tp`: how far provisioning has come.
enum WIFI_NC_TYPE_E : uint8_t {
    NC_IDLE = 0,  // no network, and none is asked for
    NC_OFFERS_EZ = 1,
    NC_OFFERS_AP = 2,
    NC_BY_EZ = 3,
    NC_BY_AP = 4,
    NC_BY_OTHER = 5,
    NC_BY_USER = 6,    // or activated over another link
    NC_BY_EITHER = 9,  // while both were offered, or over Bluetooth
    NC_OFFERS_BOTH = 10,
    NC_META = 11,         // has the activation data, and waits for a network
    NC_META_BY_BLE = 12,  // got one then
};
constexpr bool wifi_is_offering(uint8_t nc_tp) {
    return nc_tp == NC_OFFERS_EZ || nc_tp == NC_OFFERS_AP || nc_tp == NC_OFFERS_BOTH;
}

// `wifi_start_mode`: what a gateway without a network offers. Above these: nothing.
enum WIFI_START_MODE_E : uint8_t {
    WIFI_START_AP = 0,
    WIFI_START_EZ = 1,
    WIFI_START_AP_FIRST = 2,  // both: the other one after each reset
    WIFI_START_EZ_FIRST = 3,
    WIFI_START_BOTH = 4,
};

// How the application wants a gateway to be given a network (control/wifi_reset.h).
struct WF_CFG_MTHD_S {
    uint8_t mthd = 0;  // 2 and 5 keep the network data over a reset
    uint8_t wifi_start_mode = 0;
};
const WF_CFG_MTHD_S& rori_wifi_get_nc_cfg();
void wifi_set_nc_cfg(const WF_CFG_MTHD_S& config);  // once, before the link is registered

// Methods under which a gateway that was reset and is left alone returns to its home.
constexpr bool wifi_is_special_method(uint8_t mthd) {
    return mthd == 2 || mthd == 5;
}

constexpr uint8_t WIFI_SOFTAP_CHANNEL = 6;
constexpr size_t WIFI_SSID_MAX = 32;
constexpr size_t WIFI_PASSWD_MAX = 64;
constexpr size_t WIFI_TOKEN_MAX = 16;

struct WIFI_NETWORK_S {
    std::string ssid;
    std::string passwd;  // empty: an open network

    bool fits() const { return ssid.size() <= WIFI_SSID_MAX && passwd.size() <= WIFI_PASSWD_MAX; }
    bool is_usable() const { return !ssid.empty() && fits(); }
    bool operator==(const WIFI_NETWORK_S&) const = default;
};
WIFI_NETWORK_S wifi_configured_network();  // no SSID: there is none

// What a phone hands over.
struct WIFI_CREDENTIALS_S {
    WIFI_NETWORK_S network;
    std::string token;

    bool fits() const { return network.fits() && token.size() <= WIFI_TOKEN_MAX; }
    bool operator==(const WIFI_CREDENTIALS_S&) const = default;
};

// A change of the record that stays in memory; one that is stored first.
void wifi_wsm_change(const std::function<void(GW_WSM&)>& change);
int wifi_wsm_store(const std::function<void(GW_WSM&)>& change);

// Every change of the network goes through this, for the fast-connect record must not
// outlive its network: it is deleted here, before the caller stores the new one.
// `wsm` is changed also when that fails.
int wifi_wsm_set_network(GW_WSM& wsm, const WIFI_NETWORK_S& network);
int wifi_store_network(const WIFI_NETWORK_S& network, std::optional<uint8_t> nc_tp = {});
constexpr char WIFI_FAST_CONNECT_KEY[] = "ap_info_v2";

// "ssid" and the password under its name there; what is no text counts as empty.
WIFI_NETWORK_S wifi_network_of(const cJSON* object, const char* passwd_member);

constexpr int OPRT_WIFI_BAD_MEMBER = -9;  // of a JSON request: missing, mistyped or too long
constexpr char WIFI_HIDDEN[] = "***";     // what the log shows of a secret

// A text of the configuration's object "rori"."netcfg".
std::string wifi_setting(const char* name, const char* otherwise);

// The records of the log sequence that tells how provisioning went.
constexpr char WIFI_LOG_SEQUENCE[] = "netcfg";
enum WIFI_LOG_RECORD_E : uint8_t {
    WIFI_LOG_TOKEN = 1,
    WIFI_LOG_MODE = 9,
    WIFI_LOG_ERROR = 10,
    WIFI_LOG_STATUS_BEFORE = 20,
    WIFI_LOG_STATUS_AFTER = 21,
    WIFI_LOG_CONNECT_STEP = 22,
};
void wifi_log_number(WIFI_LOG_RECORD_E record, int value);  // in memory
