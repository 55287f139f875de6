// The panel has no installer mode.
#include "engineering/agent/engr_protocol.h"
#include "engineering/engr_site.h"
#include "engineering/engr_smart_frame.h"
#include "engineering/rori_engr_api.h"
#include "runtime/types.h"
#include "zigbee_svc/needs.h"

int rori_engr_gw_entity_init(uint8_t, const GW_IOT_CBS_S&, std::string_view, std::string_view,
                             std::string_view, std::span<const GW_ATTACH_ATTR_S>) {
    return OPRT_NOT_SUPPORTED;
}

int com_protocol_engr_init() {
    return OPRT_OK;
}

int gw_engineer_init_pre() {
    return OPRT_OK;
}

int gw_engineer_upgrade_allow() {
    return 1;
}

int util_engr_reset() {
    return OPRT_OK;
}

int engr_send_gw_dev_cmd(DP_CMD_TYPE_E, JSON_PTR) {
    return OPRT_NOT_SUPPORTED;
}

int engr_sf_adapter_ops_reg(const SF_SUBDEV_OPS_S&) {
    return OPRT_OK;
}

int rori_iot_engr_reg_extra_lan(std::string_view, std::function<int(std::string_view)>) {
    return OPRT_NOT_SUPPORTED;
}
