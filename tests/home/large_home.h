// A large home, for the bad day and the table of speeds: 20 groups, 100 rules, and nearly
// the 200 Zigbee devices that a gateway takes; a full one lets nobody in again.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "tests/home/test_home.h"

constexpr size_t LARGE_HOME_DEVICES = 198;

// Two rules: the light is on while the door is open.
struct WIRE_S {
    std::string door;
    std::string light;
};

// Devices by their ids. Each is in one list at most.
struct LARGE_HOME_S {
    std::vector<WIRE_S> wires;
    std::map<std::string, std::vector<std::string>> groups;
    std::map<std::string, std::string> scenes;  // the rule without conditions, and its light
    std::vector<std::string> switches;          // whatever DP 1 switches on and off
    std::vector<std::string> locks;             // that DP 21 opens
    std::map<std::string, std::vector<std::string>> others;  // by their kind
};

// Lets a line run at the prompt. What it printed; none: it has failed.
std::optional<std::string> home_says(Home& home, const std::string& line);

// For a gateway that is in the home. Both say on standard error what has failed.
// The first makes a home of ten devices, the second the large one of that.
bool furnish_small_home(Home& home, LARGE_HOME_S& made);
bool furnish_large_home(Home& home, LARGE_HOME_S& made);

// DP 1, as the device itself has it.
bool is_on_at_device(const StandInRadio& radio, const std::string& id);

// What a process holds.
struct USAGE_S {
    long resident_kb = 0;
    long threads = 0;
    long descriptors = 0;
    double processor_s = 0;  // so far
};
USAGE_S usage_of(pid_t pid);
inline USAGE_S usage_of(const Program& program) {
    return usage_of(program.pid());
}
