// Handles: the application opens a device, to work it (dev_dp.h) and to hear of its changes.
//
//   const auto lamp = rori_home_ctrl_dev_open(id, {.owner = this, .report_cb = show});
//   if (lamp) rori_home_ctrl_dev_set_dp_value(lamp, RORI_HOME_CTRL_LIGHT_BRIGHT, PROP_VALUE, 50);
//   rori_home_ctrl_dev_close(lamp);
//
// Call from any thread. Callbacks run in the thread that published the change, one at a time
// and in the order of the changes: `tell_mtx` is held over them. They may open, read, set,
// close and use event_registry.h, but must leave the event bus alone, and should not wait.
//
// A close never waits. It ends the calls of its callbacks, but one that is under way in
// another thread may outlast it; that call keeps the function and its captures alive.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "home_control/home_dp.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/mirror/views.h"

constexpr int OPRT_HOME_CTRL_NOT_INITED = -23;
constexpr int OPRT_HOME_CTRL_EMPTY_LIST = -952;

constexpr size_t RORI_HOME_CTRL_HANDLES_MAX = 4096;

struct RORI_HOME_CTRL_DEV_DES_S {
    uint64_t fd = 0;  // never used again; 0: none
    explicit operator bool() const { return fd != 0; }
    auto operator<=>(const RORI_HOME_CTRL_DEV_DES_S&) const = default;
};

// The buttons of a scene switch that are bound to scenes.
struct RORI_HOME_CTRL_SCENE_SWITCH_ITEM_S {
    std::string std_code;
    std::string rule_name;
    bool operator==(const RORI_HOME_CTRL_SCENE_SWITCH_ITEM_S&) const = default;
};
struct RORI_HOME_CTRL_SCENE_SWITCH_INFO_S {
    std::vector<RORI_HOME_CTRL_SCENE_SWITCH_ITEM_S> items;
};

// Any may be empty. The set that came last is told first.
struct RORI_HOME_CTRL_DEV_CBS_S {
    // Handles of one device with the same owner, if not null, share the first one's set, and
    // are told once.
    const void* owner = nullptr;

    // Each reported DP, also with its old value, and each that a sync has found changed.
    std::function<void(const RORI_HOME_CTRL_DP_S&)> report_cb = nullptr;
    std::function<void(const TY_CTRL_ONLINE_EVENT_S&)> dev_online_cb = nullptr;
    std::function<void(const TY_CTRL_DP_NAME_EVENT_S&)> dp_name_update_cb = nullptr;
    std::function<void(const TY_CTRL_DEV_NAME_EVENT_S&)> dev_name_update_cb = nullptr;
    std::function<void(const RORI_HOME_CTRL_CUSTOM_DP_S&)> report_custom_cb = nullptr;
    std::function<void(const RORI_HOME_CTRL_SCENE_SWITCH_INFO_S&)> rule_info_notify_cb = nullptr;
    // It has other DPs now, or is back in the home: call rori_home_ctrl_dev_get_all_dp.
    std::function<void()> dps_update_cb = nullptr;
    std::function<void(const TY_CTRL_ICON_EVENT_S&)> icon_path_update_cb = nullptr;
};

int rori_home_ctrl_dev_init();

// None for a device that the mirror hasn't, or when RORI_HOME_CTRL_HANDLES_MAX are open.
RORI_HOME_CTRL_DEV_DES_S rori_home_ctrl_dev_open(std::string_view dev_id,
                                                 RORI_HOME_CTRL_DEV_CBS_S cbs = {});
// 0 also when the device has left the home; -2 for a handle that is not open.
int rori_home_ctrl_dev_close(RORI_HOME_CTRL_DEV_DES_S dev_des);
