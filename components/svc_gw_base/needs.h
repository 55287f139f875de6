// What the gateway's base calls in the services above it. Each service includes
// this header and defines its functions. Results are 0 or a negative code.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/dp_types.h"
#include "network_link/network_link.h"
#include "runtime/json_ptr.h"
#include "smart_frame/dp_sync.h"
#include "storage/gw_records.h"

// --- sub-devices

// Also of a device that is not bound yet: test `bind`. Null: not registered. An
// empty id, or its own, is the gateway itself.
DEV_IF_PTR rori_iot_get_dev_if(std::string_view dev_id);

// --- automation

int lan_scene_linkage_init(std::string_view gw_id);
int lan_scene_linkage_master_stat_cb(int cloud_connected);

struct HOME_SECURITY_ALARM_INFO_S {
    std::string alarm_mode;  // "0" or empty: disarmed
    int alarm_status = 0;    // 1: the alarm sounds
    int alarm_flag = 0;      // 1: the arm delay runs
};
int rori_iot_home_secruity_get_alarm_info(HOME_SECURITY_ALARM_INFO_S& info);

// --- links and provisioning

int rori_wifi_status_reg_cb(NET_STAT_CB tell, std::function<void(int error)> provisioning_error);

constexpr int OPRT_WIFI_STATE_RESET = -2819;
// Each registers its link.
int rori_wifi_link_init(uint32_t method_and_start_mode);  // bits 0 to 7 and 8 to 15
int rori_bt_link_init();

struct WF_CFG_MTHD_S {
    uint8_t mthd = 0;  // 2 and 5 keep the network data over a reset
    uint8_t wifi_start_mode = 0;
};
const WF_CFG_MTHD_S& rori_wifi_get_nc_cfg();
// Registers the ways in which a phone can hand over the Wi-Fi's name and password.
int rori_iot_wifi_netcfg_init(uint8_t wifi_start_mode, GW_WSM stored);
int get_cur_channel(uint8_t& channel);  // of the Wi-Fi; -4: there is none

// --- installer mode

int rori_engr_gw_entity_init(uint8_t net_mode, const GW_IOT_CBS_S& cbs,
                             std::string_view firmware_key, std::string_view product_id,
                             std::string_view version, std::span<const GW_ATTACH_ATTR_S> attrs);
int com_protocol_engr_init();
int gw_engineer_init_pre();
int gw_engineer_upgrade_allow();  // 1: yes
int util_engr_reset();
int engr_send_gw_dev_cmd(DP_CMD_TYPE_E cmd_from, JSON_PTR cmd);
int engr_sf_adapter_ops_reg(const SF_SUBDEV_OPS_S& ops);

// --- gateway replacement

int fault_replace_upgrade_allow(const FW_UG_S& info);  // 1: yes
int fault_replace_is_enabled();
int fault_replace_is_restoring();
int fault_replace_stat_clear();
