// Private to the stand-in cloud: the home as wall panels see it.
//
// Their answers are in answers/screen*.cpp and answers/scenes.cpp. Whoever changes the
// home only saves it: cloud_notices.cpp finds what is new, and tells the panels.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "tools/cloud/cloud_answers.h"

struct CLOUD_SHOWN_S {
    std::string id;    // as panels know it
    std::string node;  // its key in the home's `devices`
    const CLOUD_DEVICE_S* device;
    const CLOUD_GATEWAY_S* gw;  // that carries its traffic; may be the device itself

    bool is_sub() const { return node != device->gw; }
};

// The bound devices of the home of that name, the oldest first. They point into `home`.
std::vector<CLOUD_SHOWN_S> cloud_shown(const CLOUD_HOME_S& home, const std::string& name);
// The "devId" of a device, by its key in `devices`: that of a sub-device is not its node id.
std::string cloud_screen_id(const CLOUD_HOME_S& home, const std::string& node);

// That of "files/icon-PID.png", which is made unless it is there. Empty: no product's name.
std::string cloud_icon_url(const CLOUD_CALL_S& call, const std::string& pid);
// For the history. `dp` is a member of a report's "dps".
void cloud_keep_report(CLOUD_DEVICE_S& device, const cJSON* dp, int64_t time_ms);

// The rules without conditions in the home of that name, by id. They point into `home`.
std::map<std::string, const CLOUD_RULE_S*> cloud_scenes(const CLOUD_HOME_S& home,
                                                        const std::string& name);
constexpr int CLOUD_RESOURCE_SCENE = 4;

JSON_PTR cloud_screen_file(const std::string& dir, const std::string& pid);  // null: it has none

// Before a save: gives new devices their place in time, and takes lost ones out of their rooms.
void cloud_screens_tidy(CLOUD_HOME_S& home);
