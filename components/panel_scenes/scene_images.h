// The scenes' icons: hands their URLs to the image service, and gives each scene its file.
// Call from any thread, with no lock held.
#pragma once

#include <cstdint>

int rori_iot_scene_img_sync_init();

int rori_scene_sync_img();  // the files come later; -6 without a scene
// The next sync of images waits so long, and one that is waiting begins to wait anew.
int rori_scene_img_sync_delay_set(uint32_t delay_ms);

void scene_lists_changed();  // tells the screen
void scene_images_follow();  // after scenes have come or gone: asks for the images, and tells it
