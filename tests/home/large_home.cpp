/*
 * Fills a home with devices, rules, groups and scenes by running lines of the home's prompt, and
 * notes in a LARGE_HOME_S which ids belong together. The small furnishing comes first and the
 * large one adds the rest to the same record, whose size also numbers the rules. Each step waits
 * until the cloud and the gateway know what was added; the first failure ends the furnishing with
 * false and leaves in place what was done. Further functions read back the state of a device and
 * the resources a process uses.
 */
#include "tests/home/large_home.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "tests/eventually.h"
#include "tools/radio/clusters.h"

namespace fs = std::filesystem;

namespace {

// What the small furnishing adds. WIRES includes its share, so the large one adds 25 - 2 = 23
// more.
constexpr size_t FIRST_WIRES = 2, FIRST_LIGHTS = 6;
// Scene i also uses thermometer i, so THERMOMETERS must not be less than SCENES. A group takes two
// bulbs, which makes 40 for 20 groups.
constexpr size_t WIRES = 25, GROUPS = 20, SCENES = 25, THERMOMETERS = 25;
// The groups run from 10010 in tens to 10200.
constexpr int FIRST_GROUP = 10010, GROUP_STEP = 10;

struct KIND_S {
    const char* name;
    size_t count;
    std::vector<std::string> LARGE_HOME_S::*list = nullptr;  // null: by its name in `others`
};
// Paired in this order. A kind may stand here twice: six plugs go to `switches`, and one more goes
// to `others` under its name.
constexpr KIND_S OTHERS[] = {
    {"switch", 6, &LARGE_HOME_S::switches},
    {"plug", 6, &LARGE_HOME_S::switches},
    {"colour", 3, &LARGE_HOME_S::switches},
    {"module", 4, &LARGE_HOME_S::switches},
    {"thermostat", 5, &LARGE_HOME_S::switches},
    {"mister", 2, &LARGE_HOME_S::switches},
    {"mcu", 2, &LARGE_HOME_S::switches},
    {"lock", 3, &LARGE_HOME_S::locks},
    {"authlock", 1, &LARGE_HOME_S::locks},
    {"fingerlock", 1},
    {"relay", 3, &LARGE_HOME_S::switches},
    {"curtain", 2},
    {"light", 1},
    {"bulb", 2},
    {"plug", 1},
    {"lock", 1},
    {"thermometer", 1},
    {"bridge", 1},
    {"door", 2},
    {"motion", 1},
    {"smoke", 1},
    {"valve", 1},
    {"siren", 1},
    {"rocker", 1},
};

// Prints the line and its output only when it fails, so that the log of a good run stays short.
bool does(Home& home, const std::string& line) {
    std::ostringstream out;
    if (command_run_line(home_commands(home), line, out, out) == 0) return true;
    std::cerr << "home> " << line << '\n' << out.str();
    return false;
}

// Adds the ids of the new ones.
bool pair(Home& home, const std::string& kind, size_t count, std::vector<std::string>& ids) {
    if (!does(home, "pair " + kind + ' ' + std::to_string(count))) return false;
    const RADIO_STATE_S radio = home.radio.state();
    // Takes the newest `count` devices of the radio as the ones just paired, so nothing else may
    // join in the meantime. `ids` may already hold earlier ones, which is why the wait below looks
    // only at its end.
    for (const auto& device : std::span(radio.devices).last(count)) ids.push_back(device.id);
    // On a busy machine it takes longer than the prompt waits.
    return eventually([&] {
        const CLOUD_HOME_S known = home.cloud.home();
        return std::ranges::all_of(std::span(ids).last(count), [&](const std::string& id) {
            return known.devices.contains(id) &&
                   home.gateway.logged("device bind success inform,the devid is " + id);
        });
    });
}

bool add_rule(Home& home, const std::string& id, const std::string& words) {
    // A rule counts as added only once it has been taken over, so a test can rely on it at once.
    return does(home, "rule add " + id + ' ' + words) &&
           home.cloud.wait_takeover(id) == CLOUD_RULE_TAKEN;
}

bool add_wires(Home& home, size_t count, LARGE_HOME_S& made) {
    std::vector<std::string> doors, lights;
    if (!pair(home, "door", count, doors) || !pair(home, "light", count, lights)) return false;
    for (size_t i = 0; i < count; i++) {
        for (const std::string value : {"true", "false"})
            if (!add_rule(
                    home, value + std::to_string(made.wires.size()),
                    "when " + doors[i] + " 1 == " + value + " then " + lights[i] + " 1 " + value))
                return false;
        made.wires.push_back({doors[i], lights[i]});
    }
    return true;
}

bool add_groups(Home& home, LARGE_HOME_S& made) {
    std::vector<std::string> bulbs;
    if (!pair(home, "bulb", 2 * GROUPS, bulbs)) return false;
    for (size_t i = 0; i < GROUPS; i++) {
        const std::string gid = std::to_string(FIRST_GROUP + int(i) * GROUP_STEP);
        // Pairs a bulb of the first half with one of the second: group 10010 gets bulbs 0 and 20.
        made.groups[gid] = {bulbs[i], bulbs[GROUPS + i]};
        if (!does(home, "group add " + gid + ' ' + bulbs[i] + ' ' + bulbs[GROUPS + i]))
            return false;
    }
    return true;
}

// A scene for each of some lights, and a rule that switches it when the room is on fire.
bool add_scenes(Home& home, LARGE_HOME_S& made) {
    std::vector<std::string> lights, thermometers;
    if (!pair(home, "light", SCENES, lights) ||
        !pair(home, "thermometer", THERMOMETERS, thermometers))
        return false;
    for (size_t i = 0; i < SCENES; i++) {
        // Both rules share this action. The scene has no condition and runs when called; the fire
        // rule runs it when its thermometer goes above 900.
        const std::string number = std::to_string(i), action = "then " + lights[i] + " 1 true";
        made.scenes["scene" + number] = lights[i];
        if (!add_rule(home, "scene" + number, action) ||
            !add_rule(home, "fire" + number, "when " + thermometers[i] + " 1 > 900 " + action))
            return false;
    }
    return true;
}

}  // namespace

// Output and errors go into the same text, which is dropped if the line fails.
std::optional<std::string> home_says(Home& home, const std::string& line) {
    std::ostringstream out;
    if (command_run_line(home_commands(home), line, out, out) != 0) return std::nullopt;
    return out.str();
}

bool furnish_small_home(Home& home, LARGE_HOME_S& made) {
    return add_wires(home, FIRST_WIRES, made) && pair(home, "light", FIRST_LIGHTS, made.switches);
}

bool furnish_large_home(Home& home, LARGE_HOME_S& made) {
    if (!add_wires(home, WIRES - FIRST_WIRES, made) || !add_groups(home, made) ||
        !add_scenes(home, made))
        return false;
    for (const KIND_S& kind : OTHERS)
        if (!pair(home, kind.name, kind.count,
                  kind.list ? made.*kind.list : made.others[kind.name]))
            return false;
    // Both furnishings together pair 50 devices for wires, 6 lights, 40 bulbs, 50 for scenes and
    // 52 from the table, 198 by these counts. A change to one of them has to be matched in
    // LARGE_HOME_DEVICES.
    return home.radio.state().devices.size() == LARGE_HOME_DEVICES && does(home, "permit 0");
}

bool is_on_at_device(const StandInRadio& radio, const std::string& id) {
    // The first of these attributes that the device has decides, by its lowest bit; a device with
    // none of them counts as off.
    for (const RADIO_ATTR_S at : {RADIO_ON, RADIO_ZONE_STATUS, RADIO_ATTR_S{RADIO_DP_CLUSTER, 1}})
        if (const auto value = radio.get(id, at)) return value->at(0) & 1;
    return false;
}

USAGE_S usage_of(pid_t pid) {
    const std::string folder = "/proc/" + std::to_string(pid);
    USAGE_S usage;
    std::ifstream status(folder + "/status");
    // Reads word by word, and the word after `VmRSS:` is the number in kB. If the process is gone,
    // the stream fails and the field keeps its default.
    for (std::string word; status >> word;)
        if (word == "VmRSS:") status >> usage.resident_kb;

    std::error_code error;  // it has just ended
    // With an error the iterator equals the end, so a process that is gone has 0 entries instead
    // of throwing.
    usage.descriptors = std::distance(fs::directory_iterator(folder + "/fd", error), {});
    usage.threads = std::distance(fs::directory_iterator(folder + "/task", error), {});

    clockid_t clock{};
    timespec used{};
    // This clock counts the processor time of all threads of the process: 2 s and 500000000 ns
    // give 2.5.
    if (clock_getcpuclockid(pid, &clock) == 0 && clock_gettime(clock, &used) == 0)
        usage.processor_s = double(used.tv_sec) + double(used.tv_nsec) / 1e9;
    return usage;
}
