// The cloud's limit on how long the gateway may run rules on its own.
//
//   {"reqType":"linkageOfflineCntlSet","isEnable":true,"secFromNow":86400}
//
// The allowance runs down whether the cloud is there or not, also over restarts. When it
// is used up, or its end by the clock has passed, no rule runs until the cloud gives a new
// one or lifts the limit. The cloud is told of each change, at the next connect if need be.
//
// Call from any thread. One lock is held over a change, with its writes, its report and
// their logs; none of these waits. The question of the rule worker takes no lock.
#pragma once

#include <cstdint>

int scene_linkage_offline_exe_cntl_init();
int scene_linkage_offline_exe_cntl_is_stop();  // 1: no rule may run

// An allowance of 0 never ends. Results are the store's.
int scene_linkage_offline_exe_cntl_enable_with_tm(uint32_t seconds);
int scene_linkage_offline_exe_cntl_disable();

// The counting alone. The step that was begun is not counted.
void scene_linkage_offline_exe_cntl_detect_start();
void scene_linkage_offline_exe_cntl_detect_stop();

int scene_linkage_offline_exe_cntl_mq_online_handle();  // at "mqtt.con"
