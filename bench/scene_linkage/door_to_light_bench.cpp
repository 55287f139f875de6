// From the door's frame to the light's frame at the radio, with the program `master` and
// no cloud: by a rule, and by a phone that does the same.

#include "bench/home_prompt.h"
#include "bench/round_trips.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_phone.h"

namespace {

// Each of the two rules runs every 1.2 s, and not for long enough to be held.
constexpr int PRESSES = 30;
constexpr std::chrono::milliseconds PAUSE{600};
constexpr uint16_t ON_OFF = 0x0006;

TIMES_S measure_door(Home& home, const char* what, const char* door,
                     const std::function<void(bool is_open)>& meanwhile) {
    const auto round = [&](int number) {
        using namespace std::chrono;
        std::this_thread::sleep_for(PAUSE);
        while (home.radio.wait_frame("light1", ON_OFF, 0)) {
        }
        const auto begin = steady_clock::now();
        home.radio.press(door);
        meanwhile(number % 2 == 0);
        if (!home.radio.wait_frame("light1", ON_OFF)) bench_fail("no frame");
        return duration<double, std::milli>(steady_clock::now() - begin).count();
    };
    return measure_ms(what, round, PRESSES);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home) || !home.configure(R"({"log_level":2})") ||
        !home.gateway.start({MASTER}) || !join_home(home))
        bench_fail("no home");
    for (const char* line :
         {"pair door", "pair door", "pair light",
          "rule add on when door1 1 == true then light1 1 true",
          "rule add off when door1 1 == false then light1 1 false", "wait 5", "cloud off"})
        type(home, line);

    StandInPhone phone(LAN_NAMESPACE);
    if (phone.connect(GATEWAY_IP, home.cloud.local_key()) != 0) bench_fail("no connection");
    const std::string door = home.cloud.device_id("door2");
    const std::string light = home.cloud.device_id("light1");
    const TIMES_S by_phone = measure_door(home, "by a phone", "door2", [&](bool is_open) {
        if (!phone.wait_report(door, 1)) bench_fail("no report");
        phone.set(light, 1, is_open ? "true" : "false");
    });
    const TIMES_S by_rule = measure_door(home, "by a rule", "door1", [](bool) {});
    compare("rule / phone", by_rule, by_phone);
}
