// What the Zigbee side and the installer's mode ask of the gateway, under the
// names that they know. Call from any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "gw_cntl/gw_cntl.h"
#include "smart_frame/dp_model.h"

// --- the control record: snapshots, never null

std::shared_ptr<const GW_CNTL_S> rori_iot_ext_get_gw_cntl();
std::shared_ptr<const GW_WSM> rori_iot_ext_get_gw_wsm();
std::shared_ptr<const GW_DI> rori_iot_ext_get_gw_if();
std::shared_ptr<const GW_AI> rori_iot_ext_get_gw_key();
std::shared_ptr<const GW_BI> rori_iot_ext_get_gw_dev_id();
void rori_iot_ext_set_gw_ext_stat(uint8_t stat);
int rori_iot_ext_get_net_stat();  // NET_STAT_E

// --- devices

std::shared_ptr<DEV_CNTL_S> rori_iot_ext_get_dev_cntl(std::string_view dev_id);
std::shared_ptr<DP_CNTL_S> rori_iot_ext_get_dp_cntl(std::string_view dev_id, uint8_t dpid);
int rori_iot_ext_subdev_limit_set(int count);  // 1: set, 0: refused
int rori_iot_ext_subdev_num();
int rori_iot_ext_subdev_over_limit();

// Files in the storage path that say who has added devices: an installer, or the
// home's own people. `on` false removes one.
int rori_iot_ext_engr_dev_flag_create(bool on);
int rori_iot_ext_normal_dev_flag_create(bool on);
int rori_iot_ext_engr_dev_flag_exist();  // 1 or 0, as the next
int rori_iot_ext_normal_dev_flag_exist();
// Installer and home keep their devices apart, in the one network. Whether it has any of
// the mode that the gateway is not in.
inline bool subdev_other_mode_has_devices(bool is_engineering) {
    return is_engineering ? rori_iot_ext_normal_dev_flag_exist()
                          : rori_iot_ext_engr_dev_flag_exist();
}

// An entry of the log sequence "sub_dev"; id and time may be empty and 0. With
// an id it waits for the disk.
void subdev_log_seq_record(std::string_view dev_id, uint32_t time, int code);
// The same for a failure, in "subdev".
void subdev_log_seq_record_err(std::string_view dev_id, int code);

inline void gw_subdev_time_sync_hook() {}  // the system clock was set: nothing to do

// --- helpers

// Runs the program `args[0]`, without a shell, and waits for it. Its exit
// status; -1 when it can't be run or a signal has ended it.
int rori_iot_ext_exec_cmd(std::span<const std::string> args);
// "0011aabb" becomes "bbaa1100". The text's length.
int rori_iot_ext_hex_str_reverse(std::string& hex);
