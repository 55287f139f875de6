// A home on one machine: the gateway's program, its cable, and the peers that
// it meets. `./run` is one with a prompt; the tests of tests/home/ drive another.
//
// It lives in a private root (private_root.h). The peers are members and run in
// this process; a new one is started in `open` and adds its topic in
// home_commands.cpp. Call from one thread at a time.
#pragma once

#include <functional>
#include <list>
#include <string>
#include <string_view>

#include "tools/cloud/stand_in_cloud.h"
#include "tools/home/machine.h"
#include "tools/home/private_root.h"
#include "tools/home/program.h"
#include "tools/prompt/commands.h"
#include "tools/radio/stand_in_radio.h"
#include "tools/wifi_device/stand_in_wifi_device.h"

constexpr char GATEWAY_CONFIG[] = "/appconfigs/config_nbx.json";
constexpr char PANEL_CONFIG[] = "/appconfigs/config_kembr.json";  // on its own machine
constexpr char PANEL_IP[] = "10.0.0.4";
constexpr char INSTALLER_FLAG[] = "/customer/workmode";
constexpr char LAMP_PID[] = "homelamp00000001";
constexpr char CLOUD_DIR[] = "/cloud";
constexpr char RADIO_DIR[] = "/radio";
constexpr char RADIO_PORT[] = "/dev/ttyS1";
// Where the gateway is in a home with a bridge.
inline const MACHINE_S GATEWAY_PLACE = {.name = "gateway", .ip = GATEWAY_IP, .own_folders = false};

enum HOME_FORM_E {
    HOME_ALONE,    // the gateway has a cable to the phones, and the cloud on its loopback
    HOME_BRIDGED,  // all three are on a bridge, where further machines can join them
    HOME_CLUSTER,  // the same without `gateway` and `radio`: each gateway is a machine
};

class Home final {
public:
    // Lays the cable, starts the peers, and completes the gateway's configuration.
    // It goes on with what the folders hold, but for the logs. Starts no program.
    bool open(const CLOUD_OPTIONS_S& options = {}, HOME_FORM_E form = HOME_ALONE);
    HOME_FORM_E form() const { return form_; }
    // Lays a JSON object over the gateway's configuration, member by member at
    // every depth; null takes one out. For the gateway's next start.
    bool configure(std::string_view json, const std::string& file = GATEWAY_CONFIG);

    // On the bridge; null when it can't be made. They start no program.
    Machine* add(const MACHINE_S& place);
    // One with a gateway's configuration, and without a radio. Addresses count from 10.0.0.11.
    Machine* add_gateway(const std::string& name, std::string_view home_name = "");
    // Gives that gateway or panel a radio of its own, out of the others' range, for its next start.
    // The ids of its devices begin with "a101" on the first machine, "a201" on the second.
    bool add_radio(Machine& machine);
    // The wall panel "panel", for `kembr`; it will lead the cluster. Its interface is
    // `wlan0`, whose other end is `air`. Its logs are "kembr" and "kembr-errors".
    Machine* add_panel();
    Machine* add_panel(const std::string& name);  // a further one, which logs under its name
    // A Wi-Fi lamp of that protocol, which the cloud knows; a "3.3" one as an older device.
    // Addresses count from 10.0.0.100.
    StandInWifiDevice* add_lamp(const std::string& version, std::string_view home_name = "");
    int update_lamp(StandInWifiDevice& lamp, const std::string& version);  // kept like the lamp
    // Binds the gateway that runs there unless it is in its home, calls it by the
    // machine's name, and waits until it takes commands.
    bool join(const Machine& machine);
    // Until a new panel offers the code to bind it by: a token would overtake that.
    bool wait_for_code(const Machine& panel) const;
    std::string device_id(const Machine& machine) const;  // empty: it was never bound

    // Before the gateway's start. The installer's commands come to the prompt, and with
    // `in_mode` the gateway starts in the installer's mode.
    bool call_installer(bool in_mode = true);
    bool has_installer() const { return has_installer_; }

    // These return when the gateway is back: in the cloud, or while that is off, for
    // phones or the installer's tool, and with its Zigbee network.
    bool wait_for_gateway(bool with_zigbee = true);
    bool power_cut();
    bool power_on(Machine& machine);  // after `program.kill()`
    bool cloud_on();
    void cloud_off() { cloud.stop(); }
    void set_cloud_clock(int ahead_s) { cloud_options_.clock_s = ahead_s; }  // from `cloud_on` on

    // The gateway dies for good. One with empty folders, another identity and a new radio
    // chip takes its place by the cloud's backup. Needs a `gateway` that restarts.
    bool replace_gateway(const CLOUD_TELL_CB& tell = {});

    // Starts the radio at the gateway's port, as `open` does; also after `radio.stop()`.
    bool radio_on();

    StandInCloud cloud;
    StandInRadio radio;
    Program gateway{"master"};
    std::list<Machine> machines;
    size_t screen_position = 0;  // in the panel's output: `panel messages` has read so far
    std::list<StandInWifiDevice> lamps;

private:
    bool open_network();
    std::string next_ip() const;
    StandInWifiDevice* start_lamp(const std::string& id, const std::string& version);
    void start_known_lamps();
    bool wait_for_cloud_session();
    bool wait_for_cloud_session(const Machine& machine);

    HOME_FORM_E form_ = HOME_ALONE;
    CLOUD_OPTIONS_S cloud_options_;
    size_t lamp_addresses_ = 0;
    bool has_installer_ = false;
};

// Until the present run of a gateway has started its Zigbee side.
bool home_wait_for_zigbee(const Program& gateway);

// For a peer's `tell`: appends each line to "/log/NAME.log".
std::function<void(std::string_view line)> home_log(const std::string& name);

// All that the prompt knows.
TOPICS home_commands(Home& home);
TOPIC_S screen_commands(Home& home);  // one of them
