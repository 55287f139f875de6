// The application's part of the installer's mode. The gateway starts in it while the
// file /customer/workmode exists. Whoever has a shell on the gateway makes that; nothing
// in the network can. The installer's tool ends the mode, and the process with it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// After the configuration is loaded. Gives the folder of the stores; empty: it can't be made.
std::string installer_mode_choose();
// In both modes, after rori_iot_sdk_gw_enable. Not 0: the gateway must not start.
int installer_mode_register(std::function<void()> end_process);
// In the place of rori_iot_sdk_init.
int installer_mode_sdk_init(uint8_t net_mode, const std::string& version);
