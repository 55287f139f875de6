// A rule of the cloud as a record: how it is shown, and its actions as the LAN takes them.
// Pure, but for the log.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "panel_scenes/scene_lists.h"

constexpr size_t RORI_SCENE_ID_LEN = 20;    // a rule with a longer id is not taken
constexpr size_t RORI_SCENE_NAME_LEN = 32;  // a longer name is cut

enum RORI_SCENE_ACTION_E {
    SCENE_ACTION_DEV = 0,
    SCENE_ACTION_SUB_DEV = 1,
    SCENE_ACTION_TOGGLE = 2,
    SCENE_ACTION_SUB_TOGGLE = 3,
    SCENE_ACTION_GROUP_MEMBER = 4,  // a group of Wi-Fi devices has one for each
    SCENE_ACTION_GW_GROUP = 5,
    SCENE_ACTION_GW_SCENE = 6,
    SCENE_ACTION_MESH = 8,
    SCENE_ACTION_IR = 9,
    SCENE_ACTION_DELAY = 10,
};

struct RORI_SCENE_ACTION_S {
    RORI_SCENE_ACTION_E type = SCENE_ACTION_DEV;
    std::string action_id;
    std::string devid;
    std::string lan_devid;  // who carries its traffic; of a remote only if the mirror can't tell
    std::string dps;        // JSON
    uint32_t dp_id = 0;     // of a toggle
    std::string gid, sid;   // of a gateway's scene
    int32_t minutes = 0, seconds = 0;
};

struct RORI_SCENE_RULE_S {
    RORI_SCENE_INFO_S info;  // without icon path and frequency
    std::string icon;        // URL
    int32_t sort = 0;
    uint64_t gmt_create = 0;
    bool lan_status = true;  // false: it has more to do than `actions`, which only the cloud can
    int32_t scene_type = 0;  // SCENE_TYPE_RULE_CONTROL or 0
    std::vector<RORI_SCENE_ACTION_S> actions;
};
using RORI_SCENE_RULE_PTR = std::shared_ptr<const RORI_SCENE_RULE_S>;

constexpr int32_t SCENE_TYPE_RULE_CONTROL = 7;  // it switches or runs other rules

// None without an id or a name.
std::optional<RORI_SCENE_INFO_S> scene_info_parse(const cJSON* item);
// Null also without "actions".
RORI_SCENE_RULE_PTR scene_rule_parse(const cJSON* item);
