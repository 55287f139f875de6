// The three steps that bring the core up as a wall panel, in their order.
//
// Each once, from the main thread. Results: 0, or the code of the step that failed.
#pragma once

#include <string>

#include "lan_cluster/cluster_profile.h"
#include "storage/gw_records.h"

// Above every gateway's capability, so a panel leads its home's cluster.
constexpr LAN_CLUSTER_PROFILE_S KEMBR_CLUSTER_PROFILE = {
    .cap = 7530, .confirms = 4, .timeout_s = 20, .gateway_services = false};

// Stores, diagnostics, identity, and whom the core tells.
int user_iot_init(const std::string& storage_path, const GW_BI& prod_info);
// The services. Always 0: the panel runs without those that fail.
int user_svc_init(bool is_oem, bool is_pre);
// From here on the core's threads call back.
int user_svc_start(const std::string& product_key, const std::string& sw_ver);

// By "rori"."center_ctrl" of the configuration; -1 without its "img_path".
int user_home_ctrl_svc_init();
