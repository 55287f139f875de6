// From a panel's command to "dp-", through the broker, beside the cloud's own command: with an
// idle mirror, and while its sync waits for a slow cloud.
#include "bench/round_trips.h"
#include "tests/home/test_panel.h"

namespace {

constexpr int SHARE = ROUNDS / 5;  // all use one DP, and the panel sets it twice in a round
constexpr int SLOW_MS = 5000;

// The cloud's MQTT library naps for 100 ms after a pause, so a first command wakes it.
TIMES_S measure_panel(TestPanel& panel, const char* what, const std::string& id) {
    const auto round = [&](int value) {
        const TestPanel::ANSWER_S answer =
            panel.ask("mirror time " + id + " level 500 " + std::to_string(value));
        if (answer.status != 0) bench_fail("no report");
        return std::stod(answer.text) / 1000;
    };
    return measure_ms(what, round, SHARE);
}

TIMES_S measure_cloud(StandInCloud& cloud) {
    const auto round = [&](int value) {
        using namespace std::chrono;
        const auto begin = steady_clock::now();
        if (cloud.set("gw", 2, std::to_string(value)) != 0 || !cloud.wait_report("gw", 2))
            bench_fail("no report");
        return duration<double, std::milli>(steady_clock::now() - begin).count();
    };
    return measure_ms("the cloud's set", round, SHARE);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home, {}, HOME_BRIDGED) || !home.configure(R"({"log_level":2})") ||
        !home.gateway.start({program("fast_master")}) || !join_home(home))
        bench_fail("no home");
    const std::string gw = home.cloud.device_id();
    home.cloud.screen(home.cloud.home().devices.at(gw).pid, R"({"codes":{"2":"level"}})");
    Machine* machine = home.add_panel();
    if (!machine || !home.configure(R"({"log_level":2})", machine->path(PANEL_CONFIG)))
        bench_fail("no panel");
    TestPanel panel(*machine);
    if (!panel.start({"--no-lan"}) || !home.join(*machine) || !panel.hears("cc_sync 2"))
        bench_fail("no panel");

    const TIMES_S idle = measure_panel(panel, "the panel's command", gw);
    home.cloud.delay(SLOW_MS);
    if (!panel.does("mirror sync") || !panel.hears("cc_sync 1", 2)) bench_fail("no sync");
    const TIMES_S syncing = measure_panel(panel, "while a sync waits", gw);
    home.cloud.delay(0);
    const TIMES_S cloud = measure_cloud(home.cloud);
    compare("panel / cloud", idle, cloud);
    compare("during a sync / cloud", syncing, cloud);
}
