// Firmware versions of bound devices: stored at once, and reported until the
// cloud has them, also after a restart. After three failures a device waits for
// its next change. Call from any thread.
#pragma once

#include <span>
#include <string_view>

#include "gw_cntl/dev_if.h"

// Borrowed for the length of the call.
struct SUBDEV_VER_CHANGE_S {
    std::string_view id = {};
    std::string_view ver = {};
    std::span<const SUBDEV_ATTR_S> attrs = {};
    bool force = false;  // an equal version counts as a change
    int attr_flag = 0;
    bool local = false;  // the cloud knows already
};
// 0 also for a device that is not bound. -1: other parts than it has.
int gw_subdev_update_versions(const SUBDEV_VER_CHANGE_S& change);
void gw_subdev_update_local(std::string_view id);  // tries again what was given up

int subdev_versions_active();  // what was left at the last run
