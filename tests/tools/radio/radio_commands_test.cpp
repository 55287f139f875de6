/*
 * Types command lines at a radio on a stopped clock and checks the status and text that come back,
 * then what the devices hold. Each line runs on a thread of its own while the test's thread moves
 * the clock. The first test plays a host that opens the network through `app_.permit`; the second
 * connects no host, so its devices stay looking.
 */
#include "tools/radio/radio_commands.h"

#include <gmock/gmock.h>

#include <future>
#include <sstream>

#include "small_host.h"

using testing::HasSubstr;

namespace {

class RadioPrompt : public Radio {
protected:
    // Its status, a blank, and what it printed.
    std::string type(const std::string& line) {
        // A command may wait for the stopped clock, so it cannot run on the thread that has to
        // move it.
        auto typed = std::async(std::launch::async, [&] {
            std::ostringstream out;
            // The commands are made anew for each line, so a change to `app_` counts from the next
            // line on.
            const int status = command_run_line({radio_commands(radio_, app_)}, line, out, out);
            return std::to_string(status) + ' ' + out.str();
        });
        clock_pass_until(
            [&] { return typed.wait_for(std::chrono::seconds(0)) == std::future_status::ready; },
            200);
        return typed.get();
    }

    RADIO_APP_S app_;
};

}  // namespace

TEST_F(RadioPrompt, PairsWhenTheNetworkIsOpenedAndSaysWhenItIsNot) {
    connect();
    form();
    EXPECT_THAT(type("pair light"), HasSubstr("1 nobody opens the network"));
    int permits = 0;
    app_.permit = [&] {
        // Opening at the second call proves that the command asks again while it waits.
        if (++permits == 2) open();
    };
    EXPECT_EQ(type("pair switch 2"),
              "0 a002000000000002  switch1        joined, off, off\n"
              "a003000000000003  switch2        joined, off, off\n");
    EXPECT_TRUE(radio_.state("light1")->joined);
    EXPECT_THAT(type("pair door"), HasSubstr("has not taken all"));  // nobody enrols it
}

TEST_F(RadioPrompt, ActsOnDevicesAndSaysWhatIsWrong) {
    // The ids run from a001 to a005 in this order, so a002 is the thermometer and a00 fits all
    // five.
    for (const char* kind : {"switch", "thermometer", "plug", "door", "smoke"}) radio_.pair(kind);
    // The cases share their devices and depend on their order: the second press of smoke1 undoes
    // the first.
    const struct {
        const char *line, *says;
    } cases[] = {
        {"press switch1 2", "0 a001000000000001  switch1        looking, off, on\n"},
        {"sense a002 temperature -5.5", "-5.5 °C, 45 % humidity, 100 % battery"},
        {"sense a002 battery 80", "80 % battery"},
        {"sense plug1 power 60", "off, 60 W"},
        {"press door1", "looking, open"},
        {"press smoke1", "looking, alarm"},
        {"press smoke1", "looking, quiet"},
        {"unplug plug1", "unplugged"},
        {"replug plug1", "looking"},
        {"leave plug1", "not joined"},
        {"rejoin plug1", "looking"},
        {"kinds", "TS0203, on a battery"},
        {"pair toaster", "2 no kind"},
        {"pair light 0", "2 COUNT"},
        {"press a00", "2 \"a00\" is not one device"},
        {"press thermometer1", "2 thermometer1 has nothing to press"},
        {"sense switch1 power 1", "2 switch1 senses no \"power\""},
        {"sense a002 humidity 101", "2 humidity takes 0 to 100"},
        {"sense a002 humidity 5x", "2 humidity takes"},
        {R"(fault {"spoyl":1})", "2 a fault is"},
        {R"(fault {"silent":true})", "2 \"device\" must name"},
    };
    for (const auto& c : cases) EXPECT_THAT(type(c.line), HasSubstr(c.says)) << c.line;
    // -5.5 °C is -550 hundredths, or 0xFDDA, low byte first.
    EXPECT_EQ(radio_.get("thermometer1", {0x0402, 0x0000}), bin("DAFD"));
    // The battery counts in half percents: 80 % is 160, or A0.
    EXPECT_EQ(radio_.get("thermometer1", {0x0001, 0x0021}), bin("A0"));
}
