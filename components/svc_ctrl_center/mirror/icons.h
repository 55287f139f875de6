// The devices' icons: the image service fetches them, and the records get their paths.
//
// Each new path is told by "dev_icon_path_update". Call from any thread.
#pragma once

#include <cstdint>

int rori_ctrl_img_init();
int rori_ctrl_sync_img();  // asks for the icons of all devices
// Puts off the next sync of the icons, or the one that is waiting.
int rori_ctrl_set_img_delay(uint64_t delay_ms);
