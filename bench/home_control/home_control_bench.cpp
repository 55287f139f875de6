// Reports, refreshes and icon syncs of the panel, with 10 and with 200 devices.
#include <benchmark/benchmark.h>

#include <semaphore>
#include <thread>

#include "components/svc_ctrl_center/small_mirror.h"
#include "home_control/dev_handles.h"
#include "home_control/event_registry.h"
#include "panel_services/img_service.h"
#include "runtime/tal_log.h"
#include "svc_rori_cloud/https_client.h"
#include "temp_dir.h"

namespace {

// Counts the calls of the lamps' callbacks; OpenLamps sets it back to 0.
std::atomic<int> reports = 0;
std::atomic<int> downloads = 0;
// Released by the icon service's callback and acquired after each sync, which makes a sync
// something that can be waited for.
std::binary_semaphore icons_told(0);

// The library calls a benchmark function several times, and all of them share one set of services.
// The mirror gets 200 lamps at once; a benchmark's argument says only how many of them are opened.
void start_once() {
    static const TempDir dir;
    static bool is_started = false;
    if (std::exchange(is_started, true)) return;
    tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024, [](std::string_view) {});
    mirror_start(dir.path());
    mirror_lamp_product();
    for (int i = 0; i < 200; ++i) mirror_device("lamp" + std::to_string(i), "lamp");
    rori_home_ctrl_dev_init();
    rori_home_ctrl_event_init();
    rori_img_service_init(dir.path());
    rori_img_service_register("icons", [](auto) { icons_told.release(); });
}

// Holds handles to lamp0 and up for one run. The benchmarks report on lamp5, so `count` has to be
// at least 6.
class OpenLamps final {
public:
    explicit OpenLamps(int64_t count) {
        start_once();
        for (int i = 0; i < count; ++i)
            handles_.push_back(rori_home_ctrl_dev_open("lamp" + std::to_string(i),
                                                       {.report_cb = [](auto&) { ++reports; }}));
        // Calls made while the lamps were opened are not to count.
        reports = 0;
    }
    ~OpenLamps() {
        // Handles left open would be told of the next run's reports too, and spoil its count.
        for (const auto handle : handles_) rori_home_ctrl_dev_close(handle);
    }

private:
    std::vector<RORI_HOME_CTRL_DEV_DES_S> handles_;
};

void report(benchmark::State& state) {
    const OpenLamps lamps(state.range());
    const TY_CTRL_DP_EVENT_S event = {"lamp5", {{"bright_value_v2", PROP_VALUE, 0}}};
    for (auto _ : state) rori_ctrl_publish(TY_EVENT_CC_DP, &event);
    // One handle of the many has to be called, once for each publish. As the count is compared
    // right after the loop, the calls must have been made within it.
    if (reports != state.iterations()) state.SkipWithError("not one call for each report");
}
BENCHMARK(report)->Arg(10)->Arg(200)->UseRealTime();

// Each report comes while a refresh is under way, and may wait for that of one device.
void report_while_all_are_refreshed(benchmark::State& state) {
    const OpenLamps lamps(state.range());
    // Declared after the lamps, so it is stopped and joined before their handles are closed.
    const std::jthread syncs([](std::stop_token stop) {
        while (!stop.stop_requested()) rori_ctrl_publish(TY_EVENT_CC_DP_SYNC);
    });
    const TY_CTRL_DP_EVENT_S event = {"lamp5", {{"bright_value_v2", PROP_VALUE, 0}}};
    for (auto _ : state) {
        // Lets the refreshes go on between two reports. It isn't timed, as only the publish goes
        // into the manual time.
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        const auto begin = std::chrono::steady_clock::now();
        rori_ctrl_publish(TY_EVENT_CC_DP, &event);
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
}
BENCHMARK(report_while_all_are_refreshed)->Arg(10)->Arg(200)->UseManualTime()->Iterations(2000);

void refresh_unchanged(benchmark::State& state) {
    const OpenLamps lamps(state.range());
    for (auto _ : state) rori_ctrl_publish(TY_EVENT_CC_DP_SYNC);
    // No value has changed since the lamps were opened, so a refresh must not call anyone.
    if (reports != 0) state.SkipWithError("something was told");
}
BENCHMARK(refresh_unchanged)->Arg(10)->Arg(200);

void icons_all_on_disk(benchmark::State& state) {
    start_once();
    std::vector<std::string> urls;
    for (int i = 0; i < state.range(); ++i)
        urls.push_back("https://img.example/" + std::to_string(i));
    // The start alone doesn't tell when the icons are there, so each sync waits for the notice.
    const auto sync_icons = [&] {
        rori_img_service_satrt(urls, "icons");
        icons_told.acquire();
    };
    // Fetches what isn't on disk yet, outside the measured loop. The count is then cleared, and
    // one download after that is an error.
    sync_icons();
    downloads = 0;
    for (auto _ : state) sync_icons();
    if (downloads != 0) state.SkipWithError("something was fetched");
}
BENCHMARK(icons_all_on_disk)->Arg(10)->Arg(200)->UseRealTime();

}  // namespace

// Takes the place of the network: any address gives status 200 and a body of just the eight bytes
// that open a PNG file. The count shows whether the image service asked at all.
int https_get(std::string_view, int& status, std::string& body) {
    ++downloads;
    status = 200;
    body = "\x89PNG\r\n\x1a\n";
    return 0;
}
