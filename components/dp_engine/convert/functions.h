// The conversion functions that rules name by their numbers, 1 to 22. Pure.
#pragma once

#include <string_view>

#include "dp_engine/convert/values.h"
#include "dp_engine/file/format.h"

struct TRANS_FUNC_S {
    enum FAMILY_E { NUMERIC, LIGHT, LIGHT_SCENE, RAW };

    const char* name;
    FAMILY_E family;
    int kind = 0;  // ACC_VAL_E or LIGHT_E

    // 0, or -1 and a line in the log. `dp` comes with its id and its type.
    int to_frame(const DP_DATA_T& dp, const MT_FORMAT_S& format, MT_DATA_T& mt) const;
    int to_dp(const MT_DATA_T& mt, const MT_FORMAT_S& format, DP_DATA_T& dp) const;
};

// Null: there is none.
const TRANS_FUNC_S* transition_func_get_by_num(uint32_t func_num);
const TRANS_FUNC_S* transition_func_get_by_name(std::string_view name);
const char* transition_func_name_get(uint32_t func_num);
