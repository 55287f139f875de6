// The whole control center in a home that the test plays: the cloud's API, the broker's client,
// the LAN service and the panel's own gateway core are replaced.
//
// The home begins with "PANEL", the gateway "GW" with the light "LAMP" (node "n1") and the
// two-gang "PAIR" (node "n2"), and the Wi-Fi device "WIFI", which has a DP of each type.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "lan_device/rori_lan_dev.h"

using LINES = std::vector<std::string>;

constexpr char PLAYED_KEY[] = "LocalKey01234567";

void played_start(const std::string& dir);  // not yet active, and so never synced
bool played_sync();                         // makes it active; whether the sync has finished
void played_settle();                       // until both lanes have done all that follows
void played_settle_frames();                // the same for "cc_frame" alone

// --- what has happened since the last call

LINES played_events();    // "dp- LAMP switch_led=true", "cc_dev_change 2 LAMP", ...
LINES played_requests();  // the APIs, without "rori.device.screen."
LINES played_sends();     // "lan GW {...}", "mqtt GW {...}", "local {...}"
LINES played_topics();    // all that are subscribed now
std::string played_body(const std::string& api);  // of its last request
std::string played_log();                         // all of it

// --- the cloud

// The result as JSON text, from now on; empty: the request fails. Gives the one before.
std::string played_answer(const std::string& api, const std::string& result);
// The next answer of that API waits until the release, as it was when it was asked.
void played_hold(const std::string& api);
bool played_is_held();
void played_release();

// Parts of answers. Without a node id it is its own gateway.
std::string device_json(const std::string& id, const std::string& pid, const std::string& node = "",
                        const std::string& dps = "{}", const std::string& more = "");
std::string shown_json(const LINES& ids);
std::string list_json(const LINES& items);
// For both lists of a product. The device's type is the standard one unless `dp_type` says so.
struct ITEM_JSON_S {
    std::string code;
    int dp_id;
    std::string type = "Boolean";
    std::string range = "{}";
    std::string strategy_code = "";
    std::string strategy_value = "";
    std::string related = "";  // further members of its map, after a comma
    std::string dp_type = "";
};
std::string product_json(const std::string& pid, const std::string& category,
                         const std::vector<ITEM_JSON_S>& functions,
                         const std::vector<ITEM_JSON_S>& statuses);

// --- the broker

void played_connect(bool connected);
int played_notice(uint32_t protocol, const std::string& type, const std::string& data);
// Both return when it is handed over, not yet applied. False: nobody listens there.
bool played_message(const std::string& topic, uint32_t protocol, const std::string& data);
inline bool played_from(const std::string& id, uint32_t protocol, const std::string& data) {
    return played_message("smart/mb/in/" + id, protocol, data);
}

// --- the LAN service and the gateway core; set them while the lanes are idle

struct PLAYED_S {
    LAN_ID_SET lan_list;
    LAN_ID_SET lan_watched;
    LINES lan_queries;  // "GW/n1"
    std::function<int()> on_lan_send = [] { return 0; };
    LAN_DEV_DP_CB lan_report, lan_answer;
    LAN_DEV_ONLINE_CB lan_available;
    LAN_SUBDEV_ONLINE_CB lan_sub_devices;

    SF_DP_REPT_CBS_S own_reports;
    std::atomic<int> own_sub_device = -1;  // the registry's word on any: -1 unknown, 0, 1
    std::atomic<int> ir_download_ret = 0;
};
extern PLAYED_S& played;
