// Joins the mirror to the LAN-device service (lan_device/rori_lan_dev.h).
//
// The service learns which devices to watch, and their keys; the mirror gets their reports,
// and who can be reached. It keeps no state. Call from any thread.
#pragma once

#include <string_view>

int rori_ctrl_lan_dev_init();  // joins when the gateway's services run

int rori_ctrl_lan_watch_set();  // all that carry traffic, but the panel; -1: it has no id
int rori_ctrl_lan_scene_exe(std::string_view dev_id, std::string_view group_id,
                            std::string_view scene_id);
