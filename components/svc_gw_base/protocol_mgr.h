// Protocol managers: who carries out what the core wants of a device.
//
// What is meant for the gateway itself goes to the application's callbacks. A
// sub-device has a type, and each type one manager, the service that speaks the
// device's protocol; without one, commands to the device are dropped.
//
//   a command with "cid"  -> the device's record -> its type -> that manager
//   a command without     -> all GW_DP_CBS_S, in the order of registration
//
// Call from any thread. Callbacks run in the caller's thread with no lock held;
// every one of them may be empty.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "gw_cntl/dp_types.h"

// --- the gateway's own data points

struct GW_DP_CBS_S {
    std::function<void(const SF_OBJ_CMD_S&)> obj_cmd_cb;
    std::function<void(const SF_RAW_CMD_S&)> raw_cmd_cb;
    std::function<void(const SF_DP_QUERY_S&)> dp_query_cb;  // its `cid` is empty
};
int rori_gw_user_dp_reg(const GW_DP_CBS_S& cbs);  // -22: 5 sets are there

// --- managers

constexpr uint8_t DEV_TYPE_BT = 1;
constexpr uint8_t DEV_TYPE_ZIGBEE = 3;
constexpr uint8_t DEV_TYPE_MATTER = 6;
constexpr uint8_t DEV_TYPE_USER_MIN = 10;
constexpr uint8_t DEV_TYPE_USER_MAX = 19;
constexpr uint8_t DEV_TYPE_MAX = 50;
constexpr uint8_t DEV_TYPE_ANY = 255;  // also: not known yet

// What a manager does for its devices.
struct ZIGBEE_CBS_S {
    // Also asked when devices of another type are to join. `type` 0: any.
    std::function<bool(uint8_t type, bool permit, uint32_t timeout_s)> dev_add_permit;
    std::function<void(std::string_view dev_id, int type)> dev_del;
    std::function<void(std::string_view dev_id, int type)> dev_reset;
    std::function<void(std::string_view dev_id, int result)> dev_bind_ifm;  // 0: bound
    std::function<void(const SF_OBJ_CMD_S&)> dev_obj_cmd;
    std::function<void(const SF_RAW_CMD_S&)> dev_raw_cmd;
    std::function<void(const SF_DP_QUERY_S&)> dev_dp_query;
    std::function<void(std::string_view dev_id)> dev_hb_query;
    std::function<int(std::string_view dev_id, const FW_UG_S&)> dev_upgrade;
    std::function<int(std::string_view dev_id, uint32_t seconds)> dev_wakeup;
    // 0 adds, 1 removes, 2 runs a scene. Ids of groups and scenes are numbers as text.
    std::function<int(int action, std::string_view dev_id, std::string_view group_id)> dev_grp_op;
    std::function<int(int action, std::string_view dev_id, std::string_view group_id,
                      std::string_view scene_id)>
        dev_scene_op;
    std::function<int(std::string_view dev_id)> dev_mesh_moved;  // to a mesh of this home
    std::function<int(std::string_view json)> cloud_notice;      // only of DEV_TYPE_BT
    std::function<void(std::string_view dev_id, bool online)> dev_online_stat;
};
using GW_USER_DEV_CBS_S = ZIGBEE_CBS_S;

// A second registration for a type replaces the first.
int rori_subdev_zigbee_type_reg(const ZIGBEE_CBS_S& cbs);
int rori_subdev_user_dev_type_reg(const GW_USER_DEV_CBS_S& cbs, uint8_t type);  // 10 to 19

// --- commands of this program

// Mode 0 hands the command over at once, any other sends it the way of all
// commands (dp_command.h). An enum value without a name is left out.
int rori_iot_send_local_obj_cmd(const SF_OBJ_CMD_S& cmd, int mode);

// --- where the core comes in

// What sub-device management calls; slots as in ZIGBEE_CBS_S, for all devices.
struct GW_SUBDEV_MGR_CBS_S {
    // 1: devices may join now, or no longer; 0: refused, as the alarm is on.
    std::function<int(uint8_t type, bool permit, uint32_t timeout_s)> dev_add_permit;
    std::function<void(std::string_view dev_id, int type)> dev_del;  // 0 by the cloud, 1 unknown
    std::function<int(int action, std::string_view dev_id, std::string_view group_id)>
        gw_dev_grp_cb;
    std::function<int(int action, std::string_view dev_id, std::string_view group_id,
                      std::string_view scene_id)>
        gw_dev_scene_cb;
    std::function<int(std::string_view dev_id, int result)> dev_bind_ifm;
    // While it is empty, sub-device management fetches topologies itself.
    std::function<int(std::string_view address)> topo_address;
    std::function<int(std::string_view dev_id)> dev_mesh_moved;
    std::function<int(std::string_view dev_id, uint32_t seconds)> dev_wakeup;
    std::function<int(std::string_view json)> cloud_notice;
    std::function<int(std::string_view dev_id, std::string_view virtual_id, int result)>
        dev_bind_virtual;
};
GW_SUBDEV_MGR_CBS_S protocol_mgr_subdev_cbs();

// Fills the five slots for commands, queries, upgrades and resets of devices.
void protocol_mgr_fill_iot_cbs(GW_IOT_CBS_S& cbs);

// For the heartbeat: ask a device for a sign of life; what became of it.
void protocol_mgr_hb_query(std::string_view dev_id);
void protocol_mgr_fake_off(int value, std::string_view dev_id);
void protocol_mgr_online(std::string_view dev_id, bool online);
