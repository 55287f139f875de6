// EZ provisioning: the phone is on the home's network and spells the credentials in
// what a sniffer can see of its frames (tlink_bc.h, ez_mc.h).
//
//   hopping --a decoder has found a phone--> locked --it has read all--> finish
//      ^---------------30 s without progress---'
//
// On the queue "wifi" (link/wifi_state.h).
#pragma once

#include <cstdint>

#include "wifi_provisioning/modes/netcfg_module.h"

int wf_nw_cfg_register(uint8_t wifi_start_mode);

// What the registry calls.
int wf_nw_cfg_smart_start(NETCFG_FINISH_CB finish, uint32_t type);
int wf_nw_cfg_smart_stop(uint32_t type);
