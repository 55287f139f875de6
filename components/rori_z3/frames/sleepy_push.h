// Commands for devices that slept: the cloud keeps them, and is asked to send them
// 1.5 s after the last device has woken. Call from any thread; it doesn't wait.
#pragma once

#include <string_view>

void rori_z3_lp_dev_add(std::string_view dev_id);
