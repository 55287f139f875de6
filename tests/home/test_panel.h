// A test's side of the program `test_panel`, whose commands are in test_panel/.
//
//     TestPanel panel(*home_.add_panel());
//     ASSERT_TRUE(panel.start({"--no-lan"}) && home_.join(panel.machine) && panel.runs());
//     EXPECT_EQ(panel.ask("lan list").text, "...");
//     EXPECT_TRUE(panel.hears("lan device " + id + " online"));
#pragma once

#include <string>
#include <vector>

#include "tests/home/test_home.h"

class TestPanel final {
public:
    explicit TestPanel(Machine& on) : machine(on) {}

    bool start(std::vector<std::string> options = {});
    bool runs() const { return hears("services run"); }  // once it is in a home

    struct ANSWER_S {
        int status = -1;   // of the command; -1: no answer has come
        std::string text;  // all that it printed
    };
    ANSWER_S ask(const std::string& line);
    bool does(const std::string& line) { return ask(line).status == 0; }

    // Whether callbacks have printed a line that begins so, so many times since the start.
    bool hears(const std::string& text, int times = 1) const {
        return machine.program.wait_log("heard: " + text, times);
    }
    bool has_heard(const std::string& text, int times = 1) const {  // without waiting
        return machine.program.logged("heard: " + text, times);
    }

    Machine& machine;

private:
    int asked_ = 0;
};
