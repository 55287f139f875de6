// One device of the mirror, as the layers above see it.
//
// All results are copies. Call from any thread; nothing waits for the network.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/std_dp.h"

// --- in standard terms

struct TY_CTRL_CENTER_STD_DP_S {
    std::string std_code;
    std::string strategy_code;
    DP_TYPE_E type = T_OBJ;  // or T_RAW
    TY_CTRL_PROP_TP prop_tp = TY_CTRL_PROP_OTHER;
    TY_CTRL_DP_MODE_E mode = TY_CTRL_MODE_RW;
    TY_CTRL_PROP_S prop;
    TY_CTRL_DP_VALUE value;  // the zero of its type when it isn't known
    std::string name;        // the user's, or empty
    bool operator==(const TY_CTRL_CENTER_STD_DP_S&) const = default;
};

struct TY_CTRL_CENTER_DEV_S {
    std::string dev_id;
    std::string pid;
    std::string name;
    std::string category;
    bool online = false;
    bool if_remap = false;
    std::vector<TY_CTRL_CENTER_STD_DP_S> dps;  // one for each entry of its product
};

// None without the device or its product's configuration.
std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_center_get_dev(std::string_view id);
int rori_ctrl_center_dev_has_std_code(std::string_view id, std::string_view std_code);  // 1 or 0

struct RORI_DP_NAME_S {
    std::string code;
    std::string name;
    bool operator==(const RORI_DP_NAME_S&) const = default;
};
// -6: the user has named none; -1: no device, or one without standard DPs.
int rori_get_dev_dp_name_list(std::string_view id, std::vector<RORI_DP_NAME_S>& names);

// The members of a "dps" object under their standard codes, with the values as they stand
// there. -2: it has none.
int rori_ctrl_get_prod_std_dps(std::string_view pid, const cJSON* dps,
                               std::vector<TY_CTRL_STD_DP_S>& out);

struct RORI_SHORTCUT_INFO_S {
    std::string dev_id;
    bool state = false;  // one of its switches is on
    uint32_t sc_cnt = 0;
};

// -6: it has no shortcut; -1: the device, its product or all its switches are missing.
int rori_get_dev_shortcut_info(std::string_view id, RORI_SHORTCUT_INFO_S& info);
int ctrl_shortcut_of(const RORI_DEV_DATA_S& dev, RORI_SHORTCUT_INFO_S& info);  // the same

// --- in its own terms

struct RORI_HOME_CTRL_CUSTOM_DP_S {
    uint32_t dp_id = 0;
    TY_CTRL_PROP_TP prop_tp = PROP_BOOL;
    TY_CTRL_DP_MODE_E mode = TY_CTRL_MODE_RW;
    TY_CTRL_PROP_S prop;
    TY_CTRL_DP_VALUE value;
    bool operator==(const RORI_HOME_CTRL_CUSTOM_DP_S&) const = default;
};

struct TY_CTRL_CENTER_CUSTOM_DEV_S {
    std::string dev_id;
    std::vector<RORI_HOME_CTRL_CUSTOM_DP_S> dps;  // of its schema, without raw ones and bitmaps
};

// None without the device, its schema, or a DP in that.
std::optional<TY_CTRL_CENTER_CUSTOM_DEV_S> rori_ctrl_center_get_dev_custom(std::string_view id);
int rori_ctrl_center_get_dev_ctr_dp(std::string_view id, uint32_t dp_id,
                                    TY_CTRL_DEV_DP_S& dp);  // -6: no such device or DP

// --- where it is

// -1 for what is no sub-device.
int rori_ctrl_center_get_dev_communicate_and_cid(std::string_view id, std::string& communicate,
                                                 std::string& cid);
// Both: 1 or 0.
int rori_ctrl_center_is_dev_local_ctrl(std::string_view communicate);  // reached without the cloud
int rori_ctrl_center_dev_is_shown(std::string_view id);
// Both: -6 when it is in none.
int rori_ctrl_center_get_room_by_dev(std::string_view dev_id, int32_t& room_id);
int rori_ctrl_center_get_room_name_by_dev(std::string_view dev_id, std::string& name);
