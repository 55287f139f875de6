// The gateway manager: turns the device core into a gateway.
//
//   gw_mgr_pre_init()    the application takes the gateway role: stores, LAN
//                        settings, subscriptions
//   "dev.init"           the identity is loaded: sub-devices, capabilities
//   "dev.run"            the gateway is activated: the local services start, in
//                        a fixed order; "gw.base.run" tells the end
//   "mqtt.con"           automation and sub-devices sync with the cloud, as soon
//                        as they have started
//
// Its handlers run on the thread of whoever publishes the event.
#pragma once

#include <functional>

#include "gw_cntl/dp_types.h"
#include "subdev/needs.h"

// gw_mgr_pre_init, called by sub-device management, is declared in needs.h there.
// The part of it that other programs may need alone: stores and reports.
int gw_base_pre_init();

// Installs the core's callbacks, with the manager's own permission for upgrades
// around the two given ones.
void gw_mgr_iot_init(const GW_IOT_CBS_S& cbs);

// Installer mode: before the SDK starts, and for good.
int gw_mgr_set_engr_mode();

// What only one of the programs has. Set before the SDK starts; each may be empty.
struct GW_MGR_HOOKS_S {
    std::function<int()> upload_notification_init;  // after "dev.init"
    std::function<int()> notification_check_start;  // after "dev.run"
    std::function<int()> run;                       // the last service of all, before "gw.base.run"
};
void gw_mgr_set_hooks(GW_MGR_HOOKS_S hooks);
