// Reports of all devices, by whichever road: stores their values, and tells them.
//
// A report also says that its device is online, and confirms a command that waits for it; a
// gateway's answer for a device behind it doesn't say that.
// The events follow in this order: "dp-", "dev_shortcut_report", "raw_dp-", "cst_dp-".
// Call from any thread: reports are applied on "cc_frame", in their order.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "svc_ctrl_center/traffic/online.h"

struct TY_FRAME_RECV_CMD_S {
    // One that doesn't come from the cloud and has only known values is not told again.
    TY_CTRL_CHANNEL_E type = CTRL_CHANNEL_LAN;
    uint8_t action = 0;     // 1: the answer to a query
    std::string id;         // of the device, or of its gateway
    JSON_PTR cmd_js;        // {"dps":{"1":true},"cid":"..."}
    uint32_t time = 0;      // POSIX seconds, or 0
    bool is_ahead = false;  // its values are TY_CTRL_AHEAD
};

int rori_ctrl_recv_cmd(TY_FRAME_RECV_CMD_S cmd);  // -2: it has no "dps"

// Whose report or command that is. -2: a group's; -1: that of an unknown "cid".
int _rori_ctrl_get_recv_cmd_dev_id(std::string_view communicate_id, const cJSON* cmd_js,
                                   std::string& dev_id);
