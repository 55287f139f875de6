// Switches on what helps to find a fault in the field: crash dumps below the
// storage path, the threads' health check, the log that the cloud may ask for.
#pragma once

#include <string>

int user_debug_svc_init(const std::string& storage_path);
std::string user_debug_log_path_get();  // where the system puts standard output
