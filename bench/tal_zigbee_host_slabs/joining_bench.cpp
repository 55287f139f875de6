// How long a whole room takes to join, and what the host adds to a frame that
// comes in. Takes some 15 s.
#include <chrono>
#include <cstdio>

#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/rori_gw_host_init.h"
#include "tools/home/private_root.h"
#include "tools/radio/stand_in_radio.h"

namespace {

constexpr int ROOM = 50;
constexpr double PACE_MS = ROOM * 4 * 50;  // each is asked for its endpoints and three descriptors

// One more device is mute to the questions for its descriptors.
bool measure_room(StandInRadio& radio, int port) {
    RADIO_DEVICE_S row = *radio_kind("switch");
    row.model = "Triple";
    row.endpoints.push_back({3, 0x0100, {0x0006}});
    radio.on_frame(radio.pair(row), [](const RADIO_FRAME_S& frame) {
        return frame.endpoint == 0 && frame.cluster == 4;
    });
    for (int i = 0; i < ROOM; ++i) radio.pair(row);

    const int64_t begin_ms = plat_now_ms();
    tal_zigbee_host_set_network_status(0, 1);
    if (tal_zigbee_host_enable_permit_join(0, 120) != 0) return false;
    for (int announced = 0; announced < ROOM;) {
        if (plat_now_ms() - begin_ms > 60'000) return false;
        rori_gw_host_pass(100);
        for (TY_Z3_MSG_S msg; host_channel_recv(port, msg, 0);)
            announced += msg.type == uint32_t(FROM_HOST_E::joined);
    }
    const auto took_ms = double(plat_now_ms() - begin_ms);
    std::printf("%d devices and a mute one join  %8.0f ms, %.2f times the queue's pace\n", ROOM,
                took_ms, took_ms / PACE_MS);
    return true;
}

// From the kit to the report callback, with all devices reporting in turn.
double frame_ns(uint16_t devices) {
    zb_device_table_clear();
    for (uint16_t node = 1; node <= devices; ++node)
        *zb_device_first_free() = {
            .endpoint = 1, .node_id = node, .eui64 = {uint8_t(node), 1}, .state = ZB_DEVICE_JOINED};
    host_report_cbs().command_received = [](const TY_APS_FRAME_S&) {};

    constexpr int FRAMES = 2'000;
    constexpr uint8_t REPORT[] = {0x18, 1, 0x0A, 0, 0, 0x10, 1};
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < FRAMES; ++i)
        zb_on_message({.aps = {ZB_HOME_PROFILE, 0x0006, 1, 1},
                       .sender = uint16_t(1 + i % devices),
                       .bytes = REPORT});
    const std::chrono::duration<double, std::nano> took = std::chrono::steady_clock::now() - begin;
    return took.count() / FRAMES;
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    StandInRadio radio;
    const int port = host_channel_open(Z3_DEVICE_LAYER_PORT);
    if (radio.start("/radio", {.port = "/dev/ttyS1"}) != 0 ||
        rori_gw_host_start({.dev_name = "/dev/ttyS1", .storage_path = "/rori"}) != 0 ||
        tal_zigbee_host_create_network(0, true, 0x1A2B, 10, 15) != 0)
        return 1;
    while (emberAfNetworkState() != ZB_JOINED) rori_gw_host_pass(100);
    if (!measure_room(radio, port)) return 1;

    double few_ns = 1e9, many_ns = 1e9;
    for (int round = 0; round < 200; ++round) {  // in turns, so that both see the same machine
        few_ns = std::min(few_ns, frame_ns(10));
        many_ns = std::min(many_ns, frame_ns(200));
    }
    std::printf("a frame among 10 and 200 devices  %6.0f ns, %.0f ns: %.2f times\n", few_ns,
                many_ns, many_ns / few_ns);
    return 0;
}
