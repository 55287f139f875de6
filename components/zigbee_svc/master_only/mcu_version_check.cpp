#include "zigbee_svc/master_only/mcu_version_check.h"

#include "rori_z3/needs/mcu.h"
#include "rori_z3/z3_work.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/reliable/rori_reliable_mcu.h"

namespace {

constexpr int64_t SWEEP_AFTER_MS = 30'000;

// A lock is asked when it has its key.
int ask_if_unknown(const DEV_IF_S& dev, const char* occasion) {
    if (dev.tp != DEV_TYPE_ZIGBEE || !rori_z3_uddd_need_mcu_update(dev.uddd) ||
        rori_z3_uddd_is_encrypt(dev.uddd) || !rori_reliable_mcu_ver_is_unknown(dev))
        return 0;
    PR_DEBUG("%smcu ver is null, need update nodeid:%s , uddd: 0x%08x, uddd2: 0x%08x", occasion,
             dev.id.c_str(), unsigned(dev.uddd), unsigned(dev.uddd2));
    return rori_reliable_mcu_ver_query(dev.id);
}

void sweep() {
    (void)subdev_core_dev_if_traversal([](const DEV_IF_S& dev) {  // it ends with 0
        (void)ask_if_unknown(dev, "");                            // logged, and no reason to stop
        return 0;
    });
}

}  // namespace

int rori_reliable_mcu_ver_check(const EUI64& eui64) {
    if (const DEV_IF_PTR dev = rori_iot_get_dev_if(zb_eui64_text(eui64)))
        return ask_if_unknown(*dev, "dev rejoined. ");
    PR_ERR("dev updata_mcu_version error! dev_if is null.");
    return OPRT_COM_ERROR;
}

void ___zigbee_dev_mcu_ver_check_timmer_enable_() {
    static auto* timer = new Z3Timer(sweep);
    timer->start(SWEEP_AFTER_MS);
}
