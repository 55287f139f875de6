// From a phone's command at one gateway to the report that a rule causes: at the same
// gateway, and at another member. In real time, so the cluster takes some two minutes
// to form. lan_cluster/cluster_bench.cpp measures two messages of the cluster alone.
#include <iostream>

#include "bench/round_trips.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_phone.h"

namespace {

constexpr int FORMING_MS = 300'000;
constexpr int RUNS = 30;
constexpr std::chrono::milliseconds PAUSE{600};  // so that no rule is held back

// DP 2 of `to` follows DP 1 of `from`.
TIMES_S measure_rule(Home& home, const char* what, const Machine& from, const Machine& to) {
    const std::string source = home.device_id(from), target = home.device_id(to);
    for (const bool on : {true, false}) {
        const WORDS words = {"rule",
                             "add",
                             from.place.name + std::to_string(on),
                             "when",
                             source,
                             "1",
                             "==",
                             on ? "true" : "false",
                             "then",
                             target,
                             "2",
                             std::to_string(on)};
        if (command_run(home_commands(home), words, std::cerr, std::cerr) != 0)
            bench_fail("no rule");
    }
    StandInPhone setter(LAN_NAMESPACE), watcher(LAN_NAMESPACE);
    if (setter.connect(from.place.ip, home.cloud.local_key(source)) != 0 ||
        watcher.connect(to.place.ip, home.cloud.local_key(target)) != 0)
        bench_fail("no connection");
    std::this_thread::sleep_for(10 * PAUSE);
    const auto round = [&](int number) {
        using namespace std::chrono;
        std::this_thread::sleep_for(PAUSE);
        const auto begin = steady_clock::now();
        setter.set("", 1, number % 2 ? "false" : "true");
        if (!watcher.wait_report("", 2)) bench_fail("no report");
        return duration<double, std::milli>(steady_clock::now() - begin).count();
    };
    return measure_ms(what, round, RUNS);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home, {}, HOME_CLUSTER)) bench_fail("no home");
    const auto gateways = start_gateways(home, 3, MASTER, R"({"log_level":2})");
    if (gateways.empty()) bench_fail("no gateways");
    for (size_t i = 1; i < gateways.size(); i++)
        if (!gateways[0]->program.wait_log("sync " + home.device_id(*gateways[i]) + ". OK", 1,
                                           FORMING_MS))
            bench_fail("no cluster");
    const TIMES_S alone = measure_rule(home, "on one gateway", *gateways[0], *gateways[0]);
    const TIMES_S across = measure_rule(home, "from member to member", *gateways[1], *gateways[2]);
    std::printf("%-34s median %7.3f ms\n", "the way between them",
                across.median_ms - alone.median_ms);
}
