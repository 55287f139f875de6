// Sub-device management: the devices behind the gateway's radios.
//
//   rori_iot_gw_subdev_init(), rori_iot_gw_pre_init(cbs)   the gateway role
//   gw_subdev_init()       "dev.init"    loads the known devices
//   rori_iot_gw_subdev_start()           the SDK's start
//   gw_subdev_active()     "dev.run"     timers and jobs
//
// Call from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "runtime/json_ptr.h"
#include "smart_frame/dp_sync.h"
#include "svc_gw_base/protocol_mgr.h"

// --- start

int rori_iot_gw_subdev_init();
// Runs gw_mgr_pre_init, then registers the table.
int rori_iot_gw_pre_init(const GW_SUBDEV_MGR_CBS_S& cbs);
int rori_iot_gw_subdev_start();
int gw_subdev_init();
int gw_subdev_active();
int gw_subdev_lansrv_enable();  // the LAN service has started
int gw_subdev_on_mq_con(int connected);

// --- whom it calls

// Publishes "subdev.del" and "dev.bind.ret" around deletions and bind results.
int gw_subdev_reg_mgr_cbs(const GW_SUBDEV_MGR_CBS_S& cbs);
const GW_SUBDEV_MGR_CBS_S& gw_subdev_get_mgr_cbs();

// How it reaches the engine of the data points.
struct SUBDEV_SF_CBS_S {
    std::function<int(DP_CMD_TYPE_E cmd_from, JSON_PTR cmd)> send_dev_cmd;
    std::function<int(const SF_SUBDEV_OPS_S& ops)> reg_subdev_ops;
};
int subdev_base_reg_sf_cbs(const SUBDEV_SF_CBS_S& cbs);
const SUBDEV_SF_CBS_S& subdev_base_get_sf_cbs();

// --- heartbeat

using SUBDEV_HB_QUERY_CB = std::function<void(std::string_view dev_id)>;
using SUBDEV_HB_STATE_CB = std::function<void(int value, std::string_view dev_id)>;
int rori_gw_subdev_hb_cfg_start(SUBDEV_HB_QUERY_CB query, SUBDEV_HB_STATE_CB state,
                                uint32_t query_num, uint32_t send_times, uint32_t timeout_s);
// Told of each device that comes or goes; `on` 0 forgets the callback.
int rori_iot_reg_online_notify_cb(int on, std::function<void(std::string_view, bool online)> tell);

// --- what is stored

int gw_subdev_sto_clear();           // forgets all devices
int subdev_sto_gw_schema_restore();  // the gateway's own schema, when only a copy is left
int subdev_sto_old_type_upgrade();   // records of an older layout
int gw_subdev_sigmesh_sync();        // the keys of the gateway's Bluetooth mesh
int gw_subdev_sigmesh_cfg_save();
