// From a lamp's frame to the frame of the one that mirrors it, with the program `master`
// and no cloud, beside a phone that does the same. Then another device's report behind
// one with 20 targets, with and without rules.

#include "bench/home_prompt.h"
#include "bench/round_trips.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_phone.h"

namespace {

using namespace std::chrono;

constexpr int PRESSES = 30;
constexpr uint16_t ON_OFF = 0x0006;
constexpr int LAMPS = 25;
constexpr int FIRST_TARGET = 6;
// 20 targets with 10 numbers each, as store_pair counts them.
constexpr int STORED_PAIRS = 200;

std::string lamp(int number) {
    return "light" + std::to_string(number);
}

// `round` ends when what is measured has come.
TIMES_S measure_presses(const char* what, milliseconds pause,
                        const std::function<bool(int)>& round) {
    // The pause comes before the clock starts, so it lets the last round settle without being in
    // the figure.
    const auto timed = [&](int number) {
        std::this_thread::sleep_for(pause);
        const auto begin = steady_clock::now();
        if (!round(number)) bench_fail("nothing came");
        return duration<double, std::milli>(steady_clock::now() - begin).count();
    };
    return measure_ms(what, timed, PRESSES);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home) || !home.configure(R"({"log_level":2})") ||
        !home.gateway.start({MASTER}) || !join_home(home))
        bench_fail("no home");
    type(home, "pair light " + std::to_string(LAMPS));
    type(home, "mirror add light1 1 light2 1 forward");
    type(home, "wait 40");
    StandInPhone phone(LAN_NAMESPACE);
    if (phone.connect(GATEWAY_IP, home.cloud.local_key()) != 0) bench_fail("no connection");
    const auto id = [&](int number) { return home.cloud.device_id(lamp(number)); };
    const std::string third = id(3), fourth = id(4);

    // Frames still waiting from an earlier round are taken out first, without waiting. Otherwise
    // an old one would end this round at once and the time would be far too short.
    const auto frame_after = [&](int to, const std::function<void()>& cause) {
        while (home.radio.wait_frame(lamp(to), ON_OFF, 0)) {
        }
        cause();
        return home.radio.wait_frame(lamp(to), ON_OFF).has_value();
    };
    const TIMES_S by_phone = measure_presses("by a phone", 600ms, [&](int round) {
        return frame_after(4, [&] {
            home.radio.press(lamp(3));
            // The value changes from round to round, so each set asks for a new state. If no
            // report comes, nothing is set, the wait for the frame fails and the run ends.
            if (phone.wait_report(third, 1)) phone.set(fourth, 1, round % 2 ? "false" : "true");
        });
    });
    const TIMES_S mirrored = measure_presses(
        "mirrored", 600ms, [&](int) { return frame_after(2, [&] { home.radio.press(lamp(1)); }); });
    compare("mirrored / phone", mirrored, by_phone);

    // The radio takes a while for 20 commands.
    const auto second_report = [&](int) {
        // light5 goes first, so the report of light3 has to come behind whatever light5 causes.
        // Until the pairs below are added, light5 mirrors to nobody.
        home.radio.press(lamp(5));
        home.radio.press(lamp(3));
        return phone.wait_report(third, 1) != nullptr;
    };
    // Has to be measured before light5 gets its targets, as it is what the later figure is
    // compared with.
    const TIMES_S alone = measure_presses("a report behind another", 600ms, second_report);
    for (int to = FIRST_TARGET; to <= LAMPS; to++)
        type(home, "mirror add light5 1 " + lamp(to) + " 1 forward");
    // The remainder picks the lamp and the quotient the number beside it: n = 0 gives light6 and
    // 2, n = 25 gives light11 and 3, n = 199 gives light25 and 11.
    const auto store_pair = [&](int n) {
        return home.cloud.mirror_add({lamp(FIRST_TARGET + n % 20), 2 + n / 20, lamp(4), 2});
    };
    // The first pass has to succeed. The saver then stores the same 200 again and ignores the
    // results.
    for (int n = 0; n < STORED_PAIRS; n++)
        if (store_pair(n) != 0) bench_fail("refused");
    // Declared after `home`, so at the end of main it is stopped and joined before `home` goes.
    const std::jthread saver([&](const std::stop_token& stop) {
        for (int n = 0; !stop.stop_requested(); n++) (void)store_pair(n % STORED_PAIRS);
    });
    const TIMES_S behind = measure_presses("behind 20 targets", 2500ms, second_report);
    compare("behind 20 targets / without", behind, alone);
}
