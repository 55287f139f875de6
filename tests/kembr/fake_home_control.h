// Home control, its lists and the scenes as a test writes them. Any thread may call in.
#pragma once

#include <map>
#include <mutex>

#include "home_control/dev_dp.h"
#include "panel_scenes/scene_lists.h"
#include "svc_ctrl_center/api/lists.h"

struct FAKE_DEVICE_S {
    std::string id;
    std::string category;
    std::vector<RORI_HOME_CTRL_DP_S> dps = {};
    std::string pid = "plain";
    std::vector<RORI_HOME_CTRL_CUSTOM_DP_S> custom = {};
    std::string name = "N";
    std::vector<RORI_HOME_CTRL_DP_NAME_S> dp_names = {};
    bool online = true;
    bool shown = true;
    bool opens = true;
};

struct FAKE_HOME_S {
    std::recursive_mutex mtx;  // for all below, once other threads run
    std::vector<FAKE_DEVICE_S> devices;
    std::vector<RORI_ROOM_INFO_S> rooms;
    RORI_SCENE_LIST scenes;
    int list_failure = 0;  // of all three lists
    int set_result = 0;

    std::map<uint64_t, std::pair<std::string, RORI_HOME_CTRL_DEV_CBS_S>> handles;
    uint64_t opens = 0;
    std::vector<std::string> sets;  // "lamp switch_led 0 1": device, code, type, value

    FAKE_DEVICE_S& device(std::string_view id);
    std::vector<std::string> open_ids();  // sorted, once for each handle
    // Calls `tell` with the callbacks of each handle of the device.
    void tell(std::string_view id,
              const std::function<void(const RORI_HOME_CTRL_DEV_CBS_S&)>& tell);
    // Both store the value, too.
    void report(std::string_view id, const RORI_HOME_CTRL_DP_S& dp);
    void report(std::string_view id, const RORI_HOME_CTRL_CUSTOM_DP_S& dp);
};
FAKE_HOME_S& fake_home();

// A DP of its value's type; a text makes an enum.
RORI_HOME_CTRL_DP_S dp(std::string code, TY_CTRL_DP_VALUE value);
RORI_HOME_CTRL_CUSTOM_DP_S dp(int id, TY_CTRL_DP_VALUE value);
