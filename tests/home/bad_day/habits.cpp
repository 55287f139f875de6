#include "tests/home/bad_day/habits.h"

#include <algorithm>
#include <iostream>

#include "runtime/plat_clock.h"

namespace {

constexpr std::string_view LAMPS = "light switch bulb colour plug thermostat siren";
constexpr std::string_view MOVERS = "bulb colour curtain";
constexpr std::string_view SENSORS = "door thermometer";
constexpr std::string_view LOCKS = "lock authlock";

// A number between the two, in as many steps as it likes; both 0: it is true.
struct HABIT_S {
    const char* name;
    std::string_view kinds;
    int least = 0, most = 0;
};
constexpr HABIT_S HABITS[] = {
    {"step_ms", MOVERS, 100, 800},
    {"counts_anew", SENSORS},
    {"unbound", "colour relay"},
    {"own_code", LAMPS, 0x1201, 0x12FF},
    {"again", SENSORS, 1, 3},
    {"answers_at_most", LAMPS, 1, 3},
    {"answers_apart", LAMPS},
    // Not the most frequent kind: a gateway that is starved must not drown in repetitions.
    {"insists", "switch plug relay"},
    {"insists", SENSORS},
    {"twice", "light siren"},
    {"twice", SENSORS},
    {"fetch_ms", LOCKS, 20'000, 250'000},
};

bool fits(const HABIT_S& habit, const std::string& kind) {
    const size_t at = habit.kinds.find(kind);
    return at != habit.kinds.npos && (at == 0 || habit.kinds[at - 1] == ' ') &&
           (at + kind.size() == habit.kinds.size() || habit.kinds[at + kind.size()] == ' ');
}

void give_habits(DAY_S& day, StandInRadio& radio) {
    constexpr size_t MOST = 3;
    std::set<std::string> kinds;
    for (const RADIO_DEVICE_STATE_S& device : radio.state().devices) {
        // The first of each kind is as the catalogue has it.
        if (kinds.insert(device.kind).second) continue;
        std::vector<HABIT_S> habits;
        std::ranges::copy_if(HABITS, std::back_inserter(habits),
                             [&](const HABIT_S& habit) { return fits(habit, device.kind); });
        std::ranges::shuffle(habits, day.dice);
        if (!habits.empty()) habits.resize(1 + day.below(std::min(MOST, habits.size())));
        for (const HABIT_S& habit : habits) {
            const std::string value =
                habit.most
                    ? std::to_string(habit.least + day.below(size_t(habit.most - habit.least)))
                    : "true";
            const std::string fault =
                R"({"device":")" + device.id + R"(",")" + habit.name + "\":" + value + '}';
            if (radio.fault(fault) != 0) std::cerr << "no such habit: " << fault << '\n';
            day.habits[device.id].insert(habit.name);
        }
    }
}

}  // namespace

void give_habits(DAY_S& day) {
    // The gateways' time-outs for locks are longer on the fast clock. A frame ends well before its
    // repetition, so that a slow machine has time for the answer.
    constexpr int64_t REPEAT_MS = 8000;
    const std::string keep =
        R"({"keep_times":)" + std::to_string(plat_peer_ms(REPEAT_MS) * 3 / 4 / REPEAT_MS) + '}';
    for (StandInRadio* radio : {&day.home.radio, &day.second->radio}) {
        (void)radio->fault(keep);
        give_habits(day, *radio);
    }
}

bool has_habit(const DAY_S& day, const std::string& id, const std::string& habit) {
    const auto found = day.habits.find(id);
    return found != day.habits.end() && found->second.contains(habit);
}
