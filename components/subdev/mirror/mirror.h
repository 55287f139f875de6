// Mirrored data points: a DP of one device follows that of another.
#pragma once

int subdev_dp_subscribe_ext_reg();      // before the devices are loaded
int gw_subdev_dp_sync_transfer_init();  // after that
