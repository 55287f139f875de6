// What sub-device management calls in higher folders. They go by name because each is a
// step of the start or of a removal whose order counts, a registration, or a question or
// request whose answer is needed on the spot.
#pragma once

#include <cjson/cJSON.h>

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// Prepares the gateway's own services; see gw_mgr of the SDK.
int gw_mgr_pre_init();

// Takes the device out of all local groups and scenes.
int group_scene_del_store_by_dev(std::string_view dev_id);

// For mirroring and the mesh; group_scene/ describes them.
int rori_iot_group_scene_exist(uint16_t group_id, uint16_t scene_id);
int rori_iot_get_one_dev_by_group_scene(uint16_t group_id, uint16_t scene_id, size_t index,
                                        std::string& dev_id);
std::string rori_iot_group_receiver(uint16_t group_id);
int group_scene_reg_dp_sync_cb(
    std::function<int(std::string_view group_id, uint16_t scene_id, std::string_view dev_id,
                      uint8_t dpid, const cJSON* cmd)>
        tell);
int group_scene_query_delay_start();

// The replacement of devices; before they are loaded.
int subdev_fault_replace_init();
// 1 while this gateway takes a dead one's place.
int fault_replace_is_restoring();

// --- the Bluetooth host

constexpr int MESH_HOST_NOT_READY = -2000;

struct MESH_HOST_REQ_S {
    uint16_t dst = 0;
    uint32_t opcode = 0;
    uint32_t model_id = 0;  // 0 in a configuration message
    std::vector<uint8_t> params = {};
    std::array<uint8_t, 16> dev_key = {};  // a secret
};
// Both wait until the host has taken the message.
int rori_ble_mid_req_2004(const MESH_HOST_REQ_S& request);  // a vendor message
int rori_ble_mid_req_2005(const MESH_HOST_REQ_S& request);  // a configuration message
int rori_ble_mid_req_2008(uint8_t first, uint8_t second);   // the transmission setting
int rori_ble_mid_not_supported();
