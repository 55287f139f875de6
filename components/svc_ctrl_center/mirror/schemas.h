// The schema of each product: the DPs that its devices have.
//
// Records never change, like those of devices.h. Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/std_dp.h"

struct TY_CTRL_SCHEMA_DP_S {
    uint8_t dp_id = 0;
    TY_CTRL_PROP_TP prop_tp = TY_CTRL_PROP_OTHER;  // also of a bitmap
    TY_CTRL_PROP_S prop;                           // a range has no step
    TY_CTRL_DP_MODE_E mode = TY_CTRL_MODE_RW;
    DP_TYPE_E type = T_OBJ;
    bool b_custom = false;  // its reports are told in the device's own terms too
    bool trigger = false;   // "direct": the same value again is news
    bool operator==(const TY_CTRL_SCHEMA_DP_S&) const = default;
};

struct TY_CTRL_SCHEMA_S {
    std::vector<TY_CTRL_SCHEMA_DP_S> dp;

    const TY_CTRL_SCHEMA_DP_S* find_dp(uint32_t dp_id) const;  // or null
};
using TY_CTRL_SCHEMA_PTR = std::shared_ptr<const TY_CTRL_SCHEMA_S>;

TY_CTRL_SCHEMA_PTR rori_ctrl_get_schema_unlock(std::string_view pid);  // null for none
std::vector<std::string> rori_ctrl_get_schema_pids();

// From the cloud's array, or from the store; the caller stores it. -2: no array.
int __parse_single_schema(std::string_view pid, const cJSON* array);
int rori_schema_delete(std::string_view pid);  // from memory and store; -6: there is none
