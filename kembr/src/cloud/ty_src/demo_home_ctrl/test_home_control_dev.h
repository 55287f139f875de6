// Scripted trials of home control, one for each category of device: open, list the DPs, read
// some, write fixed values, close. All goes to the log.
//
// Nothing runs them, and nothing should in a home: they write to the real devices,
// "factory_reset" included. They run in the caller's thread.
#pragma once

#include <span>
#include <string_view>

#include "svc_ctrl_center/api/lists.h"

// Those that are offline or of another category are passed over.
void test_home_control_dev_list_run(std::span<const RORI_DEV_BRIEF_INFO_S> dev_list);
void test_home_control_dev_run(const RORI_DEV_BRIEF_INFO_S& dev);

// No category selects these two.
void test_home_control_fanner(const std::string& dev_id);
void test_home_control_tv(const std::string& dev_id);
