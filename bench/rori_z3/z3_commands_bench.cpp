// Commands and reports of Zigbee devices: their way through the device layer among
// few and many devices, and a report's wait behind raw ones when the broker stalls.
#include <chrono>
#include <cstdio>
#include <thread>

#include "bench/measuring.h"
#include "components/smart_frame/engine_world.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/data_down.h"
#include "rori_z3/frames/own_cluster.h"
#include "rori_z3/network_state.h"
#include "runtime/tal_os.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_report.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tests/eventually.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_phone.h"

namespace {

using Clock = std::chrono::steady_clock;

// `work` gives the moment at which its way has ended.
double median_us(int rounds, const std::function<Clock::time_point(int round)>& work) {
    // The work names its own end, because a way may end inside a callback, before the call that
    // began it returns.
    return median(rounds, [&](int round) {
        const Clock::time_point begin = Clock::now();
        return std::chrono::duration<double, std::micro>(work(round) - begin).count();
    });
}

// The ratio is against the anchor: 30 us beside an anchor of 20 us prints 1.50 times.
void show(const char* what, double us, const char* against, double anchor_us) {
    std::printf("%-40s %10.1f us, %.2f times %s\n", what, us, us / anchor_us, against);
}

// With the program `master`. A data point may report 200 times a minute.
void measure_frozen_broker() {
    Home home;
    need(open_new_home(home) && home.gateway.start({MASTER}) && join_home(home) &&
             home.gateway.wait_log("rori_zigbee_init_commplete_process finish") &&
             home.cloud.permit(60) == 0,
         "the home");
    const std::string module = home.radio.pair("module");
    // The module's own report shows that it has joined and that its reports reach the cloud; only
    // then is it used.
    need(home.cloud.wait_report(module, 3, 60'000) != nullptr, "the module");
    StandInPhone phone(LAN_NAMESPACE);
    need(eventually([&] { return phone.connect(GATEWAY_IP, home.cloud.local_key()) == 0; }) &&
             phone.query(module).word == 0,
         "the phone");

    // Shared by both measurements and never reset: the sound rounds send 1 to 9, the frozen ones
    // 10 to 18. No number comes twice, so an old report cannot pass for a new one.
    uint8_t value = 0;
    const auto behind_ten_raw = [&](int) {
        // The raw reports differ in their second byte within a round and in their first between
        // rounds, so no two are alike.
        for (uint8_t i = 0; i < 10; ++i)
            home.radio.set(module, {RADIO_DP_CLUSTER, 6}, RADIO_BYTES{value, i});
        home.radio.set(module, {RADIO_DP_CLUSTER, 2}, RADIO_BYTES{0, 0, 0, ++value});
        // Reports of data point 2 with another value are passed over until this round's number
        // comes.
        need(eventually(
                 [&] { return json_text(phone.wait_report(module, 2)) == std::to_string(value); }),
             "the report");
        return Clock::now();
    };
    // Must run before the broker freezes, as it is the anchor for the frozen figure.
    const double sound_us = median_us(9, behind_ten_raw);
    home.cloud.broker_freeze(true);
    show("behind ten raw reports, broker frozen", median_us(9, behind_ten_raw), "a sound one's",
         sound_us);
    home.cloud.broker_freeze(false);
}

// In this process, with a cloud that answers at once.
void measure_ways() {
    constexpr int ROUNDS = 1500;
    // Written by the report hook and read by the upward rounds; static, so that the hook needs no
    // capture.
    static Clock::time_point hooked;
    need(rori_base_utilities_init() == 0 && tal_log_set_level(LOG_LEVEL_ERR) == 0, "the log");
    need(ws_db_init("/tmp/") == 0 && rcd_db_init("/tmp/") == 0 && subdev_core_init() == 0,
         "the stores");
    world().keep_texts = false;
    // Each publication is confirmed with 0 within the call, so no time of a network enters the
    // figures.
    world().on_publish = [](std::string_view, const std::function<void(int)>& done) { done(0); };
    world_start("");
    // The comma notes the moment and then gives 0 as the hook's status.
    sf_regist_dp_rept_cb(
        {.dp_rept_post_cb = [](int, const SF_DP_REPT_S&) { return hooked = Clock::now(), 0; }});

    // Grows over the calls of among: the second one keeps the first 10 devices and adds 190.
    std::vector<std::string> ids;
    const auto among = [&](size_t devices) {
        while (ids.size() < devices) {
            const std::string& id =
                ids.emplace_back("a00100000000" + std::to_string(1000 + ids.size()));
            const auto cntl = world_add(
                id, R"([{"id":2,"mode":"rw","property":{"type":"value","min":0,"max":65535}}])");
            // The size already counts the new id, so index 0 sees 1 and gets the private type,
            // index 1 sees 2 and gets the other. Even indexes are thus modules and odd ones bulbs,
            // which the two pickers below rely on.
            const uint32_t uddd = ids.size() % 2 ? 0x200 | UDDD_TY_PRO : 0x02600B06;
            need(subdev_core_create_bind_node({.id = id, .tp = 3, .s_id = "s1", .uddd = uddd},
                                              cntl) == 0,
                 "a device");
        }
        // The number of devices has to be even, or the remainder would mix the two kinds. With 10
        // devices, round 7 takes module 14 % 10 = 4 and bulb 15 % 10 = 5.
        const auto module = [&](int round) { return ids[size_t(2 * round) % devices]; };
        const auto bulb = [&](int round) { return ids[size_t(2 * round + 1) % devices]; };
        const double colour_us = median_us(ROUNDS, [&](int round) {
            const DP_OBJ_CMD_S cmd = {.dps = {dp_make_text(5, "00b403e801f4")}};
            need(rori_z3_dev_data_down(bulb(round), {.obj = &cmd}) == 0, "a colour");
            return Clock::now();
        });
        // The round is the value, at most 1499 and so within the schema's range, and a module
        // never gets the same one twice.
        const double down_us = median_us(ROUNDS, [&](int round) {
            const DP_OBJ_CMD_S cmd = {.dps = {dp_make(2, PROP_VALUE, round)}};
            need(rori_z3_dev_data_down(module(round), {.obj = &cmd}) == 0, "a command");
            return Clock::now();
        });
        // The round fills the last two bytes, high one first: 300 becomes 1 and 44. The end is the
        // hook's moment, not the return of the call, so the hook has to run before the call
        // returns.
        const double up_us = median_us(ROUNDS, [&](int round) {
            const TY_APS_FRAME_S frame = {
                .clusterId = Z3_CLUSTER_PRIVATE,
                .cmdType = Z3_CMD_CLUSTER,
                .data = {2, 2, 0, 4, 0, 0, uint8_t(round >> 8), uint8_t(round)}};
            need(rori_z3_com_pro_recv(frame, module(round)) == 0, "a report");
            return hooked;
        });
        // The order differs from that of the measuring above and must match the names that unpack
        // it below.
        return std::tuple(down_us, colour_us, up_us);
    };
    // The small number has to come first, since devices are only added and never removed.
    const auto [few_down_us, few_colour_us, few_up_us] = among(10);
    const auto [down_us, colour_us, up_us] = among(200);
    show("command to datagram, 200 devices", down_us, "that of 10", few_down_us);
    show("colour to datagram, 200 devices", colour_us, "that of 10", few_colour_us);
    show("frame to the engine's hook, 200 devices", up_us, "that of 10", few_up_us);
}

// Stays false for the broker's measurement, which runs in real time, and is set before the ways
// are measured.
bool skips_pauses = false;

}  // namespace

// Always true, so the commands sent in this process do not wait for a real connection.
bool rori_z3_host_is_connected() {
    return true;
}

// With the pauses skipped, the figures hold the work of the device layer and not its sleeping.
void tal_system_sleep(uint32_t ms) {
    if (!skips_pauses) std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    measure_frozen_broker();
    skips_pauses = true;
    measure_ways();
}
