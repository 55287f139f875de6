// The registry of provisioning modes: each has an id, a start and a stop.
//
// The first start of the process also puts the radio into the state that the
// registered modes need. Stopping them all ends the registry. On the queue "wifi"
// (link/wifi_state.h).
#pragma once

#include <cstdint>
#include <functional>

#include "wifi_provisioning/link/wifi_state.h"

enum NETCFG_TYPE_E : uint32_t {
    NETCFG_ALL = 0,        // for the stop
    NETCFG_EZ = 0x10001,   // sniffed broadcasts and multicasts
    NETCFG_AP = 0x10002,   // the gateway's own access point
    NETCFG_BLE = 0x10004,  // is never registered
    NETCFG_EZ_BESIDE_AP = 0x10010,
    NETCFG_AP_BESIDE_EZ = 0x10020,
    NETCFG_USER = 0x10100,  // the application brings the network
};

// A success stops all modes: a mode calls it from a work item of its own.
using NETCFG_FINISH_CB = std::function<int(const WIFI_CREDENTIALS_S& credentials, uint32_t type)>;
using NETCFG_START_CB = std::function<int(NETCFG_FINISH_CB finish, uint32_t type)>;
using NETCFG_STOP_CB = std::function<int(uint32_t type)>;

struct NETCFG_TYPE_S {
    uint32_t id = 0;
    NETCFG_START_CB start;
    NETCFG_STOP_CB stop;
    bool is_started = false;
};

int netcfg_module_init();
int netcfg_module_deinit();

// -2: the id is there; -1 before the init.
int netcfg_module_register(uint32_t id, NETCFG_START_CB start, NETCFG_STOP_CB stop);
int user_netcfg_register();
NETCFG_TYPE_S* netcfg_module_find(uint32_t id);  // until the next change; null: none

// -2: not registered. Whether the mode could start, only the log tells.
int wf_nw_cfg_start(uint32_t id, NETCFG_FINISH_CB finish);
bool netcfg_module_started();  // ever, in this process

int netcfg_module_stop(uint32_t id);     // -2: not registered; for all, -1 before the init
int netcfg_stop_other_all(uint32_t id);  // -1 before the init
