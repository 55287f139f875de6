// The two ends of the panel's program that the core asks for: reset and reboot.
//
// A reset empties "/customer/qzo", where the panel keeps all that it knows of its
// home. The stores go first and in one step, so that neither a thread that still
// writes nor a power cut leaves half of them.
#pragma once

#include <string>

// Before the stores open. Completes a reset that a power cut has interrupted.
void user_system_init(const std::string& storage_path);

// GW_RESET_TYPE_E. Returns for a local unactivation, after which the core asks for
// the reboot, and for the reset that is part of an activation.
void kembr_gw_reset_cb(int type);

// Ends the process, when the system does not reboot, after 30 s at the latest.
[[noreturn]] void kembr_gw_reboot_cb();
