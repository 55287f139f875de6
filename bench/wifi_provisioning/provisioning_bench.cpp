// A gateway with simulated radios: what crowded air costs EZ provisioning, and what a
// busy radio costs a command. Each should take at most twice its time in quiet.
#include <unistd.h>

#include <filesystem>
#include <iostream>

#include "bench/round_trips.h"
#include "master/src/gateway.h"
#include "ravlo_cxx/stTask.h"
#include "svc_bt/ble_link.h"
#include "svc_bt/tkl_ble.h"
#include "tests/eventually.h"
#include "tests/home/air/air_home.h"
#include "tests/home/air/sim_radios.h"
#include "tests/home/test_home.h"
#include "tools/phone/phone_ble.h"
#include "tools/phone/phone_ez.h"
#include "tools/phone/stand_in_phone.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"

namespace {

using namespace std::chrono;

constexpr int FOREIGN_PER_MS = 2;
constexpr int COMMANDS = 50;  // they fit into one scan, or two frames

// Each line of its input keeps a radio busy for some seconds.
int run_gateway() {
    stTask_init();
    std::thread(tickLoop).detach();
    OwnDataPoints data_points;
    Gateway gateway(GATEWAY_CONFIG, data_points, {0, WIFI_START_EZ});
    if (!sim_wifi_start() || gateway.start() != 0 || !sim_ble_host_start()) _exit(1);
    const auto scan = [] {
        std::vector<WIFI_AP_S> found;
        (void)tal_wifi_scan_all(found);
    };
    const auto send = [] { (void)rori_ble_sdk_send({0, BLE_CMD_PASS_THROUGH, BLE_BYTES(970)}); };
    for (std::string line; std::getline(std::cin, line);)
        for (int i = 0; i < 2; i++) line == "scan" ? wifi_post(scan) : ble_queue().post(send);
    _exit(0);
}

void crowd_the_air(const std::stop_token& stop) {
    const AirSender air(AIR_TO_GATEWAY);
    size_t count = 0;
    for (auto due = steady_clock::now(); !stop.stop_requested(); due += milliseconds(1)) {
        for (int i = 0; i < FOREIGN_PER_MS; i++, count++)
            air.send(HOME_ROUTER.channel, ez_frame({.from = {2, 7, 7, 7, 7, uint8_t(count)},
                                                    .from_ds = i == 1,
                                                    .length = 60 + count * 37 % 1400}));
        std::this_thread::sleep_until(due);
    }
}

double provision_ms(Home& home, const std::string& token, bool is_crowded) {
    if (!home.gateway.start({std::filesystem::read_symlink("/proc/self/exe"), "gateway"}) ||
        !home.gateway.wait_log("start 0x10001 ret:0"))
        bench_fail("it doesn't sniff");
    std::jthread crowd;
    if (is_crowded) crowd = std::jthread(crowd_the_air);
    std::this_thread::sleep_for(milliseconds(200));  // it has tuned in
    PhoneEz phone;
    const auto begin = steady_clock::now();
    if (!phone.ez_start(PHONE_BROADCAST, HOME_ROUTER, token) ||
        !home.gateway.wait_log("Netcfg Finish"))
        bench_fail("no finish");
    return duration<double, std::milli>(steady_clock::now() - begin).count();
}

void measure_provisioning(Home& home) {
    const auto in_air = [&](const char* what, bool is_crowded) {
        return measure_ms(
            what, [&](int) { return provision_ms(home, "AYnotknownpro", is_crowded); }, 7);
    };
    const TIMES_S quiet = in_air("broadcast to finish", false);
    compare("crowded / quiet", in_air("among 2000 frames a second", true), quiet);
}

// Without the cloud, for with it there is no phone on Bluetooth.
void measure_commands(Home& home) {
    (void)provision_ms(home, home.cloud.token(GATEWAY_UUID), false);
    if (!eventually([&] { return home.cloud.home().devices.contains(home.cloud.device_id()); }) ||
        !gateway_obeys(home, 1))
        bench_fail("not activated");
    const std::string key = home.cloud.local_key();
    home.cloud_off();
    StandInPhone phone(LAN_NAMESPACE);
    PhoneBle near;
    if (near.ble_pair(GATEWAY_UUID, key) != 2 || phone.connect(GATEWAY_IP, key) != 0 ||
        !air_put_routers({{HOME_ROUTER}, 2000}))
        bench_fail("no phone");
    const auto command_ms = [&](int round) {
        const auto begin = steady_clock::now();
        phone.set("", 2, std::to_string(round));
        if (!phone.wait_report("", 2)) bench_fail("no report");
        return duration<double, std::milli>(steady_clock::now() - begin).count();
    };
    const TIMES_S quiet = measure_ms("command to report", command_ms, COMMANDS);
    home.gateway.type("frame");
    compare("frame / quiet", measure_ms("while a frame leaves", command_ms, COMMANDS), quiet);
    if (!near.ble_wait(BLE_CMD_PASS_THROUGH)) bench_fail("no frame");
    home.gateway.type("scan");
    compare("scan / quiet", measure_ms("during a scan", command_ms, COMMANDS), quiet);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    if (argc > 1 && argv[1] == std::string("gateway")) return run_gateway();
    Home home;
    if (!open_new_home(home, {}, HOME_BRIDGED) || !lay_air(home) ||
        !air_put_routers({{HOME_ROUTER}}))
        return 1;
    measure_provisioning(home);
    measure_commands(home);
    return 0;
}
