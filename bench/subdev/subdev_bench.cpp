// The registry: lookups with few and many devices, also beside binds and deletions,
// and the load at the start.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <set>
#include <thread>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_model.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/gw_subdev.h"
#include "subdev/subdev_api.h"
#include "temp_dir.h"

namespace {

using Clock = std::chrono::steady_clock;
using FIGURES = std::array<double, 4>;

// Devices share schemas by n % PRODUCTS: with 200 devices, 40 have the same one.
constexpr int PRODUCTS = 5;

// The modules start once in a process, so each measurement has one of its own.
FIGURES in_process(const std::function<FIGURES()>& measure) {
    // A shared mapping, because after fork the child's ordinary memory is a copy and the parent
    // would not see its result. FIGURES is a plain array of doubles, so it can lie there without a
    // constructor.
    auto* shared = static_cast<FIGURES*>(
        mmap(nullptr, sizeof(FIGURES), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const pid_t child = fork();
    if (child == 0) {
        *shared = measure();
        // Leaves without the exit handlers and static destructors, and without flushing output
        // buffers copied from the parent, which would print their text twice.
        _exit(0);
    }
    int status = 0;
    // An abort in the child gives a nonzero status, so a failed measurement ends the whole run.
    if (waitpid(child, &status, 0) != child || status != 0) abort();
    const FIGURES figures = *shared;
    munmap(shared, sizeof(FIGURES));
    return figures;
}

std::string id_of(int n) {
    // Starting at 1000 keeps the length the same: n = 7 gives a4c1380000001007, and n may go up to
    // 8999.
    return "a4c138000000" + std::to_string(1000 + n);
}

std::string schema() {
    std::string text;
    for (int dp = 1; dp <= 10; ++dp)
        text += R"(,{"id":)" + std::to_string(dp) +
                R"(,"mode":"rw","property":{"type":"value","min":0,"max":1000}})";
    // Each entry begins with a comma, and substr drops the first one.
    return '[' + text.substr(1) + ']';
}

void open_stores(const TempDir& dir) {
    if (rori_base_utilities_init() || tal_log_set_level(LOG_LEVEL_ERR)) abort();
    // The comma expression sets the flag and returns 0, which the check below takes as success.
    const auto loaded = [](GW_CNTL_S& gw) { return gw.is_init = true, 0; };
    if (ws_db_init(dir.path()) || rcd_db_init(dir.path()) || gw_cntl_update(loaded)) abort();
}

void store_devices(const TempDir& dir, int count) {
    // In a child, so that the parent never opens the stores itself and later children start from
    // what is on the disk.
    in_process([&] {
        open_stores(dir);
        for (int n = 0; n < count; ++n) {
            const std::string s_id = "schema" + std::to_string(n % PRODUCTS);
            if (subdev_sto_schema_write(s_id, schema()) ||
                subdev_sto_if_write(
                    {.id = id_of(n), .tp = 3, .s_id = s_id, .pk = "p", .bind = true}))
                abort();
        }
        return FIGURES{double(rcd_db_save_all())};
    });
}

void bind_and_delete(const std::stop_token& stop) {
    const std::string text = schema();
    // The stop is looked at only between rounds, so the guest is always unbound when the thread
    // ends. The unbind also frees the id for the next round.
    while (!stop.stop_requested())
        if (subdev_core_create_node({.id = "guest", .s_id = "guest"}) ||
            gw_bind_device_with_schema(subdev_core_find_node("guest"), text) ||
            gw_subdev_unbind("guest"))
            abort();
}

// Both lookups of a report, one after the other.
void lookup(benchmark::State& state) {
    const int count = int(state.range(0));
    const TempDir dir;
    store_devices(dir, count);
    for (auto _ : state) {
        const FIGURES took_ns = in_process([&] {
            open_stores(dir);
            // One more than the stored devices, to leave room for the writer's guest.
            if (subdev_limit_set_max(count + 1) != 1 || gw_subdev_init() != 0) abort();
            // Lives until the lambda returns, so the writer runs beside all the lookups. Its
            // destructor then asks it to stop and joins it.
            std::jthread writer;
            if (state.range(1)) writer = std::jthread(bind_and_delete);
            std::vector<double> times(1'000'000);
            for (size_t i = 0; i < times.size(); ++i) {
                // The id is built before the clock starts, so making the string is not part of the
                // time.
                const std::string id = id_of(int(i) % count);
                const auto begin = Clock::now();
                if (!rori_iot_get_dev_if(id) || !get_dev_cntl(id)) abort();
                times[i] = std::chrono::duration<double, std::nano>(Clock::now() - begin).count();
            }
            std::ranges::sort(times);
            // The median is at index 500000 and the 99th percentile at 990000.
            return FIGURES{times[times.size() / 2], times[times.size() * 99 / 100]};
        });
        // The benchmark wants seconds. What it shows as its time is thus the median of one pair of
        // lookups, not the length of the run.
        state.SetIterationTime(took_ns[0] / 1e9);
        state.counters["p99_ns"] = took_ns[1];
    }
}
BENCHMARK(lookup)
    ->ArgNames({"devices", "writer"})
    ->ArgsProduct({{10, 200}, {0, 1}})
    ->Iterations(1)
    ->UseManualTime();

void init(benchmark::State& state) {
    const TempDir dir;
    store_devices(dir, int(state.range(0)));
    for (auto _ : state) {
        const auto [seconds, bytes, parsed, writes] = in_process([&] {
            open_stores(dir);
            store_fault_set(0, STORE_FAULT_E::fail);
            // Taken after the stores are open, so their own memory is not counted. The difference
            // is what the load still holds when it is done, not its peak.
            const size_t before = mallinfo2().uordblks;
            const auto begin = Clock::now();
            if (gw_subdev_init() != 0) abort();
            const std::chrono::duration<double> took = Clock::now() - begin;
            const size_t used = mallinfo2().uordblks - before;
            // Counts addresses: devices that share a parsed schema add one entry together, so the
            // figure is smaller than the number of devices when schemas are shared.
            std::set<const void*> schemas;
            for (const auto& node : subdev_core_nodes(SUBDEV_BOUND))
                schemas.insert(node->dev_cntl()->schema.get());
            (void)rcd_db_save_all();  // would show what is still to be written
            return FIGURES{took.count(), double(used), double(schemas.size()),
                           double(store_fault_count())};
        });
        state.SetIterationTime(seconds);
        state.counters = {
            {"heap_bytes", bytes}, {"schemas_parsed", parsed}, {"disk_changes", writes}};
    }
}
BENCHMARK(init)->ArgName("devices")->Arg(10)->Arg(200)->Iterations(5)->UseManualTime()->Unit(
    benchmark::kMillisecond);

}  // namespace
