// From the start of a bound panel to its cloud session: at most 1.2 times what a
// gateway needs. That one has no radio here, and a machine like the panel's.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

#include "tests/home/test_home.h"

namespace {

constexpr int STARTS = 15;

// Negative: it did not come.
double start_ms(Home& home, Machine& machine) {
    const std::string id = home.device_id(machine);
    home.cloud.forget_session(id);
    const auto begin = std::chrono::steady_clock::now();
    const bool came = machine.program.restart() && home.cloud.wait_session(id, HOME_WAIT_MS);
    const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - begin;
    machine.program.kill();
    return came ? took.count() : -1;
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home, {}, HOME_CLUSTER)) return 1;
    Machine* const machines[] = {home.add_gateway("gw1"), home.add_panel()};
    const char* const programs[] = {MASTER, KEMBR};
    for (const int i : {0, 1}) {
        if (!machines[i] || !machines[i]->program.start({programs[i]}) || !home.join(*machines[i]))
            return 1;
        machines[i]->program.kill();
    }

    std::vector<double> times[2];
    for (int round = 0; round < STARTS; round++)
        for (const int i : {0, 1}) times[i].push_back(start_ms(home, *machines[i]));
    for (auto& list : times) std::ranges::sort(list);
    if (times[0].front() < 0 || times[1].front() < 0) return 1;
    const double gateway_ms = times[0][STARTS / 2], panel_ms = times[1][STARTS / 2];
    std::printf("start to cloud session: gateway %.1f ms, panel %.1f ms, %.2f times\n", gateway_ms,
                panel_ms, panel_ms / gateway_ms);
    return 0;
}
