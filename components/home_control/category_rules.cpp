#include "home_control/category_rules.h"

#include <algorithm>

#include "home_control/light_colour.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

using ENTRY = TY_CTRL_CENTER_STD_DP_S;
using DEVICE = TY_CTRL_CENTER_DEV_S;

template <class T>
T value_or_zero(const ENTRY& entry) {
    const T* value = std::get_if<T>(&entry.value);
    return value ? *value : T{};
}

bool is_within(int32_t value, int32_t min, int32_t max) {
    return value >= min && value <= max;
}

int refuse(const ENTRY& entry) {
    PR_ERR("std_code:%s, type:%d, the value is of another type or out of range",
           entry.std_code.c_str(), entry.prop_tp);
    return OPRT_INVALID_PARM;
}

// --- common DPs

int check_range(const ENTRY& entry, int32_t value) {
    const TY_CTRL_VALUE_RANGE_S& range = entry.prop.range;
    if (is_within(value, range.min, range.max)) return OPRT_OK;
    PR_ERR("std_code:%s dev_dp->prop_tp:%d, value %d is out of range. min:%d, max:%d",
           entry.std_code.c_str(), entry.prop_tp, value, range.min, range.max);
    return OPRT_INVALID_PARM;
}

int check_enum(const ENTRY& entry, const std::string& text) {
    const std::vector<std::string>& allowed = entry.prop.pp_enum;
    if (std::ranges::count(allowed, text) > 0) return OPRT_OK;
    PR_ERR("std_code:%s, type:%d, do not support enum_str:%s", entry.std_code.c_str(),
           entry.prop_tp, uni_printable(text).c_str());
    PR_ERR("supported prop_enum.cnt:%d value:%s", int(allowed.size()),
           uni_printable(uni_join(allowed, ',')).c_str());
    return OPRT_INVALID_PARM;
}

void show_common(const ENTRY& entry, RORI_HOME_CTRL_DP_S& dp) {
    dp.dp_type = entry.prop_tp;
    dp.prop = entry.prop;
    dp.value = rori_home_ctrl_value_of(entry.value);
}

int send_common(const ENTRY& entry, const RORI_HOME_CTRL_VALUE& value, TY_CTRL_DP_VALUE& sent) {
    if (entry.prop_tp == TY_CTRL_PROP_NO_VALUE) return OPRT_OK;
    if (entry.prop_tp > PROP_ENUM) {
        PR_ERR("std_code:%s, dp_type:%d is do not support", entry.std_code.c_str(), entry.prop_tp);
        return OPRT_NOT_FOUND;
    }
    sent = home_ctrl_plain_value(entry.prop_tp, value);
    if (std::holds_alternative<std::monostate>(sent)) return refuse(entry);
    if (entry.prop_tp == PROP_VALUE) return check_range(entry, std::get<int32_t>(sent));
    if (entry.prop_tp == PROP_ENUM) return check_enum(entry, std::get<std::string>(sent));
    return OPRT_OK;
}

int send_as_it_is(const ENTRY& entry, const RORI_HOME_CTRL_VALUE& value, const DEVICE&,
                  TY_CTRL_DP_VALUE& sent) {
    return send_common(entry, value, sent);
}

// --- percentages

template <int32_t LEAST>
void show_percent(const ENTRY& entry, RORI_HOME_CTRL_DP_S& dp) {
    const TY_CTRL_VALUE_RANGE_S& range = entry.prop.range;
    dp.dp_type = PROP_VALUE;
    dp.prop.range = {.min = LEAST, .max = 100, .step = 1};
    dp.value = std::max(LEAST, rori_home_ctrl_val_to_percent(value_or_zero<int32_t>(entry), LEAST,
                                                             range.max, range.min));
}

template <int32_t LEAST>
int send_percent(const ENTRY& entry, const RORI_HOME_CTRL_VALUE& value, const DEVICE&,
                 TY_CTRL_DP_VALUE& sent) {
    const auto* percent = std::get_if<int32_t>(&value);
    if (!percent || !is_within(*percent, LEAST, 100)) return refuse(entry);
    const auto [min, max, step, scale] = entry.prop.range;
    const int32_t number = rori_home_ctrl_percent_to_val(*percent, LEAST, max, min);
    PR_DEBUG("set std_code:%s  %s:%d, val:%d, min:%d, max:%d,scale:%d,step:%d",
             entry.std_code.c_str(), LEAST == 0 ? "temp_current" : "bright_percent", *percent,
             number, min, max, scale, step);
    return send_common(entry, number, sent);
}

// --- colours

// The v of 1 % and of 100 %.
constexpr TY_CTRL_VALUE_RANGE_S V_OF_V1 = {25, 255};
constexpr TY_CTRL_VALUE_RANGE_S V_OF_V2 = {10, 1000};

RORI_HOME_CTRL_COLOUR_S colour_of(const ENTRY& entry) {
    if (const auto* v1 = std::get_if<TY_CTRL_COLOR_V1_S>(&entry.value))
        return {std::min(v1->h, 359), std::clamp(v1->s, 0, 255) * 1000 / 255,
                rori_home_ctrl_val_to_percent(v1->v, 1, V_OF_V1.max, V_OF_V1.min)};
    if (const auto* v2 = std::get_if<TY_CTRL_COLOR_V2_S>(&entry.value))
        return {std::min(v2->h, 359), std::min(v2->s, 1000),
                rori_home_ctrl_val_to_percent(v2->v, 0, entry.prop.v.max, entry.prop.v.min)};
    return {0, 0, 100};
}

void rori_home_ctrl_common_dp_convert_colour_data(const ENTRY& entry, RORI_HOME_CTRL_DP_S& dp) {
    dp.dp_type = RORI_HOME_CTRL_PROP_COLOUR;
    dp.value = colour_of(entry);
}

TY_CTRL_COLOR_V1_S as_v1(const RORI_HOME_CTRL_COLOUR_S& colour) {
    const int32_t v = rori_home_ctrl_percent_to_val(colour.v, 1, V_OF_V1.max, V_OF_V1.min);
    const TY_CTRL_RGB_S rgb = rori_home_ctrl_hsv_to_rgb(colour.h, colour.s, v * 100 / 255);
    return {rgb.r, rgb.g, rgb.b, colour.h, colour.s * 255 / 1000, v};
}

int rori_home_ctrl_common_dp_send_colour_data(const ENTRY& entry, const RORI_HOME_CTRL_VALUE& value,
                                              const DEVICE&, TY_CTRL_DP_VALUE& sent) {
    const auto* colour = std::get_if<RORI_HOME_CTRL_COLOUR_S>(&value);
    if (!colour || !is_within(colour->h, 0, 360) || !is_within(colour->s, 0, 1000) ||
        !is_within(colour->v, 0, 100))
        return refuse(entry);
    if (entry.prop_tp == TY_CTRL_PROP_COLOR_V1) {
        sent = as_v1(*colour);
    } else if (entry.prop_tp == TY_CTRL_PROP_COLOR_V2) {
        const int32_t v = rori_home_ctrl_percent_to_val(colour->v, 1, V_OF_V2.max, V_OF_V2.min);
        sent = TY_CTRL_COLOR_V2_S{colour->h, colour->s, v};
    } else {
        PR_ERR("do not support standard type:%d", entry.prop_tp);
        return OPRT_INVALID_PARM;
    }
    return OPRT_OK;
}

// --- light scenes

void rori_home_ctrl_light_dp_convert_scene(const ENTRY& entry, RORI_HOME_CTRL_DP_S& dp) {
    RORI_HOME_CTRL_SCENE_S scene;  // one that the user has made reads as 0
    if (entry.prop_tp == TY_CTRL_PROP_COLOR_V1) {
        if (rori_std_dp_light_scene_v1_id_get(value_or_zero<TY_CTRL_COLOR_V1_S>(entry), scene.id))
            PR_DEBUG("light_dp_generate_scene_mode is not found ");
    } else if (rori_std_dp_light_scene_v2_id_get(value_or_zero<TY_CTRL_SCENE_V2_S>(entry),
                                                 scene.id)) {
        PR_DEBUG("light_dp_generate_scene_mode_v2 is not found ");
    }
    dp.dp_type = RORI_HOME_CTRL_PROP_SCENE;
    dp.value = scene;
}

int rori_home_ctrl_light_send_scene(const ENTRY& entry, const RORI_HOME_CTRL_VALUE& value,
                                    const DEVICE& dev, TY_CTRL_DP_VALUE& sent) {
    const auto* scene = std::get_if<RORI_HOME_CTRL_SCENE_S>(&value);
    if (!scene || scene->id < 0) return refuse(entry);
    if (entry.prop_tp == TY_CTRL_PROP_SCENE_V2)
        return rori_std_dp_light_scene_v2_data_get(dev, scene->id,
                                                   sent.emplace<TY_CTRL_SCENE_V2_S>());
    sent = rori_std_dp_light_scene_v1_data_get(scene->id);
    return OPRT_OK;
}

// --- gas sensors that number their states

constexpr struct {
    const char* own;
    const char* shown;
} GAS_STATES[] = {{"1", "alarm"}, {"2", "normal"}};

void show_gas(const ENTRY& entry, RORI_HOME_CTRL_DP_S& dp) {
    dp.dp_type = PROP_ENUM;
    dp.value = std::string();
    for (const auto& state : GAS_STATES) {
        dp.prop.pp_enum.emplace_back(state.shown);
        if (value_or_zero<std::string>(entry) == state.own) dp.value = std::string(state.shown);
    }
}

int send_gas(const ENTRY& entry, const RORI_HOME_CTRL_VALUE& value, const DEVICE&,
             TY_CTRL_DP_VALUE& sent) {
    const auto* text = std::get_if<std::string>(&value);
    for (const auto& state : GAS_STATES) {
        if (!text || *text != state.shown) continue;
        PR_DEBUG("set std_code:%s enum_str:%s convert to send_enum_str %s", entry.std_code.c_str(),
                 state.shown, state.own);
        return send_common(entry, std::string(state.own), sent);
    }
    return refuse(entry);
}

// --- the rules

struct KIND_S {
    bool (*takes)(TY_CTRL_PROP_TP entry_type);
    void (*show)(const ENTRY&, RORI_HOME_CTRL_DP_S&);  // its type, range and value
    int (*send)(const ENTRY&, const RORI_HOME_CTRL_VALUE&, const DEVICE&, TY_CTRL_DP_VALUE&);
};

template <TY_CTRL_PROP_TP... TYPES>
bool one_of(TY_CTRL_PROP_TP type) {
    return ((type == TYPES) || ...);
}

bool any_with_values(TY_CTRL_PROP_TP type) {
    return type != TY_CTRL_PROP_OTHER;
}

constexpr KIND_S BRIGHT = {one_of<PROP_VALUE>, show_percent<1>, send_percent<1>};
constexpr KIND_S TEMP = {one_of<PROP_VALUE>, show_percent<0>, send_percent<0>};
constexpr KIND_S COLOUR = {any_with_values, rori_home_ctrl_common_dp_convert_colour_data,
                           rori_home_ctrl_common_dp_send_colour_data};
constexpr KIND_S SCENE = {one_of<TY_CTRL_PROP_COLOR_V1, TY_CTRL_PROP_SCENE_V2>,
                          rori_home_ctrl_light_dp_convert_scene, rori_home_ctrl_light_send_scene};
constexpr KIND_S SWITCH = {one_of<PROP_BOOL>, show_common, send_as_it_is};
constexpr KIND_S GAS = {one_of<PROP_ENUM>, show_gas, send_gas};

struct RULE_S {
    std::string_view category;
    std::string_view code;   // with a "*" at its end: all that begin so
    std::string_view shown;  // empty: its own
    const KIND_S& kind;
};

constexpr RULE_S RULES[] = {
    // lamps
    {"dj", "bright_value", RORI_HOME_CTRL_LIGHT_BRIGHT, BRIGHT},
    {"dj", "bright_value_v2", RORI_HOME_CTRL_LIGHT_BRIGHT, BRIGHT},
    {"dj", "temp_value", RORI_HOME_CTRL_LIGHT_TEMP, TEMP},
    {"dj", "temp_value_v2", RORI_HOME_CTRL_LIGHT_TEMP, TEMP},
    {"dj", "colour_data", RORI_HOME_CTRL_LIGHT_COLOUR, COLOUR},
    {"dj", "colour_data_v2", RORI_HOME_CTRL_LIGHT_COLOUR, COLOUR},
    {"dj", "scene_data", RORI_HOME_CTRL_LIGHT_SCENE, SCENE},
    {"dj", "scene_data_v2", RORI_HOME_CTRL_LIGHT_SCENE, SCENE},
    // dimmers
    {"tgkg", "colour_data", "", COLOUR},
    {"tgkg", "bright*", "", BRIGHT},
    // aroma diffusers
    {"xxj", "colour_data_hsv", "", COLOUR},
    {"xxj", "bright_value", "", BRIGHT},
    {"xxj", "bright_value_v2", "bright_value", BRIGHT},
    // humidifiers
    {"jsq", "colour_data_hsv", "", COLOUR},
    {"jsq", "bright_value", "", BRIGHT},
    {"jsq", "bright_value_v2", "bright_value", BRIGHT},
    // sockets
    {"cz", "switch", RORI_HOME_CTRL_SOCKET_SWITCH, SWITCH},
    {"cz", "switch_1", RORI_HOME_CTRL_SOCKET_SWITCH, SWITCH},
    // gas sensors
    {"rqbj", "gas_sensor_state", "gas_sensor_status", GAS},
};

bool matches(std::string_view pattern, std::string_view code) {
    if (!pattern.ends_with('*')) return code == pattern;
    pattern.remove_suffix(1);
    return code.starts_with(pattern);
}

// Null for a common DP.
const RULE_S* rule_of(std::string_view category, const ENTRY& entry) {
    for (const RULE_S& rule : RULES)
        if (rule.category == category && matches(rule.code, entry.std_code) &&
            rule.kind.takes(entry.prop_tp))
            return &rule;
    return nullptr;
}

}  // namespace

std::string_view home_ctrl_shown_code(std::string_view category, const ENTRY& std_dp) {
    const RULE_S* rule = rule_of(category, std_dp);
    return rule && !rule->shown.empty() ? rule->shown : std_dp.std_code;
}

RORI_HOME_CTRL_DP_S __dp_convertion_from_std_dp(std::string_view category, const ENTRY& std_dp) {
    const RULE_S* rule = rule_of(category, std_dp);
    if (!rule) return rori_home_ctrl_dev_dp_convert_common(std_dp);
    RORI_HOME_CTRL_DP_S dp;
    dp.dp_code = home_ctrl_shown_code(category, std_dp);
    dp.mode = std_dp.mode;
    rule->kind.show(std_dp, dp);
    return dp;
}

RORI_HOME_CTRL_DP_S rori_home_ctrl_dev_dp_convert_common(const ENTRY& std_dp) {
    RORI_HOME_CTRL_DP_S dp;
    dp.dp_code = std_dp.std_code;
    dp.mode = std_dp.mode;
    show_common(std_dp, dp);
    return dp;
}

int rori_home_ctrl_fill_std_dp(const ENTRY& std_dp, const RORI_HOME_CTRL_VALUE& dp_value,
                               const DEVICE& dev, TY_CTRL_STD_DP_S& std_data) {
    const RULE_S* rule = rule_of(dev.category, std_dp);
    if (!rule) return rori_home_ctrl_dev_dp_send_common(std_dp, dp_value, std_data);
    TY_CTRL_DP_VALUE sent;
    if (const int ret = rule->kind.send(std_dp, dp_value, dev, sent)) return ret;
    std_data = {std_dp.std_code, std_dp.prop_tp, std::move(sent)};
    return OPRT_OK;
}

int rori_home_ctrl_dev_dp_send_common(const ENTRY& std_dp, const RORI_HOME_CTRL_VALUE& dp_value,
                                      TY_CTRL_STD_DP_S& std_data) {
    TY_CTRL_DP_VALUE sent;
    if (const int ret = send_common(std_dp, dp_value, sent)) return ret;
    std_data = {std_dp.std_code, std_dp.prop_tp, std::move(sent)};
    return OPRT_OK;
}

TY_CTRL_DP_VALUE home_ctrl_plain_value(TY_CTRL_PROP_TP type, const RORI_HOME_CTRL_VALUE& value) {
    const auto* on = std::get_if<bool>(&value);
    const auto* number = std::get_if<int32_t>(&value);
    const auto* text = std::get_if<std::string>(&value);
    if (type == PROP_BOOL && (on || number)) return on ? *on : *number != 0;
    if (type == PROP_VALUE && number) return *number;
    if ((type == PROP_STR || type == PROP_ENUM) && text) return *text;
    return {};
}

int32_t rori_home_ctrl_val_to_percent(int32_t value, int32_t min_percent, int32_t max,
                                      int32_t min) {
    if (max == min) {
        PR_ERR("rori home ctrl val to percent failed, min value is equal to max value");
        return 0;
    }
    // In single precision, which decides how a half is rounded.
    const float part =
        float(100 - min_percent) * float(int64_t{value} - min) / float(int64_t{max} - min);
    return int32_t(std::min(std::max(part + 0.5, 0.0) + min_percent, 100.0));
}

int32_t rori_home_ctrl_percent_to_val(int32_t percent, int32_t min_percent, int32_t max,
                                      int32_t min) {
    if (min_percent >= 100) {
        PR_ERR("rori home ctrl percent to val failed, minPercent is greater than 100");
        return min;
    }
    const int32_t steps = std::clamp(percent, min_percent, 100) - min_percent;
    return int32_t(min + (int64_t{max} - min) * steps / (100 - min_percent));
}
