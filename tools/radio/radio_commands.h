// What a person can ask of the stand-in radio, at the prompt and of `rori-radio`.
#pragma once

#include "tools/prompt/commands.h"
#include "tools/radio/stand_in_radio.h"

// What a phone's app would do for `pair`. Without it, somebody else must open the network.
struct RADIO_APP_S {
    std::function<void()> permit = [] {};
    std::function<bool(const std::string& id)> lists = [](const std::string&) { return true; };
    // Calls it in the home what it is called here.
    std::function<void(const RADIO_DEVICE_STATE_S&)> name = [](const RADIO_DEVICE_STATE_S&) {};
};

// The pace of a real room, which a gateway can keep up with.
constexpr int RADIO_ROOM_JOIN_GAP_MS = 200;

TOPIC_S radio_commands(StandInRadio& radio, const RADIO_APP_S& app = {});
