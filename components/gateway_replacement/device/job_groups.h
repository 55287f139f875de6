// The new device takes the broken one's place in its groups.
//
// What a job adds to the gateway's group table is noted in the store, so that a job
// that fails takes it out again, also after a restart. On the jobs' lane.
#pragma once

#include <string_view>

#include "runtime/json_ptr.h"

// The device of a job between two gateways has heard it from B; A only keeps the table.
enum DEV_RPL_MODE_E { DEV_RPL_SAVE_LOCAL_DATA = 0, DEV_RPL_DEVICE_PULLED = 1 };

// `message`: {"action":0,"groupIds":"10001,3"}; 0 adds, 1 removes. It ends at the
// first group that fails.
int __rori_gw_user_dev_rpl_local_info_save_cb(std::string_view dev_mac, const cJSON* message,
                                              DEV_RPL_MODE_E mode, bool is_zigbee);

bool job_groups_are_pending();  // the cloud doesn't list them yet. From any thread.
int job_groups_undo();
int job_groups_forget();  // they stay
