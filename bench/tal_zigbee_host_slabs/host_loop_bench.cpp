// What the Zigbee host adds to a frame on its way down and up, beside one bare
// command to the stand-in radio. The radio has to be woken for each, too.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <semaphore>
#include <thread>

#include "bench/measuring.h"
#include "platform/zigbee/ezsp_commands.h"
#include "storage/rcd_db.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/rori_gw_host_init.h"
#include "tests/home/device_layer_port.h"
#include "tools/home/private_root.h"
#include "tools/radio/stand_in_radio.h"

namespace {

using namespace std::chrono;

// Also the divisor for the processor time in time_report, and the reason its sequence fits in a
// byte.
constexpr int ROUNDS = 200;

// The median. Between two, the host falls idle and its gap passes.
double microseconds_of(const std::function<void()>& work) {
    std::vector<double> times;
    for (int i = 0; i < ROUNDS; ++i) {
        std::this_thread::sleep_for(15ms);
        const auto begin = steady_clock::now();
        work();
        times.push_back(duration<double, std::micro>(steady_clock::now() - begin).count());
    }
    std::ranges::sort(times);
    return times[times.size() / 2];
}

// Gives the last of them.
std::string add_lamps(StandInRadio& radio, DeviceLayerPort& layer, int count) {
    std::string lamp;
    for (int i = 0; i < count; ++i) {
        lamp = radio.pair("light");
        // Waits for each lamp to be described before the next one joins, which also takes these
        // messages out of the queue.
        need(layer.next<TY_Z3_DEV_IF_S>(FROM_HOST_E::described).has_value(), "join");
    }
    std::this_thread::sleep_for(8s);  // the interviews end
    need(layer.link_check(), "link check");
    return lamp;
}

double processor_us(clockid_t thread) {
    timespec time{};
    clock_gettime(thread, &time);
    // Both parts become microseconds: 2 s and 500000 ns give 2000500.
    return double(time.tv_sec) * 1e6 + double(time.tv_nsec) / 1e3;
}

struct REPORT_S {
    double us;       // with the stand-in's share, which grows with its devices
    double host_us;  // of the processor, in the host's thread
};

REPORT_S time_report(StandInRadio& radio, DeviceLayerPort& layer, const std::string& lamp,
                     clockid_t host) {
    uint8_t sequence = 0;
    const auto report = [&](const std::string& from) {
        // A new sequence for each report, so that none looks like a repeat of the one before.
        radio.send(from, {0x0402, {0x18, ++sequence, 0x0A, 0, 0, 0x29, 1, 0}});
        need(layer.next<TY_APS_FRAME_S>(FROM_HOST_E::frame).has_value(), "report");
    };
    for (const auto& device : radio.state().devices)  // so that the filter knows all
        if (device.id != lamp) sequence += 100, report(device.id);
    // The lamp, left out above, then counts from 1 to 200 without a repeat. More than 255 rounds
    // would wrap and use numbers again.
    sequence = 0;
    const double before_us = processor_us(host);
    const double us = microseconds_of([&] { report(lamp); });
    // The time is a median, but the share is a mean: what the host's thread used over all rounds,
    // including its work during the pauses, divided by ROUNDS.
    return {us, (processor_us(host) - before_us) / ROUNDS};
}

}  // namespace

int main(int, char** argv) {
    enter_private_root({argv[0]});
    StandInRadio radio;
    DeviceLayerPort layer;
    // The radio comes first, since the host is then started on the same /dev/ttyS1.
    need(radio.start("/radio", {.port = "/dev/ttyS1"}) == 0 && rcd_db_init("/tmp") == 0, "radio");
    need(rori_gw_host_start({"/dev/ttyS1", "/tmp", "/tmp", "/tmp", "/tmp"}) == 0, "host");
    // Has to come before the loop's thread, as the command is called directly from this one. No
    // network has been formed yet, so ZB_NO_NETWORK is the right answer.
    const double bare =
        microseconds_of([] { need(ezspNetworkState() == ZB_NO_NETWORK, "command"); });
    // Runs without an end and is not joined. Returning from main would destroy a joinable
    // std::thread and terminate the program.
    std::thread loop([] {
        for (;;) rori_gw_host_pass(-1);
    });
    clockid_t host;
    // The clock of the loop's thread, which lets this thread read how much processor time the host
    // has used.
    need(pthread_getcpuclockid(loop.native_handle(), &host) == 0, "clock");
    layer.send(TO_HOST_E::form_network, Z3_FORM_S{false, true, 1, 8, 15});
    // Joining can only be permitted once the network is there.
    need(layer.next<TAL_ZG_NWK_INFO_S>(FROM_HOST_E::network_info).has_value(), "network");
    layer.send(TO_HOST_E::permit_join, uint16_t{3600});

    const std::string lamp = add_lamps(radio, layer, 10);
    // Keeps a release that comes before the acquire, so a fast frame is not missed.
    std::counting_semaphore<> arrived(0);
    radio.on_frame(lamp, [&](const RADIO_FRAME_S& frame) {
        // Other frames to the lamp must not end a round, so only those of the cluster sent below
        // count.
        if (frame.cluster == 6) arrived.release();
        return true;
    });
    const TY_APS_FRAME_S on{.eui64 = *z3_eui64_parse(lamp),
                            .clusterId = 6,
                            .dstEp = 1,
                            .cmdType = Z3_CMD_CLUSTER,
                            .cmdId = 1};
    const double down = microseconds_of([&] {
        layer.send(TO_HOST_E::send_frame, on);
        arrived.acquire();
    });
    const REPORT_S up = time_report(radio, layer, lamp, host);
    // The 190 lamps join before time_report begins, because arguments are evaluated first. With
    // the 10 from before that makes 200, and the last one added does the reporting.
    const REPORT_S up_200 = time_report(radio, layer, add_lamps(radio, layer, 190), host);

    std::printf("bare command          %6.0f us\n", bare);
    std::printf("command to the radio  %6.0f us  %.2f times that\n", down, down / bare);
    std::printf("report, 10 devices    %6.0f us  %.2f times that\n", up.us, up.us / bare);
    std::printf("report, 200 devices   %6.0f us  %.2f times that of 10\n", up_200.us,
                up_200.us / up.us);
    std::printf("the host's share      %6.0f us  %.2f times that of 10\n", up_200.host_us,
                up_200.host_us / up.host_us);
    std::fflush(stdout);
    _exit(0);  // not exit(): the host still runs
}
