// Reading and setting the DPs of an open device.
//
// Reads give copies, on success only. A set changes nothing here: the value follows the
// device's report. Call from any thread, also from a handle's callback.
//
//   -1    the device has other DPs since the last rori_home_ctrl_dev_get_all_dp
//   -2    a handle that is not open; a value of another type, or out of range
//   -4    the DP's mode forbids it
//   -6    no such DP, or the device has left the home
//   -23   before the init
//   -952  an empty list
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "home_control/dev_handles.h"

// --- standard DPs, by code. Of two with one code, the first is read and set.

int rori_home_ctrl_dev_get_all_dp(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                  std::vector<RORI_HOME_CTRL_DP_S>& dp_sets);
int rori_home_ctrl_dev_get_dp_value(RORI_HOME_CTRL_DEV_DES_S dev_des, std::string_view dp_code,
                                    RORI_HOME_CTRL_DP_S& dp_info);
// A scene switch's button that is bound to a scene runs that, whatever type and value.
int rori_home_ctrl_dev_set_dp_value(RORI_HOME_CTRL_DEV_DES_S dev_des, std::string_view dp_code,
                                    TY_CTRL_PROP_TP dp_type,
                                    const RORI_HOME_CTRL_VALUE& dp_value = {});

// --- custom DPs: the device's own, by number. Their ranges are not checked.

int rori_home_ctrl_dev_get_all_custom_dp(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                         std::vector<RORI_HOME_CTRL_CUSTOM_DP_S>& dp_sets);
int rori_home_ctrl_dev_get_custom_dp(RORI_HOME_CTRL_DEV_DES_S dev_des, uint32_t dp_id,
                                     RORI_HOME_CTRL_CUSTOM_DP_S& dp_info);
int rori_home_ctrl_dev_set_custom_dp_value(RORI_HOME_CTRL_DEV_DES_S dev_des, uint32_t dp_id,
                                           TY_CTRL_PROP_TP dp_type,
                                           const RORI_HOME_CTRL_VALUE& dp_value);

// --- about the device

struct RORI_HOME_CTRL_DP_NAME_S {
    std::string dp_code;  // the standard one, never "home_ctrl_..."
    std::string dp_name;
    bool operator==(const RORI_HOME_CTRL_DP_NAME_S&) const = default;
};
int rori_home_ctrl_get_dp_name_list(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                    std::vector<RORI_HOME_CTRL_DP_NAME_S>& list);

struct RORI_HOME_CTRL_DEV_BRIEF_S {
    std::string dev_id;
    std::string pid;
    std::string dev_name;
    std::string category;
    bool online = false;
    std::string icon_path;
    uint32_t flags = 0;  // RORI_DEV_FLAG_E
};
int rori_home_ctrl_get_dev_brief(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                 RORI_HOME_CTRL_DEV_BRIEF_S& brief_info);

// Empties `info` first. -6: it is no scene switch.
int rori_home_ctrl_dev_get_scene_switch_info(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                             RORI_HOME_CTRL_SCENE_SWITCH_INFO_S& info);
