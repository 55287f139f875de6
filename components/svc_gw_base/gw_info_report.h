// The gateway introduces itself to the cloud: software, abilities, and the
// modules that the application added.
//
// The whole report goes out once, after the first connect; what is added later
// follows by itself. Requests run on a temporary thread, so no call here waits
// for the network. Call from any thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"

struct GW_APP_MODULE_S {
    std::string name;
    std::string version;  // may be empty
    bool support = true;
};
// An empty `builder` (at most 63 characters) and a `compile_time` of 0 change
// nothing; of the times the first one stays.
int gw_info_report_set_app_info(std::string_view builder, uint32_t compile_time,
                                std::span<const GW_APP_MODULE_S> modules);

int gw_info_report_async(JSON_PTR properties);  // adds these to what the cloud knows

// By the "mqtt.con" handler: address and channel when they changed, and the
// whole report once.
int gw_info_report_lan_ip();
int gw_info_report_wifi_channel();
int gw_info_report_once();
