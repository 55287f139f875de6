// What the program `master` needs: time to start, to answer a command and to do
// nothing, and memory. Takes a good minute.
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "bench/measuring.h"
#include "master/src/gateway.h"
#include "ravlo_cxx/stTask.h"
#include "runtime/event_bus.h"
#include "smart_frame/dp_model.h"
#include "tests/eventually.h"
#include "tests/home/large_home.h"
#include "tests/home/test_home.h"

namespace {

constexpr int DEVICES = 200;
constexpr int DATA_POINTS = 60;
constexpr char RUNS[] = "/tmp/runs";  // pipe: the time at which all services ran

double memory_mb(pid_t pid) {
    return double(usage_of(pid).resident_kb) / 1024;
}

// --- the gateway, with somebody who looks on

std::string schema() {
    // The remainder by three picks the type: 1 is a value, 2 an enum, 3 a bool, and so on, which
    // makes 20 of each among 60. The first entry opens the array, later ones bring their comma.
    std::string out;
    for (int id = 1; id <= DATA_POINTS; id++) {
        const char* property = id % 3 == 0   ? R"({"type":"bool"})"
                               : id % 3 == 1 ? R"({"type":"value","min":0,"max":1000,"scale":1})"
                                             : R"({"type":"enum","range":["low","middle","high"]})";
        out += (out.empty() ? "[" : ",") + std::string(R"({"id":)") + std::to_string(id) +
               R"(,"mode":"rw","property":)" + property + '}';
    }
    return out + ']';
}

void add_devices() {
    // Static, so that the devices stay alive after the return and still count when the caller
    // reads the memory again.
    static std::vector<std::shared_ptr<DEV_CNTL_S>> devices(DEVICES);
    const std::string text = schema();
    for (int i = 0; i < DEVICES; i++)
        gw_create_dev_cntl("device" + std::to_string(i), text, devices[static_cast<size_t>(i)]);
}

// The child's side of measure_starts: it runs the gateway in this process, leaves its figures in
// RUNS and then waits to be killed. It never returns.
int run_gateway() {
    // Static because the callback captures nothing and can reach only such variables.
    static std::binary_semaphore runs(0);
    static double time = 0;
    (void)ty_subscribe_event("gw.base.run", "bench", [](void*) {
        // Taken before the release, so the main thread finds it set once acquire returns.
        time = now_ms();
        runs.release();
        return 0;
    });
    stTask_init();
    std::thread(tickLoop).detach();
    OwnDataPoints data_points;
    Gateway gateway("/appconfigs/config_nbx.json", data_points);
    if (gateway.start() != 0) _exit(1);
    runs.acquire();
    // What the gateway allocates while it connects should be in the first reading, not in the
    // devices' share.
    std::this_thread::sleep_for(std::chrono::seconds(2));  // it connects
    const double before = memory_mb(getpid());
    add_devices();
    std::ofstream(RUNS) << time << ' ' << memory_mb(getpid()) - before << std::endl;
    for (;;) pause();
}

// --- its home

void measure_starts(Home& home) {
    std::vector<double> times;
    double devices_mb = 0;
    for (int i = 0; i < 5; i++) {
        // Without this the wait below could be met by the figures of the start before.
        unlink(RUNS);
        const double begin = now_ms();
        // Runs this same program again; the argument makes its main take the gateway's side.
        home.gateway.start({"/proc/self/exe", "gateway"});
        double time = 0;
        // True only when both numbers could be read, so a file that is absent or still empty means
        // another try.
        need(eventually([&] { return bool(std::ifstream(RUNS) >> time >> devices_mb); }),
             "a start");
        times.push_back(time - begin);
        home.gateway.kill();
    }
    std::printf("start to gw.base.run           %8.1f ms\n", median(times));
    // Each start overwrites this figure, so the last of the five is shown, while the time above is
    // a median.
    std::printf("%d devices, %d data points   %8.1f MB more\n", DEVICES, DATA_POINTS, devices_mb);
}

void measure_commands(Home& home) {
    std::vector<double> times;
    for (int i = 0; i < 200; i++) {
        const double begin = now_ms();
        home.cloud.set("gw", 2, std::to_string(i % 100));
        // A command whose report does not come adds no time. If none comes at all, median ends the
        // program.
        if (home.cloud.wait_report("gw", 2)) times.push_back(now_ms() - begin);
    }
    std::printf("command to report              %8.1f ms\n", median(times));
}

int measure() {
    Home home;
    if (!open_new_home(home) || !home.gateway.start({MASTER}) || !join_home(home) ||
        !gateway_obeys(home, 1))
        return 1;
    // The home is joined by `master` first, then its gateway makes room for the one that
    // measure_starts runs.
    home.gateway.kill();
    measure_starts(home);

    if (!home.gateway.start({MASTER}) || !gateway_obeys(home, 2)) return 1;
    measure_commands(home);
    // Lets the work of the 200 commands settle before memory and idle time are read.
    std::this_thread::sleep_for(std::chrono::seconds(5));
    std::printf("memory at rest                 %8.1f MB\n", memory_mb(home.gateway.pid()));
    // The counter runs from the program's start, so only the difference over the minute belongs to
    // idling.
    const double begin_s = usage_of(home.gateway).processor_s;
    std::this_thread::sleep_for(std::chrono::minutes(1));
    std::printf("processor time, idle minute    %8.1f ms\n",
                (usage_of(home.gateway).processor_s - begin_s) * 1000);
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    return argc > 1 && argv[1] == std::string("gateway") ? run_gateway() : measure();
}
