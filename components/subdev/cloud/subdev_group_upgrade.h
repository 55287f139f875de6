// New firmware for a group of devices at once: the cloud says who belongs to it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

int subdev_group_upgrade_active();  // listens to the cloud's message 73

struct SUBDEV_GROUP_UG_S {
    uint32_t action = 0;  // 0 deletes the group, 1 adds devices to it
    uint8_t type = 0;     // of the firmware
    uint32_t gid = 0;
    std::vector<std::string> ids = {};
};
// Called on "mqc". Without it the messages are refused; no program sets one.
void subdev_group_upgrade_reg_cb(std::function<void(const SUBDEV_GROUP_UG_S&)> take);
