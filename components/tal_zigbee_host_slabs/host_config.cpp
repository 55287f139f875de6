#include "tal_zigbee_host_slabs/host_config.h"

namespace {

ZB_HOST_CFG_S& config() {
    static auto* cfg = new ZB_HOST_CFG_S;
    return *cfg;
}

}  // namespace

int rori_gw_host_config_save(const ZB_HOST_CFG_S& cfg) {
    config() = cfg;
    return 0;
}

const ZB_HOST_CFG_S& rori_gw_host_config_get() {
    return config();
}
