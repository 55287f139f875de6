// What the Zigbee device layer costs the rest of the gateway: a phone's wait behind
// a busy radio, the start with a dead one, and a frame's way among many devices.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <mutex>
#include <semaphore>
#include <thread>

#include "bench/measuring.h"
#include "master/src/gateway.h"
#include "ravlo_cxx/stTask.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/data_down.h"
#include "rori_z3/frames/dispatch.h"
#include "rori_z3/host_link.h"
#include "rori_z3/network/host_receiver.h"
#include "rori_z3/report/dp_report.h"
#include "smart_frame/dp_report.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/services/gw_msg_queue.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tests/eventually.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_phone.h"

namespace {

constexpr int COMMANDS = 50;

// Counts frames that reached the decoder's place: one release for each dispatch, one acquire for
// each frame that measure_frames sends.
std::counting_semaphore decoded(0);

// The rest comes after the time is taken, so it spaces the rounds without being part of the
// result.
double median_ms(int rounds, const std::function<void(int round)>& work, int rest_ms = 0) {
    return median(rounds, [&](int round) {
        const double ms = ms_of([&] { work(round); });
        std::this_thread::sleep_for(std::chrono::milliseconds(rest_ms));
        return ms;
    });
}

void show(const char* what, double ms, const char* against, double anchor_ms) {
    std::printf("%-36s %8.3f ms, %.2f times %s\n", what, ms, ms / anchor_ms, against);
}

// Serves as the gateway process that main starts from this same executable. The data points and
// the gateway live on this stack frame, which stays until the process is killed.
[[noreturn]] void run_gateway() {
    stTask_init();
    std::thread(tickLoop).detach();
    OwnDataPoints data_points;
    Gateway gateway(GATEWAY_CONFIG, data_points);
    need(gateway.start() == 0, "the gateway's start");
    // pause() returns after a handled signal, hence the loop.
    for (;;) pause();
}

void measure_busy_radio(Home& home) {
    need(home.gateway.wait_log("rori_zigbee_init_commplete_process finish") &&
             home.cloud.permit(60) == 0,
         "the network");
    const std::string light = home.radio.pair("light");
    need(home.gateway.wait_log("device bind success inform"), "the join");
    std::this_thread::sleep_for(std::chrono::seconds(5));  // its interview ends

    std::mutex mtx;
    std::vector<double> frames_ms;
    // The handler and the evaluation below share frames_ms, so both take the mutex. Just the
    // cluster-specific on/off frames are timed; other traffic to the light would distort the
    // spacing.
    home.radio.on_frame(light, [&](const RADIO_FRAME_S& frame) {
        const std::lock_guard lock(mtx);
        if (frame.cluster == Z3_CLUSTER_ON_OFF && frame.specific()) frames_ms.push_back(now_ms());
        return true;
    });
    StandInPhone phone(LAN_NAMESPACE);
    need(eventually([&] { return phone.connect(GATEWAY_IP, home.cloud.local_key()) == 0; }),
         "the phone");
    // The rounds send 0 to 59, and the second series starts at 0 again after 59, so each command
    // changes the value.
    const auto command_to_report = [&](int round) {
        need(phone.set("", 2, std::to_string(round)).word == 0 && phone.wait_report("", 2),
             "a report");
    };
    const double idle_ms = median_ms(60, command_to_report, 20);
    // On and off alternate, so no command equals the one before it. They are all handed over
    // before the second series starts, which then competes with the work they leave behind.
    for (int i = 0; i < COMMANDS; ++i) home.cloud.set(light, 1, i % 2 ? "false" : "true");
    show("a phone's report behind 50 commands", median_ms(60, command_to_report, 20),
         "the idle gateway's", idle_ms);

    std::this_thread::sleep_for(std::chrono::seconds(8));  // the last one, and any repetition
    // The handler refers to local variables of this function, while the radio outlives it, so it
    // has to be taken out before the return.
    home.radio.on_frame(light, {});
    const std::lock_guard lock(mtx);
    // The spacing divides by the number of gaps, which would be zero for a single frame. With 50
    // frames over 4900 ms there are 49 gaps of 100 ms.
    need(frames_ms.size() > 1, "the frames");
    std::printf("%d commands give %zu frames, %.1f ms apart\n", COMMANDS, frames_ms.size(),
                (frames_ms.back() - frames_ms.front()) / double(frames_ms.size() - 1));
}

// Takes the median of nine restarts with the radio frozen, then of nine with Zigbee configured
// away. The second is the anchor, so a ratio near 1 means that a dead radio doesn't delay the
// start.
void measure_dead_radio(Home& home) {
    const auto restart = [&](int) { need(home.power_cut(), "a restart"); };
    need(home.radio.fault(R"({"freeze":true})") == 0, "the freeze");
    const double dead_ms = median_ms(9, restart);
    need(home.configure(R"({"rori":{"zigbee":null}})"), "the configuration");
    show("to the cloud with a dead radio", dead_ms, "without any", median_ms(9, restart));
}

// In this process, where the benchmark is the host.
void measure_frames() {
    need(ws_db_init("/tmp/") == 0 && rcd_db_init("/tmp/") == 0 && subdev_core_init() == 0 &&
             normal_queue_init() == 0 &&
             gw_subdev_sys_mag_hb_init([](std::string_view) {}, 1000) == 0 &&
             rori_z3_MsgCommInit() == 0,
         "the device layer");
    need(tal_log_set_level(LOG_LEVEL_ERR) == 0, "the log");
    rori_z3_set_started(1);
    // The device number fills one byte, so addresses stay distinct up to 256 devices.
    const auto eui64 = [](int device) { return EUI64{uint8_t(device), 0, 0, 0, 0, 0, 1, 0xA0}; };
    // Adds just the devices that are still missing, so the calls have to go from few to many:
    // after 10, a call for 200 adds numbers 10 to 199.
    const auto among = [&](int devices) {
        for (int i = rori_iot_get_subdev_num(); i < devices; ++i)
            need(subdev_core_create_node(
                     {.id = zb_eui64_text(eui64(i)), .tp = 3, .uddd = 0x0200}) == 0,
                 "a device");
        return median_ms(5000, [&](int round) {
            // The sender moves on with each round, so 5000 rounds among 200 devices give each 25
            // frames, and a lookup can't profit from meeting the same device twice in a row.
            const TY_APS_FRAME_S report = {.eui64 = eui64(round % devices),
                                           .clusterId = Z3_CLUSTER_ON_OFF,
                                           .data = {0, 0, 0x10, 1}};
            need(rori_msg_send_now(host_msg(FROM_HOST_E::frame, report)) == 0, "a frame");
            // Waiting here ends the measured time at the decoder and keeps one frame under way at
            // a time.
            decoded.acquire();
        });
    };
    const double few_ms = among(10);
    show("socket to decoder, 200 devices", among(200), "that of 10", few_ms);
}

}  // namespace

// In place of encoders and decoders: one frame for each command, taken as answered.
int rori_z3_dev_data_down(std::string_view dev_id, const Z3_CMD_S& cmd) {
    // The value of the first data point doubles as the command of the on/off cluster: false gives
    // 0, off, and true gives 1, on.
    const auto on = uint8_t(dp_number(cmd.obj->dps[0]));
    const int ret = rori_z3_send_zcl(
        rori_z3_frame_to(*z3_eui64_parse(dev_id), Z3_CLUSTER_ON_OFF, Z3_CMD_CLUSTER, on));
    // A failed send is returned without a report, so the cloud doesn't see a value that no frame
    // carried.
    return ret != 0 ? ret : dev_report_dp_json_async(dev_id, cmd.obj->dps);
}

void rori_z3_dev_report_dispatch(TY_APS_FRAME_S&, std::string_view, uint32_t) {
    decoded.release();
}

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    // Has to come before the home is opened, or the child would start a home and a gateway of its
    // own.
    if (argc > 1 && argv[1] == std::string("gateway")) run_gateway();
    Home home;
    need(
        open_new_home(home) && home.gateway.start({"/proc/self/exe", "gateway"}) && join_home(home),
        "the home");
    measure_busy_radio(home);
    measure_dead_radio(home);
    home.gateway.kill();
    measure_frames();
}
