// The start of the cluster, and the cloud's switch for it.
//
// Call from any thread. Only the start waits; nothing calls back.
//
// Events:
//   "gw.lkg.nd.ch"     a cJSON object {"lan_cap","lan_seq","lan_ablilty"}: what this
//                      gateway announces has changed
//   "gw.lanmst.enable" points to an int: the role is switched on (1) or off (0)
//   "gw.lan.cls.sp"    points to an int: the cluster is suspended (1) or goes on (0)
#pragma once

#include <cstdint>
#include <string_view>

#include "lan_cluster/cluster_profile.h"

void lan_cluster_set_profile(const LAN_CLUSTER_PROFILE_S& profile);  // before the start

// 0 also the second time; after a failure it goes on at the step that failed. -4:
// the capability is too low for a master. A port that is taken is no failure: it
// is tried again every 5 s.
int lan_dev_base_module_init(std::string_view gw_id);

// Off: this gateway leaves the cluster altogether, also over restarts.
int lan_master_dyn_enable_set(bool enable);
bool lan_dev_base_get_enable();

// For a gateway that leaves its home: the others' keys and homes go, also from flash.
void lan_cluster_forget_home();

uint16_t lan_dev_base_get_cap();  // of the profile, also while the role is off
bool lan_dev_base_can_be_master();

// In seconds of plat_now_ms: the master's last confirm. On the master now, or 0
// while it has no members.
uint32_t lan_cluster_get_master_alive_time();
// 1 on a master with members and on a node that heard its master within a minute; else 0.
int lan_dev_base_is_local_ctrl_allowed();
