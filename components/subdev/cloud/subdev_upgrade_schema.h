// New schemas for bound devices.
//
// The loops of schema_upgrade.h check one device in each call and store what is
// newer; the restart that follows brings it into use. When the cloud names one
// device ("schema.ug.cid"), its product takes the new schema at once.
#pragma once

#include <functional>
#include <string_view>

int subdev_upgrade_schema_init();
inline int subdev_upgrade_schema_active() {  // nothing to do
    return 0;
}

// Told of the device that the cloud named, on the temporary pool. The first one stays.
int subdev_schema_reg_cb(std::function<void(std::string_view id)> tell);
