// The program `master` in a home of the stand-in cloud.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <thread>

#include "master/master_home.h"
#include "tests/eventually.h"
#include "tests/temp_dir.h"

namespace {

bool log_has(const std::string& text) {
    return file_text(MASTER_LOG).find(text) != std::string::npos;
}

class Master : public testing::Test {
protected:
    void TearDown() override {
        EXPECT_FALSE(log_has("Sanitizer: ")) << "in a build that looks for such faults";
        if (HasFailure()) std::fputs(file_text(MASTER_LOG).c_str(), stderr);
    }

    MasterHome home_;
    StandInCloud& cloud_ = home_.cloud;
};

TEST_F(Master, LivesInOneHomeAfterTheOther) {
    ASSERT_TRUE(home_.open());
    cloud_.spoil(1, CLOUD_SPOIL_E::CUT);  // the answer that makes it a member
    ASSERT_TRUE(home_.start() && home_.join());
    EXPECT_TRUE(home_.obeys(20));

    ASSERT_EQ(cloud_.send("gw", 11, "{}"), 0);  // the phone removes it
    ASSERT_TRUE(home_.ends_by_itself());
    ASSERT_EQ(cloud_.remove(), 0);
    ASSERT_TRUE(home_.start() && home_.join());
    EXPECT_TRUE(home_.obeys(21));
}

TEST_F(Master, StaysItselfWhenItIsKilledWhileItWrites) {
    ASSERT_TRUE(home_.open() && home_.start() && home_.join());
    for (int round = 0; round < 10; round++) {
        SCOPED_TRACE(round);
        // Each new summer time is written into the record with the gateway's keys.
        std::jthread writes([&](const std::stop_token& stop) {
            for (int i = 0; !stop.stop_requested(); i++) {
                const std::string period = std::to_string(1'900'000'000 + i);
                cloud_.send("gw", 41, R"({"dstIntervals":[[)" + period + ',' + period + "]]}");
            }
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(50 + round));
        home_.cut_power();
        writes = {};
        ASSERT_TRUE(home_.start());
        ASSERT_TRUE(home_.obeys(round));
    }
}

TEST_F(Master, KeepsItsSchedulesWithoutTheCloud) {
    // It looks at its schedules every 15 s: after the first look, which fetches
    // them, a minute is to begin.
    constexpr int MINUTE_IN_S = 26;
    const time_t now = time(nullptr);
    CLOUD_OPTIONS_S options;
    options.clock_s = static_cast<int>(60 - MINUTE_IN_S - now % 60);
    const time_t minute = now + options.clock_s + MINUTE_IN_S;
    char due[8];
    strftime(due, sizeof(due), "%H:%M", localtime(&minute));

    ASSERT_TRUE(home_.open(options));
    ASSERT_EQ(cloud_.timers(R"([{"id":"t1","time":")" + std::string(due) +
                            R"(","loops":127,"dps":{"2":42}}])"),
              0);
    ASSERT_TRUE(home_.start() && home_.join());
    ASSERT_TRUE(eventually([] { return log_has("timer save"); }));
    cloud_.stop();
    EXPECT_FALSE(log_has("exe timer"));
    ASSERT_TRUE(eventually([] { return log_has("exe timer"); }));
    ASSERT_EQ(cloud_.start("/tmp/cloud", options), 0);
    EXPECT_EQ(cJSON_GetNumberValue(cloud_.wait_report("gw", 2, 30'000).get()), 42);
}

}  // namespace
