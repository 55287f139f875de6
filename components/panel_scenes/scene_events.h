// What scenes and scene switches tell on the event bus (panel_svc/rori_base_event.h).
//
// The data is valid during the call. No lock is held, so subscribers may call in. They run
// on a temporary thread or on that of the image service, and must not wait. Whenever the
// lists may look different, "all_info_sync" with TY_CTRL_INFO_SCENES comes too.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

constexpr char TY_EVENT_SCENE_CHANGE[] = "scene_change";
enum TY_SCENE_CHANGE_E : uint8_t {
    TY_SCENE_UNKNOWN = 0,  // the cloud gave a reason that isn't known here
    TY_SCENE_ADD = 1,
    TY_SCENE_DEL = 2,  // also a new one that could not be fetched
    TY_SCENE_UPDATE = 3,
    TY_SCENE_HIDE = 4,
    TY_SCENE_RESTORE = 5,
    TY_SCENE_ALL = 6,  // a sync has ended; no id
};
struct TY_SCENE_CHANGE_S {
    TY_SCENE_CHANGE_E type = TY_SCENE_UNKNOWN;
    std::string id;
};

constexpr char TY_EVENT_SCENE_NAME_UPDATE[] = "scene_name_update";
struct TY_SCENE_NAME_EVENT_S {
    std::string id;
    std::string name;
};

constexpr char TY_EVENT_SCENE_ICON_PATH_UPDATE[] = "scene_icon_path_update";
struct TY_SCENE_ICON_EVENT_S {
    std::string id;
    std::string icon_path;
};

// A button of a scene switch, and the scene that it runs.
struct SCENE_SWITCH_RULE_S {
    std::string std_code;  // "scene_" and the button's number
    int32_t dp_id = 0;
    int32_t btn_id = 0;
    std::string rule_id;
    std::string rule_name;
    bool operator==(const SCENE_SWITCH_RULE_S&) const = default;
};

constexpr char RORI_SCENE_SWITCH_MGR_RULE_INFO_ASYNC[] = "scene_switch_mgr_rule_info_async";
enum SCENE_SWITCH_ACT_E : int32_t {
    SCENE_SWITCH_ACT_SAME = 0,
    SCENE_SWITCH_ACT_ADD = 1,
    SCENE_SWITCH_ACT_UPDATE = 3,
};
struct SCENE_SWITCH_RULE_ITEM_S {
    SCENE_SWITCH_ACT_E act = SCENE_SWITCH_ACT_SAME;
    SCENE_SWITCH_RULE_S rule;
};
struct SCENE_SWITCH_RULE_NOTIFY_S {
    std::string dev_id;
    std::vector<SCENE_SWITCH_RULE_ITEM_S> items;  // all rules that it has now, changed ones first
};
