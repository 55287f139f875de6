// A home on one machine: the gateway's program, its cable, and the peers that
// it meets. `./run` is one with a prompt; the tests of tests/home/ drive another.
//
// It lives in a private root (private_root.h). The peers are members and run in
// this process; a new one is started in `open` and adds its topic in
// home_commands.cpp. Call from one thread at a time.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "tools/cloud/stand_in_cloud.h"
#include "tools/home/private_root.h"
#include "tools/home/program.h"
#include "tools/prompt/commands.h"
#include "tools/radio/stand_in_radio.h"

constexpr char GATEWAY_CONFIG[] = "/appconfigs/config_nbx.json";
constexpr char CLOUD_DIR[] = "/cloud";
constexpr char RADIO_DIR[] = "/radio";
constexpr char RADIO_PORT[] = "/dev/ttyS1";

class Home final {
public:
    // Lays the cable, starts the peers, and completes the gateway's configuration.
    // It goes on with what the folders hold, but for the logs. Starts no program.
    bool open(const CLOUD_OPTIONS_S& options = {});
    // Lays a JSON object over the gateway's configuration, member by member at
    // every depth; null takes one out. For the gateway's next start.
    bool configure(std::string_view json);

    // These return when the gateway is back.
    bool power_cut();
    bool cloud_on();
    void cloud_off() { cloud.stop(); }

    // Starts the radio at the gateway's port, as `open` does; also after `radio.stop()`.
    bool radio_on();

    StandInCloud cloud;
    StandInRadio radio;
    Program gateway{"master"};

private:
    bool wait_for_cloud_session();

    CLOUD_OPTIONS_S cloud_options_;
};

// For a peer's `tell`: appends each line to "/log/NAME.log".
std::function<void(std::string_view line)> home_log(const std::string& name);

// All that the prompt knows.
TOPICS home_commands(Home& home);
