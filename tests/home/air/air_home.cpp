/*
 * Turns a home's network into one without cable, and speaks for the app in requests about Wi-Fi. A
 * request goes out through the cloud, then messages are read until a reply of the fitting kind
 * comes. A sealed one makes two such trips: the first swaps public keys, the second carries the
 * text.
 */
#include "tests/home/air/air_home.h"

#include <cstdlib>

#include "tools/phone/phone_wifi_keys.h"

namespace {

// `set -e` makes the first failing command end the script with an error, which lay_air() sees. The
// old `eth0` has to give up its name before the new one can take it; the new one's peer is never
// brought up, so it has no carrier.
constexpr char LAY_AIR[] = R"(set -e
    gateway="nsenter --net=/run/netns/gateway ip"
    phones="nsenter --net=/run/netns/lan ip"
    $gateway address flush dev eth0
    $gateway link set dev eth0 down
    $gateway link set dev eth0 name wlan0
    $gateway link set dev wlan0 up
    $gateway link add name eth0 type veth peer name unplugged
    $gateway link add name ap0 up type veth peer name to_ap netns lan
    $phones address add 192.168.176.2/24 dev to_ap
    $phones link set dev to_ap up)";

constexpr char ASKER[] = R"("devId":"gw","tId":"t1")";

JSON_PTR ask(StandInCloud& cloud, const std::string& type, const std::string& members) {
    if (cloud.send("gw", 22, R"({"reqType":")" + type + R"(",)" + members + '}') != 0)
        return nullptr;
    const std::string reply_type = type == "wifiSwitchBackup" ? "wifiSwitchNew" : type;
    // Replies of another kind are dropped; the loop ends with null once a wait brings no message.
    while (const JSON_PTR message = cloud.wait_message("gw", 23, HOME_WAIT_MS)) {
        cJSON* reply = cJSON_GetObjectItem(message.get(), "data");
        if (json_string(reply, "reqType") == reply_type)
            return JSON_PTR(cJSON_DetachItemFromObject(reply, "data"));
    }
    return nullptr;
}

}  // namespace

bool lay_air(Home& home) {
    // The script renames interfaces, so it runs only after in_private_root() has said yes.
    return in_private_root() && std::system(LAY_AIR) == 0 &&
           air_put_routers({{HOME_ROUTER, SPARE_ROUTER}}) &&
           home.configure(R"({"rori":{"zigbee":null}})");
}

JSON_PTR wifi_request(StandInCloud& cloud, const std::string& type, const std::string& members) {
    return ask(cloud, type, R"("data":{)" + members + (members.empty() ? "" : ",") + ASKER + '}');
}

JSON_PTR wifi_sealed_request(StandInCloud& cloud, const std::string& type, std::string_view text) {
    PhoneWifiKeys app;
    const JSON_PTR theirs =
        wifi_request(cloud, "wifiSecure", R"("curve":"secp256r1","pubkey":")" + app.pubkey() + '"');
    if (!app.agree(json_string(theirs.get(), "pubkey"))) return nullptr;
    return ask(cloud, type, app.wifi_seal(cloud.local_key(), text) + ',' + ASKER);
}
