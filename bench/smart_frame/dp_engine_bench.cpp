// What reports and commands cost in a home with 200 devices of 60 data points.
//
// "allocs" and "bytes" count what the calling thread allocates in one run,
// acknowledgement included; the cloud and the phones around it allocate nothing.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <future>
#include <new>
#include <thread>

#include "components/smart_frame/engine_world.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_sync.h"

namespace {

// Counters of the thread itself need no atomics, and what worker threads allocate meanwhile stays
// out of the result.
thread_local int64_t allocs = 0;
thread_local int64_t alloc_bytes = 0;

}  // namespace

// Not inlined, else the compiler takes the pairs of new and free for a mistake.
[[gnu::noinline]] void* operator new(size_t size) {
    // Replaces the global operator for the whole program, and the standard array form calls it
    // too, so containers and strings are counted. Sizes are added up and not taken off on delete:
    // the figures are turnover, not memory in use.
    ++allocs;
    alloc_bytes += int64_t(size);
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
    std::free(block);
}
// The sized form has to be replaced along with the plain one, as both receive blocks that came
// from malloc.
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
    std::free(block);
}

namespace {

constexpr int DEVICES = 200;
constexpr int DPS = 60;

std::string schema() {
    std::string text = "[";
    for (int id = 1; id <= DPS; ++id) {
        text += id > 1 ? "," : "";
        text += R"({"mode":"rw","property":{"type":"value","min":0,"max":1000000},"id":)";
        text += std::to_string(id) + "}";
    }
    return text + "]";
}

std::string device_id(int number) {
    // Starting at 1000 keeps the number at four digits, so the ids of 0 to 199 have 16 characters
    // each, from a4c1380000001000 to a4c1380000001199.
    return "a4c138000000" + std::to_string(1000 + number);
}

// Devices of one kind share its schema; no rate rule stands in the way.
void add_devices() {
    std::shared_ptr<DEV_CNTL_S> first;
    // The schema is parsed for this one device, which serves as the pattern for the 200 duplicates
    // and isn't put in the world itself.
    gw_create_dev_cntl(device_id(0), schema(), first);
    for (int i = 0; i < DEVICES; ++i) {
        std::shared_ptr<DEV_CNTL_S> dev;
        gw_dup_dev_cntl(first, dev);
        dev->id = device_id(i);
        for (DP_CNTL_S& dp : dev->dps) dp.short_rule = {};
        const std::lock_guard lock(world().mtx);
        // An id that exists gets the new device in place of the old one. The reconnect and load
        // benchmarks rely on this to begin again with fresh devices.
        world().devices[dev->id] = dev;
    }
}

void start() {
    static const bool once = [] {
        world_start(schema());
        tal_log_set_level(LOG_LEVEL_INFO);
        add_devices();
        return true;
    }();
    benchmark::DoNotOptimize(once);
    // Set at each call, not once: the reconnect benchmark leaves a publish hook that refers to a
    // broker which has ended, so a benchmark has to call this before it reports.
    world().keep_texts = false;
    world().phones = 1;
    world().on_publish = [](std::string_view, const auto& done) { done(0); };
}

std::vector<OBJ_DP_S> values(int count, int value) {
    std::vector<OBJ_DP_S> dps;
    for (int id = 1; id <= count; ++id)
        dps.push_back({.dpid = uint8_t(id), .type = PROP_VALUE, .value = {.dp_value = value}});
    return dps;
}

// --- reports

void report_many(benchmark::State& bench, const std::string& dev_id, int count, bool changed) {
    std::vector<OBJ_DP_S> dps = values(count, 0);
    // Reports once before counting, so that the engine already holds these values. With `changed`
    // false, each measured report then repeats what is known.
    dev_report_dp_json_async(dev_id, dps);
    const int64_t allocs_before = allocs;
    const int64_t bytes_before = alloc_bytes;
    for (auto _ : bench) {
        // Wraps from 999999 to 0, which keeps the values within the schema's maximum of 1000000.
        if (changed)
            for (OBJ_DP_S& dp : dps) dp.value.dp_value = (dp.value.dp_value + 1) % 1000000;
        dev_report_dp_json_async(dev_id, dps);
    }
    using benchmark::Counter;
    bench.counters["allocs"] = Counter(double(allocs - allocs_before), Counter::kAvgIterations);
    bench.counters["bytes"] = Counter(double(alloc_bytes - bytes_before), Counter::kAvgIterations);
}

void report_unchanged(benchmark::State& bench) {
    start();
    report_many(bench, device_id(0), int(bench.range(0)), false);
}
BENCHMARK(report_unchanged)->Arg(1)->Arg(10)->Arg(32);

void report_changed(benchmark::State& bench) {
    start();
    report_many(bench, device_id(0), int(bench.range(0)), true);
}
BENCHMARK(report_changed)->Arg(1)->Arg(10)->Arg(32);

void report_from_8_threads(benchmark::State& bench) {
    if (bench.thread_index() == 0) start();
    // With 1, the eight threads all report for device 0 and compete for it; with 8, each has its
    // own device, and what they still wait for is shared by the whole engine.
    const bool one_device = bench.range(0) == 1;
    report_many(bench, device_id(one_device ? 0 : bench.thread_index()), 10, true);
}
BENCHMARK(report_from_8_threads)->ArgName("devices")->Arg(1)->Arg(8)->Threads(8)->UseRealTime();

// --- commands

void on_command(std::function<void(const SF_OBJ_CMD_S&)> run) {
    gw_cntl_update([&](GW_CNTL_S& gw) {
        gw.cbs.obj_cmd_cb = std::move(run);
        return 0;
    });
}

// For two data points the text is {"cid":"a4c1380000001001","dps":{"1":7,"2":7}}.
JSON_PTR command(int count) {
    std::string text = R"({"cid":")" + device_id(1) + R"(","dps":{)";
    for (int id = 1; id <= count; ++id)
        text += (id > 1 ? ",\"" : "\"") + std::to_string(id) + "\":7";
    return JSON_PTR(cJSON_Parse((text + "}}").c_str()));
}

// From the call to the application's callback, with the change of threads.
void command_to_callback(benchmark::State& bench) {
    start();
    std::vector<double> took_us;
    // The callback is installed once but a promise serves one round, so the callback goes through
    // this pointer, which is moved to the new promise before the command is sent.
    std::promise<void>* done = nullptr;
    on_command([&](const SF_OBJ_CMD_S&) { done->set_value(); });
    for (auto _ : bench) {
        std::promise<void> delivered;
        done = &delivered;
        const auto begin = std::chrono::steady_clock::now();
        send_gw_dev_cmd(DP_CMD_LAN, command(int(bench.range(0))));
        delivered.get_future().wait();
        // Times are kept one by one because the library gives a mean, which hides the slow
        // deliveries that the 99th percentile shows.
        took_us.push_back(
            std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - begin)
                .count());
    }
    world_settle();
    // The callback refers to local variables, so it has to go before they do, and after the engine
    // has settled.
    on_command({});
    std::ranges::sort(took_us);
    bench.counters["median_us"] = took_us[took_us.size() / 2];
    bench.counters["p99_us"] = took_us[took_us.size() * 99 / 100];
}
BENCHMARK(command_to_callback)->Arg(1)->Arg(10)->UseRealTime();

// --- reconnect

// A broker that acknowledges each message after `delay_ms`.
class SlowBroker final {
public:
    explicit SlowBroker(int64_t delay_ms) : delay_ms_(delay_ms), thread_([this] { run(); }) {}
    ~SlowBroker() {
        // The thread sees the flag after its current pass. Messages that aren't due by then are
        // dropped without an acknowledgement.
        stop_ = true;
        thread_.join();
    }
    void take(std::function<void(int)> done) {
        const std::lock_guard lock(mtx_);
        // The delay is the same for all messages, so the queue is in order of due time and looking
        // at its front is enough.
        open_.push_back({plat_now_ms() + delay_ms_, std::move(done)});
        ++messages;
    }
    std::atomic<int> messages = 0;

private:
    struct OPEN_S {
        int64_t due_ms;
        std::function<void(int)> done;
    };
    void run() {
        while (!stop_) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            for (;;) {
                std::unique_lock lock(mtx_);
                if (open_.empty() || open_.front().due_ms > plat_now_ms()) break;
                const auto done = std::move(open_.front().done);
                open_.pop_front();
                // An acknowledgement may make the engine publish the next message, which comes
                // back to take() on this thread. With the lock still held, that would wait for
                // itself.
                lock.unlock();
                done(0);
            }
        }
    }
    const int64_t delay_ms_;
    std::mutex mtx_;
    std::deque<OPEN_S> open_;
    std::atomic<bool> stop_ = false;
    // Declared last, so that the queue, the mutex and the flag exist before the thread starts to
    // use them.
    std::thread thread_;
};

// True once 200 times 60, that is 12,000 data points, are confirmed.
bool is_all_confirmed() {
    return std::ranges::all_of(world().devices, [](const auto& entry) {
        return std::ranges::all_of(entry.second->dps,
                                   [](const DP_CNTL_S& dp) { return dp.pv_stat == PV_CONFIRMED; });
    });
}

void reconnect_until_all_is_confirmed(benchmark::State& bench) {
    start();
    for (auto _ : bench) {
        bench.PauseTiming();
        // The cloud goes down before the reports are made, so they stay unconfirmed and leave the
        // sync something to send. It comes back only when the slow broker is in place, else the
        // immediate acknowledgement from start() would answer.
        world().cloud_up = 0;
        add_devices();
        for (int i = 0; i < DEVICES; ++i)
            dev_report_dp_json_async(device_id(i), values(DPS, 12345));
        SlowBroker broker(bench.range(0));
        world().on_publish = [&](std::string_view, const auto& done) { broker.take(done); };
        world().cloud_up = 1;
        bench.ResumeTiming();

        sf_start_dp_sync();
        while (!is_all_confirmed()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
        bench.counters["messages"] = broker.messages.load();
        // The publish hook refers to the broker, which ends with this round, so the engine has to
        // come to rest first.
        world_settle();
    }
}
BENCHMARK(reconnect_until_all_is_confirmed)
    ->ArgName("ack_ms")
    ->Arg(50)
    ->Arg(3000)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// --- start

void load_200_devices_of_one_kind(benchmark::State& bench) {
    start();
    const int64_t bytes_before = alloc_bytes;
    // Each pass replaces the 200 devices of the pass before, so the home doesn't grow with the
    // number of iterations.
    for (auto _ : bench) add_devices();
    bench.counters["bytes"] =
        benchmark::Counter(double(alloc_bytes - bytes_before), benchmark::Counter::kAvgIterations);
}
BENCHMARK(load_200_devices_of_one_kind)->Unit(benchmark::kMillisecond);

// Hooks stay for good, so these come last.
void report_with_3_hooks(benchmark::State& bench) {
    start();
    // The function is entered several times, for six combinations of arguments and while
    // iterations are chosen. Without the guard each entry would add three more hooks.
    static const bool once = [] {
        SF_DP_REPT_CBS_S hooks;
        hooks.want_data = true;
        hooks.dp_rept_post_cb = [](int, const SF_DP_REPT_S& report) {
            benchmark::DoNotOptimize(report.data.size());
            return 0;
        };
        for (int i = 0; i < 3; ++i) sf_regist_dp_rept_cb(hooks);
        return true;
    }();
    benchmark::DoNotOptimize(once);
    report_many(bench, device_id(2), int(bench.range(0)), bench.range(1) != 0);
}
BENCHMARK(report_with_3_hooks)->ArgNames({"dps", "changed"})->ArgsProduct({{1, 10, 32}, {0, 1}});

}  // namespace
