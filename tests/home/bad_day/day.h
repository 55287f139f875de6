// A bad day in a large home: what its files share.
//
// Each round has one trouble, during which people go on using the home. Then the home
// must come to rest by itself, be the same as before, and work over all roads.
#pragma once

#include <chrono>
#include <functional>
#include <random>
#include <set>
#include <span>
#include <thread>

#include "tests/home/bad_day/journal.h"
#include "tests/home/large_home.h"
#include "tests/home/test_panel.h"
#include "tools/phone/stand_in_phone.h"

// What lives at the second gateway.
struct FAR_HOME_S {
    std::string light, door, lock, thermometer;
    StandInPhone phone{LAN_NAMESPACE};
};

struct DAY_S {
    explicit DAY_S(Home& with_home) : home(with_home) {}

    size_t below(size_t limit) { return dice() % limit; }
    const auto& one_of(const auto& list) {
        return *std::next(std::begin(list), ptrdiff_t(below(std::size(list))));
    }

    Home& home;
    std::mt19937 dice;
    LARGE_HOME_S large;
    Machine* second = nullptr;  // gateway, with a radio of its own
    Machine* panel = nullptr;
    std::optional<TestPanel> kitchen;       // a second panel, which people can work
    StandInWifiDevice* lamp = nullptr;      // of protocol 3.5
    StandInWifiDevice* old_lamp = nullptr;  // ... 3.3

    // What is there once. Each is an id.
    std::string siren;
    std::string rocker, rocker_light;
    size_t rocker_presses = 0;
    std::string blaster, air_conditioner;           // at the kitchen's panel, which has a radio too
    std::string alarm_door, window, motion, smoke;  // that only the alarm watches
    std::string valve;                              // in the garden
    FAR_HOME_S far;
    std::map<std::string, std::set<std::string>> habits;  // see habits.h

    StandInPhone phones[2] = {StandInPhone(LAN_NAMESPACE), StandInPhone(LAN_NAMESPACE)};
    std::map<std::string, std::string> screen;  // what it shows of each switch
    int repeats = 0;                            // of what was lost in a home at rest
    std::set<std::string> pressed;              // since a trouble began
    std::map<std::string, std::string> own;     // devices of the changes, by their names
    Journal journal;
};

// Whether it came true within the time that a command may take.
inline bool soon(const std::function<bool()>& ready) {
    const auto until = std::chrono::steady_clock::now() + std::chrono::seconds(15);
    while (!ready()) {
        if (std::chrono::steady_clock::now() > until) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

// --- furniture.cpp

StandInRadio& radio_of(DAY_S& day, const std::string& device);
StandInWifiDevice* lamp_of(DAY_S& day, const std::string& device);  // null: it is none on Wi-Fi

// Gives the id of the new device; empty: it has failed, and said so on standard error.
std::string pair_at(Home& home, Machine& machine, const std::string& kind);

// Into an open home whose gateway is bound: all others, with all devices. `config` is laid over
// the configuration of each program. Says on standard error what has failed.
bool furnish(DAY_S& day, const std::string& config, const std::string& gateway_path,
             const std::string& panel_path);

// --- troubles.cpp

struct TROUBLE_S {
    const char* name;
    // Calls `meanwhile` while it lasts, and ends it. False: it could not be made.
    bool (*run)(DAY_S& day, const std::function<void()>& meanwhile);
};
std::span<const TROUBLE_S> troubles();

// Before the home is opened: gives the programs disks that can be filled.
bool mount_small_disks();

// --- roads.cpp

// What a person has done, and what is to come of it: DP 1 of these devices has that value.
struct WISH_S {
    std::vector<std::string> devices;
    bool on = false;
};

struct ROAD_S {
    const char* name;
    WISH_S (*take)(DAY_S& day);  // waits for nothing
};
std::span<const ROAD_S> roads();

bool phone_is_connected(DAY_S& day, StandInPhone& phone);  // tries once

// DP 1 of all that the roads switch, as the devices themselves have it.
using SWITCHES = std::map<std::string, bool>;
SWITCHES switches_of(DAY_S& day);

// Who has another value than the wish; empty: device, gateway, phones, cloud and panel agree.
std::string dissent(DAY_S& day, const WISH_S& wish);
// How many of those who know the device have that value.
size_t count_agreeing(DAY_S& day, const std::string& id, bool on);
// For a device whose report may be lost: empty when the others agree, as far as they have a value.
std::string dissent_without_device(DAY_S& day, const std::string& id);
