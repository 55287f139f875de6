// What a person can do with the stand-in installer's tool, at the prompt and with `rori-phone`.
//
// Each command is one visit. Products and translation files come from the cloud's
// directory; the cloud itself hears nothing.
#pragma once

#include <functional>
#include <string>

#include "tools/prompt/commands.h"

struct INSTALLER_PAIRING_S {
    std::function<void()> permit;
    std::function<bool(const std::string& id)> is_bound;
};

struct INSTALLER_PLACE_S {
    std::string netns;      // as for StandInInstaller
    std::string cloud_dir;  // the gateway's last address goes there too
    // Lets a device of that kind join. Empty: somebody else does.
    std::function<void(const WORDS& args, const INSTALLER_PAIRING_S&, std::ostream& out)> pair = {};
    std::function<bool()> wait_for_normal_mode = [] { return true; };
};

TOPIC_S installer_commands(const INSTALLER_PLACE_S& place);
