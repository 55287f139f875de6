#include "kembr/src/cloud/kembr/hmi_dp_map.h"

#include <algorithm>
#include <cstdlib>

#include "kembr/src/cloud/kembr/hmi_templates.h"
#include "ravlo_cxx/console.h"
#include "runtime/uni_text.h"

namespace app {
namespace {

// --- what a DP can do to an entry

struct EFFECT_S {
    HmiAttr attr;
    void (*store)(HmiDevice& entry, const HmiDp& dp);
};

void compute_level(HmiDevState& state) {
    int64_t level = state.bright_raw;
    if (state.is_scaled())
        level = (level - state.bright_min) * 100 / (int64_t{state.bright_max} - state.bright_min);
    state.level = int32_t(std::clamp<int64_t>(level, 0, 100));
}

template <int32_t HmiDevState::*FIELD>
void store_number(HmiDevice& entry, const HmiDp& dp) {
    entry.state.*FIELD = dp.number;
}

template <int32_t HmiDevState::*FIELD>
void store_brightness(HmiDevice& entry, const HmiDp& dp) {
    entry.state.*FIELD = dp.number;
    entry.state.has_limits |= FIELD != &HmiDevState::bright_raw;
    compute_level(entry.state);
}

void store_onoff(HmiDevice& entry, const HmiDp& dp) {
    entry.state.onoff = dp.number != 0;
}

void store_set_temp(HmiDevice& entry, const HmiDp& dp) {
    entry.state.set_temp = int64_t{dp.number} * 100;
}

void store_mode(HmiDevice& entry, const HmiDp& dp) {
    entry.state.mode = dp.type == PROP_ENUM ? hvac_mode_by_text(entry.type, dp.text)
                                            : hvac_mode_by_bit(entry.type, dp.number);
}

void store_bypass(HmiDevice& entry, const HmiDp& dp) {
    entry.state.mode = dp.number != 0 ? "pangtong" : "pangtong_off";
}

void store_wind_speed(HmiDevice& entry, const HmiDp& dp) {
    entry.state.wind_speed =
        dp.type == PROP_ENUM ? fan_speed_by_text(dp.text) : fan_speed_by_bit(dp.number);
}

void store_fault(HmiDevice& entry, const HmiDp& dp) {
    if (dp.number != 0 || std::strtol(dp.text.c_str(), nullptr, 10) != 0)
        entry.state.faults.insert(dp.id);
    else
        entry.state.faults.erase(dp.id);
}

constexpr EFFECT_S ONOFF = {HmiAttr::ONOFF, store_onoff};
constexpr EFFECT_S LEVEL = {HmiAttr::LEVEL, store_number<&HmiDevState::level>};
constexpr EFFECT_S BRIGHT_RAW = {HmiAttr::LEVEL, store_brightness<&HmiDevState::bright_raw>};
constexpr EFFECT_S BRIGHT_MIN = {HmiAttr::LEVEL, store_brightness<&HmiDevState::bright_min>};
constexpr EFFECT_S BRIGHT_MAX = {HmiAttr::LEVEL, store_brightness<&HmiDevState::bright_max>};
constexpr EFFECT_S COLOR_TEMP = {HmiAttr::COLOR_TEMP, store_number<&HmiDevState::color_temp>};
constexpr EFFECT_S POSITION = {HmiAttr::POS, store_number<&HmiDevState::position>};
constexpr EFFECT_S SET_TEMP = {HmiAttr::SET_TEMP, store_set_temp};
constexpr EFFECT_S MODE = {HmiAttr::MODE, store_mode};
constexpr EFFECT_S BYPASS = {HmiAttr::MODE, store_bypass};
constexpr EFFECT_S WIND_SPEED = {HmiAttr::WIND_SPEED, store_wind_speed};
constexpr EFFECT_S FAULT = {HmiAttr::WARNING, store_fault};

// --- the rows; the first that fits counts

constexpr uint32_t ANY = 0;

struct ROW_S {
    HmiType type;    // of the entry, so also the zone. HMI_NO_TYPE: a thermostat without zones
    uint32_t slots;  // one of them, or ANY
    TY_CTRL_PROP_TP dp_type;
    uint32_t dp_id;
    EFFECT_S effect;
    std::string_view code = {};  // with which one of the entry's own codes begins
};

constexpr ROW_S by_code(HmiType type, TY_CTRL_PROP_TP dp_type, std::string_view code,
                        EFFECT_S effect) {
    return {type, ANY, dp_type, 0, effect, code};
}

constexpr HmiType SINGLE = HMI_NO_TYPE, AC = HMI_AIR_CONDITIONER, FLOOR = HMI_FLOOR_HEATING,
                  AIR = HMI_FRESH_AIR;

constexpr ROW_S ROWS[] = {
    by_code(HMI_SWITCH, PROP_BOOL, "switch", ONOFF),
    by_code(HMI_DIMMER, PROP_BOOL, "switch", ONOFF),
    by_code(HMI_DIMMER, PROP_VALUE, "bright_value", BRIGHT_RAW),
    by_code(HMI_DIMMER, PROP_VALUE, "brightness_min", BRIGHT_MIN),
    by_code(HMI_DIMMER, PROP_VALUE, "brightness_max", BRIGHT_MAX),
    by_code(HMI_DIMMER, PROP_VALUE, RORI_HOME_CTRL_LIGHT_BRIGHT, LEVEL),
    by_code(HMI_LIGHT, PROP_BOOL, "switch_led", ONOFF),
    by_code(HMI_LIGHT, PROP_VALUE, RORI_HOME_CTRL_LIGHT_BRIGHT, LEVEL),
    by_code(HMI_LIGHT, PROP_VALUE, RORI_HOME_CTRL_LIGHT_TEMP, COLOR_TEMP),
    by_code(HMI_SOCKET, PROP_BOOL, RORI_HOME_CTRL_SOCKET_SWITCH, ONOFF),
    by_code(HMI_CURTAIN, PROP_VALUE, "percent_control", POSITION),

    {SINGLE, ANY, PROP_BOOL, 1, ONOFF},
    {SINGLE, ANY, PROP_BOOL, 113, BYPASS},
    {SINGLE, ANY, PROP_BOOL, 117, FAULT},
    {SINGLE, ANY, PROP_VALUE, 2, SET_TEMP},
    {SINGLE, ANY, PROP_VALUE, 16, SET_TEMP},
    {SINGLE, PID_WK_AC_B, PROP_VALUE, 103, MODE},
    {SINGLE, ANY, PROP_VALUE, 103, FAULT},
    {SINGLE, ANY, PROP_VALUE, 105, FAULT},
    {SINGLE, ANY, PROP_VALUE, 112, FAULT},
    {SINGLE, ANY, PROP_VALUE, 116, FAULT},
    {SINGLE, ANY, PROP_VALUE, 117, FAULT},
    {SINGLE, ANY, PROP_ENUM, 4, MODE},
    {SINGLE, ANY, PROP_ENUM, 64, MODE},
    {SINGLE, ANY, PROP_ENUM, 108, MODE},
    {SINGLE, PID_WK_AC_A, PROP_ENUM, 103, MODE},
    {SINGLE, ANY, PROP_ENUM, 103, WIND_SPEED},
    {SINGLE, ANY, PROP_ENUM, 112, FAULT},

    {AC, PIDS_WK3, PROP_BOOL, 118, ONOFF},
    {AC, PIDS_WK3, PROP_VALUE, 16, SET_TEMP},
    {AC, PID_WK3_VALUE, PROP_VALUE, 103, MODE},
    {AC, PID_WK3_ENUM, PROP_ENUM, 103, MODE},
    {AC, PID_WK3_VALUE, PROP_VALUE, 112, FAULT},
    {AC, PID_WK3_ENUM, PROP_ENUM, 112, FAULT},
    {AC, PIDS_WK3, PROP_VALUE, 116, FAULT},
    {AC, PIDS_WK3, PROP_VALUE, 117, FAULT},

    {FLOOR, PIDS_WK3, PROP_BOOL, 119, ONOFF},
    {FLOOR, PIDS_WK3, PROP_VALUE, 120, SET_TEMP},
    {FLOOR, PID_WK3_VALUE, PROP_VALUE, 121, MODE},
    {FLOOR, PID_WK3_ENUM, PROP_ENUM, 121, MODE},
    {FLOOR, PIDS_WK3, PROP_VALUE, 123, FAULT},

    {AIR, PIDS_WK3, PROP_BOOL, 125, ONOFF},
    {AIR, PID_WK3_VALUE, PROP_VALUE, 126, MODE},
    {AIR, PID_WK3_ENUM, PROP_ENUM, 126, MODE},
    {AIR, PID_WK3_VALUE, PROP_VALUE, 127, WIND_SPEED},
    {AIR, PID_WK3_ENUM, PROP_ENUM, 127, WIND_SPEED},
    {AIR, PIDS_WK3, PROP_VALUE, 128, FAULT},
};

// While such a DP is false, the zone isn't installed.
constexpr struct PRESENCE_S {
    HmiType zone;
    uint32_t slots;
    uint32_t dp_id;
} PRESENCES[] = {{AC, PID_WK3_ENUM, 106}, {FLOOR, PID_WK3_ENUM, 124}, {AIR, PIDS_WK3, 129}};

// While the mode has that text, the gang runs a scene and switches nothing.
constexpr struct SCENE_GANG_S {
    std::string_view mode, text, gang;
} SCENE_GANGS[] = {{"mode_3", "scene_3", "switch_3"}, {"mode_4", "scene_4", "switch_4"}};

const ROW_S* find_row(const HmiDevice& entry, const HmiDp& dp) {
    const HmiType type = dp.is_custom() && !entry.three_zone ? SINGLE : entry.type;
    if (dp.is_custom() ? entry.dp_ids.empty() : !entry.has_code(dp.code)) return nullptr;
    for (const ROW_S& row : ROWS)
        if (row.type == type && (row.slots == ANY || (row.slots & entry.slots)) &&
            row.dp_type == dp.type && row.dp_id == dp.id && dp.code.starts_with(row.code))
            return &row;
    return nullptr;
}

const PRESENCE_S* as_presence(uint32_t slots, const HmiDp& dp) {
    for (const PRESENCE_S& row : PRESENCES)
        if ((row.slots & slots) && dp.type == PROP_BOOL && dp.id == row.dp_id) return &row;
    return nullptr;
}

const SCENE_GANG_S* as_gang_mode(uint32_t slots, const HmiDp& dp) {
    for (const SCENE_GANG_S& row : SCENE_GANGS)
        if ((slots & PID_CJKG_SCENE_GANGS) && dp.type == PROP_ENUM && dp.code == row.mode)
            return &row;
    return nullptr;
}

bool is_installed(HmiType zone, uint32_t slots, std::span<const HmiDp> dps) {
    return std::ranges::none_of(dps, [&](const HmiDp& dp) {
        const PRESENCE_S* row = as_presence(slots, dp);
        return row && row->zone == zone && dp.number == 0;
    });
}

bool is_scene_gang(std::string_view code, uint32_t slots, std::span<const HmiDp> dps) {
    return std::ranges::any_of(dps, [&](const HmiDp& dp) {
        const SCENE_GANG_S* row = as_gang_mode(slots, dp);
        return row && row->gang == code && dp.text == row->text;
    });
}

// A dimmer with the bare device id has one entry for both channels.
void add_entry(std::vector<HmiDevice>& entries, HmiDevice entry) {
    const auto known = std::ranges::find(entries, entry.id, &HmiDevice::id);
    if (known == entries.end()) {
        KIT_LINE("push_back id: [%s] type[%d]", uni_printable(entry.id).c_str(), int(entry.type));
        entries.push_back(std::move(entry));
        return;
    }
    for (const std::string_view code : entry.dp_codes)
        if (!known->has_code(code)) known->dp_codes.push_back(code);
}

std::vector<HmiDevice> filled(std::vector<HmiDevice> entries,
                              const RORI_HOME_CTRL_DEV_BRIEF_S& brief, std::span<const HmiDp> dps) {
    for (HmiDevice& entry : entries) {
        entry.name = hmi_entry_name(entry, brief.dev_name);
        entry.offline = !brief.online;
        for (const HmiDp& dp : dps) hmi_apply_dp(entry, dp);
    }
    return entries;
}

void take_value(HmiDp& dp, const auto& value) {
    if (const bool* on = std::get_if<bool>(&value)) dp.number = *on;
    if (const int32_t* number = std::get_if<int32_t>(&value)) dp.number = *number;
    if (const std::string* text = std::get_if<std::string>(&value)) dp.text = *text;
}

}  // namespace

HmiDp::HmiDp(const RORI_HOME_CTRL_DP_S& dp) : code(dp.dp_code), type(dp.dp_type) {
    take_value(*this, dp.value);
}

HmiDp::HmiDp(const RORI_HOME_CTRL_CUSTOM_DP_S& dp) : id(dp.dp_id), type(dp.prop_tp) {
    take_value(*this, dp.value);
}

std::vector<HmiDevice> get_devs_info(const RORI_HOME_CTRL_DEV_BRIEF_S& brief, uint32_t slots,
                                     std::span<const HmiDp> dps) {
    KIT_LINE("pid->[%s] type[%s]", uni_printable(brief.pid).c_str(),
             uni_printable(brief.category).c_str());
    if (brief.category == CATEGORY_SCENE_SWITCH && !(slots & PIDS_CJKG_LISTED)) {
        KIT_LINE("ignore cjkg");
        return {};
    }
    KIT_LINE("total dp [%d]", int(dps.size()));
    std::vector<HmiDevice> entries;
    for (int position = 0; const HmiDp& dp : dps) {
        KIT_LINE("第%d个dp->[%s]", ++position, uni_printable(dp.code).c_str());
        if (is_scene_gang(dp.code, slots, dps)) continue;
        if (const HmiTemplate* tpl = get_tpl_by_dpcode(brief.category, dp.code))
            add_entry(entries, hmi_entry_of(*tpl, brief.dev_id, slots, dp.code));
        else
            KIT_LINE("not need store this dp_code");
    }
    return filled(std::move(entries), brief, dps);
}

std::vector<HmiDevice> get_wk_devs_info(const RORI_HOME_CTRL_DEV_BRIEF_S& brief, uint32_t slots,
                                        std::span<const HmiDp> dps) {
    KIT_LINE("wk dev_info->[%s] [%s] [%s]", uni_printable(brief.dev_name).c_str(),
             uni_printable(brief.dev_id).c_str(), uni_printable(brief.pid).c_str());
    for (const HmiDp& dp : dps)
        KIT_LINE("dp_id [%d] %d %s", int(dp.id), dp.number, uni_printable(dp.text).c_str());

    std::vector<HmiDevice> entries;
    const auto add = [&](const HmiTemplate* tpl) {
        if (tpl)
            entries.push_back(hmi_entry_of(*tpl, brief.dev_id, slots));
        else
            KIT_LINE("not exist dev");
    };
    if (slots & PIDS_WK3) {
        for (const HmiZone& zone : HMI_ZONES)
            if (is_installed(zone.type, slots, dps))
                add(get_tpl_by_pid_type(brief.category, PIDS_WK3, zone.type));
    } else {
        add(get_tpl_by_pid(brief.category, slots));
    }
    return filled(std::move(entries), brief, dps);
}

std::string hmi_dp_name(const HmiDevice& entry, std::span<const RORI_HOME_CTRL_DP_NAME_S> names) {
    if (!entry.split_codes) return {};
    // A curtain's track is named at the DP that moves it, such as "control_2".
    for (const std::string_view code : entry.dp_codes)
        for (const RORI_HOME_CTRL_DP_NAME_S& named : names)
            if (code == named.dp_code || code == "percent_" + named.dp_code) return named.dp_name;
    return {};
}

bool hmi_takes_custom_dp(const HmiDevice& entry, const HmiDp& dp) {
    return std::ranges::count(entry.dp_ids, dp.id) > 0 || find_row(entry, dp);
}

std::optional<HmiAttr> hmi_apply_dp(HmiDevice& entry, const HmiDp& dp) {
    const ROW_S* row = find_row(entry, dp);
    if (entry.type == HMI_CURTAIN && (!row || dp.number < 0)) return std::nullopt;
    if (!row) return HmiAttr::NONE;
    row->effect.store(entry, dp);
    return row->effect.attr;
}

bool hmi_dp_shapes_entries(uint32_t slots, const HmiDp& dp) {
    return as_presence(slots, dp) || as_gang_mode(slots, dp);
}

}  // namespace app
