// Reports on their way to the panels. The master publishes those of its connections
// and its own on the topic "LAN_DP_UP", and each panel subscribes with the ids that it
// watches.
//
// Call from any thread. A device's report is told on "lpc_con" on the master, and on
// "lan_rpc" elsewhere. The panel's own are told on "ty_lan_dev". Answers to queries
// take the same threads, and so keep their place among the reports.
#pragma once

#include "lan_device/rori_lan_dev.h"

int rori_lan_dpup_mod_init();

int lan_dp_up_watch(const LAN_ID_SET& dev_ids);
int lan_dp_up_listen(LAN_DEV_DP_CB tell);
int lan_dp_up_listen_as_master(LAN_DEV_DP_CB tell);
