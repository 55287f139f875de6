// The panel has no scenes and no switches for them.
#include "home_control/later_steps.h"

int rori_scene_switch_mgr_init() {
    return 0;
}

int rori_scene_init() {
    return 0;
}
