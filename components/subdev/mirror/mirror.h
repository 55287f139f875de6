// Mirrored data points: a DP of one device follows that of another, or a group
// follows a device, also without the cloud.
//
//   mirror_cloud   the cloud's messages, and fetching all rules anew
//   mirror_rule    a rule as a value and as text
//   mirror_table   the stored rules, and what each DP is coupled with
//   mirror_run     from a report or a group's command to the commands that follow
//   mirror_echo    tells a change from the echo of such a command
//   mirror_raw     values, and how they are packed into raw DPs
#pragma once

// After the devices are loaded. 0 at once after a success.
int gw_subdev_dp_sync_transfer_init();
