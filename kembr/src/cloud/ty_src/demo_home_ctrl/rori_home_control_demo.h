// A demonstration's start of home control: it logs what happens, and at each sync of rooms or
// devices runs test_home_control_dev.h over the whole home.
//
// Nothing calls it, and nothing should in a home: it writes to the real devices, again and
// again, "factory_reset" included.
#pragma once

#include <cstdint>
#include <string>

// In place of rori_home_control_init. -2 without a path, else the last subscription's result.
int rori_home_control_demo_init(const std::string& db_path);

int rori_home_control_sync_cb(uint8_t sync_type);  // TY_CTRL_INFO_SYNC_E; always 0
