// The fixture of the tests that drive whole programs. A failure shows all logs.
//
//     TEST_F(Lights, ComeOn) {           // using Lights = HomeTest;
//         ASSERT_TRUE(open() && start() && join());
//         EXPECT_EQ(type("set gw 1 true").status, 0);
//         ASSERT_TRUE(home_.power_cut());
//     }
//
// One more program is a `Program` of the test's own.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <iostream>
#include <sstream>

#include "tests/eventually.h"
#include "tests/home/test_home.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

struct TYPED_S {
    int status;
    std::string text;  // all that it printed
};

class HomeTest : public testing::Test {
protected:
    // The peers, and the programs that start from now on, take this rate.
    bool open(int rate = CLOCK_FAST, const CLOUD_OPTIONS_S& options = {},
              HOME_FORM_E form = HOME_ALONE) {
        setenv(CLOCK_RATE_VARIABLE, std::to_string(rate).c_str(), 1);
        clock_set_rate(rate);
        return open_new_home(home_, options, form);
    }
    // As the gateway: `master`, or another home_program.
    bool start(const std::string& name = "fast_master") { return gateway_.start({program(name)}); }
    bool join() { return join_home(home_); }
    bool obeys(int value) { return gateway_obeys(home_, value); }

    // A line at the prompt.
    TYPED_S type(const std::string& line) {
        std::ostringstream out;
        const int status = command_run_line(home_commands(home_), line, out, out);
        home_log("prompt")("home> " + line + '\n' + out.str());
        return {status, out.str()};
    }

    void TearDown() override {
        constexpr size_t SHOWN_BYTES = 40'000;
        std::string logs;
        for (const auto& entry : std::filesystem::directory_iterator("/log")) {
            const std::string text = file_text(entry.path());
            // Of a sanitizer, where that of undefined behaviour doesn't give its name, or of a
            // thread that all share and that waits (tal_thread_waits).
            const size_t report =
                std::min({text.find("Sanitizer: "), text.find(": runtime error: "),
                          text.find(" is shared, but waits: ")});
            if (report != text.npos)
                ADD_FAILURE() << entry.path() << '\n'
                              << text.substr(text.rfind('\n', report) + 1, SHOWN_BYTES);
            logs += "--- " + entry.path().string() + '\n' +
                    text.substr(text.size() - std::min(text.size(), SHOWN_BYTES));
        }
        if (HasFailure()) std::cerr << logs;
    }

    Home home_;
    StandInCloud& cloud_ = home_.cloud;
    StandInRadio& radio_ = home_.radio;
    Program& gateway_ = home_.gateway;
};
