// Steps of the start whose modules are not built yet. Each moves to its module's header.
#pragma once

int rori_scene_switch_mgr_init();
int rori_scene_init();

int rori_home_ctrl_dev_init();
int rori_home_ctrl_event_init();
