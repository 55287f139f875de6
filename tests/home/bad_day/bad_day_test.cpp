// A bad day in a large home. It lasts longer, and goes otherwise, with
//
//     BAD_DAY_ROUNDS=300 BAD_DAY_SEED=7 build/release/tests/home/bad_day/bad_day_test
//
// BAD_DAY_TROUBLE takes only the troubles with that text in their name, and BAD_DAY_CHANGE
// the same of what people change.
// BAD_DAY_BUILD=build/asan takes the two programs from a build with a sanitizer (its
// targets `fast_master` and `fast_kembr`). A report fails the day.
// With them, and on a machine that is overloaded, the clock runs at half the pace.
#include <set>

#include "runtime/tal_os.h"
#include "tests/home/bad_day/agreement.h"
#include "tests/home/bad_day/air_conditioner.h"
#include "tests/home/bad_day/alarms.h"
#include "tests/home/bad_day/changes.h"
#include "tests/home/bad_day/day.h"
#include "tests/home/bad_day/garden.h"
#include "tests/home/bad_day/habits.h"
#include "tests/home/bad_day/unlocks.h"
#include "tests/home/bad_day/usage.h"
#include "tests/home/bad_day/wishes.h"
#include "tests/home/home_fixture.h"

namespace {

constexpr int USES = 8;            // of the home, in a trouble
constexpr size_t PAUSE_MS = 8000;  // between two of them at most
constexpr int TRIES = 4;           // an overloaded machine can cost a program a connection

std::string setting(const char* name, const char* otherwise) {
    const char* text = std::getenv(name);
    return text ? text : otherwise;
}

// Each once, in any order, before one comes again.
template <class Card>
class Deck final {
public:
    // Takes those with the text of that setting in their names.
    Deck(std::span<const Card> cards, const char* setting_name, std::mt19937& dice) : dice_(dice) {
        for (const Card& card : cards)
            if (std::string(card.name).find(setting(setting_name, "")) != std::string::npos)
                cards_.push_back(&card);
    }
    bool empty() const { return cards_.empty(); }
    const Card& draw() {
        if (drawn_ % cards_.size() == 0) std::ranges::shuffle(cards_, dice_);
        return *cards_[drawn_++ % cards_.size()];
    }

private:
    std::mt19937& dice_;
    std::vector<const Card*> cards_;
    size_t drawn_ = 0;
};

// The lines that only one of them has.
std::string difference(const std::string& before, const std::string& now) {
    std::string found;
    const auto add_missing = [&](const char* sign, const std::string& lines,
                                 const std::string& from) {
        std::istringstream in(lines);
        for (std::string line; std::getline(in, line);)
            if (('\n' + from).find('\n' + line + '\n') == from.npos) found += sign + line + '\n';
    };
    add_missing("- ", before, now);
    add_missing("+ ", now, before);
    return found;
}

// Then the programs are slower, and their memory tells nothing.
bool is_sanitized() {
    return std::getenv("BAD_DAY_BUILD");
}

std::vector<std::string> command_of(const std::string& name) {
    return {is_sanitized() ? setting("BAD_DAY_BUILD", "") + "/tests/home/" + name : program(name)};
}

class BadDay : public HomeTest {
protected:
    struct RUN_S {
        int resets;  // of its radio
        pid_t pid;
    };

    struct BEFORE_S {  // a trouble
        SWITCHES switches;
        RUN_S near, far;  // the two gateways
    };

    void SetUp() override {
        // With an arena for each thread, what a program holds depends on who came first.
        setenv("MALLOC_ARENA_MAX", "1", 1);
        const int rate = is_sanitized() || is_overloaded() ? CLOCK_FAST / 2 : CLOCK_FAST;
        ASSERT_TRUE(mount_small_disks() && open(rate, {}, HOME_BRIDGED));
        day_.dice.seed(std::stoul(setting("BAD_DAY_SEED", "1")));
        ASSERT_TRUE(home_.configure(quiet_) && gateway_.start(command_of("fast_master"), true) &&
                    join());
        ASSERT_TRUE(
            furnish(day_, quiet_, command_of("fast_master")[0], command_of("fast_kembr")[0]) &&
            furnish_changes(day_) && add_garden(day_) && alarms_.begin());
        give_habits(day_);
        usage_.watch("gateway", gateway_, "");
        for (const Machine& machine : home_.machines)
            usage_.watch(machine.place.name, machine.program, machine.path(""));
    }

    // All that no trouble may change.
    std::string identity() {
        const CLOUD_HOME_S known = cloud_.home();
        const RADIO_STATE_S radio = radio_.state();
        std::ostringstream text;
        const std::string own = cloud_.device_id("gw");  // a new gateway has another one
        const auto name = [&](const std::string& id) { return id == own ? "gw" : id; };
        std::set<std::string> keys;
        for (const CLOUD_GATEWAY_S& gw : known.gateways)
            if (gw.bound || gw.wifi) keys.insert(gw.dev_id == own ? "" : gw.dev_id + gw.local_key);
        text << testing::PrintToString(keys) << '\n';
        for (const auto& [id, device] : known.devices)
            text << name(id) << ' ' << name(device.gw) << ' '
                 << testing::PrintToString(device.groups) << '\n';
        for (const auto& [id, rule] : known.rules) text << id << ' ' << rule.code << '\n';
        text << radio.network.pan_id << ' ' << int(radio.network.channel) << ' '
             << testing::PrintToString(radio.network.key) << '\n';
        for (const RADIO_DEVICE_STATE_S& device : radio.devices)
            if (device.joined) text << device.id << ' ' << device.groups.size() << '\n';
        return text.str();
    }

    bool answers_the_cloud(const std::string& name) {
        while (cloud_.wait_message(name, 65, 0)) {
        }
        return cloud_.send(name, 64, R"({"reqType":"gwNetStat"})") == 0 &&
               json_text(cloud_.wait_message(name, 65, 500)).find("gwNetStat") != std::string::npos;
    }

    void TearDown() override {
        HomeTest::TearDown();
        if (HasFailure())
            std::cout << "BAD_DAY_SEED=" << setting("BAD_DAY_SEED", "1")
                      << " goes like this. Before it failed:\n"
                      << day_.journal.text();
    }

    void come_to_rest() {
        for (const char* id : {"gw", "second", "panel"})
            ASSERT_TRUE(eventually([&] { return answers_the_cloud(id); })) << id;
        for (StandInPhone& phone : day_.phones)
            ASSERT_TRUE(eventually([&] { return phone_is_connected(day_, phone); }));
        ASSERT_TRUE(eventually([&] { return radio_.state().up && !radio_.state().busy; }));
        ASSERT_TRUE(eventually([&] { return cloud_.home().clusters[""].members.size() >= 2; }));
        for (const StandInWifiDevice* lamp : {day_.lamp, day_.old_lamp})
            ASSERT_TRUE(eventually([&] { return lamp->connections() > 0; }));
    }

    void use_the_home() {
        for (int i = 0; i < USES; i++) {
            tal_system_sleep(uint32_t(day_.below(PAUSE_MS)));
            day_.one_of(roads()).take(day_);
            if (due_ && day_.below(USES) == 0) std::exchange(due_, nullptr)->begin(day_);
        }
        // Who taps again and again because nothing happens, still wants one opening at least.
        const std::string lock = day_.one_of(unlocks_.locks());
        for (size_t taps = day_.below(4); taps > 0; taps--) unlocks_.unlock(lock);
        unlocks_.lose_one();
        alarms_.break_in();
    }

    BEFORE_S note_before() {
        day_.pressed.clear();
        return {switches_of(day_),
                {radio_.state().resets, gateway_.pid()},
                {day_.second->radio.state().resets, day_.second->program.pid()}};
    }

    // What devices say is lost in a reset of the radio. Only a gateway that starts asks them,
    // and no door, which sleeps. A panel asks each lamp on Wi-Fi that it finds again.
    bool is_heard(const std::string& id, const BEFORE_S& before) {
        if (lamp_of(day_, id)) return true;
        if (tells_nothing(day_, id)) return false;
        const bool is_far = id == day_.far.light;
        const RUN_S& run = is_far ? before.far : before.near;
        const StandInRadio& radio = radio_of(day_, id);
        if (radio.state().resets == run.resets) return true;
        return (is_far ? day_.second->program : gateway_).pid() != run.pid &&
               radio.state(id)->kind != "door";
    }

    // As each does sooner or later.
    void say_again(const std::string& id) {
        (void)radio_of(day_, id).fault(R"({"device":")" + id + R"(","tell":true})");
    }

    // Also what was pressed twice: of that the gateway may have heard one alone.
    void expect_changes_to_be_known(const BEFORE_S& before) {
        for (const auto& [id, on] : switches_of(day_)) {
            if (on == before.switches.at(id) && !day_.pressed.contains(id)) continue;
            const bool heard = is_heard(id, before);
            if (!heard) say_again(id);
            std::string found;
            const auto is_known = [&] {
                // A command that was held up may still switch it.
                found = tells_nothing(day_, id) ? dissent_without_device(day_, id)
                                                : dissent(day_, {{id}, switches_of(day_)[id]});
                return found.empty();
            };
            ASSERT_TRUE(eventually(is_known)) << "changed in the trouble, " << found;
            (heard ? heard_ : unheard_)++;
        }
    }

    void expect_to_work(const ROAD_S& road) {
        unlocks_.look_at_all();
        std::string found;
        for (int i = 0; i < TRIES; i++, day_.repeats++) {
            const WISH_S wish = road.take(day_);
            const bool is_done = soon([&] { return (found = dissent(day_, wish)).empty(); });
            wishes_.note(wish, is_done);
            if (is_done) return;
            std::cout << "  again " << road.name << ", " << found << std::endl;
        }
        FAIL() << road.name << ", " << found;
    }

    void expect_locks_to_obey() {
        unlocks_.roads_are_clear();
        const std::string lock = day_.one_of(unlocks_.quick_locks());
        ASSERT_NO_FATAL_FAILURE(expect_to_open(lock));
        if (!unlocks_.awaits(lock)) expect_no_lie_of(lock);
    }

    void expect_to_open(const std::string& lock) {
        for (int i = 0; i < TRIES; i++, day_.repeats++) {
            while (cloud_.wait_report(lock, 21, 0)) {
            }
            unlocks_.unlock(lock);
            if (soon([&] { return unlocks_.has_opened(lock); })) {
                ASSERT_TRUE(cloud_.wait_report(lock, 21, HOME_WAIT_MS)) << lock << " tells nothing";
                return;
            }
            std::cout << "  again to " << lock << std::endl;
        }
        FAIL() << lock << " doesn't open";
    }

    // One without power opens for nobody, and the app doesn't hear that it has.
    void expect_no_lie_of(const std::string& lock) {
        StandInRadio& radio = radio_of(day_, lock);
        ASSERT_EQ(radio.power(lock, false), 0);
        unlocks_.unlock(lock);
        ASSERT_NO_FATAL_FAILURE(expect_to_work(roads()[1]));  // a later command has come through
        EXPECT_FALSE(cloud_.wait_report(lock, 21, 0)) << lock << " is told open without power";
        ASSERT_EQ(radio.power(lock, true), 0);
    }

    // Nothing goes back by itself, and in the end nobody has another value.
    void expect_to_stay_so() {
        constexpr uint32_t MINUTE_MS = 60'000;
        tal_system_sleep(MINUTE_MS);
        wishes_.expect_kept();
        std::string found;
        EXPECT_TRUE(eventually([&] { return (found = find_other_value(day_)).empty(); })) << found;
        EXPECT_TRUE(eventually([&] { return (found = find_other_member(day_)).empty(); })) << found;
        alarms_.expect_silence();
        unlocks_.look_at_all();
    }

    void expect_all_to_work() {
        wishes_.clear();
        for (const ROAD_S& road : roads()) ASSERT_NO_FATAL_FAILURE(expect_to_work(road));
        ASSERT_NO_FATAL_FAILURE(wishes_.set_a_number());
        ASSERT_NO_FATAL_FAILURE(wishes_.switch_by_hand_after_all());
        wishes_.go_through_a_door();
        wishes_.change_the_weather();
        ASSERT_NO_FATAL_FAILURE(expect_air_conditioner_to_obey(day_));
        ASSERT_NO_FATAL_FAILURE(expect_garden_to_be_watered(day_));
        ASSERT_NO_FATAL_FAILURE(expect_locks_to_obey());
        ASSERT_NO_FATAL_FAILURE(alarms_.expect_to_guard());
        expect_to_stay_so();
    }

    const std::string quiet_ = R"({"log_level":)" + setting("BAD_DAY_LOG_LEVEL", "2") + '}';
    DAY_S day_{home_};
    Wishes wishes_{day_};
    Alarms alarms_{day_};
    const CHANGE_S* due_ = nullptr;  // in the present trouble
    Unlocks unlocks_{day_};
    int heard_ = 0, unheard_ = 0;  // values that have changed in troubles
    Usage usage_{is_sanitized()};
};

TEST_F(BadDay, TheHomeComesToRestAfterEachTrouble) {
    const int rounds = std::stoi(setting("BAD_DAY_ROUNDS", "3"));
    Deck<TROUBLE_S> trouble_deck(troubles(), "BAD_DAY_TROUBLE", day_.dice);
    Deck<CHANGE_S> change_deck(changes(), "BAD_DAY_CHANGE", day_.dice);
    ASSERT_FALSE(trouble_deck.empty() || change_deck.empty());

    ASSERT_NO_FATAL_FAILURE(come_to_rest());
    ASSERT_NO_FATAL_FAILURE(expect_all_to_work());
    const std::string in_the_morning = identity();
    usage_.expect_no_errors();
    usage_.remember();

    for (int round = 0; round < rounds && !HasFailure(); round++) {
        const TROUBLE_S& trouble = trouble_deck.draw();
        const CHANGE_S& change = change_deck.draw();
        const std::string title = std::string(trouble.name) + ", and " + change.name;
        std::cout << "round " << round + 1 << ": " << title << std::endl;
        day_.journal.add("# " + title);
        due_ = &change;
        ASSERT_NO_FATAL_FAILURE(alarms_.leave_the_house());
        const BEFORE_S before = note_before();
        ASSERT_NO_FATAL_FAILURE(water_garden(day_));
        ASSERT_TRUE(trouble.run(day_, [&] { use_the_home(); }));
        ASSERT_NO_FATAL_FAILURE(come_to_rest());
        ASSERT_NO_FATAL_FAILURE(expect_changes_to_be_known(before));
        ASSERT_NO_FATAL_FAILURE(expect_valve_to_be_shut(day_, gateway_.pid() != before.near.pid));
        ASSERT_EQ(change.finish(day_), "") << change.name;
        ASSERT_NO_FATAL_FAILURE(expect_all_to_work());
        EXPECT_EQ(difference(in_the_morning, identity()), "");
        usage_.expect_same();
    }
    std::cout << usage_.summary() << day_.repeats << " commands were repeated\n"
              << heard_ << " values that changed in a trouble are known to all, " << unheard_
              << " more may not have been heard\n"
              << unlocks_.summary() << '\n';
}

}  // namespace
