// Between the mesh's groups and the rest: what registry and cloud know of a node,
// and the way of a message to the Bluetooth host.
//
// A mesh device's id is its address as four hexadecimal digits. Call from any thread.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/types.h"
#include "subdev/needs.h"

// --- texts from outside

std::optional<uint16_t> mesh_address_parse(std::string_view text);  // 1 to 4 hexadecimal digits
bool mesh_key_is_sound(std::string_view text);                      // 32 of them

// --- nodes

// A device has up to eight elements, whose addresses follow its own.
constexpr uint16_t mesh_node_of(uint16_t element) {
    return element & 0xFFF8;
}
std::string mesh_dev_id(uint16_t address);

struct MESH_NODE_KEY_S {
    std::vector<uint8_t> mac = {};
    uint16_t address = 0;  // the caller's; the others are filled in
    std::array<uint8_t, 16> dev_key = {};
};
// -1: no such device. A key that isn't sound stays as it is.
int rori_gw_bt_comm_get_node_key(MESH_NODE_KEY_S& node);

// The groups that the cloud has for the node; waits for it. -1: no list of at most
// 32 addresses.
int rori_gw_bt_get_local_group_relation(std::string_view node_id, std::vector<uint16_t>& groups);

// --- messages

constexpr uint16_t MESH_NO_CATEGORY = 0xFFFF;

struct GROUP_MANAGE_MSG_S {
    MESH_HOST_REQ_S request;
    uint16_t category = MESH_NO_CATEGORY;
};

enum MESH_PATH_E { MESH_PATH_CONFIG = 0, MESH_PATH_VENDOR = 1 };

// Some categories need another transmission setting, which is put back afterwards.
// The host's result; -1: no such path.
int mesh_hal_model_msg_send(const GROUP_MANAGE_MSG_S& msg, int path);
// By the queue that repeats messages; as there is none, at once.
int mesh_reliable_model_msg_send(const GROUP_MANAGE_MSG_S& msg, bool wait, int path);

inline int mesh_hal_two_byte_setting(uint8_t first, uint8_t second) {
    return rori_ble_mid_req_2008(first, second);
}
inline int mesh_hal_one_byte_setting(uint8_t /*value*/) {
    return rori_ble_mid_not_supported();
}
inline int mesh_hal_req_2004(const MESH_HOST_REQ_S& request) {
    return rori_ble_mid_req_2004(request);
}
inline int mesh_hal_req_2005(const MESH_HOST_REQ_S& request) {
    return rori_ble_mid_req_2005(request);
}

// --- what these gateways don't have: that queue, a mesh flag, peers of the central

inline int rori_gw_reliable_trans_add(const GROUP_MANAGE_MSG_S&) {
    return OPRT_INVALID_PARM;
}
inline int rori_gw_reliable_trans_add_sync(const GROUP_MANAGE_MSG_S&) {
    return OPRT_INVALID_PARM;
}
inline int rori_gw_bt_comm_is_flag_set() {
    return 0;
}
inline void rori_ble_master_mtu_set(uint16_t /*connection*/, uint16_t /*characteristic*/) {}
