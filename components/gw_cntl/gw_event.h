// Gateway events: how the gateway's services tell each other what happens.
//
//   gw_event_publish(GW_EVT_CTL_DEVADD, 0);  // ends adding devices
//   gw_event_subscribe(GW_EVT_CTL_DEVADD, "radio", [](const uint32_t& seconds) { ... });
//
// They travel on the event bus under names of their own, with "u@" before the
// name and before the subscriber's description. Threads and locks as there.
//
// Each event names the type of its data. The data is borrowed: it is valid during the
// call, and no subscriber changes it.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "runtime/event.h"

template <class... DATA>
struct GwEvent {
    const char* name;
};

// For a name that nobody knows before the program runs. -2 without one, else as the bus.
int gw_event_publish(std::string_view name, const void* data = nullptr);
int gw_event_subscribe(std::string_view name, std::string_view desc, EVENT_SUBSCRIBE_CB callback,
                       SUBSCRIBE_TYPE_E type = SUBSCRIBE_TYPE_NORMAL);
int gw_event_subscribe_as(std::string_view name, std::string_view desc, const void* who,
                          EVENT_SUBSCRIBE_CB callback, SUBSCRIBE_TYPE_E type);

template <class... DATA>
int gw_event_publish(const GwEvent<DATA...>& event, const std::type_identity_t<DATA>&... data) {
    return gw_event_publish(std::string_view(event.name), &data...);
}

template <class... DATA>
int gw_event_subscribe(const GwEvent<DATA...>& event, std::string_view desc,
                       typename Event<std::type_identity_t<DATA>...>::LISTENER tell,
                       SUBSCRIBE_TYPE_E type = SUBSCRIBE_TYPE_NORMAL) {
    const void* who = callback_identity(tell);
    return gw_event_subscribe_as(event.name, desc, who, Event<DATA...>::untyped(std::move(tell)),
                                 type);
}

struct FW_UG_S;                   // of the device OS
struct TRANS_FILE_CHECK_EVENT_S;  // of the translation engine
struct ZG_INFO_CHANGE_S;          // of the Zigbee layer

// --- orders

constexpr GwEvent<uint32_t> GW_EVT_CTL_DEVADD{"ctl.dev-add"};  // seconds; 0 ends adding devices
constexpr GwEvent<> GW_EVT_CTL_REBOOT{"ctl.reboot"};           // of the gateway
enum GW_RESET_CTL_E : uint32_t { GW_RESET_CTL_UNACTIVE = 0, GW_RESET_CTL_UNREGISTER = 1 };
constexpr GwEvent<uint32_t> GW_EVT_CTL_RESET{"ctl.reset"};  // GW_RESET_CTL_E
// New firmware for the gateway or one of its radios.
constexpr GwEvent<FW_UG_S> GW_EVT_CTL_UPGRADE{"ctl.upgrade"};

// --- states of the gateway

constexpr GwEvent<uint32_t> GW_EVT_ACTIVE_STAT{"stat.active"};  // GW_STATUS_E
constexpr GwEvent<uint32_t> GW_EVT_RESET_STAT{"stat.reset"};    // GW_RESET_TYPE_E
constexpr GwEvent<uint32_t> GW_EVT_NET_STAT{"stat.net"};        // 1: the cloud is connected, or 0
constexpr GwEvent<uint8_t> GW_EVT_WIRED_STAT{"stat.wired"};     // status code of the link
constexpr GwEvent<uint8_t> GW_EVT_WIFI_STAT{"stat.wifi"};
constexpr GwEvent<uint32_t> GW_EVT_INIT_STAT{"stat.init"};         // 2: its services are up
constexpr GwEvent<int> GW_EVT_UPGRADE_STAT{"stat.upgrade"};        // 1: firmware is installed now
constexpr GwEvent<uint32_t> GW_EVT_LOG_PERSIST{"gw.log.persist"};  // 0

// --- devices

struct GW_PERMIT_STAT_S {
    uint32_t dev_type = 0;  // 0: devices of any kind may join
    uint32_t permit = 0;    // 0 or 1
    uint32_t timeout_s = 0;
};
constexpr GwEvent<GW_PERMIT_STAT_S> GW_EVT_ADD_PERMIT_STAT{"stat.permit"};

enum GW_SUB_OPT_E : uint32_t {
    GW_SUB_BOUND = 0,
    GW_SUB_BIND_FAILED = 1,
    GW_SUB_DELETED = 2,          // by the cloud
    GW_SUB_DELETED_BY_SYNC = 3,  // the cloud doesn't know it
    GW_SUB_RESET = 4,
};
struct GW_SUB_OPT_S {
    std::string dev_id;
    uint32_t operation = GW_SUB_BOUND;
};
constexpr GwEvent<GW_SUB_OPT_S> GW_EVT_SUB_OPT_STAT{"stat.sub-opt"};

struct GW_DEV_STAT_S {
    std::string dev_id;
    uint32_t value = 0;
};
constexpr GwEvent<GW_DEV_STAT_S> GW_EVT_DEV_ONLINE{"dev.online"};      // 1 online, 0 offline
constexpr GwEvent<GW_DEV_STAT_S> GW_EVT_DEV_FAKE_OFF{"dev.fake.off"};  // as the heartbeat gives it

constexpr GwEvent<> GW_EVT_SUB_RUN{"sub.run"};          // the sub-devices' protocols may start
constexpr GwEvent<> GW_EVT_DEV_REFRESH{"dev.refresh"};  // for a new look at all devices
constexpr GwEvent<ZG_INFO_CHANGE_S> GW_EVT_ZG_NETINFO_CHANGE{"zg.netInfo"};
constexpr GwEvent<> GW_EVT_MTR_FABRIC_CHANGED{"matter.FChan"};  // that of the gateway
// The translation engine has looked at one of its files.
constexpr GwEvent<TRANS_FILE_CHECK_EVENT_S> GW_EVT_DP_ENGINE_FILE_CHECK{"dpE.f.check"};

// The cloud asks how well devices are received.
enum GW_LQI_KIND_E : uint32_t {
    GW_LQI_ZIGBEE = 0,
    GW_LQI_BT = 1,
    GW_LQI_THREAD = 2,
    GW_LQI_PLC = 3,
    GW_LQI_SUBG = 4,
};
struct GW_LQI_QUERY_S {
    uint32_t kind = GW_LQI_ZIGBEE;
    const cJSON* request = nullptr;  // the whole request
};
constexpr GwEvent<GW_LQI_QUERY_S> GW_EVT_LQI_QUERY{"stat.lqi-qry"};

// --- on the bus without the prefix

constexpr Event<> GW_EVT_GW_BASE_RUN{"gw.base.run"};  // all local services have started
