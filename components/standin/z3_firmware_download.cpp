// No firmware is fetched for the Zigbee radio or its devices.
#include "rori_z3/network/firmware_download.h"
#include "runtime/types.h"

int rori_z3_gw_ota_start(const FW_UG_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_dev_ota_start(std::string_view, const FW_UG_S&) {
    return OPRT_NOT_SUPPORTED;
}
Z3_UPGRADE_CTX_S rori_z3_upgrade_get_ctx() {
    return {};
}
