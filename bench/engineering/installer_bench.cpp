// From the installer's command to its report, with the program `master`: also while
// another tool fetches the log, and beside a phone's command after the hand-over.

#include "bench/home_prompt.h"
#include "bench/round_trips.h"
#include "tests/eventually.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_installer.h"

namespace {

// With a gateway that has just started, and so may report often.
TIMES_S measure_tool(Home& home, const char* what, bool with_log) {
    StandInInstaller tool(LAN_NAMESPACE), other(LAN_NAMESPACE);
    if (!home.power_cut() || tool.connect(GATEWAY_IP) != 0 || other.connect(GATEWAY_IP) != 0)
        bench_fail("no connection");
    const std::jthread fetcher([&](const std::stop_token& stop) {
        while (with_log && !stop.stop_requested()) (void)other.fetch_log();
    });
    return measure(what, [&](const std::string& value) {
        return tool.set("", 2, value).word == 0 && tool.wait_report("", 2);
    });
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home) || !home.configure(R"({"log_level":2})") || !home.call_installer() ||
        !home.gateway.start({MASTER}, true) || !home.wait_for_gateway())
        bench_fail("no site");
    type(home, "installer begin");
    const TIMES_S alone = measure_tool(home, "the tool", false);
    const TIMES_S beside = measure_tool(home, "while the log is fetched", true);

    type(home, "installer finish");
    StandInPhone phone(LAN_NAMESPACE);
    if (!join_home(home) || !home.power_cut() ||
        !eventually([&] { return phone.connect(GATEWAY_IP, home.cloud.local_key()) == 0; }))
        bench_fail("no home");
    const TIMES_S normal = measure("a phone", [&](const std::string& value) {
        return phone.set("", 2, value).word == 0 && phone.wait_report("", 2);
    });
    compare("tool / phone", alone, normal);
    compare("with the log / phone", beside, normal);
}
