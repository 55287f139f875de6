// What a person can do with the stand-in phone, at the prompt and with `rori-phone`.
//
// Each command is one visit: it connects, does its work and hangs up. The phone
// knows the home as the cloud does, so its key is never stale, also while the cloud
// is off.
#pragma once

#include <functional>
#include <string>

#include "tools/cloud/cloud_home.h"
#include "tools/prompt/commands.h"

struct PHONE_PLACE_S {
    std::string prefix;     // before the name of each command
    std::string netns;      // as for StandInPhone
    std::string cloud_dir;  // holds the products; the gateways' last addresses go there too
    std::function<CLOUD_HOME_S()> home;
    // While it says yes, `set` gives the report a moment to reach the cloud too, so
    // that the next command finds it there. May be empty.
    std::function<bool()> cloud_is_on = {};
};

TOPIC_S phone_commands(const PHONE_PLACE_S& place);
