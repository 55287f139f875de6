// A bad day in a large home. It lasts longer, and goes otherwise, with
//
//     BAD_DAY_ROUNDS=300 BAD_DAY_SEED=7 build/release/tests/home/bad_day/bad_day_test
//
// BAD_DAY_TROUBLE takes only the troubles with that text in their name.
// BAD_DAY_BUILD=build/asan takes the two programs from a build with a sanitizer (its
// targets `fast_master` and `fast_kembr`), at half the pace. A report fails the day.
#include <set>

#include "runtime/tal_os.h"
#include "tests/home/bad_day/agreement.h"
#include "tests/home/bad_day/alarms.h"
#include "tests/home/bad_day/day.h"
#include "tests/home/bad_day/habits.h"
#include "tests/home/bad_day/unlocks.h"
#include "tests/home/home_fixture.h"

namespace {

using namespace std::chrono_literals;

constexpr int USES = 8;            // of the home, in a trouble
constexpr size_t PAUSE_MS = 8000;  // between two of them at most
constexpr int TRIES = 4;           // an overloaded machine can cost a program a connection
constexpr auto PATIENCE = 15s;

struct SETTING_S {
    const char* kind;
    int dp;
    int least, most;
};
constexpr SETTING_S SETTINGS[] = {
    {"curtain", 2, 0, 100}, {"curtain", 5, 0, 100}, {"thermostat", 2, 5, 35}};

// What comes and goes in a program at rest.
constexpr long SPARE_THREADS = 4, SPARE_DESCRIPTORS = 4, SPARE_KB = 4096;

std::string setting(const char* name, const char* otherwise) {
    const char* text = std::getenv(name);
    return text ? text : otherwise;
}

// Then the programs are slower, and their memory tells nothing.
bool is_sanitized() {
    return std::getenv("BAD_DAY_BUILD");
}

std::vector<std::string> command_of(const std::string& name) {
    return {is_sanitized() ? setting("BAD_DAY_BUILD", "") + "/tests/home/" + name : program(name)};
}

// Then any time-out may pass on the fast clock, and its error tells nothing of the programs.
bool is_overloaded() {
    double load = 0;
    return getloadavg(&load, 1) != 1 || load > std::thread::hardware_concurrency();
}

bool soon(const std::function<bool()>& ready) {
    const auto until = std::chrono::steady_clock::now() + PATIENCE;
    while (!ready()) {
        if (std::chrono::steady_clock::now() > until) return false;
        std::this_thread::sleep_for(20ms);
    }
    return true;
}

class BadDay : public HomeTest {
protected:
    struct WATCHED_S {
        const char* name;
        Program& program;
        USAGE_S first = {};
        long most_kb = 0;
        size_t log_bytes = 0, most_logged = 0;  // up to the last round, and in one
    };

    struct RUN_S {
        int resets;  // of its radio
        pid_t pid;
    };

    struct BEFORE_S {  // a trouble
        SWITCHES switches;
        RUN_S near, far;  // the two gateways
        int lamp_connections;
    };

    void SetUp() override {
        const int rate = is_sanitized() ? CLOCK_FAST / 2 : CLOCK_FAST;
        ASSERT_TRUE(mount_small_disks() && open(rate, {}, HOME_BRIDGED));
        day_.dice.seed(std::stoul(setting("BAD_DAY_SEED", "1")));
        ASSERT_TRUE(home_.configure(quiet_) && gateway_.start(command_of("fast_master"), true) &&
                    join());
        ASSERT_TRUE(
            furnish(day_, quiet_, command_of("fast_master")[0], command_of("fast_kembr")[0]) &&
            alarms_.begin());
        give_habits(day_);
        watched_.push_back({"gateway", gateway_});
        watched_.push_back({"second gateway", day_.second->program});
        watched_.push_back({"panel", day_.panel->program});
        watched_.push_back({"kitchen's panel", day_.kitchen->machine.program});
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
        ASSERT_TRUE(eventually([&] { return day_.lamp->connections() == 1; }));
    }

    void use_the_home() {
        for (int i = 0; i < USES; i++) {
            tal_system_sleep(uint32_t(day_.below(PAUSE_MS)));
            day_.one_of(roads()).take(day_);
        }
        // Who taps again and again because nothing happens, still wants one opening at least.
        const std::string lock = day_.one_of(unlocks_.locks());
        for (size_t taps = day_.below(4); taps > 0; taps--) unlocks_.unlock(lock);
    }

    BEFORE_S note_before() {
        return {switches_of(day_),
                {radio_.state().resets, gateway_.pid()},
                {day_.second->radio.state().resets, day_.second->program.pid()},
                day_.lamp->accepted()};
    }

    // What devices say is lost in a reset of the radio. Only a gateway that starts asks them,
    // and no door, which sleeps. What the panel has missed of the lamp it takes from the cloud,
    // and our lamp tells the cloud nothing.
    bool is_heard(const std::string& id, const BEFORE_S& before) {
        if (id == day_.lamp->device().id) return day_.lamp->accepted() == before.lamp_connections;
        const bool is_far = id == day_.far.light;
        const RUN_S& run = is_far ? before.far : before.near;
        const StandInRadio& radio = radio_of(day_, id);
        if (radio.state().resets == run.resets) return true;
        return (is_far ? day_.second->program : gateway_).pid() != run.pid &&
               radio.state(id)->kind != "door";
    }

    // As each does sooner or later.
    void say_again(const std::string& id) {
        if (id == day_.lamp->device().id) return;
        StandInRadio& radio = radio_of(day_, id);
        if (radio.state(id)->kind == "door")
            (void)radio.fault(R"({"device":")" + id + R"(","tell":true})");
        else
            for (int i = 0; i < 2; i++) (void)radio.press(id);
    }

    void expect_changes_to_be_known(const BEFORE_S& before) {
        for (const auto& [id, on] : switches_of(day_)) {
            if (on == before.switches.at(id)) continue;
            std::string found;
            const auto is_known = [&] {
                // A command that was held up may still switch it.
                found = is_heard(id, before) ? dissent(day_, {{id}, switches_of(day_)[id]})
                                             : dissent_without_device(day_, id);
                return found.empty();
            };
            ASSERT_TRUE(eventually(is_known)) << "changed in the trouble, " << found;
            if (!is_heard(id, before)) say_again(id);
            (is_heard(id, before) ? heard_ : unheard_)++;
        }
    }

    void expect_to_work(const ROAD_S& road) {
        std::string found;
        for (int i = 0; i < TRIES; i++, day_.repeats++) {
            const WISH_S wish = road.take(day_);
            for (const std::string& id : wish.devices)
                wanted_[{id, 1}] = wish.on ? "true" : "false";
            if (soon([&] { return (found = dissent(day_, wish)).empty(); })) return;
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

    void expect_same_usage(WATCHED_S& one) {
        USAGE_S now;
        const auto is_back = [&] {
            now = usage_of(one.program);
            return now.threads <= one.first.threads + SPARE_THREADS &&
                   now.descriptors <= one.first.descriptors + SPARE_DESCRIPTORS &&
                   (is_sanitized() || now.resident_kb <= one.first.resident_kb + SPARE_KB);
        };
        EXPECT_TRUE(eventually(is_back)) << text_of(one, now);
        one.most_kb = std::max(one.most_kb, now.resident_kb);

        const size_t bytes = one.program.log().size();
        const size_t logged = bytes - std::exchange(one.log_bytes, bytes);
        one.most_logged = std::max(one.most_logged, logged);
        std::cout << one.name << " logged " << logged << std::endl;
    }

    static std::string text_of(const WATCHED_S& one, const USAGE_S& now) {
        std::ostringstream text;
        text << one.name << ", at first and now: " << one.first.threads << " and " << now.threads
             << " threads, " << one.first.descriptors << " and " << now.descriptors
             << " descriptors, " << one.first.resident_kb << " and " << now.resident_kb
             << " kB (at most " << one.most_kb << ')';
        return text.str();
    }

    // While nothing has gone wrong.
    static void expect_no_errors(const WATCHED_S& one) {
        // The colour lamps are another maker's: the cloud has no product for them, and the
        // gateway no use for all that they report.
        const auto is_of_a_stranger =
            testing::ContainsRegex("PRODUCT_NOT_EXIST|Http get pid fail|support cluster id: 0x8");
        // On a busy machine a new device reports before the cloud has bound it, and a job
        // outlasts its time on the fast clock.
        const auto is_of_slowness = testing::ContainsRegex(
            "dev_cntl null|json_cycle op_ret:-6|run too long|thread_dump.cpp.* no init");
        // A panel asks for values before it is connected.
        const auto is_of_the_start =
            testing::ContainsRegex("__lpc_pro_send err:-14|type:64 err -14");
        const bool may_be_late = is_overloaded();
        std::istringstream log(one.program.log());
        for (std::string line; std::getline(log, line);) {
            const testing::Matcher<std::string> is_normal =
                testing::AnyOf(is_of_a_stranger, is_of_slowness, is_of_the_start);
            if (line.find("RORI E]") == line.npos || is_normal.Matches(line)) continue;
            if (may_be_late)
                std::cout << "overloaded, " << one.name << ": " << line << '\n';
            else
                ADD_FAILURE() << one.name << ": " << line;
        }
    }

    // A number that somebody wants of a curtain or a thermostat.
    void set_something() {
        const auto& [kind, dp, least, most] = day_.one_of(SETTINGS);
        std::vector<std::string> ids;
        for (const RADIO_DEVICE_STATE_S& device : radio_.state().devices)
            if (device.kind == kind && device.id != day_.large.others["curtain"][0])
                ids.push_back(device.id);  // a scene has the first curtain
        const std::string id = day_.one_of(ids);
        const std::string value = std::to_string(least + int(day_.below(size_t(most - least))));
        wanted_[{id, dp}] = value;
        day_.journal.add("set " + id + ' ' + std::to_string(dp) + ' ' + value);
        ASSERT_TRUE(eventually([&] {
            if (value_at_device(day_, id, dp) == value) return true;
            (void)cloud_.set(id, dp, value);
            return soon([&] { return value_at_device(day_, id, dp) == value; });
        })) << id
            << " doesn't go to " << value;
    }

    // Nothing goes back by itself, and in the end nobody has another value.
    void expect_to_stay_so() {
        constexpr uint32_t MINUTE_MS = 60'000;
        tal_system_sleep(MINUTE_MS);
        for (const auto& [what, value] : wanted_)
            if (const std::string now = value_at_device(day_, what.first, what.second);
                !now.empty() && now != value)
                ADD_FAILURE() << what.first << " was to have " << value << " in DP " << what.second
                              << ", and has " << now << " a minute later";
        std::string found;
        EXPECT_TRUE(eventually([&] { return (found = find_other_value(day_)).empty(); })) << found;
        EXPECT_TRUE(eventually([&] { return (found = find_other_member(day_)).empty(); })) << found;
        alarms_.expect_silence();
        unlocks_.look_at_all();
    }

    void expect_all_to_work() {
        wanted_.clear();
        for (const ROAD_S& road : roads()) ASSERT_NO_FATAL_FAILURE(expect_to_work(road));
        ASSERT_NO_FATAL_FAILURE(set_something());
        ASSERT_NO_FATAL_FAILURE(expect_locks_to_obey());
        ASSERT_NO_FATAL_FAILURE(alarms_.expect_to_guard());
        expect_to_stay_so();
    }

    const std::string quiet_ = R"({"log_level":)" + setting("BAD_DAY_LOG_LEVEL", "2") + '}';
    DAY_S day_{home_};
    std::map<std::pair<std::string, int>, std::string> wanted_;  // by device and DP, this round
    Alarms alarms_{day_};
    Unlocks unlocks_{day_};
    int heard_ = 0, unheard_ = 0;  // values that have changed in troubles
    std::vector<WATCHED_S> watched_;
};

TEST_F(BadDay, TheHomeComesToRestAfterEachTrouble) {
    const int rounds = std::stoi(setting("BAD_DAY_ROUNDS", "4"));
    std::vector<TROUBLE_S> deck;
    for (const TROUBLE_S& trouble : troubles())
        if (std::string(trouble.name).find(setting("BAD_DAY_TROUBLE", "")) != std::string::npos)
            deck.push_back(trouble);
    ASSERT_FALSE(deck.empty());

    ASSERT_NO_FATAL_FAILURE(come_to_rest());
    ASSERT_NO_FATAL_FAILURE(expect_all_to_work());
    const std::string in_the_morning = identity();
    for (WATCHED_S& one : watched_) {
        expect_no_errors(one);
        one.first = usage_of(one.program);
        one.log_bytes = one.program.log().size();
    }

    for (int round = 0; round < rounds && !HasFailure(); round++) {
        if (round % deck.size() == 0) std::ranges::shuffle(deck, day_.dice);
        const TROUBLE_S& trouble = deck[round % deck.size()];
        std::cout << "round " << round + 1 << ": " << trouble.name << std::endl;
        day_.journal.add(std::string("# ") + trouble.name);
        ASSERT_NO_FATAL_FAILURE(alarms_.leave_the_house());
        const BEFORE_S before = note_before();
        ASSERT_TRUE(trouble.run(day_, [&] { use_the_home(); }));
        ASSERT_NO_FATAL_FAILURE(come_to_rest());
        ASSERT_NO_FATAL_FAILURE(expect_changes_to_be_known(before));
        ASSERT_NO_FATAL_FAILURE(expect_all_to_work());
        EXPECT_EQ(identity(), in_the_morning);
        for (WATCHED_S& one : watched_) expect_same_usage(one);
    }
    for (const WATCHED_S& one : watched_) std::cout << text_of(one, usage_of(one.program)) << '\n';
    std::cout << day_.repeats << " commands were repeated\n"
              << heard_ << " values that changed in a trouble are known to all, " << unheard_
              << " more may not have been heard\n"
              << unlocks_.summary() << '\n';
}

}  // namespace
