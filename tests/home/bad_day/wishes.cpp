/*
 * Keeps a table of the value last wanted of each device, by device and DP, and holds the home at
 * rest to it. Commands given elsewhere enter the table through note, while the numbers and the
 * hand's presses are made here and enter it themselves. Then expect_kept reads the devices and
 * reports each that differs. Doors and weather leave the table alone: they only give the gateway
 * something to do in between.
 */
#include "tests/home/bad_day/wishes.h"

#include <gtest/gtest.h>

#include "runtime/bytes.h"
#include "runtime/tal_os.h"
#include "tests/eventually.h"
#include "tests/home/bad_day/agreement.h"
#include "tests/home/bad_day/habits.h"

namespace {

struct NUMBER_S {
    const char* kind;
    int dp;
    int least, most;
};
constexpr NUMBER_S NUMBERS[] = {
    {"curtain", 2, 0, 100}, {"curtain", 5, 0, 100}, {"thermostat", 2, 5, 35}};

}  // namespace

// After a failed command the device may hold the old value or the new one, so its entry goes, and
// expect_kept asks nothing of it until the next wish. Only DP 1 is touched; a number wanted in
// another DP of the same device stays.
void Wishes::note(const WISH_S& wish, bool is_done) {
    for (const std::string& id : wish.devices)
        if (is_done)
            wanted_[{id, 1}] = wish.on ? "true" : "false";
        else
            wanted_.erase({id, 1});
}

void Wishes::expect_kept() {
    for (const auto& [what, value] : wanted_) {
        const std::string now = value_at_device(day_, what.first, what.second);
        // An empty value means that there is nothing to compare, so it counts as no failure.
        if (!now.empty() && now != value)
            ADD_FAILURE() << what.first << " was to have " << value << " in DP " << what.second
                          << ", and has " << now << " a minute later; its habits: "
                          << testing::PrintToString(day_.habits[what.first]);
    }
}

// A number that somebody wants of a curtain or a thermostat.
void Wishes::set_a_number() {
    const auto& [kind, dp, least, most] = day_.one_of(NUMBERS);
    std::vector<std::string> ids;
    for (const RADIO_DEVICE_STATE_S& device : day_.home.radio.state().devices)
        if (device.kind == kind && device.id != day_.large.others["curtain"][0])
            ids.push_back(device.id);  // a scene has the first curtain
    const std::string id = day_.one_of(ids);
    const std::string value = std::to_string(least + int(day_.below(size_t(most - least))));
    // A newer number for the same device and DP replaces the older, so only the last is held
    // against it.
    wanted_[{id, dp}] = value;
    day_.journal.add("set " + id + ' ' + std::to_string(dp) + ' ' + value);
    // Each try looks before it sends, as an earlier command may have arrived late. What the cloud
    // answers is ignored: only the value at the device ends the loop.
    ASSERT_TRUE(eventually([&] {
        if (value_at_device(day_, id, dp) == value) return true;
        (void)day_.home.cloud.set(id, dp, value);
        return soon([&] { return value_at_device(day_, id, dp) == value; });
    })) << id
        << " doesn't go to " << value;
}

// Somebody looks for the cat. Some doors have no power between two events, and count anew.
void Wishes::go_through_a_door() {
    const std::string& door = day_.one_of(day_.large.wires).door;
    for (int i = 0; i < 2; i++) {
        day_.journal.add("press " + door);
        (void)day_.home.radio.press(door);
    }
}

void Wishes::change_the_weather() {
    constexpr RADIO_ATTR_S TEMPERATURE = {0x0402, 0x0000};
    constexpr size_t COLDEST = 1000, WARMEST = 3000;  // 0.01 °C
    std::vector<std::string> ids;
    for (const RADIO_DEVICE_STATE_S& device : day_.home.radio.state().devices)
        if (device.kind == "thermometer" && device.joined) ids.push_back(device.id);
    const size_t value = COLDEST + day_.below(WARMEST - COLDEST);
    const std::string& thermometer = day_.one_of(ids);
    // The journal gets whole degrees and the radio the exact value: 2150 is written as 21, and
    // sent as the bytes 66 08.
    day_.journal.add("sense " + thermometer + " temperature " + std::to_string(value / 100));
    (void)day_.home.radio.set(thermometer, TEMPERATURE, ByteWriter().le16(uint16_t(value)).view());
}

// After a command, also at a lamp that tells nothing of what a hand does.
void Wishes::switch_by_hand_after_all() {
    std::vector<std::string> lamps = day_.large.switches;
    std::erase_if(lamps, [&](const std::string& id) { return !tells_nothing(day_, id); });
    if (lamps.empty()) return;
    const std::string lamp = day_.one_of(lamps);
    const std::string first = value_at_device(day_, lamp, 1);
    const std::string other = first == "true" ? "false" : "true";
    day_.journal.add("set " + lamp + " 1 " + other);
    ASSERT_TRUE(eventually([&] {
        (void)day_.home.cloud.set(lamp, 1, other);
        return soon([&] { return value_at_device(day_, lamp, 1) == other; });
    }));
    // By the time that he is there, the gateway has asked the lamp, and repeats nothing.
    constexpr uint32_t WALK_MS = 20'000;
    tal_system_sleep(WALK_MS);
    day_.journal.add("press " + lamp);
    (void)day_.home.radio.press(lamp);
    // The press turns the lamp back: from "true" the command made it "false", and the hand makes
    // it "true" again. So the first value is what must last, though the last command said
    // otherwise.
    wanted_[{lamp, 1}] = first;
}
