// The program `master` against the stand-in cloud, in a root and a network of
// its own.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>
#include <thread>

#include "tools/cloud/stand_in_cloud.h"

namespace {

constexpr char LOG[] = "/tmp/master.log";
constexpr char UUID[] = "rori0123456789ab";
constexpr char AUTH_KEY[] = "0123456789abcdef0123456789abcdef";
constexpr char PID[] = "homegateway00001";

bool soon(const std::function<bool()>& holds, int seconds = 20) {
    using std::chrono::steady_clock;
    const auto end = steady_clock::now() + std::chrono::seconds(seconds);
    while (!holds()) {
        if (steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

std::string log_text() {
    std::ifstream in(LOG);
    return {std::istreambuf_iterator<char>(in), {}};
}

class Master : public testing::Test {
protected:
    void SetUp() override { begin({}); }
    void TearDown() override {
        end();
        if (HasFailure()) std::fputs(log_text().c_str(), stderr);
    }

    void begin(CLOUD_OPTIONS_S options) {
        options.tell = [](std::string_view line) {
            std::ofstream(LOG, std::ios::app) << "cloud: " << line << std::endl;
        };
        ASSERT_EQ(cloud_.start("/tmp/cloud", options), 0);
        ASSERT_EQ(cloud_.add(UUID, AUTH_KEY, PID), 0);
        std::ofstream("/appconfigs/config_nbx.json")
            << R"({"storage_path":"/customer/nbx/","uuid":")" << UUID << R"(","authkey":")"
            << AUTH_KEY << R"(","pid":")" << PID << R"(","rori":{"cloud":)" << cloud_.config()
            << "}}";
        start();
    }

    void start() {
        posix_spawn_file_actions_t output;
        posix_spawn_file_actions_init(&output);
        posix_spawn_file_actions_addopen(&output, STDOUT_FILENO, LOG, O_WRONLY | O_CREAT | O_APPEND,
                                         0600);
        posix_spawn_file_actions_adddup2(&output, STDOUT_FILENO, STDERR_FILENO);
        char* const argv[] = {const_cast<char*>(MASTER), nullptr};
        EXPECT_EQ(posix_spawn(&master_, MASTER, &output, nullptr, argv, environ), 0);
        posix_spawn_file_actions_destroy(&output);
    }
    void end() {
        if (master_ <= 0) return;
        kill(master_, SIGKILL);
        waitpid(master_, nullptr, 0);
        master_ = 0;
    }
    // It wants to be started again.
    bool ends_by_itself() {
        int status = -1;
        if (!soon([&] { return waitpid(master_, &status, WNOHANG) == master_; })) return false;
        master_ = 0;
        return status == 0;
    }
    void join() {
        ASSERT_EQ(cloud_.bind(), 0);
        ASSERT_TRUE(cloud_.wait_session());
    }
    // Whether the value comes back. A gateway that has just started doesn't hear
    // the first commands.
    bool obeys(int value) {
        return soon([&] {
            return cloud_.set("gw", 2, std::to_string(value)) == 0 &&
                   cJSON_GetNumberValue(cloud_.wait_report("gw", 2, 500).get()) == value;
        });
    }

    StandInCloud cloud_;
    pid_t master_ = 0;
};

TEST_F(Master, LivesInOneHomeAfterTheOther) {
    ASSERT_NO_FATAL_FAILURE(join());
    EXPECT_TRUE(obeys(20));

    ASSERT_EQ(cloud_.send("gw", 11, "{}"), 0);  // the phone removes it
    ASSERT_TRUE(ends_by_itself());
    ASSERT_EQ(cloud_.remove(), 0);
    start();
    ASSERT_NO_FATAL_FAILURE(join());
    EXPECT_TRUE(obeys(21));
}

TEST_F(Master, StaysItselfWhenItIsKilledWhileItWrites) {
    ASSERT_NO_FATAL_FAILURE(join());
    for (int round = 0; round < 10; round++) {
        SCOPED_TRACE(round);
        // Each new summer time is written into the record with the gateway's keys.
        for (int i = 0; i < 50; i++) {
            const std::string period = std::to_string(1'900'000'000 + round * 50 + i);
            const std::string data = R"({"dstIntervals":[[)" + period + ',' + period + "]]}";
            ASSERT_EQ(cloud_.send("gw", 41, data), 0);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(round));
        end();
        start();
        ASSERT_TRUE(obeys(round));
    }
}

// A minute begins when the gateway has been told of its schedules, which it
// looks at every 15 s.
class MasterAlone : public Master {
protected:
    static constexpr int MINUTE_IN_S = 26;

    void SetUp() override {
        const time_t now = time(nullptr);
        options_.clock_s = static_cast<int>(60 - MINUTE_IN_S - now % 60);
        const time_t minute = now + options_.clock_s + MINUTE_IN_S;
        char text[8];
        strftime(text, sizeof(text), "%H:%M", localtime(&minute));
        due_ = text;
        begin(options_);
    }

    CLOUD_OPTIONS_S options_;
    std::string due_;
};

TEST_F(MasterAlone, KeepsItsSchedules) {
    ASSERT_EQ(cloud_.timers(R"([{"id":"t1","time":")" + due_ + R"(","loops":127,"dps":{"2":42}}])"),
              0);
    ASSERT_NO_FATAL_FAILURE(join());
    ASSERT_TRUE(cloud_.wait_request("rori.device.timer.get", 20'000));
    ASSERT_TRUE(soon([] { return log_text().find("timer save") != std::string::npos; }));
    cloud_.stop();
    EXPECT_EQ(log_text().find("exe timer"), std::string::npos);
    ASSERT_TRUE(soon([] { return log_text().find("exe timer") != std::string::npos; }, 40));
    ASSERT_EQ(cloud_.start("/tmp/cloud", options_), 0);
    EXPECT_EQ(cJSON_GetNumberValue(cloud_.wait_report("gw", 2, 30'000).get()), 42);
}

}  // namespace
