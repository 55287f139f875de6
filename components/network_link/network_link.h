// The link registry: which network links the gateway has, which one is active
// and carries the cloud traffic, and how activation data reaches the device OS.
//
// Callable from any thread. Events on the bus: "link.up" and "link.down" when
// the first link comes up or the last one goes down, "link.switch" after the
// active link changed, "link.activate" with a LINK_ACTIVATE_S.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

enum NETMGR_LINK_TYPE_E : uint32_t {
    NETMGR_LINK_ACTIVE = 0,  // in questions: whichever link is active
    NETMGR_LINK_WIRED = 1,
    NETMGR_LINK_WIFI = 2,
    NETMGR_LINK_BLE = 3,
    NETMGR_LINK_DEFAULT = 9,  // no network behind it, takes activation data only
};

// `stage` of an activation record. Requests have the first two, the device OS
// answers on the same event with the others; 2 and 3 name the step that ran
// out of attempts.
enum LINK_ACTIVATE_STAGE_E : uint8_t {
    LINK_ACTIVATE_START = 0,
    LINK_ACTIVATE_DONE = 1,
    LINK_ACTIVATE_URL_TIMEOUT = 2,
    LINK_ACTIVATE_REQUEST_TIMEOUT = 3,
    LINK_ACTIVATE_FAILED = 4,
    LINK_ACTIVATE_STOP = 255,
};

// `type` of an activation record: 0 with a token, 255 through an outside cloud,
// which the gateway leaves alone, anything else with the whole activation data.
constexpr uint8_t LINK_ACTIVATE_BY_TOKEN = 0;
constexpr uint8_t LINK_ACTIVATE_OUTSIDE = 255;

// Activation data and results: what "link.activate" carries. A subscriber that
// keeps the record copies it; the copies share the payload.
struct NETMGR_ACTIVATE_INFO_S {
    uint8_t stage = LINK_ACTIVATE_START;
    uint8_t type = LINK_ACTIVATE_BY_TOKEN;
    std::shared_ptr<const std::string> data;  // token or JSON text, may be none; secret
    uint32_t linkage = NETMGR_LINK_ACTIVE;    // the link that the activation runs on
    uint32_t timeout = 0;                     // attempts for each step, one a second; 0: 10
};
using LINK_ACTIVATE_S = NETMGR_ACTIVATE_INFO_S;

enum NETMGR_ATTR_E : uint32_t {
    NETMGR_ATTR_IP = 1,
    NETMGR_ATTR_MAC = 2,
    NETMGR_ATTR_RSSI = 3,
    NETMGR_ATTR_STATUS = 4,
};

// An attribute read sets the one member asked for.
struct NETMGR_ATTR_S {
    std::string ip;  // dotted IPv4 address
    std::array<uint8_t, 6> mac{};
    int8_t rssi = 0;     // dBm; 99: the link has none, being a cable
    uint8_t status = 0;  // the link's own status code
};

// Tells a link's own status code, at once too when that is known.
using NET_STAT_CB = std::function<int(uint8_t status)>;

// --- for the links

constexpr uint32_t NETMGR_FLAG_NETWORK = 1;       // goes up and down, and may be the active link
constexpr uint32_t NETMGR_FLAG_ACTIVATE = 2;      // with either of these two, activation
constexpr uint32_t NETMGR_FLAG_ACTIVATE_BLE = 4;  // data may be posted through it

// A constant of its module. Any function may be missing; they run with no lock held.
struct NETMGR_LINKAGE_S {
    uint32_t type = 0;  // NETMGR_LINK_TYPE_E, or another one below 9
    uint32_t flags = 0;
    int (*open_cb)(uint32_t open_flags) = nullptr;
    int (*reset_cb)(int reset_type) = nullptr;
    int (*connect_cb)(uint32_t operation, void* argument) = nullptr;
    int (*get_attr_cb)(uint32_t attr, NETMGR_ATTR_S& out) = nullptr;
};

// For the life of the process. The first link with a network is the active one,
// until it is down while another is up. -2: no such type, -4: that type is there.
int rori_svc_netmgr_linkage_register(const NETMGR_LINKAGE_S* link);
// The default link has 0. -1: not registered, -2: no link is.
int rori_svc_netmgr_linkage_index(const NETMGR_LINKAGE_S* link);
// -2: not registered, -4: a link without a network; else what subscribers answer.
int rori_svc_netmgr_linkage_set_status(const NETMGR_LINKAGE_S* link, bool is_up);

// --- for the rest of the gateway

// Opens every link. `flags`: 1, or 7 while the gateway waits to be activated.
int rori_svc_netmgr_linkage_init_all(uint32_t flags);

// Tells every link of a reset; the OR of their results.
int rori_svc_netmgr_linkage_reset_all(int reset_type);

// The record lives as long as the process. nullptr: no such link.
const NETMGR_LINKAGE_S* rori_svc_netmgr_linkage_get(uint32_t type);
bool rori_svc_netmgr_linkage_is_up(uint32_t type);

// Asks the active link. -2: no such attribute, -4: it tells none, -6: no
// active link.
int rori_svc_netmgr_linkage_get_attr(uint32_t attr, NETMGR_ATTR_S& out);

// Makes the next link that is up the active one; 0 also when there is none.
int rori_svc_netmgr_linkage_switch();

// How far the gateway reaches.
enum NET_STAT_E {
    NET_OFFLINE = 0,
    NET_LINK_UP = 1,
    NET_CLOUD = 2,  // the message broker is connected
};
int rori_svc_netmgr_get_net_stat();

// Publishes "link.activate"; its subscribers run within the call. No `link` is the
// default one. -2: a link that is not registered, -4: one that takes no such data.
int rori_svc_netmgr_linkage_activate(const NETMGR_LINKAGE_S* link, const LINK_ACTIVATE_S& info);
