#include "zigbee_svc/master_only/rori_engr_zig_api.h"

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "rori_z3/firmware/firmware_download.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/radio/radio.h"
#include "runtime/log_call.h"
#include "zigbee_svc/needs.h"

namespace {

int check_channel(int channel) {
    if (rori_z3_is_channel(channel)) return 0;
    PR_ERR("channel:%d error", channel);
    return OPRT_INVALID_PARM;
}

int rori_engr_zig_upgrade_notify(const FW_UG_S& fw) {
    LOG_CALL(gw_event_publish(GW_EVT_CTL_UPGRADE, fw));
    return 0;
}

int rori_engr_zig_dev_upgrade(std::string_view dev_id, const FW_UG_S& fw) {
    return rori_z3_dev_ota_start(dev_id, fw);
}

int rori_engr_zig_channel_set(int channel) {
    if (const int ret = check_channel(channel)) return ret;
    util_engr_subdev_remove_all();
    return rori_z3_set_channel_limited(uint8_t(channel));
}

int rori_engr_zig_channel_get(int& channel) {
    uint8_t present = 0;
    LOG_CALL(rori_z3_get_channel(present));
    channel = present;
    return check_channel(channel);
}

int rori_engr_zig_sce_panel_set(std::string_view dev_id, std::span<const Z3_PANEL_SCENE_S> scenes) {
    PR_DEBUG("gw_sce_panel_cb handle");
    const int ret = gw_adapter_sce_panel_set(dev_id, scenes);
    if (ret != 0) PR_ERR("gw_adapter_sce_panel_set err:%d", ret);
    return ret;
}

}  // namespace

int rori_engineer_set_rori_zigbee_enable() {
    if (!gw_mgr_get_engr_mode()) {
        PR_DEBUG("want to set rori zigbee, but this is not in engineer mode");
        return 0;
    }
    PR_NOTICE("set rori zigbee enable in engineer mode");
    const int ret = rori_engineer_reg_zig_cb(
        {rori_engr_zig_upgrade_notify, rori_engr_zig_dev_upgrade, rori_engr_zig_channel_set,
         rori_engr_zig_channel_get, rori_engr_zig_sce_panel_set});
    return ret == 0 ? 0 : OPRT_INVALID_PARM;
}
