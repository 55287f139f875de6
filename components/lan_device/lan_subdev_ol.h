// Which devices behind the home's gateways are offline, without the cloud.
//
// Each panel keeps a set for each gateway, publishes its own on "LAN_SUBDEV_OL_SYNC",
// and asks the master for all. The master asks every device that enters the list, one
// every 3 s, and publishes what gateways answer or tell later.
//
// The sets are read from any thread, and changed on "ty_lan_dev" alone, where the
// changes are told.
#pragma once

#include <string_view>

#include "lan_device/rori_lan_dev.h"

int rori_lan_subdev_ol_cache_mod_init();
int rori_lan_subdev_ol_core_mod_init();

int lan_subdev_ol_query(std::string_view gw_id, std::string_view cid, LAN_SUBDEV_STATE_E& online);
int lan_subdev_ol_listen(LAN_SUBDEV_ONLINE_CB tell);

void rori_lan_subdev_ol_query_start();  // on "ty_lan_dev": asks the master
