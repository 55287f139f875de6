// The list of the devices that can be reached, which all panels of a cluster share.
// The master fills its own (lan_dev_list_core.h); the others are sent a copy.
//
// It is read from any thread, and changed on "ty_lan_dev" alone, where each id that
// enters or leaves is told. A change of role leaves it as it is. The listeners also hear
// "online" of an id that is there already, when its reports may have been missed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lan_device/rori_lan_dev.h"

int rori_lan_dev_list_cache_mod_init();

int rori_lan_dev_list_cache_find(std::string_view id);  // -6: it is not there
LAN_ID_SET rori_lan_dev_list_cache_get_all();
int lan_dev_list_listen(LAN_DEV_ONLINE_CB tell);

// --- on "ty_lan_dev"

void rori_lan_dev_list_cache_add(const std::string& id);
void rori_lan_dev_list_cache_del(const std::string& id);
void rori_lan_dev_list_cache_retain(const LAN_ID_SET& ids);  // all others leave
void rori_lan_dev_list_cache_sync(const LAN_ID_SET& ids);    // it becomes these

void lan_dev_list_tell_again(const std::string& id);  // that it is online
void lan_dev_list_follow();  // the next list tells all ids: there may be another master

void rori_lan_dev_list_publish_delay(int64_t ms);
void rori_lan_dev_list_query_start();  // asks the master
