// From a panel's command to the report callback: to a gateway, beside a phone that does
// the same, and to a lamp, alone and among many.
//
// The clock runs fast, since a panel takes a minute to lead and connect; no timer lies
// on the way that is measured.
#include "bench/round_trips.h"
#include "tests/eventually.h"
#include "tests/home/test_panel.h"
#include "tests/test_clock.h"
#include "tools/phone/stand_in_phone.h"

namespace {

// Applied twice in main: through the environment for the programs it starts, and directly for this
// process.
constexpr int RATE = 5;
// Counts the lamp that is measured, so main adds only 49 more.
constexpr int LAMPS = 50;

// The time comes from the panel's own answer, divided by 1000 to give the milliseconds that
// measure_ms takes. The way of the console command to the panel and back is therefore not part of
// the figure.
TIMES_S measure_panel(TestPanel& panel, const char* what, const std::string& id) {
    if (!panel.hears("lan device " + id + " online") || !panel.does("lan watch " + id))
        bench_fail("no connection");
    // The value runs from 0 to 99 and starts again, so two successive rounds never send the same
    // one: round 99 sends 99, round 100 sends 0.
    return measure_ms(what, [&](int round) {
        const TestPanel::ANSWER_S answer =
            panel.ask("lan time " + id + R"( {"dps":{"2":)" + std::to_string(round % 100) + "}}");
        if (answer.status != 0) bench_fail("no report");
        return std::stod(answer.text) / 1000;
    });
}

TIMES_S measure_phone(Home& home) {
    StandInPhone phone(LAN_NAMESPACE);
    if (!eventually([&] { return phone.connect(GATEWAY_IP, home.cloud.local_key()) == 0; }))
        bench_fail("no connection");
    // Here the time is taken around the whole round, which succeeds only if the command is
    // accepted and its report arrives.
    return measure("a phone to the gateway", [&](const std::string& value) {
        return phone.set("", 2, value).word == 0 && phone.wait_report("", 2);
    });
}

StandInWifiDevice& add_lamp(Home& home) {
    StandInWifiDevice* lamp = home.add_lamp("3.5");
    if (!lamp) bench_fail("no lamp");
    return *lamp;
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    // Has to come before any program is started, since a child gets its environment at its start.
    setenv(CLOCK_RATE_VARIABLE, std::to_string(RATE).c_str(), 1);
    clock_set_rate(RATE);
    Home home;
    if (!open_new_home(home, {}, HOME_BRIDGED) || !home.configure(R"({"log_level":2})") ||
        !home.gateway.start({program("fast_master")}) || !join_home(home))
        bench_fail("no home");
    // Measured before the lamps and the panel are added, so the gateway serves this phone without
    // them. The phone is gone when the function returns.
    const TIMES_S phone = measure_phone(home);

    // The id is copied, as it is needed again after the other lamps have been added.
    const std::string lamp = add_lamp(home).device().id;
    Machine* machine = home.add_panel();
    if (!machine || !home.configure(R"({"log_level":2})", machine->path(PANEL_CONFIG)))
        bench_fail("no panel");
    TestPanel panel(*machine);
    if (!panel.start() || !home.join(*machine) || !panel.runs()) bench_fail("no panel");
    const TIMES_S gateway =
        measure_panel(panel, "the panel to the gateway", home.cloud.device_id());
    const TIMES_S alone = measure_panel(panel, "the panel to one lamp", lamp);

    for (int i = 1; i < LAMPS; i++) add_lamp(home);
    // All the lamps must be online before the crowd is timed, or their connecting would fall into
    // the measured rounds. Only then does the last one go deaf; the measured lamp is the first and
    // goes on reading.
    for (StandInWifiDevice& one : home.lamps)
        if (!panel.hears("lan device " + one.device().id + " online")) bench_fail("no connection");
    home.lamps.back().stop_reading();
    const TIMES_S crowd = measure_panel(panel, "among 50, one of them deaf", lamp);
    compare("panel / phone", gateway, phone);
    compare("among 50 / alone", crowd, alone);
}
