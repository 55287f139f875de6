// That locks and MCUs hold up nobody, with the real program: a door's report on its way
// to a phone, and an unlock on its way to the radio, each beside the idle gateway's.
#include <chrono>
#include <cstdio>
#include <fstream>

#include "bench/measuring.h"
#include "runtime/uni_codec.h"
#include "tests/eventually.h"
#include "tests/home/test_home.h"
#include "tools/phone/stand_in_phone.h"

namespace {

using namespace std::chrono_literals;

constexpr int ROUNDS = 31;
constexpr int MCU_FIRMWARE = 9;

double median_ms(const std::function<bool()>& round) {
    return median(ROUNDS, [&](int) {
        const double ms = ms_of([&] { need(round(), "a round"); });
        std::this_thread::sleep_for(150ms);  // the pause behind a frame has ended
        return ms;
    });
}

void compare(const char* what, double busy_ms, double idle_ms) {
    std::printf("%-46s %.3f ms, %.2f times the idle gateway's\n", what, busy_ms, busy_ms / idle_ms);
}

std::string pair(Home& home, const std::string& kind) {
    need(home.cloud.permit(60) == 0, "the open network");
    const std::string id = home.radio.pair(kind);
    need(home.gateway.wait_log("hb_set " + id), "the bind");
    if (kind == "lock") need(eventually([&] { return home.radio.state(id)->lock.time; }), "a key");
    return id;
}

// The stand-in's way to the broker takes most of the time, so a phone's is measured too.
void measure_unlock(Home& home, StandInPhone& phone, const std::string& lock,
                    const std::string& other) {
    const auto unlock_ms = [&](bool by_phone) {
        return median_ms([&] {
            while (home.radio.wait_frame(lock, RADIO_DP_CLUSTER, 0)) {
            }
            const bool is_sent = by_phone ? phone.set(lock, 21, "true").word == 0
                                          : home.cloud.set(lock, 21, "true") == 0;
            return is_sent && home.radio.wait_frame(lock, RADIO_DP_CLUSTER);
        });
    };
    const double cloud_ms = unlock_ms(false), phone_ms = unlock_ms(true);
    home.radio.power(other, false);
    for (uint8_t n = 0; n < 200; ++n) {
        home.cloud.set(other, 24, json_quoted(uni_base64_encode({&n, 1})));
        std::this_thread::sleep_for(5ms);
    }
    compare("the cloud's unlock behind 200 passwords:", unlock_ms(false), cloud_ms);
    compare("a phone's:", unlock_ms(true), phone_ms);
}

void measure_door(Home& home, StandInPhone& phone, const std::string& door, const std::string& lock,
                  const std::string& mcu) {
    const auto report = [&] { return home.radio.press(door) == 0 && phone.wait_report(door, 1); };
    const double idle_ms = median_ms(report);

    home.cloud.delay(7000);
    home.radio.press(lock, 2);
    compare("a door while a lock's request hangs:", median_ms(report), idle_ms);
    home.cloud.delay(0);

    std::ofstream("/tmp/image") << std::string(48 * 70, 'x');
    need(home.cloud.upgrade(mcu, "/tmp/image", "1.1.0", {MCU_FIRMWARE}) == 0, "the update");
    compare("a door while an MCU takes firmware:", median_ms(report), idle_ms);
    need(eventually([&] { return !home.radio.state(mcu)->file.empty(); }), "the image");
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    need(open_new_home(home) && home.configure(R"({"log_level":4})") &&
             home.gateway.start({program("fast_master")}) && join_home(home) &&
             home.gateway.wait_log("rori_zigbee_init_commplete_process finish"),
         "the home");
    const std::string door = pair(home, "door"), mcu = pair(home, "mcu");
    const std::string other = pair(home, "lock"), lock = pair(home, "lock");
    std::this_thread::sleep_for(10s);  // their interviews end
    StandInPhone phone(LAN_NAMESPACE);
    need(phone.connect(GATEWAY_IP, home.cloud.local_key()) == 0 && phone.query(door).word == 0,
         "the phone");
    measure_door(home, phone, door, lock, mcu);
    measure_unlock(home, phone, lock, other);
}
