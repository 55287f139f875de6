// What decoding adds to a report, and what a plug's statistics cost a door.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <thread>

#include "bench/measuring.h"
#include "components/smart_frame/engine_world.h"
#include "rori_z3/frames/dispatch.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/tal_log.h"
#include "tests/eventually.h"
#include "tests/home/test_home.h"
#include "tools/cloud/cloud_products.h"
#include "tools/phone/stand_in_phone.h"

namespace {

// --- in this process: the engine is real, the cloud and a phone take no time

constexpr char PLUG[] = "a001000000000001";
constexpr uint32_t PLUG_UDDD = 0x02600328;

void start() {
    // The library enters a benchmark function several times while it looks for an iteration count,
    // and both benchmarks call this, so the world is built once and later calls return here.
    if (!world().devices.empty()) return;
    world_start("");
    need(tal_log_set_level(LOG_LEVEL_INFO) == 0, "the log");
    const auto plug = world_add(PLUG, cloud_product_schema("homeplug00000001"));
    for (DP_CNTL_S& dp : plug->dps) dp.short_rule = {};  // no rate rule stands in the way
    world().keep_texts = false;
    world().phones = 1;
    // Acknowledging inside the call keeps any wait for a cloud out of the measured time.
    world().on_publish = [](std::string_view, const auto& done) { done(0); };
}

void plug_report_of_dps(benchmark::State& state) {
    start();
    std::vector dps = {dp_make(18, PROP_VALUE, 0), dp_make(19, PROP_VALUE, 0),
                       dp_make(20, PROP_VALUE, 0)};
    uint8_t round = 0;
    for (auto _ : state) {
        ++round;
        // The counter wraps from 255 to 0 and the values follow it: round 7 gives 7 for data point
        // 18 and 70 for the other two. They differ from those of the round before, so no report
        // repeats the last one.
        for (OBJ_DP_S& dp : dps) dp.value.dp_value = dp.dpid == 18 ? round : round * 10;
        rori_z3_dev_report_obj_dp(PLUG, dps, NONE_QUERY_TYPE);
    }
}
BENCHMARK(plug_report_of_dps);

void plug_report_of_a_frame(benchmark::State& state) {
    start();
    TY_APS_FRAME_S frame = {.clusterId = Z3_CLUSTER_ELECTRICAL,
                            .srcEp = 1,
                            .cmdType = Z3_CMD_GLOBAL,
                            .cmdId = 0x0A,
                            .data = {8, 5, 0x21, 0, 0, 11, 5, 0x29, 0, 0, 5, 5, 0x21, 0, 0}};
    for (auto _ : state) {
        // The data is three records of five bytes, and 3, 8 and 13 are the same place in each. The
        // first pass puts 1 in all three and the next 2, so consecutive frames differ, as the
        // values do in the benchmark without decoding.
        frame.data[13] = frame.data[8] = ++frame.data[3];
        rori_z3_dev_report_dispatch(frame, PLUG, PLUG_UDDD);
    }
}
BENCHMARK(plug_report_of_a_frame);

// --- the real program

std::string pair(Home& home, const char* kind) {
    need(home.cloud.permit(60) == 0, "the open network");
    const std::string id = home.radio.pair(kind);
    need(eventually([&] { return !home.cloud.home().devices[id].dps.empty(); }), kind);
    return id;
}

void measure_door() {
    Home home;
    need(open_new_home(home) && home.gateway.start({program("fast_master")}) && join_home(home) &&
             home.gateway.wait_log("rori_zigbee_init_commplete_process finish"),
         "the home");
    const std::string plug = pair(home, "plug"), door = pair(home, "door");
    std::this_thread::sleep_for(std::chrono::seconds(10));  // their interviews end
    StandInPhone phone(LAN_NAMESPACE);
    need(phone.connect(GATEWAY_IP, home.cloud.local_key()) == 0 && phone.query(plug).word == 0,
         "the phone");

    const auto median_ms = [&](bool is_behind_statistics) {
        std::vector<double> times;
        for (uint8_t round = 0; round < 31; ++round) {
            // The second byte runs from 100 to 130, so no two messages of a pass are equal.
            const RADIO_BYTES statistics = {
                0x19, uint8_t(100 + round), 0xE1, 1, 0x80, 0x61, 0x54, 0x65, 12, 0, 0, 0};
            // The clock starts before the statistics are sent, so whatever they hold up counts
            // towards the door's time.
            const double begin = now_ms();
            if (is_behind_statistics) home.radio.send(plug, {0xE001, statistics});
            need(home.radio.press(door) == 0 && phone.wait_report(door, 1), "the door's report");
            times.push_back(now_ms() - begin);
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        std::ranges::sort(times);
        return times[times.size() / 2];
    };
    const double idle_ms = median_ms(false);
    home.cloud.broker_freeze(true);
    const double frozen_ms = median_ms(true);
    // Without a report of the statistics, the second median would show a door behind nothing.
    need(phone.wait_report(plug, 17) != nullptr, "the statistics");
    home.cloud.broker_freeze(false);
    std::printf("a door behind statistics, broker frozen: %.3f ms, %.2f times the idle gateway's\n",
                frozen_ms, frozen_ms / idle_ms);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    // Runs whatever benchmark filter is given, since the library reads its flags only afterwards.
    measure_door();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
