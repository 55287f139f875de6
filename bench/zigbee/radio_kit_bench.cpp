// The serial road to the radio: a command against a bare echo over a
// pseudo-terminal (at most four times), and a report among 200 devices against
// one among 10 (at most 1.5 times, and no file is written).
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <thread>

#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/network_creator.h"
#include "runtime/plat_wait.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/handlers.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"
#include "tal_zigbee_host_slabs/ncp/serial_link.h"
#include "tools/home/private_root.h"
#include "tools/radio/stand_in_radio.h"

namespace {

StandInRadio& radio() {
    static auto* the_radio = new StandInRadio;
    return *the_radio;
}

std::vector<std::string> lights;
size_t joined = 0, verified = 0, reports = 0, saves = 0;

void run_until(const std::function<bool()>& done) {
    while (!done()) {
        pollfd line{ncpSerialWakeFd(), POLLIN, 0};
        plat_poll({&line, 1}, std::max<int64_t>(zb_next_deadline() - plat_now_ms(), 0));
        rori_zg_host_af_tick();
    }
}

bool start_network() {
    host_operate_cbs().device_table_save = [](auto) { return ++saves, 0; };
    zb_hooks().trust_center_join = [](const ZB_JOIN_S& join) {
        zb_device_table()[joined++] = {1, 0, 0, join.node, join.eui64, ZB_DEVICE_JOINED};
    };
    zb_hooks().key_establishment = [](const EUI64&, uint8_t) { ++verified; };
    zb_hooks().pre_command = [](const ZB_COMMAND_S& got) { reports += got.aps.cluster == 0x0006; };
    const std::string argv[] = {"bench", "-p", "/dev/ttyS1"};
    return radio().start("/radio", {.port = "/dev/ttyS1"}) == 0 &&
           rori_zg_host_af_main_init(argv) == 0 &&
           emberAfPluginNetworkCreatorNetworkForm(true, 0x1A62, 8, 15) == ZB_OK &&
           networkCreatorSecurityOpen(200) == ZB_OK;
}

void bare_echo(benchmark::State& state) {
    const int far_end = ::posix_openpt(O_RDWR | O_NOCTTY);
    ::unlockpt(far_end);
    const int port = ::open(::ptsname(far_end), O_RDWR | O_NOCTTY);
    termios raw{};
    ::cfmakeraw(&raw);
    ::tcsetattr(port, TCSANOW, &raw);
    std::jthread echo([&] {
        char bytes[64];
        for (ssize_t got; (got = ::read(far_end, bytes, sizeof bytes)) > 0;)
            if (::write(far_end, bytes, size_t(got)) != got) break;
        ::close(far_end);
    });
    char frame[9] = {};
    for (auto _ : state)
        if (::write(port, frame, sizeof frame) <= 0 || ::read(port, frame, sizeof frame) <= 0)
            state.SkipWithError("no echo");
    ::close(port);
}
BENCHMARK(bare_echo)->UseRealTime();

void command(benchmark::State& state) {
    for (auto _ : state)
        if (ezspNetworkState() != ZB_JOINED) state.SkipWithError("no answer");
}
BENCHMARK(command)->UseRealTime();

// Each burst has 200 reports, so only the number of devices differs.
void reports_among(benchmark::State& state) {
    constexpr size_t BURST = 200;
    while (lights.size() < size_t(state.range(0))) lights.push_back(radio().pair("light"));
    run_until([] { return verified >= lights.size(); });
    const size_t saves_before = saves;
    for (auto _ : state) {
        reports = 0;
        for (size_t i = 0; i < BURST; ++i) radio().press(lights[i % lights.size()]);
        run_until([] { return reports >= BURST; });
    }
    state.SetItemsProcessed(state.iterations() * int64_t{BURST});
    state.counters["saves"] = double(saves - saves_before);
}
BENCHMARK(reports_among)->Arg(10)->Arg(200)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    benchmark::Initialize(&argc, argv);
    if (!start_network()) return 1;
    benchmark::RunSpecifiedBenchmarks();
    std::fflush(stdout);
    _exit(0);
}
