// All that goes wrong on a bad day.
#include <arpa/inet.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <thread>

#include "tests/eventually.h"
#include "tests/home/bad_day/day.h"
#include "tools/netns/netns_socket.h"

namespace {

using MEANWHILE = const std::function<void()>&;

constexpr const char* DISKS[] = {"/customer", "/machines"};
constexpr int YEAR_S = 365 * 86400;
constexpr int NOISES = 20;
constexpr size_t NOISE_MAX_BYTES = 1400;

bool while_killed(Program& program, MEANWHILE meanwhile) {
    meanwhile();  // so that it dies at work
    program.kill();
    meanwhile();
    return program.restart();
}

bool while_unplugged(const MACHINE_S& place, MEANWHILE meanwhile) {
    if (!plug_machine(place, false)) return false;
    meanwhile();
    return plug_machine(place, true);
}

// Neither is it in nor out for long.
bool while_cables_are_loose(DAY_S& day, MEANWHILE meanwhile) {
    bool all_obey = true;
    std::jthread hand([&, dice = std::mt19937(day.dice())](const std::stop_token& stop) mutable {
        while (!stop.stop_requested())
            for (const bool on : {false, true}) {
                for (const MACHINE_S& place : {GATEWAY_PLACE, day.panel->place})
                    all_obey &= plug_machine(place, on);
                std::this_thread::sleep_for(std::chrono::milliseconds(dice() % (on ? 400 : 200)));
            }
    });
    meanwhile();
    hand = {};
    return all_obey;
}

// As by another router, and back.
bool while_addresses_are_new(DAY_S& day, MEANWHILE meanwhile) {
    const MACHINE_S places[] = {GATEWAY_PLACE, day.panel->place};
    if (!std::ranges::all_of(
            places, [](const MACHINE_S& place) { return move_machine(place, place.ip + "0"); }))
        return false;
    meanwhile();
    return std::ranges::all_of(
        places, [](const MACHINE_S& place) { return move_machine(place, place.ip); });
}

bool while_radio_has(DAY_S& day, const char* fault, const char* end, MEANWHILE meanwhile) {
    if (day.home.radio.fault(fault) != 0) return false;
    meanwhile();
    return day.home.radio.fault(end) == 0;
}

bool while_cloud_is_off(DAY_S& day, MEANWHILE meanwhile) {
    day.home.cloud_off();
    meanwhile();
    return day.home.cloud_on();
}

// Our cloud is a client of its broker, and loses the reports that the broker acknowledges
// before it is back there. So the gateway stands still until the cloud can send.
bool restart_broker(DAY_S& day) {
    StandInCloud& cloud = day.home.cloud;
    day.home.gateway.signal(SIGSTOP);
    const bool is_back = cloud.broker_restart() == 0 && eventually([&] {
                             return cloud.send("gw", 64, R"({"reqType":"gwNetStat"})") == 0;
                         });
    day.home.gateway.signal(SIGCONT);
    return is_back;
}

// The programs have their time of day from the cloud.
bool clock_jumps(DAY_S& day, MEANWHILE meanwhile) {
    const int jumps_s[] = {-YEAR_S, -3600, 0, 3600, YEAR_S};
    day.home.set_cloud_clock(day.one_of(jumps_s));
    if (!while_cloud_is_off(day, [] {})) return false;
    meanwhile();
    return true;
}

bool disks_are_full(DAY_S&, MEANWHILE meanwhile) {
    const std::string block(4096, 'x');
    for (const std::string disk : DISKS)
        for (std::ofstream file(disk + "/ballast"); file << block << std::flush;) {
        }
    meanwhile();
    return std::ranges::all_of(
        DISKS, [](const std::string& disk) { return std::filesystem::remove(disk + "/ballast"); });
}

std::string noise(DAY_S& day, size_t most_bytes) {
    std::string bytes(1 + day.below(most_bytes), 0);
    for (char& byte : bytes) byte = char(day.dice());
    return bytes;
}

// Those on which the program's machine listens. `kind`: "tcp" or "udp".
std::vector<uint16_t> ports_of(const Program& program, const std::string& kind) {
    std::ifstream table("/proc/" + std::to_string(program.pid()) + "/net/" + kind);
    std::vector<uint16_t> ports;
    for (std::string line; std::getline(table, line);) {
        unsigned port = 0, remote_port = 0;
        if (std::sscanf(line.c_str(), "%*d: %*x:%x %*x:%x", &port, &remote_port) == 2 &&
            remote_port == 0)
            ports.push_back(uint16_t(port));
    }
    return ports;
}

void send_noise(DAY_S& day, const std::string& ip, uint16_t port, bool udp) {
    // Half of it begins like a frame.
    const std::string starts[] = {{}, {}, {"\0\0\x55\xAA", 4}, {"\0\0\x66\x99", 4}};
    const std::string bytes = day.one_of(starts) + noise(day, NOISE_MAX_BYTES);
    const sockaddr_in to = {AF_INET, htons(port), {inet_addr(ip.c_str())}};
    const int fd = netns_socket(LAN_NAMESPACE, udp);
    const timeval patience = {.tv_sec = 1};
    setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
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
            if (ports.empty()) return false;
            for (const uint16_t port : ports)
                for (int i = 0; i < NOISES; i++) send_noise(day, ip, port, udp);
        }
    day.lamp->send_raw(noise(day, NOISE_MAX_BYTES));
    meanwhile();
    return true;
}

constexpr TROUBLE_S TROUBLES[] = {
    {"the gateway is killed",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_killed(day.home.gateway, meanwhile); }},
    {"the second gateway is killed",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_killed(day.second->program, meanwhile); }},
    {"the panel is killed",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_killed(day.panel->program, meanwhile); }},
    {"the power fails while the cloud is away",
     [](DAY_S& day, MEANWHILE meanwhile) {
         bool are_back = true;
         const auto cut = [&] {
             for (Program* one : {&day.home.gateway, &day.second->program, &day.panel->program})
                 are_back &= one->restart();
             meanwhile();
         };
         return while_cloud_is_off(day, cut) && are_back;
     }},
    {"the cloud goes away", while_cloud_is_off},
    {"the broker goes away",
     [](DAY_S& day, MEANWHILE meanwhile) {
         day.home.cloud.broker_stop();
         meanwhile();
         return restart_broker(day);
     }},
    {"the broker freezes",
     [](DAY_S& day, MEANWHILE meanwhile) {
         day.home.cloud.broker_freeze(true);
         meanwhile();
         day.home.cloud.broker_freeze(false);
         return true;
     }},
    {"the cloud's answers are slow",
     [](DAY_S& day, MEANWHILE meanwhile) {
         day.home.cloud.delay(6000);
         const bool is_dropped = restart_broker(day);  // so that all ask
         meanwhile();
         day.home.cloud.delay(0);
         return is_dropped;
     }},
    {"the cloud's API fails",
     [](DAY_S& day, MEANWHILE meanwhile) {
         constexpr int UNAVAILABLE = 503;
         day.home.cloud.fail(1'000'000, UNAVAILABLE);
         const bool is_dropped = restart_broker(day);  // so that all ask
         meanwhile();
         day.home.cloud.fail(0, UNAVAILABLE);
         return is_dropped;
     }},
    {"the broker gets another certificate",
     [](DAY_S& day, MEANWHILE meanwhile) {
         const bool is_new = day.home.cloud.broker_certificate({.address = BRIDGE_IP}) == 0;
         meanwhile();
         return is_new;
     }},
    {"cables are loose", while_cables_are_loose},
    {"addresses change", while_addresses_are_new},
    {"the gateway's cable is pulled",
     [](DAY_S&, MEANWHILE meanwhile) { return while_unplugged(GATEWAY_PLACE, meanwhile); }},
    {"the second gateway's cable is pulled",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_unplugged(day.second->place, meanwhile); }},
    {"the panel loses the network",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_unplugged(day.panel->place, meanwhile); }},
    {"the radio resets",
     [](DAY_S& day, MEANWHILE meanwhile) {
         return while_radio_has(day, R"({"reset":true})", R"({"reset":true})", meanwhile);
     }},
    {"the radio freezes",
     [](DAY_S& day, MEANWHILE meanwhile) {
         return while_radio_has(day, R"({"freeze":true})", R"({"freeze":false})", meanwhile);
     }},
    {"the serial line spoils bytes",
     [](DAY_S& day, MEANWHILE meanwhile) {
         return while_radio_has(day, R"({"spoil":100,"lose":300})", R"({"spoil":0,"lose":0})",
                                meanwhile);
     }},
    {"the disks are full", disks_are_full},
    {"the clock jumps", clock_jumps},
    {"noise arrives on every port", noise_on_every_port},
};

}  // namespace

std::span<const TROUBLE_S> troubles() {
    return TROUBLES;
}

bool mount_small_disks() {
    return std::ranges::all_of(DISKS, [](const char* disk) {
        return in_private_root() && mount("disk", disk, "tmpfs", 0, "size=32m") == 0;
    });
}
