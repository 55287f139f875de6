// From a phone's command to its report, with the program `master`: beside the same
// command through the cloud, and with the gateway full of phones.
#include <deque>

#include "bench/round_trips.h"
#include "tests/eventually.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_phone.h"

namespace {

constexpr int OTHER_PHONES = 31;

// With a gateway that has just started, and so may report often.
TIMES_S measure_phone(Home& home, const char* what, int others) {
    if (!home.power_cut()) bench_fail("the gateway does not come back");
    std::deque<StandInPhone> phones;
    for (int i = 0; i <= others; i++) {
        StandInPhone& phone = phones.emplace_back(LAN_NAMESPACE);
        if (!eventually([&] { return phone.connect(GATEWAY_IP, home.cloud.local_key()) == 0; }))
            bench_fail("no connection");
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
        bench_fail("no home");

    const TIMES_S cloud = measure("through the cloud", [&](const std::string& value) {
        return home.cloud.set("gw", 2, value) == 0 && home.cloud.wait_report("gw", 2);
    });
    const TIMES_S alone = measure_phone(home, "a phone alone", 0);
    const TIMES_S crowd = measure_phone(home, "with 31 more, one of them deaf", OTHER_PHONES);
    compare("phone / cloud", alone, cloud);
    compare("with 31 more / alone", crowd, alone);
}
