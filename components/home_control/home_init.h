// Starts the panel's mirror of the home, and all that its application calls.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "panel_services/clock.h"
#include "svc_ctrl_center/cloud/ability.h"

struct RORI_HOME_CTRL_CFG_S {
    std::string db_path;  // of the mirror's files and of the images
    int img_width = 0;    // both 0: as the cloud has them
    int img_height = 0;
    TY_CTRL_DEV_RULE_S ability;  // what is left empty keeps its default
};

struct RORI_HOME_CTRL_INIT_CBS_S {
    // A stage of the sync with the cloud has ended: 1 rooms, 2 devices, 3 scenes, 4 all.
    std::function<void(uint8_t kind)> all_info_sync_cb;
    TY_CLOCK_EVENT_CB clock_cb;  // without it no alarm clocks run
};

// Once, after rori_iot_init. 0, or the code of the step that failed.
int rori_home_control_init(const RORI_HOME_CTRL_CFG_S& cfg, const RORI_HOME_CTRL_INIT_CBS_S& cbs);
inline int rori_home_init(const std::string& db_path,
                          const std::function<void(uint8_t kind)>& all_info_sync_cb) {
    return rori_home_control_init({db_path}, {all_info_sync_cb});
}
