// Cables, addresses, and who else is on the LAN.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "runtime/tal_os.h"
#include "tests/eventually.h"
#include "tests/home/bad_day/troubles.h"
#include "tools/netns/netns_socket.h"

namespace {

constexpr int NOISES = 20;
// With a start of 4 bytes and 28 bytes of IP and UDP headers, the longest datagram has 1432 bytes,
// which fits into the usual 1500 of Ethernet.
constexpr size_t NOISE_MAX_BYTES = 1400;

bool while_unplugged(const MACHINE_S& place, MEANWHILE meanwhile) {
    if (!plug_machine(place, false)) return false;
    meanwhile();
    return plug_machine(place, true);
}

// Neither is it in nor out for long.
bool while_cables_are_loose(DAY_S& day, MEANWHILE meanwhile) {
    bool all_obey = true;
    // The thread has dice of its own, seeded before it starts, since it runs beside meanwhile,
    // which may draw from the day's.
    std::jthread hand([&, dice = std::mt19937(day.dice())](const std::stop_token& stop) mutable {
        while (!stop.stop_requested())
            for (const bool on : {false, true}) {
                for (const MACHINE_S& place : {GATEWAY_PLACE, day.panel->place})
                    all_obey &= plug_machine(place, on);
                // Both cables are in for up to 399 ms and out for up to 199 ms.
                std::this_thread::sleep_for(std::chrono::milliseconds(dice() % (on ? 400 : 200)));
            }
    });
    meanwhile();
    // Assigning an empty jthread asks the old one to stop and joins it. Only then may all_obey be
    // read, since the thread writes it without a lock.
    hand = {};
    return all_obey;
}

// As by another router, and back.
bool while_addresses_are_new(DAY_S& day, MEANWHILE meanwhile) {
    const MACHINE_S places[] = {GATEWAY_PLACE, day.panel->place};
    // The new address is the old text with a 0 behind it: one that ends in .7 then ends in .70. So
    // the last number must be 25 at most, or the result is no address.
    if (!std::ranges::all_of(
            places, [](const MACHINE_S& place) { return move_machine(place, place.ip + "0"); }))
        return false;
    meanwhile();
    return std::ranges::all_of(
        places, [](const MACHINE_S& place) { return move_machine(place, place.ip); });
}

// At least one byte, so that there is always something to send.
std::string noise(DAY_S& day, size_t most_bytes) {
    std::string bytes(1 + day.below(most_bytes), 0);
    for (char& byte : bytes) byte = char(day.dice());
    return bytes;
}

// Those on which the program's machine listens. `kind`: "tcp" or "udp".
std::vector<uint16_t> ports_of(const Program& program, const std::string& kind) {
    // The table under a process's own number is that of its network namespace, so it shows the
    // ports of the program's machine and not those of the test.
    std::ifstream table("/proc/" + std::to_string(program.pid()) + "/net/" + kind);
    std::vector<uint16_t> ports;
    for (std::string line; std::getline(table, line);) {
        unsigned port = 0, remote_port = 0;
        // The ports are hexadecimal: a line with 00000000:1A0B and 00000000:0000 gives 6667. A
        // connected socket has a remote port and is left out, and the heading doesn't match at
        // all.
        if (std::sscanf(line.c_str(), "%*d: %*x:%x %*x:%x", &port, &remote_port) == 2 &&
            remote_port == 0)
            ports.push_back(uint16_t(port));
    }
    return ports;
}

void send_noise(DAY_S& day, const std::string& ip, uint16_t port, bool udp) {
    // Half of it begins like a frame.
    const std::string starts[] = {{}, {}, {"\0\0\x55\xAA", 4}, {"\0\0\x66\x99", 4}};
    // The starts are given with their length, since they begin with zero bytes, at which a plain
    // literal would end.
    const std::string bytes = day.one_of(starts) + noise(day, NOISE_MAX_BYTES);
    const sockaddr_in to = {AF_INET, htons(port), {inet_addr(ip.c_str())}};
    const int fd = netns_socket(LAN_NAMESPACE, udp);
    const timeval patience = {.tv_sec = 1};
    // On Linux this limits connect as well as send, so a port that doesn't answer costs a second
    // at most.
    setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    // For UDP, connect only sets the receiver, so one send serves both kinds. Without
    // MSG_NOSIGNAL, a TCP peer that has already closed would end the test by SIGPIPE.
    if (connect(fd, reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0)
        send(fd, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    close(fd);
}

bool noise_on_every_port(DAY_S& day, MEANWHILE meanwhile) {
    const std::pair<const Program&, std::string> targets[] = {
        {day.home.gateway, GATEWAY_IP},
        {day.second->program, day.second->place.ip},
        {day.panel->program, day.panel->place.ip}};
    for (const auto& [program, ip] : targets)
        for (const bool udp : {false, true}) {
            const std::vector<uint16_t> ports = ports_of(program, udp ? "udp" : "tcp");
            // Each of the three must listen by both kinds; with an empty list the trouble would
            // pass without any noise.
            if (ports.empty()) return false;
            for (const uint16_t port : ports)
                for (int i = 0; i < NOISES; i++) send_noise(day, ip, port, udp);
        }
    day.lamp->send_raw(noise(day, NOISE_MAX_BYTES));
    meanwhile();
    return true;
}

// An id that none of the machines has counts as the first gateway. The result is a reference to a
// lasting place, since gateways_are_apart keeps and compares its address.
const MACHINE_S& place_of(DAY_S& day, const std::string& id) {
    for (const Machine& machine : day.home.machines)
        if (day.home.device_id(machine) == id) return machine.place;
    return GATEWAY_PLACE;
}

// The master has lost the second gateway then, but the cloud hasn't.
bool gateways_are_apart(DAY_S& day, MEANWHILE meanwhile) {
    constexpr uint32_t LOST_MS = 200'000;  // by then a silent member has left
    StandInCloud& cloud = day.home.cloud;
    const MACHINE_S* const pair[] = {&place_of(day, cloud.home().clusters[""].master),
                                     &day.second->place};
    // If the second gateway leads, both pointers are the same, and no rule is tried.
    const bool has_master = pair[0] != pair[1];
    const std::string value = std::to_string(1 + day.below(1000));
    const auto says = [&](const std::string& line) {
        day.journal.add(line);
        return home_says(day.home, line).has_value();
    };
    // The rule is added while the two still hear each other, so what is tested later is its action
    // and not its arrival.
    if (has_master && !says("rule add far when gw 1 == true then second 2 " + value)) return false;
    for (const MACHINE_S* place : pair)
        if (!set_machine_apart(*place, true)) return false;
    day.journal.add("# these are apart: " + pair[0]->name + " and second");
    meanwhile();
    tal_system_sleep(LOST_MS);
    const auto rule_runs = [&] {
        (void)cloud.set("gw", 1, "false");
        (void)cloud.set("gw", 1, "true");
        // Without a report in time cJSON gives NaN, which equals no number, so eventually tries
        // again.
        return cJSON_GetNumberValue(cloud.wait_report("second", 2, 5000).get()) == std::stoi(value);
    };
    if (has_master) {
        // EXPECT_TRUE doesn't leave the function, so after a failure the rule is still removed and
        // the gateways are joined again.
        EXPECT_TRUE(eventually(rule_runs)) << "a rule doesn't reach a gateway that the cloud does";
        if (!says("rule remove far")) return false;
    }
    return std::ranges::all_of(
        pair, [](const MACHINE_S* place) { return set_machine_apart(*place, false); });
}

constexpr TROUBLE_S TROUBLES[] = {
    {"cables are loose", while_cables_are_loose},
    {"addresses change", while_addresses_are_new},
    {"the gateway's cable is pulled",
     [](DAY_S&, MEANWHILE meanwhile) { return while_unplugged(GATEWAY_PLACE, meanwhile); }},
    {"the second gateway's cable is pulled",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_unplugged(day.second->place, meanwhile); }},
    {"the panel loses the network",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_unplugged(day.panel->place, meanwhile); }},
    {"noise arrives on every port", noise_on_every_port},
    {"two gateways don't hear each other", gateways_are_apart},
    {"a stranger repeats all that he hears", while_stranger_is_there},
};

}  // namespace

std::span<const TROUBLE_S> lan_troubles() {
    return TROUBLES;
}
