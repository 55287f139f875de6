// The application opens no devices, and hears of no changes.
#include "home_control/later_steps.h"

int rori_home_ctrl_dev_init() {
    return 0;
}

int rori_home_ctrl_event_init() {
    return 0;
}
