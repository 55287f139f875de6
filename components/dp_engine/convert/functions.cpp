#include "dp_engine/convert/functions.h"

#include "dp_engine/convert/lights.h"
#include "dp_engine/convert/numbers.h"
#include "dp_engine/failure.h"

namespace {

using enum TRANS_FUNC_S::FAMILY_E;

// By number, from 1. Files rely on the order.
constexpr TRANS_FUNC_S FUNCTIONS[] = {
    {"transition_assignment_operation", NUMERIC, ACC_COPY},
    {"transition_accuracy_1000_to_255", NUMERIC, ACC_1000_TO_254},
    {"transition_accuracy_255_to_1000", NUMERIC, ACC_254_TO_1000},
    {"transition_math_division_2", NUMERIC, ACC_HALVE},
    {"transition_math_multiplication_2", NUMERIC, ACC_DOUBLE},
    {"transition_light_hsv", LIGHT, LIGHT_HSV},
    {"transition_light_hs_v", LIGHT, LIGHT_HS_V},
    {"transition_light_hs", LIGHT, LIGHT_HS},
    {"transition_light_h", LIGHT, LIGHT_H},
    {"transition_light_s", LIGHT, LIGHT_S},
    {"transition_light_v", LIGHT, LIGHT_V},
    {"transition_light_v_standard", LIGHT, LIGHT_V_STANDARD},
    {"transition_light_private_situation", LIGHT_SCENE},
    {"transition_light_xy", LIGHT, LIGHT_XY},
    {"transition_light_x", LIGHT, LIGHT_X},
    {"transition_light_y", LIGHT, LIGHT_Y},
    {"transition_light_new_hs", LIGHT, LIGHT_NEW_HS},
    {"transition_light_new_h", LIGHT, LIGHT_NEW_H},
    {"transition_light_new_s", LIGHT, LIGHT_NEW_S},
    {"transition_raw_copy", RAW},
    {"transition_illum_attr_to_lux", NUMERIC, ACC_MEASURED_TO_LUX},
    {"transition_illum_lux_to_attr", NUMERIC, ACC_LUX_TO_MEASURED},
};

int transition_param_check(const TRANS_FUNC_S& func, const DP_DATA_T& dp) {
    if (func.family == RAW) return dp.is_raw ? 0 : DP_ENG_FAIL("dp_engine the dp is not raw");
    return dp.is_raw ? DP_ENG_FAIL("Error: data type not obj_type:%d.", 1) : 0;
}

}  // namespace

int TRANS_FUNC_S::to_frame(const DP_DATA_T& dp, const MT_FORMAT_S& format, MT_DATA_T& mt) const {
    if (transition_param_check(*this, dp) != 0) return OPRT_COM_ERROR;
    if (family == NUMERIC) return numbers_to_frame(ACC_VAL_E(kind), dp, format, mt);
    if (family == LIGHT) return light_to_frame(LIGHT_E(kind), dp, mt);
    if (family == LIGHT_SCENE) return light_scene_to_frame(dp, mt);
    mt.payload = dp.raw;
    return 0;
}

int TRANS_FUNC_S::to_dp(const MT_DATA_T& mt, const MT_FORMAT_S& format, DP_DATA_T& dp) const {
    if (transition_param_check(*this, dp) != 0) return OPRT_COM_ERROR;
    if (family != RAW && mt.payload.empty()) return DP_ENG_FAIL("Error: Param mt is error.");
    if (family == NUMERIC) return numbers_to_dp(ACC_VAL_E(kind), mt, format, dp);
    if (family == LIGHT) return light_to_dp(LIGHT_E(kind), mt, dp);
    if (family == LIGHT_SCENE) return light_scene_to_dp(mt, dp);
    dp.raw = mt.payload;
    return 0;
}

const TRANS_FUNC_S* transition_func_get_by_num(uint32_t func_num) {
    return func_num >= 1 && func_num <= std::size(FUNCTIONS) ? &FUNCTIONS[func_num - 1] : nullptr;
}

const TRANS_FUNC_S* transition_func_get_by_name(std::string_view name) {
    for (const TRANS_FUNC_S& func : FUNCTIONS)
        if (func.name == name) return &func;
    return nullptr;
}

const char* transition_func_name_get(uint32_t func_num) {
    const TRANS_FUNC_S* func = transition_func_get_by_num(func_num);
    return func ? func->name : nullptr;
}
