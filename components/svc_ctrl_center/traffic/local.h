// The panel is a gateway of the home too: its own DPs, its sub-devices and the IR devices that
// it serves are mirrored and commanded like all others, but without the cloud.
//
// Call from any thread.
#pragma once

#include <string_view>

#include "svc_ctrl_center/traffic/online.h"

int rori_ctrl_local_dev_init();

int rori_ctrl_local_dev_send(std::string_view data);  // a command of send.h
// Takes a command's text for a report of `id`, or of a device behind it. -8: it is no JSON.
// `is_ahead`: no fetch replaces these values until the caller has told the cloud of them.
int rori_ctrl_local_post_mq(std::string_view id, std::string_view data, bool is_ahead = false);

// IR devices say nothing, so those that the panel serves are assumed to be online.
// -6: no such device; 0 also for one of another kind.
int rori_ctrl_push_single_local_ir_dev_online(std::string_view id, bool online);
int rori_ctrl_push_mul_local_ir_dev_online(TY_CTRL_ONLINE_SRC_E src);  // -1: there are none
