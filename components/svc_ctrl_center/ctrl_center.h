// The control center: the panel's mirror of the home, and its way to all devices.
//
//   mirror/    devices, rooms, products and schemas, in memory and on disk; views of a device
//   cloud/     what fills the mirror and keeps it current
//   traffic/   reports in, commands out, and who is online
//   api/       lists, sensors and sends for the layers above
//
// ctrl_events.h has what it tells, lanes.h its threads.
#pragma once

#include <string_view>

// Once, after rori_base_event_init and rcd_db_init; the panel needs no id yet. Loads the
// home as it was last seen. `db_path` is the folder of the IR codes, and may be empty.
// A reset empties the mirror.
int rori_ctrl_center_init(std::string_view db_path);

// Gives all Bluetooth sub-devices of the panel a heartbeat time-out of 60 s when it starts.
int rori_ctrl_center_bt_hb_init();
