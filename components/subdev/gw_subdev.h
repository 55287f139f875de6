// Sub-device management: the devices behind the gateway's radios.
//
//   rori_iot_gw_subdev_init(), rori_iot_gw_pre_init(cbs)   the gateway role
//   gw_subdev_init()       "dev.init"    loads the known devices
//   rori_iot_gw_subdev_start()           the SDK's start
//   gw_subdev_active()     "dev.run"     timers and jobs
//
// The protocol layers come in by subdev_api.h, the devices are in subdev_core.h.
// Call from any thread; the two tables of callbacks are set before "dev.init".
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "runtime/json_ptr.h"
#include "smart_frame/dp_sync.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_sto_migrate.h"
#include "svc_gw_base/protocol_mgr.h"

// --- start

int rori_iot_gw_subdev_init();
// Runs gw_mgr_pre_init, then registers the table.
int rori_iot_gw_pre_init(const GW_SUBDEV_MGR_CBS_S& cbs);
int rori_iot_gw_subdev_start();
int gw_subdev_init();  // -1 the second time
bool gw_subdev_is_inited();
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

// No device of this gateway only seems offline, so `state` is never called.
using SUBDEV_HB_STATE_CB = std::function<void(int value, std::string_view dev_id)>;
int rori_gw_subdev_hb_cfg_start(SUBDEV_HB_QUERY_CB query, SUBDEV_HB_STATE_CB state,
                                uint32_t query_num, uint32_t send_times, uint32_t timeout_s);
// Told of each device that comes or goes; `on` 0 forgets the callback.
int rori_iot_reg_online_notify_cb(int on, SUBDEV_ONLINE_CB tell);

// --- leaving the home

// Forgets all devices, their keys, the mesh's keys and what is mirrored; see
// subdev_core_leave_home.
int gw_subdev_sto_clear();

// --- Bluetooth mesh

int gw_subdev_sigmesh_is_enable();  // 1: the cloud has given the gateway a mesh
int gw_subdev_sigmesh_sync();       // fetches its keys
int gw_subdev_sigmesh_cfg_save();   // forgets them
int gw_subdev_old_topo_api();       // 1: the application fetches topologies itself
// A mesh device whose details have yet to come from the cloud.
DEV_IF_S gw_subdev_sigmesh_dev_if_init(std::string_view id);

// --- for the modules of this folder

// The device type that cloud and phones mean when they open the home; -2: none.
int gw_get_gpd_type(int join_type, uint8_t& dev_type);
// Into the log sequence "subdev"; waits for the disk.
void subdev_log_seq_record_err(std::string_view dev_id, int code);
