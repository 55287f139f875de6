// What cloud and phones order about sub-devices: open the home for joining, remove,
// reset or wake a device, move devices to this gateway.
//
// The handlers run on the MQTT thread and on that of the LAN service.
#pragma once

#include <cstdint>

inline int subdev_mq_init() {  // nothing to do
    return 0;
}
int subdev_mq_active();       // the cloud's messages 8, 28, 33, 102 and 200
int subdev_lan_cmd_active();  // the phones' frame 14

// The device type that they mean when they open the home; -2: none.
int gw_get_gpd_type(int join_type, uint8_t& dev_type);

int subdev_tell_full();  // the cloud: the home has no room for the device that it awaits

// For stores from before the virtual ids: asks the cloud for those that are
// missing, if the flag was set before.
void gw_subdev_set_sync_virtID_flag();
int subdev_query_cloud_active();
