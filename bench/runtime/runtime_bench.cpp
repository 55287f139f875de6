// What the runtime's moving parts cost.
#include <benchmark/benchmark.h>

#include <future>
#include <string>
#include <vector>

#include "runtime/event_bus.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"

namespace {

// Logs as a device does, but to nowhere.
void start_log() {
    // The lines go to a function that drops them, so the cost of making them remains but that of
    // an output doesn't. Debug lines fall below the level.
    tal_log_create_manage_and_init(LOG_LEVEL_INFO, 1024, [](std::string_view) {});
}

void publish(benchmark::State& bench) {
    start_log();
    // Subscriptions outlast the run, so each count has an event of its own: bench1 isn't slowed by
    // the ten subscribers of bench10.
    const std::string name = "bench" + std::to_string(bench.range(0));
    for (int i = 0; i < bench.range(0); ++i)
        ty_subscribe_event(name, std::to_string(i), [](void*) { return 0; });
    for (auto _ : bench) benchmark::DoNotOptimize(ty_publish_event(name));
}
BENCHMARK(publish)->Arg(1)->Arg(10);

// From posting to having run, with the change of threads.
void post_and_run_work(benchmark::State& bench) {
    start_log();
    for (auto _ : bench) {
        // A promise can be fulfilled once, so each round needs a new one.
        std::promise<void> done;
        tal_workq_schedule(WORKQ_SYSTEM, [&] { done.set_value(); });
        done.get_future().wait();
    }
}
BENCHMARK(post_and_run_work)->UseRealTime();

void post_work_in_batches(benchmark::State& bench) {
    start_log();
    constexpr int BATCH = 500;
    for (auto _ : bench) {
        // Posts 499 empty jobs and one that signals, 500 in all. This thread waits once for the
        // batch, so the change of threads is spread over it instead of paid for each job.
        for (int i = 1; i < BATCH; ++i) tal_workq_schedule(WORKQ_SYSTEM, [] {});
        std::promise<void> done;
        tal_workq_schedule(WORKQ_SYSTEM, [&] { done.set_value(); });
        done.get_future().wait();
    }
    bench.SetItemsProcessed(bench.iterations() * BATCH);
}
BENCHMARK(post_work_in_batches)->UseRealTime();

void start_and_stop_timer(benchmark::State& bench) {
    start_log();
    constexpr int OTHERS = 1000;
    std::vector<TIMER_ID> ids(OTHERS + 1);
    for (int i = 0; i <= OTHERS; ++i) {
        sys_add_timer([] {}, ids[i]);
        // The delays are an hour and more, so no timer runs out during the measurement.
        sys_start_timer(ids[i], 3'600'000 + i, TIMER_ONCE);
    }
    for (auto _ : bench) {
        // The others have delays from 3,600,000 to 3,600,999 ms, so this one belongs in their
        // middle, not at an end where finding its place could be cheap.
        sys_start_timer(ids[OTHERS], 3'600'500, TIMER_ONCE);
        sys_stop_timer(ids[OTHERS]);
    }
    for (const TIMER_ID id : ids) sys_delete_timer(id);
}
BENCHMARK(start_and_stop_timer);

void log_filtered_line(benchmark::State& bench) {
    start_log();
    for (auto _ : bench) PR_DEBUG("device %s is at %d", "kitchen", 7);
}
BENCHMARK(log_filtered_line);

void log_written_line(benchmark::State& bench) {
    start_log();
    for (auto _ : bench) PR_INFO("device %s is at %d", "kitchen", 7);
}
BENCHMARK(log_written_line);

}  // namespace
