/*
 * Brings the control centre up through one ordered list of steps, and clears what it knows of the
 * home when a reset is announced. A step that fails ends the start, and its code is returned after
 * the sync timers are stopped. The heartbeat setting for Bluetooth devices is set up by a separate
 * call and applied when the gateway's run event comes.
 */
#include "svc_ctrl_center/ctrl_center.h"

#include "gw_cntl/gw_event.h"
#include "panel_services/broadcast_proxy.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_core.h"
#include "svc_ctrl_center/cloud/ability.h"
#include "svc_ctrl_center/cloud/dev_messages.h"
#include "svc_ctrl_center/cloud/mesh.h"
#include "svc_ctrl_center/cloud/notices.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/cloud/topics.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/mirror/icons.h"
#include "svc_ctrl_center/mirror/store.h"
#include "svc_ctrl_center/needs.h"
#include "svc_ctrl_center/traffic/lan.h"
#include "svc_ctrl_center/traffic/local.h"
#include "svc_ctrl_center/traffic/resend.h"
#include "svc_ctrl_center/traffic/send.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

constexpr uint32_t BT_HEARTBEAT_S = 60;

void reset_config(GW_RESET_TYPE_E type) {
    PR_NOTICE("reset_type: %d", type);
    // Whatever the reset type, everything is dropped within ctrl_home_end: pending syncs, ability,
    // meshes and store. A failed wipe is logged and the rest goes on.
    ctrl_home_end([] {
        ctrl_sync_forget();
        ctrl_ability_forget();
        ctrl_mesh_forget();
        LOG_CALL(ctrl_store_wipe());
    });
    // Must follow the wipe: the wanted topics are worked out from the mirror and the mesh list,
    // and once those are empty the old home's topics come out as the ones to unsubscribe.
    ctrl_topics_follow();
}

int load_config() {
    PR_DEBUG("start load config");
    return ctrl_store_load(__ability_report_load_cb);
}

// Returns OPRT_OK even when the setting fails, so the traversal never sees one device's error; the
// log is the only trace.
int set_bt_heartbeat(const DEV_IF_S& dev) {
    if (dev.tp != DEV_TYPE_BT) return OPRT_OK;
    if (const int ret = rori_iot_set_dev_hb_cfg(dev.id, BT_HEARTBEAT_S, 0, false))
        PR_ERR("set node_id: %s hb err:%d", dev.id.c_str(), ret);
    return OPRT_OK;
}

}  // namespace

int rori_ctrl_center_init(std::string_view db_path) {
    // The order matters. The lanes come first because later steps use their timer thread and jobs,
    // and the stored config is loaded only after the storage has been set up.
    const STEP_S steps[] = {
        {"call __create_thread() return ", ctrl_lanes_init},
        {"call rori_ctrl_storage_init() return ", rori_ctrl_storage_init},
        {"call rori_ctrl_mqc_init() return ", rori_ctrl_mqc_init},
        {"call rori_ctrl_img_init() return ", rori_ctrl_img_init},
        {"call rori_ctrl_sync_init() return ", rori_ctrl_sync_init},
        {"call reset_listen(TY_CTRL_EVENT_DESC, __reset_config) return ",
         [] { return reset_listen(TY_CTRL_EVENT_DESC, reset_config); }},
        {"call rori_ctrl_local_dev_init() return ", rori_ctrl_local_dev_init},
        {"call rori_ctrl_dev_ability_init() return ", rori_ctrl_dev_ability_init},
        {"call rori_ctrl_lan_dev_init() return ", rori_ctrl_lan_dev_init},
        {"call rori_ctrl_resend_init(&resend_cbs) return ",
         [] { return rori_ctrl_resend_init(rori_ctrl_mqc_send_async); }},
        {"call rori_ctrl_mesh_init() return ", rori_ctrl_mesh_init},
        {"call rori_cc_bsct_init() return ", rori_cc_bsct_init},
        {"call rori_cc_bsct_proxy_init() return ", rori_cc_bsct_proxy_init},
        {"call rori_ctrl_ir_air_bcst_init() return ", rori_ctrl_ir_air_bcst_init},
        {"call load_config() return ", load_config},
        {"call rori_ctrl_ir_init(db_path) return ", [&] { return rori_ctrl_ir_init(db_path); }},
    };
    if (const int ret = run_steps(steps)) {
        // Stops the sync timers and ends the ability subscription. Its own failure is only logged,
        // so the caller still gets the code of the step that failed.
        LOG_CALL(rori_ctrl_sync_uninit());
        return ret;
    }
    PR_NOTICE("ctrl center init success");
    return OPRT_OK;
}

int rori_ctrl_center_bt_hb_init() {
    // Nothing is set during this call: the devices are gone through each time the event comes, so
    // the listener must be in place before it.
    const int ret = GW_EVT_GW_BASE_RUN.listen(
        TY_CTRL_EVENT_DESC, [] { return gw_subdev_dev_traversal_all(set_bt_heartbeat); });
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return ret;
}
