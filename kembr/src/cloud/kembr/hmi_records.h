// The home as the screen (the HMI) sees it: rooms, their entries, and scenes.
//
// An entry is one tile. A device gives one for each gang, channel or zone, or none.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace app {

enum HmiType : uint32_t {
    HMI_NO_TYPE = 0,
    HMI_AIR_CONDITIONER = 1,
    HMI_FLOOR_HEATING = 2,
    HMI_FRESH_AIR = 3,
    HMI_SWITCH = 4,
    HMI_DIMMER = 5,
    HMI_LIGHT = 6,
    HMI_SOCKET = 7,
    HMI_CURTAIN = 8,
};

// What the screen is told of an entry's state.
enum class HmiAttr { NONE, ONOFF, SET_TEMP, MODE, WIND_SPEED, LEVEL, COLOR_TEMP, POS, WARNING };

struct HmiDevState {
    bool onoff = false;
    int64_t set_temp = 0;  // the DP's value times 100
    std::string mode;
    std::string wind_speed;
    int32_t level = 0;  // percent; of a dimmer, between its limits
    int32_t bright_raw = 0;
    int32_t bright_max = 100;
    int32_t bright_min = 1;
    bool has_limits = false;  // the dimmer has a DP for one of the two
    int32_t position = 0;     // percent
    int32_t color_temp = 0;
    std::set<uint32_t> faults;  // the fault DPs that are not 0

    bool warning() const { return !faults.empty(); }
    bool is_scaled() const { return has_limits && bright_max > bright_min; }
};

struct HmiDevice {
    HmiType type = HMI_NO_TYPE;
    std::string id;      // the device's, with a suffix where that may have several entries
    std::string dev_id;  // never cut out of `id`: ids differ in length, and may hold "_"
    std::string name;
    std::string dp_name;  // the user's name for this gang or channel; it goes before the device's
    std::vector<std::string_view> dp_codes;  // what it stands for: constant texts
    std::vector<uint32_t> dp_ids;
    uint32_t slots = 0;  // HmiSlot: the roles of its product
    bool split_codes = false;
    bool three_zone = false;
    bool offline = false;
    HmiDevState state;

    bool has_code(std::string_view code) const { return std::ranges::count(dp_codes, code) > 0; }
};

constexpr int32_t HMI_DEFAULT_ROOM = -1;

struct HmiRoom {
    int32_t room_id = HMI_DEFAULT_ROOM;
    std::string room_name;
    std::vector<std::shared_ptr<const HmiDevice>> devs;  // the entries themselves, no copies
    bool operator==(const HmiRoom&) const = default;
};

using HmiScene = std::pair<std::string, std::string>;  // id and name

}  // namespace app
