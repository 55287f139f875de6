// The home's look at the wall panel's screen.
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <thread>

#include "runtime/tal_os.h"
#include "tools/home/home.h"
#include "tools/home/screen.h"

namespace {

using namespace std::chrono_literals;

// A look takes as long as a walk to the panel would, so that in a pipe too it finds what the
// line before has set off.
constexpr uint32_t LOOK_MS = 1500;

// The sleep comes after the search, so a home without a panel gets its message at once.
// command_mistake must not return, since the last line reads through the iterator. The reference
// lasts as long as the machine stays in home.machines.
const Machine& look_at_panel(const Home& home) {
    const auto panel = std::ranges::find_if(
        home.machines, [](const Machine& machine) { return machine.place.name == "panel"; });
    if (panel == home.machines.end()) command_mistake("this home has no wall panel");
    tal_system_sleep(LOOK_MS);
    return *panel;
}

void do_lists(Home& home, const WORDS&, std::ostream& out) {
    const Machine& panel = look_at_panel(home);
    for (const char* file : SCREEN_LISTS) {
        // An empty text counts as not written. Lists that came before it in SCREEN_LISTS are
        // already in `out` by then.
        const std::string text = cloud_read_file(panel.path(file));
        if (text.empty()) command_fail(std::string("the panel has not written ") + file);
        out << text << '\n';
    }
}

void do_messages(Home& home, const WORDS&, std::ostream& out) {
    const std::string output = look_at_panel(home).program.log();
    for (const std::string& message : screen_messages(output, home.screen_position))
        out << message << '\n';
}

}  // namespace

bool Home::wait_for_code(const Machine& panel) const {
    if (cloud.home().devices.contains(device_id(panel))) return true;
    const auto end = std::chrono::steady_clock::now() + HOME_WAIT_MS * 1ms;
    for (; std::chrono::steady_clock::now() < end; std::this_thread::sleep_for(20ms)) {
        // The pid is read anew in each round, as a program that restarts gets another. This root
        // shows the process's own mounts, such as the /tmp that machine_command gives it. While
        // nothing runs the pid is 0, and /proc/0 doesn't exist, so the loop goes on.
        const std::string root = "/proc/" + std::to_string(panel.program.pid()) + "/root";
        if (std::error_code error; std::filesystem::exists(root + SCREEN_QRCODE, error))
            return true;
    }
    return false;
}

TOPIC_S screen_commands(Home& home) {
    return {
        "panel: its screen",
        {
            {"panel lists", "", "its files of rooms with their devices, and of scenes",
             "panel lists", command_on(home, do_lists)},
            {"panel messages", "", "what it was told since the last look", "panel messages",
             command_on(home, do_messages)},
        },
    };
}
