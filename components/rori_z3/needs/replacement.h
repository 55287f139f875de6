// Whether a device or the gateway is being replaced; questions give 1 or 0.
#pragma once

#include <string_view>

int dev_replace_is_idle();
int dev_replace_is_new_dev(std::string_view dev_id);
int fault_replace_is_enabled();
int fault_replace_last_stat_set();  // 1 while a replaced gateway is restored
int fault_replace_backup_timer_start();
