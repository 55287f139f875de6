// Bluetooth mesh: the gateway's keys, and the devices that the cloud gives it.
#pragma once

#include "subdev/subdev_sto.h"

int subdev_sigmesh_init();
int subdev_sigmesh_active();
int subdev_sigmesh_need_sync();  // fetches the keys anew
int subdev_sigmesh_cfg_clear();
int subdev_sigmesh_get_key(GW_SIGMESH_IF_S& out);  // -1: none yet
