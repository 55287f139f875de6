// The frames that put devices into groups and scenes.
//
// None waits for an answer; confirmed.h does. All of them sleep and give the result
// of their send, see host_link.h; -2 for a text that is no device id or a payload
// above 128 bytes, and -4 for an unknown command. An empty name is none.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/z3_cmd.h"

enum Z3_GROUPS_CMD_E : uint8_t {
    GROUPS_ADD = 0x00,
    GROUPS_VIEW = 0x01,
    GROUPS_MEMBERSHIP = 0x02,
    GROUPS_REMOVE = 0x03,
    GROUPS_REMOVE_ALL = 0x04,
    GROUPS_ADD_IF_IDENTIFYING = 0x05,  // -1 without a name
};

enum Z3_SCENES_CMD_E : uint8_t {
    SCENES_ADD = 0x00,
    SCENES_VIEW = 0x01,
    SCENES_REMOVE = 0x02,
    SCENES_REMOVE_ALL = 0x03,
    SCENES_STORE = 0x04,
    SCENES_RECALL = 0x05,  // goes to all devices
    SCENES_MEMBERSHIP = 0x06,
    SCENES_ENHANCED_ADD = 0x40,
    SCENES_ENHANCED_VIEW = 0x41,
};

// Without a device id it is a broadcast.
int __gw_adapter_grp_send(std::string_view dev_id, uint8_t cmd_id, std::span<const uint16_t> groups,
                          std::string_view name, uint8_t endpoint);
int __gw_adapter_sce_send(std::string_view dev_id, uint8_t cmd_id, uint16_t group, uint8_t scene,
                          uint16_t transition, std::string_view name,
                          std::span<const uint8_t> extension, uint8_t endpoint);

// --- one device

int __gw_adapter_grp_add(std::string_view dev_id, uint16_t group, uint8_t endpoint);
int __gw_adapter_grp_del(std::string_view dev_id, uint16_t group, uint8_t endpoint);
int __gw_adapter_all_grp_del(std::string_view dev_id);  // and from the relation file

// Store Scene, or Add Scene with the copies of `booked` where the device wants
// them. -4: it encrypts, and they would be in the clear.
int __gw_adapter_sce_add(const DEV_IF_S& dev, uint16_t group, uint8_t scene, uint8_t endpoint,
                         const Z3_SCENE_DEV_S& booked);
Z3_SCENES_CMD_E rori_z3_sce_add_command(uint32_t uddd, uint8_t endpoint,
                                        const Z3_SCENE_DEV_S& booked);  // which of the two
int __gw_adapter_sce_del(std::string_view dev_id, uint16_t group, uint8_t scene, uint8_t endpoint);

// --- binding a switch's button to a scene, by raw DP 15; -4: not such a command or frame

int rori_z3_std_dp15_data_down(uint32_t uddd2, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& to);
int rori_z3_button_bind_report(const TY_APS_FRAME_S& frame, std::string_view dev_id);
