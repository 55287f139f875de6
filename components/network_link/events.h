// What the whole gateway hears: its start, its ways out, and its activation.
//
//   EVENT_MQTT_CON.listen("dp", start_sync);
//
// They stand this low because the lower folders listen too. Threads and locks as in
// runtime/event_bus.h. Leaving the home has a door of its own, svc_devos/rori_devos_reset.h,
// and what the gateway's services tell each other stands in gw_cntl/gw_event.h.
#pragma once

#include "runtime/event.h"

struct cJSON;
struct NETMGR_ACTIVATE_INFO_S;  // network_link.h

// --- the start

constexpr Event<> EVENT_INIT{"dev.init"};  // the gateway knows who it is
constexpr Event<> EVENT_RUN{"dev.run"};    // it has a home

// --- the ways out

constexpr Event<> EVENT_LINK_UP{"link.up"};          // the first link has come up
constexpr Event<> EVENT_LINK_DOWN{"link.down"};      // the last one has gone
constexpr Event<> EVENT_LINK_SWITCH{"link.switch"};  // another link carries the traffic now
constexpr Event<> EVENT_MQTT_CON{"mqtt.con"};        // the cloud is connected
constexpr Event<> EVENT_MQTT_DISC{"mqtt.disc"};
constexpr Event<> EVENT_LAN_ENABLE{"lan.enable"};  // the service for phones runs
constexpr Event<> EVENT_LAN_DISABLE{"lan.disable"};
constexpr Event<> EVENT_LAN_LINKAGE{"lan.linkage"};  // its sockets are new

// --- joining a home

constexpr Event<NETMGR_ACTIVATE_INFO_S> EVENT_LINK_ACTIVATE{"link.activate"};
constexpr Event<cJSON> EVENT_ACTIVATE_POST{"activate.post"};  // the cloud's answer, now stored

// Somebody wants the program to start again.
constexpr Event<> EVENT_REBOOT{"dev_reboot"};
