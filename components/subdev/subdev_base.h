// What the parts of sub-device management share: whom they call, and what they ask about
// the gateway. Call from any thread; the two tables of callbacks are set before "dev.init".
#pragma once

#include <functional>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "runtime/json_ptr.h"
#include "smart_frame/dp_sync.h"
#include "svc_gw_base/protocol_mgr.h"

// --- whom they call

// Publishes "subdev.del" and "dev.bind.ret" around deletions and bind results.
int gw_subdev_reg_mgr_cbs(const GW_SUBDEV_MGR_CBS_S& cbs);
const GW_SUBDEV_MGR_CBS_S& gw_subdev_get_mgr_cbs();

// How they reach the engine of the data points.
struct SUBDEV_SF_CBS_S {
    std::function<int(DP_CMD_TYPE_E cmd_from, JSON_PTR cmd)> send_dev_cmd;
    std::function<int(const SF_SUBDEV_OPS_S& ops)> reg_subdev_ops;
};
int subdev_base_reg_sf_cbs(const SUBDEV_SF_CBS_S& cbs);
const SUBDEV_SF_CBS_S& subdev_base_get_sf_cbs();

// --- the gateway

int subdev_base_note_inited();
bool gw_subdev_is_inited();  // the devices are loaded

int gw_subdev_sigmesh_is_enable();  // 1: the cloud has given it a Bluetooth mesh
int gw_subdev_old_topo_api();       // 1: the application fetches the mesh's topologies itself
// A mesh device whose details have yet to come from the cloud.
DEV_IF_S gw_subdev_sigmesh_dev_if_init(std::string_view id);
