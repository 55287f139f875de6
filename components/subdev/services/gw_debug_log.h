// Debug information that the cloud asks for by name ("gwDebugLog").
//
// Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <functional>
#include <string_view>

int gw_debug_log_init();  // the first registration does it too

// Gets the request's "data" on the MQTT thread, with no lock held: it hands the
// upload to another one. -4: the name is taken.
using GW_DEBUG_LOG_CB = std::function<int(const cJSON* data)>;
int gw_debug_log_reg_handler(std::string_view name, GW_DEBUG_LOG_CB handler);

// 1 to 1024 characters; waits for the cloud. -1: not connected.
int gw_debug_log_upload(std::string_view text);
