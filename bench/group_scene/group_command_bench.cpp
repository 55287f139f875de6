// From the cloud's group command to its frame at the radio, with the real program.
#include "bench/round_trips.h"
#include "tests/eventually.h"
#include "tests/home/test_home.h"

namespace {

using namespace std::chrono_literals;

constexpr uint16_t ON_OFF = 0x0006;
constexpr size_t LAMPS = 50;
constexpr int COMMANDS = 21;
// The radio takes 9 group frames in 9 s, and loses the next. Clear of 1.1 s, too: after an
// idle second the MQTT library sleeps for 100 ms.
constexpr auto PAUSE = 1600ms;

void make_group(Home& home, const std::string& gid, const std::vector<std::string>& lamps) {
    if (home.cloud.group(gid, lamps) != 0 ||
        !home.cloud.wait_message("gw", CLOUD_GROUP_ANSWER, HOME_WAIT_MS) ||
        cloud_group_members(home.cloud.home(), gid) != lamps)
        bench_fail("no group");
}

TIMES_S measure_group(Home& home, const char* what, const std::string& gid,
                      const std::string& lamp) {
    const auto command = [&](int round) {
        std::this_thread::sleep_for(PAUSE);
        const auto begin = std::chrono::steady_clock::now();
        // Aside: the stand-in waits for its broker's acknowledgement, long after the frame.
        const std::jthread sender(
            [&] { home.cloud.group_set(gid, 1, round % 2 ? "true" : "false"); });
        while (const auto frame = home.radio.wait_frame(lamp, ON_OFF))
            if (frame->to == RADIO_TO_E::group)
                return (std::chrono::steady_clock::now() - begin) / 1.0ms;
        bench_fail("no frame");
    };
    return measure_ms(what, command, COMMANDS);
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home) || !home.configure(R"({"log_level":4})") ||
        !home.gateway.start({program("fast_master")}) || !join_home(home) ||
        !home.gateway.wait_log("rori_zigbee_init_commplete_process finish") ||
        !gateway_obeys(home, 1) || home.cloud.permit(254) != 0)
        bench_fail("no home");
    std::vector<std::string> lamps;
    while (lamps.size() < LAMPS) {
        lamps.push_back(home.radio.pair("light"));
        if (!eventually([&] { return home.cloud.home().devices.contains(lamps.back()); }))
            bench_fail("a lamp is not bound");
    }
    make_group(home, "10010", {lamps[0], lamps[1]});
    make_group(home, "10020", lamps);

    const TIMES_S two = measure_group(home, "2 members", "10010", lamps[0]);
    compare("against 2", measure_group(home, "50 members", "10020", lamps[0]), two);
    home.radio.power(lamps.back(), false);
    home.cloud.group("10030", std::vector(20, lamps.back()));  // each waits for its answer
    compare("against 2", measure_group(home, "50, while a lamp is waited for", "10020", lamps[0]),
            two);
    if (home.cloud.wait_message("gw", CLOUD_GROUP_ANSWER, 0))
        bench_fail("the wait ended too early");
}
