/*
 * Turns the options into one of three homes and brings it up: a gateway with a wall panel, an
 * installer's site, or a cluster of gateways. home_read_options fills the choice into
 * HOME_START_S, and home_start follows it. Each way opens the home before it adds or starts
 * machines, and gives false at the first step that fails, without stopping what runs by then.
 */
#include "tools/home/home_start.h"

#include <filesystem>
#include <iostream>

namespace {

bool start_with_panel(Home& home, const HOME_START_S& how, std::ostream& out) {
    Machine* panel = home.open({}, HOME_BRIDGED) ? home.add_panel() : nullptr;
    if (!panel || !home.gateway.start(how.master, true) || !panel->program.start(how.kembr, true))
        return false;
    const TOPICS topics = home_commands(home);
    // The gateway is bound first; the panel's turn comes when it shows its code, or at once when
    // the cloud knows it from before.
    if (command_run(topics, {"bind", "gw"}, out, std::cerr) != 0 || !home.wait_for_code(*panel) ||
        command_run(topics, {"bind", "panel"}, out, std::cerr) != 0)
        return false;
    // Devices of an earlier run obey a moment after the gateway is back in the cloud.
    const bool has_devices = !home.radio.state().devices.empty();
    return !has_devices || home_wait_for_zigbee(home.gateway);
}

bool start_site(Home& home, const HOME_START_S& how) {
    // Asked before the gateway starts, so it tells what an earlier run has left.
    const bool is_new = !std::filesystem::exists(GATEWAY_CONFIG);
    return home.open() && home.call_installer(is_new) && home.gateway.start(how.master, true) &&
           home.wait_for_gateway();
}

// The neighbour's comes first, so that "gw" is one of this home.
bool start_cluster(Home& home, const HOME_START_S& how, std::ostream& out) {
    if (!home.open({}, HOME_CLUSTER) || !home.add_gateway("neighbour", "next-door")) return false;
    for (int i = 1; i <= how.gateways; i++)
        if (!home.add_gateway("gw" + std::to_string(i))) return false;
    for (Machine& machine : home.machines)
        if (!machine.program.start(how.master, true)) return false;
    for (const Machine& machine : home.machines) {
        if (!home.join(machine)) return false;
        out << machine.place.name << " is " << home.device_id(machine) << '\n';
    }
    return true;
}

}  // namespace

bool home_read_options(const WORDS& words, HOME_START_S& out) {
    const bool is_site = words == WORDS{"--installer"};
    // One digit from 1 to 9, so stoi can't throw: "3" gives 3, while "0" and "10" are refused.
    const bool is_cluster = words.size() == 2 && words[0] == "--gateways" && words[1].size() == 1 &&
                            words[1] >= "1" && words[1] <= "9";
    out.installer = is_site;
    out.gateways = is_cluster ? std::stoi(words[1]) : 0;
    return is_site || is_cluster || words.empty();
}

bool home_start(Home& home, const HOME_START_S& how, std::ostream& out) {
    if (how.installer) return start_site(home, how);
    return how.gateways > 0 ? start_cluster(home, how, out) : start_with_panel(home, how, out);
}
