// The start of Zigbee: the host, as a thread or a process, and the device layer.
//
// Nothing waits for the radio, which may come late or never. A thread of its own,
// "zb_init", finishes the start:
//
//   the host has answered    ->  the gateway's events are subscribed
//   and "sub.run" has come   ->  the network and the device layer's services start
//
// Nothing is ever stopped. If the host itself ends, so does the program, with 1.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "tal_zigbee_host_slabs/host_config.h"

// With the gateway's paths, log level and mode.
ZB_HOST_CFG_S rori_zigbee_srv_create_host_cfg(std::string_view dev_name, bool is_cts,
                                              bool thread_mode);

struct ZB_RCP_CFG_S {
    bool enable = false;
    std::string dev_name, ota_force_flag, ota_force_file;
};
int rori_zigbee_srv_set_rcp_cfg(const ZB_RCP_CFG_S& cfg);  // is only kept

// Once, before the SDK starts. -1: the host's port is taken.
constexpr int OPRT_ZIGBEE_DEFERRED = -5;  // all is well so far
int rori_zigbee_srv_init(const ZB_HOST_CFG_S& cfg);

// Waits until the host has handled all that was sent to it before. False after
// 10 s, as when the radio is dead.
bool zigbee_host_catch_up();

int rori_zigbee_srv_ncp_ver_set(std::string_view version, std::string_view minimum);

// Told in any thread: 1, the host has no radio (not in process mode); 2, the device
// layer has no host. Both go on trying, whatever it does.
using ZIGBEE_ERR_CB = std::function<int(int zg_errno)>;
void rori_zigbee_reg_err_cb(ZIGBEE_ERR_CB handler);
