// The panel replaces no gateway and no device, and backs nothing up.
#include "gateway_replacement/states.h"
#include "rori_z3/needs/replacement.h"
#include "runtime/types.h"
#include "subdev/needs.h"
#include "zigbee_svc/needs.h"

int fault_replace_upgrade_allow(const FW_UG_S&) {
    return 1;
}

int fault_replace_is_enabled() {
    return 0;
}

int fault_replace_is_restoring() {
    return 0;
}

int fault_replace_stat_clear() {
    return OPRT_OK;
}

int subdev_fault_replace_init() {
    return OPRT_OK;
}

void fault_replace_reg_zigbee_cb(std::function<std::string()>,
                                 std::function<void(std::string_view)>) {}

int fault_replace_backup_timer_start() {
    return OPRT_NOT_SUPPORTED;
}

int fault_replace_last_stat_set() {
    return 0;
}

int dev_replace_is_idle() {
    return 1;
}

int dev_replace_is_new_dev(std::string_view) {
    return 0;
}
