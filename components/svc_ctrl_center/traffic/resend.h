// Commands that went over the LAN: one that no report confirms within a second is sent once
// more, through the cloud.
//
// `id` is who carries the device's traffic; the "cid" of a command or report tells the devices
// behind a gateway apart. Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <functional>
#include <string_view>

// Runs on "cc_frame", with no lock held.
using CTRL_RESEND_CB = std::function<int(std::string_view id, std::string_view command)>;
int rori_ctrl_resend_init(CTRL_RESEND_CB overtime_cb);

// Both take the command's DPs out of those that wait for that device, so that an old value
// never follows a new one. The first then lets it wait; -2: it has no "dps".
int rori_ctrl_resend_add(std::string_view id, std::string_view command);
void ctrl_resend_supersede(std::string_view id, std::string_view command);

// One equal value confirms a whole command, and of a text that was sent, any. An answer to a query
// may have left before the command came, so it must have them all.
void rori_ctrl_resend_del(std::string_view id, const cJSON* report, bool is_answer);
