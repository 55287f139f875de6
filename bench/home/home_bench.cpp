// The table of speeds: the programs `master` and `kembr` in a large home, each figure
// beside its goal. Takes some ten minutes, and wants a quiet machine.
//
// The home is furnished on the fast clock, and measured on the real one.
#include <arpa/inet.h>
#include <unistd.h>

#include <filesystem>

#include "bench/round_trips.h"
#include "lan/lan_frame_types.h"
#include "platform/zigbee/ezsp_commands.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"
#include "tests/eventually.h"
#include "tests/home/large_home.h"
#include "tests/test_clock.h"
#include "tools/netns/netns_socket.h"
#include "tools/phone/stand_in_phone.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

constexpr uint16_t ON_OFF = 0x0006;
// Odd, so that the median is one measured value, at index 20.
constexpr int PRESSES = 41;
// Longer than the radio's pace, and so long that flow control holds no rule.
constexpr auto PAUSE = 300ms, RULE_PAUSE = 1200ms;
constexpr auto SETTLING = 20s, REST = 60s;
// A store makes its spare copy up to two minutes after a change.
constexpr auto LAST_SPARE_COPY = 150s;
// Each product's schema version is settled with the cloud in a step of 5 to 10 s.
constexpr auto LAST_WRITE_OF_A_START = 10min + LAST_SPARE_COPY;
constexpr char QUIET[] = R"({"log_level":2})";

void need(bool is_so, const char* what) {
    if (!is_so) bench_fail(what);
}

double ms_of(const std::function<void()>& job) {
    const auto begin = std::chrono::steady_clock::now();
    job();
    return (std::chrono::steady_clock::now() - begin) / 1.0ms;
}

// Of something that happens now and then, so that every thread has to be woken for it.
double median_ms(std::chrono::milliseconds pause, const std::function<double(int round)>& round) {
    // The pause comes before each round and outside its time, as a round returns the figure that
    // it took itself.
    std::vector<double> times;
    for (int i = 0; i < PRESSES; i++) {
        std::this_thread::sleep_for(pause);
        times.push_back(round(i));
    }
    std::ranges::sort(times);
    return times[PRESSES / 2];
}

// Without `most` the row has no goal. A figure equal to the goal still meets it, and a missed one
// is only marked: the run goes on.
void row(const char* what, double figure, const char* unit, std::optional<double> most = {}) {
    std::printf("%-46s %9.3f %-6s", what, figure, unit);
    if (most) std::printf(" at most %g%s", *most, figure > *most ? "   MISSED" : "");
    std::printf("\n");
    // The run is long, and its rows should show at once even if the output goes to a pipe.
    std::fflush(stdout);
}

// --- what the machine itself takes

double bare_command_ms() {
    StandInRadio radio;
    const std::string argv[] = {"bench", "-p", "/dev/ttyS9"};
    // The simulated radio and the host library get the same port, the third of these arguments.
    need(radio.start("/tmp/bare", {.port = argv[2]}) == 0 && rori_zg_host_af_main_init(argv) == 0,
         "no radio");
    // The state has to be asked of the radio, so each call is one full exchange. No network was
    // formed on this radio, hence the expected answer.
    return median_ms(PAUSE, [](int) {
        return ms_of([] { need(ezspNetworkState() == ZB_NO_NETWORK, "no answer"); });
    });
}

double bare_echo_ms() {
    const sockaddr_in place = {AF_INET, htons(7007), {inet_addr(BRIDGE_IP)}};
    const auto* address = reinterpret_cast<const sockaddr*>(&place);
    const int listener = netns_socket("", false), phone = netns_socket(LAN_NAMESPACE, false);
    // One thread can do all three steps, because the kernel completes a connection to a listening
    // socket before anyone accepts it.
    need(bind(listener, address, sizeof place) == 0 && listen(listener, 1) == 0 &&
             connect(phone, address, sizeof place) == 0,
         "no connection");
    // The capture is evaluated in the calling thread, before the new one starts, and finds the
    // connection already waiting.
    const std::jthread echo([fd = accept(listener, nullptr, nullptr)] {
        for (char byte; read(fd, &byte, 1) == 1 && write(fd, &byte, 1) == 1;) {
        }
        close(fd);
    });
    const double median = median_ms(PAUSE, [&](int) {
        char byte = 0;
        return ms_of(
            [&] { need(write(phone, &byte, 1) == 1 && read(phone, &byte, 1) == 1, "no echo"); });
    });
    // Ends the echo thread's read, and so its loop. Without this the join at the end of the
    // function would wait forever.
    close(phone);
    close(listener);
    return median;
}

// --- the home

class Measured final {
public:
    // Leaves a joined home with the few devices, on the fast clock. Figures in real time need
    // start_ms first.
    Measured() {
        set_rate(CLOCK_FAST);
        need(open_new_home(home_, {}, HOME_BRIDGED) && home_.configure(QUIET) &&
                 home_.gateway.start({program("fast_master")}) && join_home(home_) &&
                 furnish_small_home(home_, made_),
             "no home");
    }

    // Goes back to the fast clock to add the many devices. The caller has to call start_ms again
    // before it measures.
    void grow() {
        set_rate(CLOCK_FAST);
        need(home_.gateway.start({program("fast_master")}) && switches() &&
                 gateway_obeys(home_, 1) && furnish_large_home(home_, made_),
             "no large home");
    }

    // Of the real program, until a phone has switched a light.
    double start_ms() {
        // Killed before the rate changes, since a running program keeps the environment that it
        // was started with.
        home_.gateway.kill();
        set_rate(1);
        const double took =
            ms_of([&] { need(home_.gateway.start({MASTER}) && switches(), "no start"); });
        // Not part of the result; it keeps the work that follows a start out of the next figures.
        std::this_thread::sleep_for(SETTLING);
        return took;
    }

    // Times a command from the phone's request until its frame is at the light. The value is the
    // opposite of the light's present state, so that each command changes something.
    double command_ms() {
        connect_phone();
        return median_ms(PAUSE, [&](int round) {
            const std::string& light = some_light(round);
            const char* value = other_value(light);
            // A frame left from before would end the wait at once and give far too short a time.
            forget_frames(light);
            const double took = ms_of([&] {
                need(phone_.set(light, 1, value).word == 0 && home_.radio.wait_frame(light, ON_OFF),
                     "no frame");
            });
            // Awaited outside the time, so that the round is over before the next one begins.
            need(phone_.wait_report(light, 1) != nullptr, "no report");
            return took;
        });
    }

    // The way up: from a press at the device until the phone has the report.
    double report_ms() {
        connect_phone();
        return median_ms(PAUSE, [&](int round) {
            const std::string& light = some_light(round);
            need(phone_.request(LAN_TYPE_HEARTBEAT, "{}").word == 0, "no heartbeat");
            // Takes the reports that are already there, without waiting, so that the one timed
            // below belongs to this press.
            while (phone_.wait_report(light, 1, 0)) {
            }
            return ms_of([&] {
                need(home_.radio.press(light) == 0 && phone_.wait_report(light, 1), "no report");
            });
        });
    }

    // Without the cloud, the path from door to light has to lie within the home. The cloud comes
    // back at the end, because print_flash waits for reports there.
    double rule_ms() {
        home_.cloud_off();
        const double median = median_ms(RULE_PAUSE, [&](int round) {
            const WIRE_S& wire = made_.wires[size_t(round) % made_.wires.size()];
            forget_frames(wire.light);
            return ms_of([&] {
                need(
                    home_.radio.press(wire.door) == 0 && home_.radio.wait_frame(wire.light, ON_OFF),
                    "no rule");
            });
        });
        need(home_.cloud_on(), "no cloud");
        return median;
    }

    // Of the simulated radio itself, which each other figure contains.
    double look_ms() {
        // One look is too short to time by itself: at the goal of 0.02 ms, all 1000 take 20 ms.
        constexpr int LOOKS = 1000;
        return ms_of([&] {
                   for (int i = 0; i < LOOKS; i++)
                       need(home_.radio.get(some_light(i), {ON_OFF}).has_value(), "no light");
               }) /
               LOOKS;
    }

    // On the fast clock, so that rare writes show too.
    void print_flash() {
        home_.gateway.kill();
        set_rate(CLOCK_FAST);
        panel_ = home_.add_panel();
        // The order matters: the gateway runs before the panel joins it, and panel_ is tested
        // before its first use.
        need(home_.gateway.start({program("fast_master")}) && panel_ &&
                 home_.configure(QUIET, panel_->path(PANEL_CONFIG)) &&
                 panel_->program.start({program("fast_kembr")}) && home_.join(*panel_),
             "no panel");
        // Waits 12.5 minutes of the fast clock, so that writes that belong to the start are not
        // counted as writes at rest.
        pass(LAST_WRITE_OF_A_START);

        const FLASH before = flash();
        pass(1h);
        print_writes("files written in an hour at rest", before);

        const FLASH at_rest = flash();
        // Each press is followed to the cloud, and old reports are taken first, so that every
        // round is known to have caused a report.
        for (int round = 0; round < PRESSES; round++) {
            const std::string& light = some_light(round);
            while (home_.cloud.wait_report(light, 1, 0)) {
            }
            need(home_.radio.press(light) == 0 && home_.cloud.wait_report(light, 1), "no report");
            pass(5s);
        }
        // A spare copy due to the last press can come this late, and has to be in the count.
        pass(LAST_SPARE_COPY);
        print_writes("files written for reports", at_rest);
        // A panel that had dropped out would write little, and make the figures look better than
        // they are.
        need(home_.cloud.wait_session("panel", HOME_WAIT_MS), "the panel is gone");
    }

    // Needs print_flash before it, which adds the panel. Both programs start anew, because the
    // fast ones would show a different load.
    void print_rest() {
        home_.gateway.kill();
        panel_->program.kill();
        set_rate(1);
        need(home_.gateway.start({MASTER}) && panel_->program.start({KEMBR}) &&
                 home_.join(*panel_) && switches(),
             "no start");
        // The first rest lets the start die down; the second one, between the two readings, is
        // what is measured.
        std::this_thread::sleep_for(REST);

        const USAGE_S master = usage_of(home_.gateway), kembr = usage_of(panel_->program);
        std::this_thread::sleep_for(REST);
        print_usage("master", master, usage_of(home_.gateway));
        print_usage("kembr", kembr, usage_of(panel_->program));
    }

private:
    using FLASH = std::map<fs::path, fs::file_time_type>;

    // The variable is for programs started later, the call for this process itself. The two have
    // to agree, or waits here would not match the programs' time.
    static void set_rate(int rate) {
        setenv(CLOCK_RATE_VARIABLE, std::to_string(rate).c_str(), 1);
        clock_set_rate(rate);
    }

    // Takes a span of the fast clock and sleeps for the real time that it lasts.
    static void pass(std::chrono::milliseconds fast) {
        std::this_thread::sleep_for(fast / CLOCK_FAST);
    }

    // Maps each regular file to its last write time. The iterator throws if one of the folders is
    // missing.
    static FLASH flash() {
        FLASH files;
        for (const char* folder : {"/appconfigs", "/customer", "/rori", "/machines"})
            for (const auto& entry : fs::recursive_directory_iterator(folder))
                if (entry.is_regular_file()) files[entry.path()] = entry.last_write_time();
        return files;
    }

    // Counts files that are new or have another write time than in `before`. One written several
    // times counts once, and one that was deleted doesn't count. The goal is 0, so a single file
    // marks the row, and the paths below tell which it was.
    static void print_writes(const char* what, const FLASH& before) {
        std::vector<FLASH::value_type> written;
        std::ranges::copy_if(flash(), std::back_inserter(written), [&](const auto& file) {
            return !before.contains(file.first) || before.at(file.first) != file.second;
        });
        row(what, double(written.size()), "", 0);
        for (const auto& [path, time] : written) std::printf("    %s\n", path.c_str());
    }

    static void print_usage(const std::string& name, const USAGE_S& before, const USAGE_S& after) {
        row((name + ": memory at rest").c_str(), double(after.resident_kb) / 1024, "MB", 25);
        // Processor seconds over the seconds of the rest: 0.3 s in 60 s is 0.5 %, just within the
        // goal.
        row((name + ": processor at rest").c_str(),
            100 * (after.processor_s - before.processor_s) / (REST / 1.0s), "%", 0.5);
    }

    // Takes turns among the first four switches, whatever the size of the home, so that list needs
    // at least four.
    const std::string& some_light(int round) { return made_.switches[size_t(round) % 4]; }

    // Asks the simulated device itself, not the gateway, so the answer is right even if a report
    // was lost.
    const char* other_value(const std::string& id) {
        return is_on_at_device(home_.radio, id) ? "false" : "true";
    }

    void forget_frames(const std::string& id) {
        while (home_.radio.wait_frame(id, ON_OFF, 0)) {
        }
    }

    void connect_phone() {
        need(eventually([&] { return phone_.connect(GATEWAY_IP, home_.cloud.local_key()) == 0; }),
             "no connection");
    }

    // Tries until it works.
    bool switches() {
        // `wanted` is fixed before the first try, so that repeated tries don't toggle the light.
        // If it is on, "false" is wanted, and once it is off other_value gives "true", which ends
        // the loop.
        const std::string& light = some_light(0);
        const std::string wanted = other_value(light);
        connect_phone();
        return eventually([&] {
            // A negative word means that the command failed, as it does while the gateway is still
            // starting, so the phone connects anew.
            if (phone_.set(light, 1, wanted).word < 0) connect_phone();
            (void)phone_.wait_report(light, 1, 50);
            return other_value(light) != wanted;
        });
    }

    Home home_;
    LARGE_HOME_S made_;
    // Null until print_flash adds the panel; not owned here.
    Machine* panel_ = nullptr;
    StandInPhone phone_{LAN_NAMESPACE};
};

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Measured home;
    // The figure is dropped. The call is needed to replace the fast program by the real one, on
    // the real clock, before anything is measured.
    home.start_ms();
    const double radio_ms = bare_command_ms(), echo_ms = bare_echo_ms();
    row("a bare command to the radio", radio_ms, "ms");
    row("a bare TCP echo", echo_ms, "ms");
    // Taken before the home grows, as the base for the rows that compare 200 devices with 10.
    const double few_down_ms = home.command_ms(), few_up_ms = home.report_ms();

    home.grow();
    row("start until a phone switches a light", home.start_ms(), "ms");
    row("one look for a device by its id", home.look_ms(), "ms", 0.02);
    const double down_ms = home.command_ms(), up_ms = home.report_ms();
    row("a phone's command to the radio", down_ms, "ms");
    row("  against the two bare ones", down_ms / (radio_ms + echo_ms), "times", 5);
    row("  200 devices against 10", down_ms / few_down_ms, "times", 1.2);
    row("a device's report to the phone", up_ms, "ms");
    row("  against the two bare ones", up_ms / (radio_ms + echo_ms), "times", 5);
    row("  200 devices against 10", up_ms / few_up_ms, "times", 1.2);
    const double rule_ms = home.rule_ms();
    row("door to light by a rule, cloud off", rule_ms, "ms");
    row("  against report and command together", rule_ms / (down_ms + up_ms), "times", 1);
    // This has to come before print_rest, which uses the panel added here.
    home.print_flash();
    home.print_rest();
}
