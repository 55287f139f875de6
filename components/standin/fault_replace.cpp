// This gateway replaces no other one.
#include "runtime/types.h"
#include "subdev/needs.h"
#include "svc_gw_base/needs.h"
#include "zigbee_svc/needs.h"

void rori_gw_fault_replace_info_reset() {}

int rori_gw_fault_replace_zigbee_init(std::string_view) {
    return OPRT_OK;
}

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
