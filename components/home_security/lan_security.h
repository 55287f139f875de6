// Mode and alarm, shared with the other gateways of the home. The mode that holds is repeated
// until all have it.
//
// Call from any thread, with no lock of home security held; nothing waits. The
// handlers run on "lan_rpc", and must not wait. Publishing gives -2 before the init.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "runtime/types.h"

struct LAN_SECURITY_MODE_S {
    std::string mode;
    std::string sid;
    int delay = 0;         // seconds from then until it takes effect; 0: not told
    TIME_S trig_time = 0;  // when its gateway has set it
};

struct LAN_SECURITY_ALARM_S {
    int alarm = 0;
    int delay = 0;
};

// Told what the others publish.
struct LAN_SECURITY_CBS_S {
    std::function<int(const LAN_SECURITY_MODE_S&)> mode;
    std::function<int(const LAN_SECURITY_ALARM_S&)> alarm;
    // Asked whether that mode holds, and whether a later one does.
    std::function<bool(const std::string& sid)> holds;
    std::function<bool(const std::string& sid)> is_over;
};
int lan_security_pub_sub_init(LAN_SECURITY_CBS_S cbs);  // after the cluster's start; once

int lan_security_mode_set(const LAN_SECURITY_MODE_S& mode);
int lan_alarm_state_set(const LAN_SECURITY_ALARM_S& alarm);
