// The backup: five minutes after the home has last changed, else once a week, or
// when the cloud asks.
//
// A run works in memory, on the lane, and holds the extended state 8. It waits while
// the gateway is upgraded, restored, or busy with a job. After a failure the cloud
// still has the backup before, and the run is repeated. Call from any thread.
#pragma once

#include <cstdint>

int fault_replace_backup_init();

// Marks one as due, over a restart too. -1 during a restore.
int __set_gw_config_back_up();
void fault_replace_backup_after(int64_t delay_ms);
