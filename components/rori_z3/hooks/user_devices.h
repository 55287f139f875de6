// User devices: Zigbee devices that the application drives itself.
//
// One that matches the policy when it joins is not bound by the gateway. The application
// gets its frames, and answers by rori_zigbee_send_data. Their ids are stored, each
// change at once. Call from any thread.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

struct TY_ZIGBEE_ZCL_FRAME_S {
    std::string dev_id = {};  // 16 hexadecimal digits
    uint16_t node_id = 0;
    uint16_t profile_id = 0;
    uint16_t cluster_id = 0;
    uint8_t src_ep = 0;
    uint8_t dst_ep = 0;
    uint16_t group_id = 0;
    uint8_t cmd_type = 0;  // 0 profile-wide, 1 the cluster's own, 2 `msg` is the whole frame
    uint8_t command = 0;
    uint8_t frame_type = 0;   // 0 to the device, 1 to the group, 2 to all
    uint16_t manu_code = 0;   // not 0: a maker's own command
    uint8_t disable_ack = 0;  // 1: the radio doesn't repeat it
    std::vector<uint8_t> msg = {};
};

constexpr size_t Z3_USER_MAX = 10;  // endpoints, and clusters of each

struct TY_Z3_USER_DEV_INFO_S {
    std::string dev_id;
    // By endpoint.
    std::array<uint16_t, Z3_USER_MAX> profile_id{};
    std::array<uint16_t, Z3_USER_MAX> device_id{};
    std::array<std::array<uint16_t, Z3_USER_MAX>, Z3_USER_MAX> cluster_id{};
    std::array<uint16_t, Z3_USER_MAX> ep{};
    uint8_t ep_num = 0;
    uint8_t cluster_num = 0;  // of the longest list; the others are filled up with 0
    uint16_t node_id = 0;
    std::string manu_name;
    std::string model_id;
    uint8_t rejoin_flag = 0;
    uint8_t power_source = 0;
    uint8_t app_ver = 0;
};

// Each may be empty. They run with no lock held, and must not wait.
struct TY_Z3_CUSTOM_DEV_CBS_S {
    std::function<void(const TY_Z3_USER_DEV_INFO_S& dev)> user_dev_join_cb = {};  // also a rejoin
    std::function<void(std::string_view dev_id)> user_dev_leave_cb = {};  // not when it is deleted
    std::function<void(const TY_ZIGBEE_ZCL_FRAME_S& frame)> user_dev_report_cb = {};
    std::function<void()> user_dev_notify_cb = {};  // the device layer is up
    std::function<void(std::string_view dev_id, int status, uint8_t version)>
        user_dev_upgrade_end_cb = {};
};

struct Z3_USER_MODEL_S {
    std::string manu_name;
    std::string model_id;
};
using Z3_USER_POLICY = std::optional<std::vector<Z3_USER_MODEL_S>>;  // none: all devices

// -2: an empty list. Only the first list counts.
int rori_z3_user_dev_register(const Z3_USER_POLICY& policy, const TY_Z3_CUSTOM_DEV_CBS_S& cbs);

// --- the device layer asks and tells; some of it on "ty_z3_msg"

int rori_z3_user_dev_load();  // at the start
// -1 before that. When the write fails, the list is changed all the same.
int rori_z3_user_dev_add(std::string_view dev_id);
int rori_z3_user_dev_db_is_empty();
int rori_z3_user_dev_db_clear();
int rori_z3_user_dev_match(std::string_view manu_name, std::string_view model);
int rori_z3_user_dev_find(std::string_view dev_id);
int rori_z3_user_dev_join(const TY_Z3_DEV_IF_S& dev);
int rori_z3_user_dev_leave(std::string_view dev_id);
int rori_z3_user_dev_del(std::string_view dev_id);  // without telling the application
int rori_z3_user_dev_report(const TY_APS_FRAME_S& frame);
int rori_z3_user_dev_notify();  // the device layer is up
int rori_z3_user_dev_upgrade_end(std::string_view dev_id, int status, uint8_t version);
