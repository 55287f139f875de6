// From a tap on a scene to the first frame at the gateway's radio, over the LAN, beside one
// command of the same panel: with 10 and with 200 scenes, and while their sync waits.
#include <iostream>

#include "bench/round_trips.h"
#include "runtime/uni_text.h"
#include "tests/home/test_panel.h"

namespace {

constexpr int TAPS = 24;
constexpr std::chrono::milliseconds PAUSE{200};  // the gateway keeps radio messages apart
// Longer than a measurement should last: the pauses of 24 taps alone take 24 * 200 = 4800 ms, so
// the sync is still waiting during the taps.
constexpr int SLOW_MS = 20'000;
constexpr uint16_t ON_OFF = 0x0006;

// Those with an even number switch the light on.
std::string scenes(int count, const std::string& light, const std::string& gw) {
    // The scenes differ only in id and value: s0 sends true, s1 false, s2 true. Those two are
    // enough for the taps.
    std::vector<std::string> all;
    for (int i = 0; i < count; ++i)
        all.push_back(
            R"({"id":"s)" + std::to_string(i) + R"(","name":"Scene","actions":[{"id":"a1",)" +
            R"("actionExecutor":"dpIssue","entityId":")" + light + R"(","parentDevId":")" + gw +
            R"(","executorProperty":{"1":)" + (i % 2 ? "false" : "true") + "}}]}");
    return '[' + uni_join(all, ',') + ']';
}

// The two commands take turns and must ask for opposite states, so that each round changes the
// light.
TIMES_S to_the_radio(Home& home, TestPanel& panel, const char* what,
                     const std::string (&commands)[2]) {
    const auto round = [&](int number) {
        using namespace std::chrono;
        // The pause lies before the clock starts and is not in the figure.
        std::this_thread::sleep_for(PAUSE);
        // A wait of 0 ms takes only frames that are already there. One left from an earlier round
        // would otherwise end this round at once.
        while (home.radio.wait_frame("a001", ON_OFF, 0)) {
        }
        const auto begin = steady_clock::now();
        panel.machine.program.type("bench " + commands[number % 2]);
        if (!home.radio.wait_frame("a001", ON_OFF)) bench_fail("no frame");
        return duration<double, std::milli>(steady_clock::now() - begin).count();
    };
    return measure_ms(what, round, TAPS);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home, {}, HOME_BRIDGED) || !home.configure(R"({"log_level":2})") ||
        !home.gateway.start({program("fast_master")}) || !join_home(home) ||
        command_run_line(home_commands(home), "pair light", std::cerr, std::cerr) != 0)
        bench_fail("no home");
    const std::string gw = home.cloud.device_id();
    const std::string light = home.cloud.screen_id("a001");
    Machine* machine = home.add_panel();
    if (!machine || !home.configure(R"({"log_level":2})", machine->path(PANEL_CONFIG)))
        bench_fail("no panel");
    TestPanel panel(*machine);
    if (!panel.start() || !home.join(*machine) || !panel.hears("lan device " + gw + " online"))
        bench_fail("no panel");

    // Makes the panel ask the cloud for its scenes again; the answer has to be set before this is
    // called.
    const auto sync = [&] {
        home.cloud.send("panel", 401, R"({"source":"ALL"})", R"({"type":"all"})");
    };
    const std::string taps[] = {"scene run s0", "scene run s1"};
    const std::string send = "mirror send " + light + " switch_led ";
    const TIMES_S command =
        to_the_radio(home, panel, "one command", {send + "true", send + "false"});
    // The smaller list comes first, so the last scene of the larger one, s199, is new to the
    // panel. Once its icon can be had, the new list has arrived.
    for (const int count : {10, 200}) {
        home.cloud.answer("thing.screen.linkage.rule.all", scenes(count, light, gw));
        sync();
        while (!panel.does("scene icon s" + std::to_string(count - 1)))
            std::this_thread::sleep_for(PAUSE);
        const std::string what = "one of " + std::to_string(count) + " scenes";
        compare("scene / command", to_the_radio(home, panel, what.c_str(), taps), command);
    }

    // Takes requests until a whole second brings none, so that the one awaited below belongs to
    // the sync that is to be slow.
    while (home.cloud.wait_request("thing.screen.linkage.rule.all", 1000)) {
    }
    // Set before the sync, as its request has to meet the slow cloud. The taps start only after
    // that request has been seen, while its answer is still held back.
    home.cloud.delay(SLOW_MS);
    sync();
    if (!home.cloud.wait_request("thing.screen.linkage.rule.all")) bench_fail("no sync");
    compare("scene / command", to_the_radio(home, panel, "while a sync waits", taps), command);
    home.cloud.delay(0);
}
