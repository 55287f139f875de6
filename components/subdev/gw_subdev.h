// Sub-device management: the devices behind the gateway's radios.
//
//   rori_iot_gw_subdev_init(), rori_iot_gw_pre_init(cbs)   the gateway role
//   gw_subdev_init()       "dev.init"    loads the known devices
//   rori_iot_gw_subdev_start()           the SDK's start
//   gw_subdev_active()     "dev.run"     timers and jobs
//
// The protocol layers come in by subdev_api.h, the devices are in subdev_core.h.
// Whom they call stands in subdev_base.h. Call from any thread.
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
int ty_gw_subdev_init();  // once; later calls do nothing
int ty_gw_subdev_started();
int gw_subdev_init();  // -1 the second time
int gw_subdev_active();
int gw_subdev_lansrv_enable();  // the LAN service has started
int gw_subdev_on_mq_con(int connected);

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

int gw_subdev_sigmesh_sync();      // fetches its keys
int gw_subdev_sigmesh_cfg_save();  // forgets them
