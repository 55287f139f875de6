// Reliable commands: a command to a sub-device is repeated until the device
// reports the value.
//
// Twice after the device's own interval, then every 10 s, five times in all. A
// newer command replaces the older one; a device that goes offline is left alone,
// and so is one that has done the command and was switched by hand since.
#pragma once

#include <cstdint>

#include "smart_frame/dp_model.h"

// Notes the value of a command; `repeat`: until it is reported. Called with the
// device's mutex held.
void dp_reliable_mark(DEV_CNTL_S& dev, DP_CNTL_S& dp, const OBJ_DP_S& value, bool repeat,
                      int64_t now_ms);

// Notes a value that the device reports, and whether it has taken the command.
// Both are called with the device's mutex held.
void dp_reliable_report(DP_CNTL_S& dp, const OBJ_DP_S& value, int64_t now_ms);
bool dp_reliable_is_taken(const DP_CNTL_S& dp);

// Looks after the commands that wait: as long as there are any, every 200 ms on
// "wq_subdev_cmd". Behind the commands, it repeats none that has not gone out yet.
void dp_reliable_check();

int dp_reliable_init();  // by sf_init
