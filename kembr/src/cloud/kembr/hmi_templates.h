// Which entries a device gives: templates by category and product, and the screen's texts
// for a thermostat's modes and fan speeds. Nothing here has state.
#pragma once

#include <cjson/cJSON.h>

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "kembr/src/cloud/kembr/hmi_records.h"

namespace app {

constexpr std::string_view CATEGORY_THERMOSTAT = "wk";
constexpr std::string_view CATEGORY_SCENE_SWITCH = "cjkg";

// Roles of products. Which product has which is the installation's setting.
enum HmiSlot : uint32_t {
    PID_DIMMER_ONE_ID = 1 << 0,  // a dimmer with the bare device id
    PIDS_WK_FLOOR = 1 << 1,
    PIDS_WK_FRESH_AIR = 1 << 2,
    PID_WK_FRESH_AIR_B = 1 << 3,
    PIDS_WK_AC = 1 << 4,
    PIDS_CJKG_LISTED = 1 << 5,         // the other scene switches are not listed
    PID_CJKG_SCENE_GANGS = 1 << 6,     // its gangs 3 and 4 can be scenes
    PIDS_RENAME_FIRST_ENTRY = 1 << 7,  // a new name goes to its first entry, named or not
    PID_WK3_VALUE = 1 << 8,            // three zones, with modes as bits
    PID_WK3_ENUM = 1 << 9,             // and as texts
    PID_WK_AC_A = 1 << 10,
    PID_WK_AC_B = 1 << 11,
};
constexpr uint32_t PIDS_WK3 = PID_WK3_VALUE | PID_WK3_ENUM;

class HmiProducts final {
public:
    // By "rori"."panel"."products": an array of product ids under each slot's name, in
    // small letters. A missing one is empty.
    explicit HmiProducts(const cJSON* config = nullptr);
    uint32_t slots_of(const std::string& pid) const;

private:
    std::map<std::string, uint32_t> slots_;
};

struct HmiTemplate {
    std::string_view category;
    HmiType type;
    bool split_codes = false;
    std::vector<std::string_view> dp_codes = {};
    std::vector<uint32_t> dp_ids = {};
    uint32_t pids = 0;  // HmiSlot
    bool three_zone = false;
};

const std::vector<HmiTemplate>& init_dev_templates();  // made at the first call

// Each gives the first that fits, or null.
const HmiTemplate* get_tpl_by_dpcode(std::string_view category, std::string_view dp_code);
const HmiTemplate* get_tpl_by_pid(std::string_view category, uint32_t slots);
const HmiTemplate* get_tpl_by_pid_type(std::string_view category, uint32_t slots, HmiType type);

// A new entry, without name and values. `dp_code` tells which gang or channel it is.
HmiDevice hmi_entry_of(const HmiTemplate& tpl, const std::string& dev_id, uint32_t slots,
                       std::string_view dp_code = {});

struct HmiZone {
    HmiType type;
    const char* id_suffix;
    const char* name_suffix;
    const char* power_code;
};
constexpr HmiZone HMI_ZONES[] = {
    {HMI_AIR_CONDITIONER, "_ac", "_空调", "AC_power_set"},
    {HMI_FLOOR_HEATING, "_uh", "_地暖", "Heart_power_set"},
    {HMI_FRESH_AIR, "_fa", "_新风", "VT_power_set"},
};
const HmiZone* hmi_zone_of(const HmiDevice& entry);  // null: its device has no zones

// What the entry is called while its device has that name.
std::string hmi_entry_name(const HmiDevice& entry, const std::string& dev_name);

// All four: empty for what isn't known. A text is the name itself, or its number.
std::string_view hvac_mode_by_text(HmiType type, std::string_view text);
std::string_view hvac_mode_by_bit(HmiType type, int32_t value);
std::string_view fan_speed_by_text(std::string_view text);
std::string_view fan_speed_by_bit(int32_t value);

}  // namespace app
