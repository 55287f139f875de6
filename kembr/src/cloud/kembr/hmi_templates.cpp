/*
 * Decides which entries a device gives and what they are called, and turns a thermostat's mode and
 * speed values into the screen's texts. HmiProducts turns a product id into slot bits; a lookup by
 * category, with a DP code or those bits, finds a template, and hmi_entry_of makes the entry from
 * it. The template table is built once and not changed, so pointers to its rows stay good.
 */
#include "kembr/src/cloud/kembr/hmi_templates.h"

#include <algorithm>
#include <optional>
#include <span>

#include "runtime/json_ptr.h"

namespace app {
namespace {

// pid_cjkg_scene_gangs gives two bits, 64 | 32 = 96, so a product named there alone counts as
// listed too.
constexpr struct {
    const char* name;
    uint32_t slots;
} SETTINGS[] = {
    {"pid_dimmer_one_id", PID_DIMMER_ONE_ID},
    {"pids_wk_floor", PIDS_WK_FLOOR},
    {"pids_wk_fresh_air", PIDS_WK_FRESH_AIR},
    {"pid_wk_fresh_air_b", PID_WK_FRESH_AIR_B},
    {"pids_wk_ac", PIDS_WK_AC},
    {"pids_cjkg_listed", PIDS_CJKG_LISTED},
    {"pid_cjkg_scene_gangs", PID_CJKG_SCENE_GANGS | PIDS_CJKG_LISTED},
    {"pids_rename_first_entry", PIDS_RENAME_FIRST_ENTRY},
    {"pid_wk3_value", PID_WK3_VALUE},
    {"pid_wk3_enum", PID_WK3_ENUM},
    {"pid_wk_ac_a", PID_WK_AC_A},
    {"pid_wk_ac_b", PID_WK_AC_B},
};

// A name's place in its list is its number.
struct NAME_S {
    std::string_view name;
    // An empty optional equals no int, so by_bit passes over a name without a value; by_text still
    // finds it.
    std::optional<int32_t> bit = {};
};
// Place and bit differ: the text "2" is place 2, "wind", while the bit value 2 is "cold". A name
// put in before the end shifts the numbers of those after it.
constexpr NAME_S AIR_CONDITIONER_MODES[] = {{"cold", 2}, {"hot", 4},  {"wind", 8},
                                            {"wet", 16}, {"auto", 1}, {"preheat"},
                                            {"dry"},     {"relaxed"}, {"deepsleep"}};
constexpr NAME_S FLOOR_HEATING_MODES[] = {{"none", 0}, {"sleep", 1}, {"eco", 2}, {"out", 3}};
constexpr NAME_S FRESH_AIR_MODES[] = {{"pangtong_off", 8}, {"pangtong", 4}, {"heat_exchange", 2},
                                      {"auto", 1},         {"fa"},          {"dry"},
                                      {"dry_fa"}};
constexpr NAME_S FAN_SPEEDS[] = {{"ulow", 1},   {"low", 2},   {"mlow", 4}, {"mid", 8},
                                 {"mhigh", 16}, {"high", 32}, {"uhigh"}};

std::span<const NAME_S> modes_of(HmiType type) {
    if (type == HMI_AIR_CONDITIONER) return AIR_CONDITIONER_MODES;
    if (type == HMI_FLOOR_HEATING) return FLOOR_HEATING_MODES;
    if (type == HMI_FRESH_AIR) return FRESH_AIR_MODES;
    return {};
}

std::string_view by_text(std::span<const NAME_S> names, std::string_view text) {
    for (size_t i = 0; i < names.size(); ++i)
        if (text == names[i].name || text == std::to_string(i)) return names[i].name;
    return {};
}

// Compares the whole value and is no mask test: for an air conditioner, 6 (2 | 4) fits no name and
// gives an empty text.
std::string_view by_bit(std::span<const NAME_S> names, int32_t value) {
    for (const NAME_S& known : names)
        if (known.bit == value) return known.name;
    return {};
}

// Order matters where several rows fit, as the lookups take the first. A PIDS_WK3 product fits
// three rows: get_tpl_by_pid gives the air conditioner, and the other two zones are reached by
// type.
std::vector<HmiTemplate> make_templates() {
    using CODES = std::vector<std::string_view>;
    constexpr bool SPLIT = true, WHOLE = false;
    const CODES gangs = {"switch_1", "switch_2", "switch_3", "switch_4", "switch_5", "switch_6"};
    const CODES tracks = {"percent_control", "percent_control_2", "percent_control_two"};
    const CODES one = {"switch_led_1", "bright_value_1", "brightness_min_1", "brightness_max_1"};
    const CODES two = {"switch_led_2", "bright_value_2", "brightness_min_2", "brightness_max_2"};
    const CODES light = {"switch_led", "home_ctrl_light_bright", "home_ctrl_light_temp"};
    // These rows are found by product and carry DP ids in place of codes. A mask of exactly
    // PIDS_WK3 makes the row a zone.
    const auto wk = [](HmiType type, std::vector<uint32_t> dp_ids, uint32_t pids) {
        return HmiTemplate{CATEGORY_THERMOSTAT, type, WHOLE, {}, dp_ids, pids, pids == PIDS_WK3};
    };
    return {
        {"kg", HMI_SWITCH, SPLIT, gangs},
        {CATEGORY_SCENE_SWITCH, HMI_SWITCH, SPLIT, gangs},
        {"cl", HMI_CURTAIN, SPLIT, tracks},
        {"clkg", HMI_CURTAIN, SPLIT, tracks},
        {"tgkg", HMI_DIMMER, SPLIT, one},
        {"tgkg", HMI_DIMMER, SPLIT, two},
        {"dj", HMI_LIGHT, WHOLE, light},
        wk(HMI_AIR_CONDITIONER, {1, 2, 4}, PIDS_WK_AC),
        wk(HMI_AIR_CONDITIONER, {1, 16, 103, 116, 112, 117}, PID_WK_AC_A | PID_WK_AC_B),
        wk(HMI_FLOOR_HEATING, {1, 2, 108, 103}, PIDS_WK_FLOOR),
        wk(HMI_FRESH_AIR, {1, 103, 113}, PIDS_WK_FRESH_AIR),
        wk(HMI_FRESH_AIR, {1, 103, 64, 105}, PID_WK_FRESH_AIR_B),
        wk(HMI_AIR_CONDITIONER, {16, 103, 106, 112, 116, 117, 118}, PIDS_WK3),
        wk(HMI_FLOOR_HEATING, {119, 120, 121, 123, 124}, PIDS_WK3),
        wk(HMI_FRESH_AIR, {125, 126, 127, 128, 129}, PIDS_WK3),
        {"cz", HMI_SOCKET, WHOLE, {"home_ctrl_socket_switch"}},
    };
}

const HmiTemplate* find_template(std::string_view category, const auto& fits) {
    for (const HmiTemplate& tpl : init_dev_templates())
        if (tpl.category == category && fits(tpl)) return &tpl;
    return nullptr;
}

}  // namespace

HmiProducts::HmiProducts(const cJSON* config) {
    // cJSON_GetObjectItem gives null for a null object, so a missing config or level passes down
    // this chain without checks.
    const cJSON* panel = cJSON_GetObjectItem(cJSON_GetObjectItem(config, "rori"), "panel");
    const cJSON* products = cJSON_GetObjectItem(panel, "products");
    // A product under several settings collects their bits: pids_wk_ac and pids_rename_first_entry
    // give 16 | 128 = 144.
    for (const auto& setting : SETTINGS)
        for (const std::string& pid : json_strings(cJSON_GetObjectItem(products, setting.name)))
            slots_[pid] |= setting.slots;
}

// The 0 for an unknown product fits no template by product, since the test there is a bitwise and.
uint32_t HmiProducts::slots_of(const std::string& pid) const {
    const auto found = slots_.find(pid);
    return found == slots_.end() ? 0 : found->second;
}

const std::vector<HmiTemplate>& init_dev_templates() {
    static const auto* dev_templates = new auto(make_templates());
    return *dev_templates;
}

const HmiTemplate* get_tpl_by_dpcode(std::string_view category, std::string_view dp_code) {
    return find_template(category, [&](const HmiTemplate& tpl) {
        return std::ranges::count(tpl.dp_codes, dp_code) > 0;
    });
}

const HmiTemplate* get_tpl_by_pid(std::string_view category, uint32_t slots) {
    return find_template(category, [&](const HmiTemplate& tpl) { return (tpl.pids & slots) != 0; });
}

const HmiTemplate* get_tpl_by_pid_type(std::string_view category, uint32_t slots, HmiType type) {
    return find_template(category, [&](const HmiTemplate& tpl) {
        return (tpl.pids & slots) != 0 && tpl.type == type;
    });
}

// The id tells a device's entries apart. For device "d1", a zone gives "d1_ac", bright_value_2 of
// a dimmer gives "d1_2", switch_2 gives "d1_switch_2", and an unsplit template without zones
// leaves "d1". A dimmer without PID_DIMMER_ONE_ID needs a dp_code of at least two characters, or
// substr throws.
HmiDevice hmi_entry_of(const HmiTemplate& tpl, const std::string& dev_id, uint32_t slots,
                       std::string_view dp_code) {
    HmiDevice entry;
    entry.type = tpl.type;
    entry.id = entry.dev_id = dev_id;
    entry.dp_codes = tpl.dp_codes;
    entry.dp_ids = tpl.dp_ids;
    entry.slots = slots;
    entry.three_zone = tpl.three_zone;
    // Goes by type and three_zone, so both must be set before it.
    if (const HmiZone* zone = hmi_zone_of(entry)) entry.id += zone->id_suffix;

    const bool one_id = (slots & PID_DIMMER_ONE_ID) && !tpl.dp_codes.empty();
    // A dimmer's template already stands for one channel, so its four codes stay. Other split
    // templates are cut down to the one gang or track.
    if (tpl.type == HMI_DIMMER) {
        if (!one_id) entry.id += dp_code.substr(dp_code.size() - 2);
    } else if (tpl.split_codes) {
        entry.id += '_' + std::string(dp_code);
        std::erase_if(entry.dp_codes, [&](std::string_view code) { return code != dp_code; });
    }
    entry.split_codes = tpl.split_codes && entry.id != dev_id;
    // Comes last because the branches above go by the template's type. A light with
    // PID_DIMMER_ONE_ID keeps its bare id and light codes, but is a dimmer to the screen.
    if (one_id) entry.type = HMI_DIMMER;
    return entry;
}

const HmiZone* hmi_zone_of(const HmiDevice& entry) {
    // A three-zone template needs a type with a row in HMI_ZONES; for another type, find would
    // give the array's end and not null.
    return entry.three_zone ? std::ranges::find(HMI_ZONES, entry.type, &HmiZone::type) : nullptr;
}

std::string hmi_entry_name(const HmiDevice& entry, const std::string& dev_name) {
    // The zone goes first, so a dp_name does not change a zone's name.
    if (const HmiZone* zone = hmi_zone_of(entry)) return dev_name + zone->name_suffix;
    return entry.dp_name.empty() ? dev_name : entry.dp_name;
}

std::string_view hvac_mode_by_text(HmiType type, std::string_view text) {
    return by_text(modes_of(type), text);
}

std::string_view hvac_mode_by_bit(HmiType type, int32_t value) {
    return by_bit(modes_of(type), value);
}

std::string_view fan_speed_by_text(std::string_view text) {
    return by_text(FAN_SPEEDS, text);
}

std::string_view fan_speed_by_bit(int32_t value) {
    return by_bit(FAN_SPEEDS, value);
}

}  // namespace app
