// A sync that finds all scenes as they were: the time for each stays the same from 10 to 200,
// and nothing is written.
#include <benchmark/benchmark.h>

#include "components/panel_scenes/scene_world.h"
#include "runtime/tal_log.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "temp_dir.h"

namespace {

void unchanged_sync(benchmark::State& state) {
    static const TempDir dir;
    static std::once_flag started;
    std::call_once(started, [] {
        tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024, [](std::string_view) {});
        world_start(dir.path());
    });
    for (int i = 0; i < state.range(0); ++i) {
        const std::string id = "scene" + std::to_string(i);
        world().rules[id] =
            rule(id, {turn("a1", "lamp", true), delay("a2", 5), turn("a3", "lamp", false)});
    }
    world_connect();
    do {  // until the store has also made its backup of the new ones
        store_fault_set(0, STORE_FAULT_E::fail);
        world_pass(3'600'000);
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
    } while (store_fault_count() != 0);

    for (auto _ : state) {
        world_connect();
        take(world().requests);
        take(world().events);
    }
    rcd_db_save_all();
    state.SetItemsProcessed(state.iterations() * state.range(0));
    state.counters["writes"] = store_fault_count();
}
BENCHMARK(unchanged_sync)->Arg(10)->Arg(50)->Arg(200)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
