// What the mirror calls in the infrared folder. It goes by name because a remote is a
// kind of device that the mirror starts, shows and commands itself, from the answers that
// it gets here. No lock of the mirror is held.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/std_dp.h"

struct RORI_DEV_DATA_S;  // mirror/devices.h
struct TY_CTRL_IR_S;
struct TY_CTRL_CENTER_DEV_S;  // mirror/views.h
struct RORI_DP_NAME_S;

int rori_ctrl_ir_init(std::string_view db_path);  // after the mirror is loaded

// --- code libraries

int rori_ir_center_lib_exist(std::string_view dev_id);     // 1 or 0
int rori_ir_center_lib_download(std::string_view dev_id);  // only queues it
int rori_ir_center_del_code_lib(std::string_view dev_id);  // -6: it has none

// --- an IR device's keys as standard DPs

std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_ir_get_dev(std::string_view id,
                                                         const TY_CTRL_IR_S& ir_ctrl);
int rori_ctrl_ir_get_dp_name_list(std::string_view id, std::vector<RORI_DP_NAME_S>& names);
int rori_ctrl_get_ir_shurtcut_std_data(std::string_view category, bool on, TY_CTRL_STD_DP_S& dp);
// `data` gets the whole command text, `ir_keys` the keys that it presses.
int rori_ctrl_ir_dp_composition(std::string_view id, std::string_view communicate,
                                std::string_view node_id, std::span<const TY_CTRL_STD_DP_S> dps,
                                std::string& data, std::vector<std::string>& ir_keys);

// --- air conditioners, whose state is kept in custom DPs

int rori_ctrl_ir_is_air_dev(std::string_view id, std::string_view node_id);  // 1 or 0
bool rori_ctrl_ir_air_get_power(const RORI_DEV_DATA_S& dev);
int rori_ctrl_post_ir_com_air_custom_dp(std::string_view id, std::string_view communicate,
                                        const TY_CTRL_STD_DP_S& sent,
                                        std::span<const std::string> ir_keys);
int rori_ctrl_get_std_dps_form_custom(std::span<const TY_CTRL_CUSTOM_DP_S> custom,
                                      std::vector<TY_CTRL_STD_DP_S>& dps);
