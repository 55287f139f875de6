// The three roads of a command: into the panel itself, over the LAN, or through the broker.
//
// Call from any thread; nothing waits for the network.
#pragma once

#include <string>
#include <string_view>

#include "svc_ctrl_center/mirror/devices.h"

// The command for that device: {"dps":DPS,"cid":"..."}. `t` (a number), `type` and `mb_id` are
// added unless they are empty. -2: no DPs, or an `mb_id` for a group's own record.
int rori_add_devid_time_to_dpstr(const RORI_DEV_DATA_S& dev, std::string_view dps,
                                 std::string_view t, std::string_view type, std::string_view mb_id,
                                 std::string& out);

// By the shortest road to `id`, which carries the device's traffic. With `need_resend` the cloud
// stands in for a LAN that fails (resend.h), and that failure is none of the call.
int rori_ctrl_frame_send_async(std::string_view id, std::string_view data, bool need_resend);

// Through the broker, sealed with the key of `id`. -916 while offline; -6: no such device.
int rori_ctrl_mqc_send_async(std::string_view id, std::string_view data);
// A frequent screen notice of the panel's own; the members of the object `extra` follow "data".
int __mqc_topic_extra_send_async(std::string_view data, std::string_view extra);
