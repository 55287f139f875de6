// The service for Zigbee blasters that have joined the panel itself.
//
// The cloud says which remotes ("virtual devices") a blaster carries. Their keys are
// fetched (ir_download), kept (ir_storage) and sent to the blaster as one file
// (ir_transfer); from then on a key is pressed by its id or name, and until then by its
// code (ir_commands). ir_remotes has the list, and ir_changes changes it.
//
// Call from any thread; the work is done on "ir_remote_ctrl". -2: an empty argument.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "rori_z3/decoders/ir_control.h"

int gw_svc_ir_init();    // 0 also the second time; it becomes active once the cloud is there
int gw_svc_ir_active();  // again: compares the list with the cloud's once more

inline int gw_svc_ir_study_data_report(std::string_view dev_id, std::span<const uint8_t> code) {
    return gw_svc_ir_study_report(dev_id, code);
}
// A blaster says that it has this remote; without one, that it has lost all.
int gw_svc_ir_post_dev_info(std::string_view dev_id, std::string_view vir_id, int online, int num);
int gw_svc_ir_dev_del(std::string_view dev_id);  // its remotes go
