// New schemas for bound devices.
//
// The loops of schema_upgrade.h check one device in each call; the cloud may also name
// one ("schema.ug.cid"). All devices of the product then take the new schema at once.
#pragma once

#include <functional>
#include <string_view>

int subdev_upgrade_schema_init();
inline int subdev_upgrade_schema_active() {  // nothing to do
    return 0;
}

// Told of each device that the cloud named, or whose schema a check has renewed, on the
// temporary pool. The first one stays.
int subdev_schema_reg_cb(std::function<void(std::string_view id)> tell);
