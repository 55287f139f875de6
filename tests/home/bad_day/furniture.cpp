// Fills the home of a bad day with gateways, panels and devices.
#include <iostream>
#include <sstream>

#include "tests/eventually.h"
#include "tests/home/bad_day/air_conditioner.h"
#include "tests/home/bad_day/day.h"
#include "tools/radio/radio_commands.h"

namespace {

struct FAR_KIND_S {
    const char* kind;
    std::string FAR_HOME_S::*place;
};
constexpr FAR_KIND_S FAR_KINDS[] = {
    {"light", &FAR_HOME_S::light},
    {"door", &FAR_HOME_S::door},
    {"thermometer", &FAR_HOME_S::thermometer},
    {"lock", &FAR_HOME_S::lock},
};

}  // namespace

// As the prompt does it for the first gateway.
std::string pair_at(Home& home, Machine& machine, const std::string& kind) {
    const std::string gw = home.device_id(machine);
    const RADIO_APP_S app = {
        .permit = [&] { (void)home.cloud.send(gw, 200, R"({"type":0,"time":250})"); },
        // The cloud lists it a moment before its gateway does.
        .lists =
            [&](const std::string& id) {
                return home.cloud.home().devices.contains(id) &&
                       machine.program.logged("device bind success inform,the devid is " + id);
            },
        .name =
            [&](const RADIO_DEVICE_STATE_S& device) {
                (void)home.cloud.rename(device.id, machine.place.name + ' ' + device.name);
            }};
    std::ostringstream out;
    if (command_run(TOPICS{radio_commands(machine.radio, app)}, {"pair", kind}, out, out) == 0)
        return machine.radio.state().devices.back().id;
    std::cerr << "pair " << kind << " at " << machine.place.name << '\n' << out.str();
    return "";
}

namespace {

bool add_far_home(DAY_S& day) {
    for (const auto& [kind, place] : FAR_KINDS) {
        const std::string id = pair_at(day.home, *day.second, kind);
        if (id.empty()) return false;
        day.far.*place = id;
    }
    return day.home.cloud.send("second", 200, R"({"type":0,"time":0})") == 0;
}

bool add_rocker(DAY_S& day) {
    day.rocker = day.large.others["rocker"][0];
    day.rocker_light = day.large.scenes.begin()->second;
    const auto add = [&](const std::string& id, const std::string& dp, const std::string& value) {
        return home_says(day.home, "rule add " + id + " when " + day.rocker + ' ' + dp +
                                       " == press then " + day.rocker_light + " 1 " + value);
    };
    return add("lower", "32", "false") && add("upper", "33", "true");
}

bool add_machines(DAY_S& day) {
    Home& home = day.home;
    day.panel = home.add_panel();
    Machine* kitchen = home.add_panel("kitchen");
    // The ids of the third machine's devices are above those of the large home.
    day.second = home.add_gateway("second");
    if (!day.second || !day.panel || !kitchen || !home.add_radio(*day.second) ||
        !home.add_radio(*kitchen))
        return false;
    day.kitchen.emplace(*kitchen);
    return !home.cloud.enrol(GATEWAY_CONFIG).empty();  // "gw" is the one that was added last
}

}  // namespace

StandInRadio& radio_of(DAY_S& day, const std::string& device) {
    return day.home.radio.state(device) ? day.home.radio : day.second->radio;
}

StandInWifiDevice* lamp_of(DAY_S& day, const std::string& device) {
    for (StandInWifiDevice* lamp : {day.lamp, day.old_lamp})
        if (lamp->device().id == device) return lamp;
    return nullptr;
}

bool furnish(DAY_S& day, const std::string& config, const std::string& gateway_path,
             const std::string& panel_path) {
    Home& home = day.home;
    LARGE_HOME_S& large = day.large;
    if (!furnish_small_home(home, large) || !furnish_large_home(home, large)) return false;
    day.siren = large.others["siren"][0];
    day.alarm_door = large.others["door"][0];
    day.window = large.others["door"][1];
    day.motion = large.others["motion"][0];
    day.smoke = large.others["smoke"][0];
    day.valve = large.others["valve"][0];
    // So that those who join find the delays in the cloud. Later only "gw" is told them.
    if (home.cloud.arm(0).empty() || home.cloud.disarm().empty()) return false;

    if (!(day.lamp = home.add_lamp("3.5")) || !(day.old_lamp = home.add_lamp("3.3")) ||
        !add_machines(day))
        return false;
    Machine& kitchen = day.kitchen->machine;
    return home.configure(config, day.second->path(GATEWAY_CONFIG)) &&
           home.configure(config, day.panel->path(PANEL_CONFIG)) &&
           home.configure(config, kitchen.path(PANEL_CONFIG)) &&
           day.second->program.start({gateway_path}) && day.panel->program.start({panel_path}) &&
           day.kitchen->start() && home.join(*day.second) && home.join(*day.panel) &&
           home.join(kitchen) && add_far_home(day) && add_air_conditioner(day) && add_rocker(day);
}
