// From a report's callback to standard output: the last of 100 at once takes at most three
// times a single one. A sync that changes nothing grows linearly from 10 to 200 devices.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <future>
#include <thread>

#include "bench/measuring.h"
#include "kembr/src/cloud/kembr/kembr.h"
#include "kembr/src/cloud/ty_src/cloud_main.h"
#include "ravlo_cxx/stTask.h"
#include "tests/kembr/fake_home_control.h"
#include "tools/home/private_root.h"
#include "tools/home/screen.h"

namespace {

constexpr int ROUNDS = 101;

// Behind all that waits in the inbox.
double in_task(const std::function<double(app::HmiLists&)>& job) {
    const auto result = std::make_shared<std::promise<double>>();
    std::future<double> done = result->get_future();
    app::Kembr::getInstance().post_to_lists(
        [&job, result](app::HmiLists& lists) { result->set_value(job(lists)); });
    return done.get();
}

double sync_ms(size_t devices) {
    FAKE_HOME_S& home = fake_home();
    return in_task([&](app::HmiLists& lists) {
        while (home.devices.size() < devices)
            home.devices.push_back(
                {std::to_string(home.devices.size()), "kg", {dp("switch_1", true)}});
        lists.update_hmi_devList();
        return median(ROUNDS, [&](int) { return ms_of([&] { lists.update_hmi_devList(); }); });
    });
}

double reports_ms(int count) {
    return median(ROUNDS, [&](int round) {
        std::this_thread::sleep_for(std::chrono::microseconds(round * 100));  // all over the tick
        return ms_of([&] {
            for (int i = 0; i < count; ++i) fake_home().report("0", dp("switch_1", true));
            in_task([](app::HmiLists&) { return 0; });
        });
    });
}

}  // namespace

int kembr_main() {
    return 0;
}

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    std::filesystem::create_directories(SCREEN_FOLDER);
    const int console = dup(STDOUT_FILENO);
    if (!std::freopen("/log/out", "w", stdout) || !std::freopen("/log/err", "w", stderr)) return 1;
    stTask_init();
    std::thread(tickLoop).detach();

    const double small_ms = sync_ms(10), one_ms = reports_ms(1), hundred_ms = reports_ms(100);
    const double large_ms = sync_ms(200);
    dprintf(console, "report to output: one %.1f ms, last of 100 %.1f ms, %.2f times\n", one_ms,
            hundred_ms, hundred_ms / one_ms);
    dprintf(console, "idle sync: 10 devices %.3f ms, 200 devices %.3f ms, %.1f times\n", small_ms,
            large_ms, large_ms / small_ms);
    _exit(0);  // the tick thread still runs
}
