// What arrives on the topics of devices, groups and meshes: opens it, and hands it to "cc_frame".
//
// A device's topic speaks only for that device and those behind it. Runs on the MQTT thread,
// and never waits.
#pragma once

#include <string_view>

void __mqc_dev_recv_cb(std::string_view topic, std::string_view payload);

// What another panel has sent to an IR air conditioner counts as its state here too.
int rori_ctrl_ir_air_bcst_init();
