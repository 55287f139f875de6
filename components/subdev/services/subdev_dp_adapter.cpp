#include "subdev/services/subdev_dp_adapter.h"

#include "runtime/tal_log.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_core.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

DEV_IF_PTR record_of(std::string_view id) {
    if (const SUBDEV_NODE_PTR node = subdev_core_find_node(id)) return node->dev_if();
    PR_WARN("node %.*s not exist ", int(id.size()), id.data());
    return nullptr;
}

void traverse(const SF_SUBDEV_OPS_S::VISIT_CB& visit) {
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND)) visit(node->dev_cntl());
}

bool is_online(std::string_view id) {
    bool online = false;
    return subdev_hb_ol_get_online(id, online) == 0 && online;
}

// Sleepers take longer to answer a command, and so do devices that are connected
// to for each one.
uint32_t retry_interval_ms(std::string_view id) {
    constexpr int32_t ABILITY_BLE = 1024;
    constexpr uint32_t UDDD_LOW_POWER = 1U << 24;
    constexpr uint8_t CATEGORY_QUICK = 2;  // Z3_CAT_ON_OFF_LIGHT
    const DEV_IF_PTR dev = record_of(id);
    if (!dev) return 1000;
    if (dev->uddd & UDDD_LOW_POWER && uint8_t(dev->uddd >> 8) != CATEGORY_QUICK) return 10'000;
    return dev->abi == ABILITY_BLE ? 3000 : 1000;
}

bool is_bind(std::string_view id) {
    const DEV_IF_PTR dev = record_of(id);
    return dev && dev->bind;
}

// Relays are none: most of them switch lamps, and some a gate. Nor is what speaks the private
// protocol: there a plug's category says nothing of what the data points move.
APPLIANCE_E appliance(std::string_view id) {
    constexpr uint32_t UDDD_TY_PRO = 1U << 20;
    constexpr uint8_t VALVE = 0x21;
    const DEV_IF_PTR dev = record_of(id);
    if (!dev || dev->tp != DEV_TYPE_ZIGBEE || dev->uddd & UDDD_TY_PRO) return APPLIANCE_E::none;
    // Its profile and category, which have their names in a higher layer.
    switch (dev->uddd >> 8 & 0xFFF) {
        case 0x003:  // Z3_CAT_SMART_PLUG
        case 0x004:  // Z3_CAT_OUTLET
        case 0x105:  // Z3_ZLL_PLUG
        case 0x005:  // Z3_CAT_HEAT_COOL
        case 0x006:  // Z3_CAT_THERMOSTAT
            return APPLIANCE_E::plug;
        case 0x00D:  // Z3_CAT_SWITCH
            return uint8_t(dev->uddd) == VALVE ? APPLIANCE_E::plug : APPLIANCE_E::none;
        case 0x00F:  // Z3_CAT_SIREN
            return APPLIANCE_E::siren;
        default:
            return APPLIANCE_E::none;
    }
}

}  // namespace

int subdev_dp_adapter_init() {
    (void)gw_cntl_set_subdev_adapter_cb(subdev_dp_adapter_get_dev_cntl);  // can't fail
    const auto& reg_ops = subdev_base_get_sf_cbs().reg_subdev_ops;
    if (reg_ops) return reg_ops({traverse, is_online, retry_interval_ms, is_bind, appliance});
    PR_WARN("gw_subdev_register_cb is NULL ");
    return 0;
}

std::shared_ptr<DEV_CNTL_S> subdev_dp_adapter_get_dev_cntl(std::string_view id) {
    const SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    return node ? node->dev_cntl() : nullptr;
}
