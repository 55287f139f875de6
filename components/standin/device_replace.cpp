// No device is ever replaced, and nothing backed up.
#include "rori_z3/needs.h"

int dev_replace_is_idle() {
    return 1;
}
int fault_replace_backup_timer_start() {
    return OPRT_NOT_SUPPORTED;
}
int dev_replace_is_new_dev(std::string_view) {
    return 0;
}
int fault_replace_last_stat_set() {
    return 0;
}
