// From a phone's command to its report, with the program `master`: beside the same
// command through the cloud, and with the gateway full of phones.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <deque>
#include <vector>

#include "tests/eventually.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_phone.h"

namespace {

// A data point may report 200 times a minute, so each series has a gateway that has just started.
constexpr int ROUNDS = 180;
constexpr int OTHER_PHONES = 31;

struct TIMES_S {
    double median_ms = 0;
    double p99_ms = 0;
};

[[noreturn]] void fail(const char* why) {
    std::fprintf(stderr, "%s\n", why);
    std::exit(1);
}

TIMES_S measure(const char* what, const std::function<bool(const std::string& value)>& command) {
    using namespace std::chrono;
    std::vector<double> times;
    for (int i = 0; i < ROUNDS; i++) {
        const auto begin = steady_clock::now();
        if (!command(std::to_string(i % 100))) fail("no report");
        times.push_back(duration<double, std::milli>(steady_clock::now() - begin).count());
        std::this_thread::sleep_for(milliseconds(5));  // what the last one caused has ended
    }
    std::ranges::sort(times);
    const TIMES_S found = {times[ROUNDS / 2], times[ROUNDS * 99 / 100]};
    std::printf("%-34s median %7.3f ms, 99%% %7.3f ms\n", what, found.median_ms, found.p99_ms);
    return found;
}

void compare(const char* what, const TIMES_S& a, const TIMES_S& b) {
    std::printf("%-34s median %7.2f,    99%% %7.2f\n", what, a.median_ms / b.median_ms,
                a.p99_ms / b.p99_ms);
}

TIMES_S measure_phone(Home& home, const char* what, int others) {
    if (!home.power_cut()) fail("the gateway does not come back");
    std::deque<StandInPhone> phones;
    for (int i = 0; i <= others; i++) {
        StandInPhone& phone = phones.emplace_back(LAN_NAMESPACE);
        if (!eventually([&] { return phone.connect(GATEWAY_IP, home.cloud.local_key()) == 0; }))
            fail("no connection");
    }
    if (others > 0) phones.front().stop_reading();
    StandInPhone& phone = phones.back();  // it gets each report last
    return measure(what, [&](const std::string& value) {
        return phone.set("", 2, value).word == 0 && phone.wait_report("", 2);
    });
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home) || !home.configure(R"({"log_level":2})") ||
        !home.gateway.start({MASTER}) || !join_home(home) || !gateway_obeys(home, 1))
        fail("no home");

    const TIMES_S cloud = measure("through the cloud", [&](const std::string& value) {
        return home.cloud.set("gw", 2, value) == 0 && home.cloud.wait_report("gw", 2);
    });
    const TIMES_S alone = measure_phone(home, "a phone alone", 0);
    const TIMES_S crowd = measure_phone(home, "with 31 more, one of them deaf", OTHER_PHONES);
    compare("phone / cloud", alone, cloud);
    compare("with 31 more / alone", crowd, alone);
}
