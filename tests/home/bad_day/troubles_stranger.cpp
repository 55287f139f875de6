// What a stranger on the LAN can do to the messages between two gateways: nothing.
#include <gtest/gtest.h>

#include "runtime/tal_os.h"
#include "tests/eventually.h"
#include "tests/home/bad_day/stranger.h"
#include "tests/home/bad_day/troubles.h"

namespace {

constexpr int BY_RULE = 500, BY_HAND = 7;
constexpr int TIMES = 3;
constexpr uint32_t UNDER_WAY_MS = 20'000;  // by then the rule's last action has arrived, too

// A rule between two gateways. The second one doesn't lead, so it gets the command over the LAN.
class Wire final {
public:
    explicit Wire(DAY_S& day) : day_(day) {
        const std::string master = day.home.cloud.home().clusters[""].master;
        if (master == day.home.cloud.device_id(to_)) std::swap(from_, to_);
    }

    bool says(const std::string& line) {
        day_.journal.add(line);
        return home_says(day_.home, line).has_value();
    }
    bool begin() {
        return says("rule add wire when " + from_ + " 1 == true then " + to_ + " 2 " +
                    std::to_string(BY_RULE));
    }
    bool end() { return says("rule remove wire"); }

    // A master that has just got the rule is yet to ask for the reports that it needs.
    bool rule_acts_soon() {
        constexpr int LOOKS = 100;
        return eventually([&] {
            if (!is_triggered()) return false;
            for (int i = 0; i < LOOKS && value() != BY_RULE; i++)
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            return value() == BY_RULE;
        });
    }
    bool rule_acts() {
        return is_triggered() && eventually([&] { return value() == BY_RULE; });
    }
    bool hand_acts() { return sets(to_, 2, std::to_string(BY_HAND)); }
    int value() {
        StandInCloud& cloud = day_.home.cloud;
        return std::atoi(cloud.home().devices[cloud.device_id(to_)].dps[2].c_str());
    }
    const std::string& end_point() const { return to_; }

private:
    bool is_triggered() { return sets(from_, 1, "false") && sets(from_, 1, "true"); }

    // Whoever obeys has told all that came before.
    bool sets(const std::string& name, int dp, const std::string& text) {
        StandInCloud& cloud = day_.home.cloud;
        while (cloud.wait_report(name, dp, 0)) {
        }
        return eventually([&] {
            return cloud.set(name, dp, text) == 0 &&
                   json_text(cloud.wait_report(name, dp, 500).get()) == text;
        });
    }

    DAY_S& day_;
    std::string from_ = "gw", to_ = "second";
};

}  // namespace

bool while_stranger_is_there(DAY_S& day, MEANWHILE meanwhile) {
    Stranger stranger;
    Wire wire(day);
    if (!stranger.hears_all()) return false;
    meanwhile();
    {
        Stranger quick;  // has heard little, and repeats it all before the session's key changes
        if (!quick.hears_all() || !wire.begin() || !wire.rule_acts_soon()) return false;
        tal_system_sleep(UNDER_WAY_MS);
        if (!wire.hand_acts()) return false;
        quick.repeat();  // in a quiet home, where no new command shows that the old ones are old
    }
    {
        const std::jthread mouth([&] { stranger.repeat(); });
        meanwhile();
    }
    const bool is_over = wire.says("set " + wire.end_point() + " 1 false");
    EXPECT_EQ(wire.value(), BY_HAND) << "an old command counts again, since a stranger repeats it";

    const std::string ip = wire.end_point() == "gw" ? GATEWAY_IP : day.second->place.ip;
    const bool has_passed = stranger.pass_for(ip, [&] {
        for (int i = 0; i < TIMES; i++)
            EXPECT_TRUE(wire.hand_acts() && wire.rule_acts())
                << "a stranger swallows what one gateway tells the other";
    });
    return is_over && has_passed && wire.end();
}
