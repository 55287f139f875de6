// The mirror with 10 and with 200 devices: one report, and the sync of a home that is unchanged.
#include <benchmark/benchmark.h>

#include "components/svc_ctrl_center/played_home.h"
#include "runtime/tal_log.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "temp_dir.h"

namespace {

void make_home(benchmark::State& state) {
    // Static, so the benchmarks of this process share one folder and one start. A later call only
    // gives other answers and syncs again.
    static const TempDir dir;
    [[maybe_unused]] static const bool is_started = (played_start(dir.path()), true);
    tal_log_set_level(LOG_LEVEL_ERR);
    LINES ids, devices = {device_json("GW", "gateway")};
    for (int i = 0; i < state.range(); i++) {
        ids.push_back("light" + std::to_string(i));
        // The third argument is the name a device has behind the gateway. report() sends from n5,
        // which exists even in the smallest home of 10.
        devices.push_back(
            device_json(ids.back(), "light", 'n' + std::to_string(i), R"({"1":true})"));
    }
    played_answer("home.device.all", list_json(devices));
    played_answer("device.all", shown_json(ids));
    // Saved here, so that unchanged_sync begins with nothing left to write.
    if (!played_sync() || rcd_db_save_all() != 0) state.SkipWithError("no home");
}

void report(benchmark::State& state) {
    make_home(state);
    for (auto _ : state) {
        played_from("GW", 4, R"({"cid":"n5","dps":{"1":true}})");
        played_settle_frames();
        played_events();
    }
}
BENCHMARK(report)->Arg(10)->Arg(200)->UseRealTime()->Unit(benchmark::kMicrosecond);

void unchanged_sync(benchmark::State& state) {
    make_home(state);
    store_fault_set(1, STORE_FAULT_E::exit);  // a write to the disk ends the run
    for (auto _ : state)
        if (!played_sync() || rcd_db_save_all() != 0) state.SkipWithError("no sync");
    // Taken back, because the next run's make_home has to write again.
    store_fault_set(0, STORE_FAULT_E::exit);
}
BENCHMARK(unchanged_sync)
    ->Arg(10)
    ->Arg(100)
    ->Arg(200)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
