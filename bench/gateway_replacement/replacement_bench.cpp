// A home of 200 devices of 5 products, with the program `master`: what a backup costs a
// command, and how long a new gateway needs to bind them all again.
#include <iostream>
#include <mutex>
#include <sstream>
#include <utility>

#include "bench/round_trips.h"
#include "tests/home/test_home.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr const char* KINDS[] = {"light", "plug", "switch", "curtain", "door"};
constexpr int OF_EACH = 40;
constexpr int BINDING_MS = 300'000;
constexpr int COMMANDS = 2 * OF_EACH;            // each lamp on, then off
constexpr std::chrono::milliseconds PAUSE{150};  // beyond the pace of commands
constexpr uint16_t ON_OFF = 0x0006;

// When the cloud has answered which API.
class Requests final {
public:
    void add(std::string_view line) {
        const std::lock_guard lock(mtx_);
        times_[std::string(line.substr(line.rfind(' ') + 1))].push_back(Clock::now());
    }

    std::vector<Clock::time_point> take(const char* api) {
        const std::lock_guard lock(mtx_);
        return std::exchange(times_[api], {});
    }

private:
    std::mutex mtx_;
    std::map<std::string, std::vector<Clock::time_point>> times_;
};

double seconds_of(const std::vector<Clock::time_point>& times) {
    if (times.empty()) bench_fail("no request");
    return std::chrono::duration<double>(times.back() - times.front()).count();
}

TIMES_S measure_commands(Home& home, const char* what) {
    const auto round = [&](int number) {
        const std::string lamp = home.radio.state().devices[number % OF_EACH].id;
        std::this_thread::sleep_for(PAUSE);
        while (home.radio.wait_frame(lamp, ON_OFF, 0)) {
        }
        const auto begin = Clock::now();
        home.cloud.set(lamp, 1, number / OF_EACH % 2 ? "false" : "true");
        if (!home.radio.wait_frame(lamp, ON_OFF)) bench_fail("no frame");
        return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
    };
    return measure_ms(what, round, COMMANDS);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Requests requests;
    Home home;
    if (!open_new_home(home,
                       {.tell = [&](std::string_view line) { requests.add(line); }, .admin = {}}) ||
        !home.configure(R"({"log_level":2})") || !home.gateway.start({MASTER}, true) ||
        !join_home(home))
        bench_fail("no home");

    for (const char* kind : KINDS) {
        std::ostringstream out;
        if (command_run(home_commands(home), {"pair", kind, std::to_string(OF_EACH)}, out,
                        std::cerr))
            bench_fail(kind);
    }
    // Devices join faster than they are bound, so the bind worker has had no pause.
    if (!home.gateway.wait_log("device bind success inform", std::size(KINDS) * OF_EACH,
                               BINDING_MS))
        bench_fail("not all are bound");
    const double binding_s = seconds_of(requests.take("rori.device.sub.bind"));

    const TIMES_S idle = measure_commands(home, "a command, idle");
    std::jthread backups([&](const std::stop_token& stop) {
        // One that comes while the last has not ended would wait for five minutes.
        for (; !stop.stop_requested(); std::this_thread::sleep_for(PAUSE / 3))
            if (home.cloud.backup() != 0) bench_fail("no backup");
    });
    const TIMES_S busy = measure_commands(home, "a command, among backups");
    backups = {};
    compare("among backups / idle", busy, idle);

    requests.take("rori.device.schema.get");
    if (!home.replace_gateway()) bench_fail("not replaced");
    const auto details = requests.take("rori.device.sub.detail.batch.get");
    std::printf(
        "bound at pairing in %.1f s; again in %.1f s, by %zu detail and %zu schema requests\n",
        binding_s, seconds_of(details), details.size(),
        requests.take("rori.device.schema.get").size());
}
