#include "svc_ctrl_center/std_dp.h"

#include <algorithm>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

// Nothing when the item is of another kind than the type.
TY_CTRL_DP_VALUE value_of(TY_CTRL_PROP_TP type, const cJSON* item) {
    if (type == PROP_BOOL && cJSON_IsBool(item)) return cJSON_IsTrue(item) != 0;
    if (type == PROP_VALUE && cJSON_IsNumber(item)) return int32_t{item->valueint};
    if (type == PROP_BITMAP && cJSON_IsNumber(item))  // all 32 bits count
        return item->valuedouble > INT32_MAX && item->valuedouble <= UINT32_MAX
                   ? int32_t(uint32_t(item->valuedouble))
                   : int32_t{item->valueint};
    if ((type == PROP_STR || type == PROP_ENUM) && cJSON_IsString(item))
        return std::string(item->valuestring);
    return {};
}

}  // namespace

TY_CTRL_DP_VALUE rori_ctrl_dp_value_zero(TY_CTRL_PROP_TP type) {
    static const std::pair<TY_CTRL_PROP_TP, TY_CTRL_DP_VALUE> ZEROS[] = {
        {PROP_BOOL, false},
        {PROP_VALUE, 0},
        {PROP_STR, std::string()},
        {PROP_ENUM, std::string()},
        {PROP_BITMAP, 0},
        {TY_CTRL_PROP_COLOR_V1, TY_CTRL_COLOR_V1_S{}},
        {TY_CTRL_PROP_COLOR_V2, TY_CTRL_COLOR_V2_S{}},
        {TY_CTRL_PROP_SCENE_V1, TY_CTRL_SCENE_V1_S{}},
        {TY_CTRL_PROP_SCENE_V2, TY_CTRL_SCENE_V2_S{}},
    };
    for (const auto& [of, zero] : ZEROS)
        if (of == type) return zero;
    return {};
}

int rori_ctrl_dp_value_set(TY_CTRL_PROP_TP type, TY_CTRL_DP_VALUE& value, const cJSON* item) {
    if (type > PROP_BITMAP) return OPRT_OK;
    TY_CTRL_DP_VALUE read = value_of(type, item);
    if (std::holds_alternative<std::monostate>(read)) return OPRT_COM_ERROR;
    value = std::move(read);
    return OPRT_OK;
}

bool rori_ctrl_dp_value_equal(TY_CTRL_PROP_TP type, const TY_CTRL_DP_VALUE& value,
                              const cJSON* item) {
    return !std::holds_alternative<std::monostate>(value) && value == value_of(type, item);
}

int rori_ctrl_dp_value_copy(TY_CTRL_PROP_TP type, const TY_CTRL_DP_VALUE& src,
                            TY_CTRL_DP_VALUE& dst) {
    if (src.index() != rori_ctrl_dp_value_zero(type).index()) return OPRT_COM_ERROR;
    dst = src;
    return OPRT_OK;
}

int rori_ctrl_enum_index(std::span<const std::string> names, std::string_view text) {
    const auto it = std::ranges::find(names, text);
    if (it != names.end()) return int(it - names.begin());
    PR_DEBUG("not find enum: %s", uni_printable(text).c_str());
    return OPRT_NOT_FOUND;
}
