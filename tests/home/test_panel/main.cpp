//   test_panel [--cap NUMBER] [--no-lan]
//
// --cap      its rank in the cluster; below kembr's it follows that one
// --no-lan   without the service of the LAN's devices, so only the broker is left
#include <unistd.h>

#include <cstdio>
#include <iostream>
#include <sstream>

#include "cloud_storage/upload_notification.h"
#include "kembr/src/cloud/ty_src/cloud_main.h"
#include "kembr/src/cloud/ty_src/user_iot_intf.h"
#include "lan_cluster/lan_dev_base.h"
#include "lan_device/rori_lan_dev.h"
#include "panel_svc/rori_base_event.h"
#include "rori_iot_sdk/gw_mgr.h"
#include "runtime/steps.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/host_child.h"
#include "tests/home/test_panel/panel.h"

namespace {

struct OPTIONS_S {
    LAN_CLUSTER_PROFILE_S profile = KEMBR_CLUSTER_PROFILE;
    bool has_lan = true;
};

TOPICS topics() {
    return {
        panel_handle_commands(),
        panel_lan_commands(),
        panel_mirror_commands(),
        panel_scene_commands(),
    };
}

// False for an unknown word and for a `--cap` at the end. The `++i` steps onto the number, so that
// the loop doesn't read it as an option.
bool read_options(const WORDS& words, OPTIONS_S& options) {
    for (size_t i = 0; i < words.size(); i++) {
        if (words[i] == "--no-lan")
            options.has_lan = false;
        else if (words[i] == "--cap" && ++i < words.size())
            options.profile.cap = uint16_t(std::stoi(words[i]));
        else
            return false;
    }
    return true;
}

// Starts nothing yet: it hands over the profile and three hooks. `run` is called later, so it
// holds its own copy of `has_lan`. With `--no-lan` it skips the service and still prints "services
// run", which TestPanel::runs waits for.
int apply_options(const OPTIONS_S& options) {
    const auto run = [has_lan = options.has_lan] {
        int ret = has_lan ? rori_lan_dev_init() : 0;
        if (has_lan && ret == 0) ret = panel_lan_listen();
        if (ret == 0) panel_print("services run");
        return ret;
    };
    lan_cluster_set_profile(options.profile);
    gw_mgr_set_hooks({upload_notification_init, notification_check_start, run});
    return 0;
}

// As kembr_main does.
int start(const OPTIONS_S& options) {
    KEMBR_CONFIG_S config;
    // The order matters: "config" fills what later steps read through the reference, and the
    // profile and the hooks are in place before the services start.
    const STEP_S steps[] = {
        {"base: ", [] { return cloud_base_init(LOG_LEVEL_DEBUG); }},
        {"config: ", [&] { return load_kembr_config("/appconfigs/config_kembr.json", config); }},
        {"core: ", [&] { return user_iot_init(config.storage_path, config.prod_info); }},
        {"options: ", [&] { return apply_options(options); }},
        {"mirror: ", panel_mirror_listen},
        {"services: ", [&] { return user_svc_init(config.is_oem, config.is_pre); }},
        {"clocks: ", panel_clocks_start},
        {"start: ", [&] { return user_svc_start(config.prod_key, "1.1.1"); }},
    };
    return run_steps(steps);
}

// In one piece, since the log goes the same way.
void print(const std::string& text) {
    // Callbacks on several threads print here, so a line and its end go out in one call. Without
    // the flush, a stdout that isn't a terminal would hold the line back in its buffer while a
    // test waits for it.
    std::fputs((text + '\n').c_str(), stdout);
    std::fflush(stdout);
}

}  // namespace

void panel_print(const std::string& line) {
    print("heard: " + line);
}

void panel_check(int ret) {
    if (ret != 0) command_fail("ret " + std::to_string(ret));
}

int main(int argc, char** argv) {
    if (host_child_is_this(argc, argv)) host_child_main();
    ty_event_set_name_max(RORI_EVENT_NAME_MAX);
    OPTIONS_S options;
    if (!read_options({argv + 1, argv + argc}, options)) return COMMAND_MISTAKE;
    // Threads may run by now, so `_exit` leaves without the destructors of globals.
    if (start(options) != 0) _exit(COMMAND_FAILED);

    const TOPICS rows = topics();
    for (std::string tag, line; std::cin >> tag && std::getline(std::cin, line);) {
        std::ostringstream out;
        const int status = command_run_line(rows, line, out, out);
        // TestPanel::ask searches for these very marks, so both sides must change together.
        print(tag + " gives " + std::to_string(status) + ": " + out.str() + " :" + tag + " ends.");
    }
    // The end of the input ends no service; the threads go on until the process is killed.
    for (;;) pause();
}
