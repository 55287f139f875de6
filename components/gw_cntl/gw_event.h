// Gateway events: how the gateway's services tell each other what happens.
//
//   uint32_t seconds = 0;
//   gw_event_publish(GW_EVT_CTL_DEVADD, &seconds);  // ends adding devices
//
// They travel on the event bus under names of their own, with "u@" before the
// name and before the subscriber's description. Threads and locks as there.
//
// Each event has one type of data, named beside it. The data is borrowed: it is
// valid during the call, and no subscriber changes it.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/event_bus.h"

// -2 without a name, else as ty_publish_event.
int gw_event_publish(std::string_view name, const void* data = nullptr);
int gw_event_subscribe(std::string_view name, std::string_view desc, EVENT_SUBSCRIBE_CB callback,
                       SUBSCRIBE_TYPE_E type = SUBSCRIBE_TYPE_NORMAL);

// --- orders

// uint32_t: seconds for which devices may join, 0 ends it.
constexpr char GW_EVT_CTL_DEVADD[] = "ctl.dev-add";
// None: restart the gateway.
constexpr char GW_EVT_CTL_REBOOT[] = "ctl.reboot";
// uint32_t: GW_RESET_CTL_E.
constexpr char GW_EVT_CTL_RESET[] = "ctl.reset";
enum GW_RESET_CTL_E : uint32_t { GW_RESET_CTL_UNACTIVE = 0, GW_RESET_CTL_UNREGISTER = 1 };
// FW_UG_S: new firmware for the gateway or one of its radios.
constexpr char GW_EVT_CTL_UPGRADE[] = "ctl.upgrade";

// --- states of the gateway

// uint32_t: GW_STATUS_E.
constexpr char GW_EVT_ACTIVE_STAT[] = "stat.active";
// uint32_t: GW_RESET_TYPE_E of the device OS.
constexpr char GW_EVT_RESET_STAT[] = "stat.reset";
// uint32_t: 1 the cloud is connected, 0 it is not.
constexpr char GW_EVT_NET_STAT[] = "stat.net";
// uint8_t: status code of the link.
constexpr char GW_EVT_WIRED_STAT[] = "stat.wired";
constexpr char GW_EVT_WIFI_STAT[] = "stat.wifi";
// uint32_t: 2, the services of the gateway are up.
constexpr char GW_EVT_INIT_STAT[] = "stat.init";
// int: 1, new firmware is being installed.
constexpr char GW_EVT_UPGRADE_STAT[] = "stat.upgrade";
// uint32_t: 0.
constexpr char GW_EVT_LOG_PERSIST[] = "gw.log.persist";

// --- devices

constexpr char GW_EVT_ADD_PERMIT_STAT[] = "stat.permit";
struct GW_PERMIT_STAT_S {
    uint32_t dev_type = 0;  // 0: devices of any kind may join
    uint32_t permit = 0;    // 0 or 1
    uint32_t timeout_s = 0;
};

constexpr char GW_EVT_SUB_OPT_STAT[] = "stat.sub-opt";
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

constexpr char GW_EVT_DEV_ONLINE[] = "dev.online";      // value: 1 online, 0 offline
constexpr char GW_EVT_DEV_FAKE_OFF[] = "dev.fake.off";  // value: as the heartbeat gives it
struct GW_DEV_STAT_S {
    std::string dev_id;
    uint32_t value = 0;
};

// None: the sub-devices' protocols may start.
constexpr char GW_EVT_SUB_RUN[] = "sub.run";
// None: asks the heartbeat for a new look at all devices.
constexpr char GW_EVT_DEV_REFRESH[] = "dev.refresh";
// The Zigbee layer's own record: its network has changed.
constexpr char GW_EVT_ZG_NETINFO_CHANGE[] = "zg.netInfo";
// None: the gateway's Matter fabric has changed.
constexpr char GW_EVT_MTR_FABRIC_CHANGED[] = "matter.FChan";
// The translation engine's own record: it has looked at one of its files.
constexpr char GW_EVT_DP_ENGINE_FILE_CHECK[] = "dpE.f.check";

// The cloud asks how well devices are received.
constexpr char GW_EVT_LQI_QUERY[] = "stat.lqi-qry";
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

// --- on the bus without the prefix

// None: all local services have started. For ty_subscribe_event.
constexpr char GW_EVT_GW_BASE_RUN[] = "gw.base.run";
