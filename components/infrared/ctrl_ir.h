// Remotes in the mirror of the home. A remote has no DPs of its own: each key of its
// library is a standard DP without a value, and setting one sends that key to the blaster.
// Air conditioners differ; see ctrl_ir_air.h.
//
// What the mirror calls stands in svc_ctrl_center/needs.h. Call from any thread.
#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "infrared/ir_library.h"
#include "svc_ctrl_center/mirror/views.h"
#include "svc_ctrl_center/needs.h"

// Notes at the device that its library is there, and tells "cc_ir_code_get". -1: no device.
int rori_ir_code_handle(std::string_view dev_id);

std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_ir_get_key_dev(std::string_view id);
inline int rori_ctrl_ir_get_dp_set(std::string_view id, std::vector<RORI_DP_NAME_S>& keys) {
    return rori_ctrl_ir_get_dp_name_list(id, keys);
}

// All state keys together count as three, and each other key as one.
int rori_ctrl_ir_air_std_dp_num(std::span<const TY_IR_KEY_INFO_S> key_info);

// For this folder: the device, whose absence is logged, and its view without DPs.
RORI_DEV_PTR ctrl_ir_find_dev(std::string_view id);
TY_CTRL_CENTER_DEV_S ctrl_ir_view_of(const RORI_DEV_DATA_S& dev);
