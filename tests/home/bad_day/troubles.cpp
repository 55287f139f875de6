// All that goes wrong on a bad day.
#include <sys/mount.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "tests/eventually.h"
#include "tests/home/bad_day/troubles.h"

namespace {

// mount_small_disks puts a small disk on each of these folders, and disks_are_full fills each of
// them; a folder added here gets both.
constexpr const char* DISKS[] = {"/customer", "/machines"};
constexpr int YEAR_S = 365 * 86400;

// The first call finds the program running, the second finds it dead. The result tells only
// whether it has started again.
bool while_killed(Program& program, MEANWHILE meanwhile) {
    meanwhile();  // so that it dies at work
    program.kill();
    meanwhile();
    return program.restart();
}

// Our cloud is a client of its broker, and loses the reports that the broker acknowledges
// before it is back there. So the gateway stands still until the cloud can send.
bool restart_broker(DAY_S& day) {
    StandInCloud& cloud = day.home.cloud;
    day.home.gateway.signal(SIGSTOP);
    // The cloud tries to send only once the broker's restart has worked. A send that fails is
    // tried again, since the cloud may not be connected yet.
    const bool is_back = cloud.broker_restart() == 0 && eventually([&] {
                             return cloud.send("gw", 64, R"({"reqType":"gwNetStat"})") == 0;
                         });
    // This is reached after a failure too; otherwise the gateway would stand still for the rest of
    // the day.
    day.home.gateway.signal(SIGCONT);
    return is_back;
}

// The programs have their time of day from the cloud.
bool clock_jumps(DAY_S& day, MEANWHILE meanwhile) {
    const int jumps_s[] = {-YEAR_S, -3600, 0, 3600, YEAR_S};
    day.home.set_cloud_clock(day.one_of(jumps_s));
    // The new clock is set before the cloud goes, and nothing happens while it is off. So
    // meanwhile runs only when the programs have the cloud back, with its new time.
    if (!while_cloud_is_off(day, [] {})) return false;
    meanwhile();
    return true;
}

// The filling goes on until a write fails, so this needs the disks of mount_small_disks: with 32
// MB each takes at most 8192 blocks of 4096 bytes. The flush after each block makes a full disk
// show at once, and not when some buffer is emptied later.
bool disks_are_full(DAY_S& day, MEANWHILE meanwhile) {
    const std::string block(4096, 'x');
    for (const std::string disk : DISKS)
        for (std::ofstream file(disk + "/ballast"); file << block << std::flush;) {
        }
    meanwhile();
    // remove is also false where there is no file, so a ballast that could never be created fails
    // the trouble here.
    for (const std::string disk : DISKS)
        if (!std::filesystem::remove(disk + "/ballast")) return false;
    // What the panel couldn't write for its screen, it writes at the next sync.
    const std::string name = "Siren " + std::to_string(day.below(1000));
    day.journal.add("name " + day.siren + " \"" + name + '"');
    return day.home.cloud.rename(day.siren, name) == 0;
}

// Each function runs meanwhile in its trouble and returns false if a step that it checks didn't
// work.
constexpr TROUBLE_S TROUBLES[] = {
    {"the gateway is killed",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_killed(day.home.gateway, meanwhile); }},
    {"the second gateway is killed",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_killed(day.second->program, meanwhile); }},
    {"the panel is killed",
     [](DAY_S& day, MEANWHILE meanwhile) { return while_killed(day.panel->program, meanwhile); }},
    {"the cloud goes away", while_cloud_is_off},
    {"the broker goes away",
     [](DAY_S& day, MEANWHILE meanwhile) {
         day.home.cloud.broker_stop();
         meanwhile();
         // The broker is still stopped here, and restart_broker is what brings it back.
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
         // This comes after a failed restart too, so the delay doesn't outlast the trouble.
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
    {"the disks are full", disks_are_full},
    {"the clock jumps", clock_jumps},
};

}  // namespace

// meanwhile runs once, between the two journal lines, and may itself bring a trouble, as those of
// the power do. The result is that of the cloud's return alone.
bool while_cloud_is_off(DAY_S& day, MEANWHILE meanwhile) {
    day.journal.add("cloud off");
    day.home.cloud_off();
    meanwhile();
    day.journal.add("cloud on");
    return day.home.cloud_on();
}

std::span<const TROUBLE_S> troubles() {
    // The list is put together at the first call and lives until the program ends, so the returned
    // span stays valid.
    static const std::vector<TROUBLE_S> all = [] {
        std::vector<TROUBLE_S> list;
        for (const std::span<const TROUBLE_S> topic :
             {std::span<const TROUBLE_S>(TROUBLES), power_troubles(), radio_troubles(),
              lan_troubles()})
            list.insert(list.end(), topic.begin(), topic.end());
        return list;
    }();
    return all;
}

bool mount_small_disks() {
    return std::ranges::all_of(DISKS, [](const char* disk) {
        // The check comes before each mount, so outside a private root nothing is mounted over the
        // machine's own folders. The first failure ends the loop.
        return in_private_root() && mount("disk", disk, "tmpfs", 0, "size=32m") == 0;
    });
}
