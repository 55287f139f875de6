// What the Zigbee device layer calls in the services above it, most of them in
// zigbee_svc/. Each service includes this header and defines its functions.
//
// They go by name because the services are branches of this layer's own work: it starts
// them, has them take a frame or a command, and goes on by their answer. What only tells
// (`lc`) or may be missing (`lua`, the two tables of operations) is already the door to a
// table of callbacks, which its service keeps.
//
// Results are 0 or a negative code, unless noted; questions give 1 or 0. "ty_z3_msg"
// marks what the receive thread calls: that must not sleep, send or ask the cloud. All
// else may send.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/dp_types.h"
#include "tal_zigbee_host_slabs/host_message.h"

struct Z3_CMD_S;
struct ZIGBEE_WEATHER_RESULT_S;

// --- the Zigbee service

constexpr int ZG_ERRNO_HOST_CONNECT_FAIL = 2;
int rori_zigbee_errno_notify(int error);
void rori_zigbee_host_connect_post();                // "ty_z3_msg": at each answer of the host
int rori_zigbee_read_app_channel(uint8_t& channel);  // 0: one is stored

int rori_z3_lqi_init();
int rori_z3_lqi_route_pkg_recv(const Z3_NODE_LIST_S& package);  // "ty_z3_msg"
// Records of the log sequence "z3_lqi": a number; a device at `record` and its
// link quality behind it; the last text, after which the sequence is written.
int rori_z3_lqi_state_set(uint32_t value, uint8_t record);
int rori_z3_lqi_query_set(std::string_view dev_id, uint8_t lqi, uint8_t record);
int rori_z3_lqi_eui_get(std::string_view text, uint8_t record);

int rori_zigbee_smb_get_sce_interval();  // ms between two frames; -1: none is set
int rori_zigbee_smb_interval_report();
int rori_zigbee_smb_interval_handler(cJSON* request);
int8_t rori_z3_force_tx_power_get();  // dBm; 0: not forced

// --- the application's local control: also on "ty_z3_msg"

int rori_zigbee_lc_dev_join_notify(std::string_view dev_id, std::string_view pid,
                                   std::string_view version);
int rori_zigbee_lc_dev_leave_notify(std::string_view dev_id);
int rori_zigbee_lc_dev_offline_notify(std::string_view dev_id);
int rori_zigbee_lc_dev_online_notify(std::string_view dev_id, std::string_view version = {});
int rori_zigbee_lc_dev_upgrade_status_notify(std::string_view dev_id, int status);
int rori_zigbee_lc_dev_upgrade_progress_notify(std::string_view dev_id, uint32_t size,
                                               uint32_t offset);
int rori_zigbee_lc_dp_obj_report(std::string_view dev_id, std::span<const OBJ_DP_S> dps);
int rori_zigbee_lc_dp_raw_report(std::string_view dev_id, uint8_t dpid,
                                 std::span<const uint8_t> data);

// --- user devices: those that the application drives itself; also on "ty_z3_msg"

int rori_z3_user_dev_load();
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

// --- device scripts and the translation engine

// "ty_z3_msg". `key` is maker and model, joined by '_'.
int rori_z3_lua_dev_register(std::string_view dev_id, std::string_view key, uint8_t endpoint);
int rori_z3_lua_dev_config(std::string_view dev_id);
int rori_z3_lua_dev_del(std::string_view dev_id);
int rori_z3_lua_reset();

// 0: a script has taken it, or has answered.
int rori_z3_lua_data_report(TY_APS_FRAME_S& frame);
int rori_z3_lua_data_down(std::string_view dev_id, const Z3_CMD_S& cmd);
int rori_z3_lua_status_query(std::string_view dev_id);  // the gateway asks for all DPs; sleeps
int rori_z3_lua_get_dp_ep(std::string_view dev_id, uint8_t dpid, uint8_t& endpoint);
int rori_z3_lua_get_hb_ep(std::string_view dev_id, uint8_t& endpoint);
int rori_z3_lua_get_grp_eps(std::string_view dev_id, std::vector<uint8_t>& endpoints);
int rori_z3_lua_get_grp_index(std::string_view dev_id, uint8_t endpoint, std::vector<int>& indexes);

// Finds the product key of another maker's device, and may ask the cloud for it.
using Z3_PID_OPERATURE_CB =
    std::function<int(std::string_view manu_name, std::string_view model, std::string& pid)>;
Z3_PID_OPERATURE_CB rori_z3_get_pid_operature();  // may be empty

// These three only compute: the last runs under the registry's lock.
void gw_zigbee_bridge_light_type_get(const TY_Z3_DEV_IF_S& dev, uint32_t& uddd2);
int gw_zigbee_bridge_set_uddd2_type_join(const TY_Z3_DEV_IF_S& dev, uint32_t uddd, uint32_t& uddd2);
int gw_zigbee_bridge_set_uddd2_type(const TY_Z3_DEV_IF_S& dev, uint32_t uddd, uint32_t& uddd2);
int gw_zigbee_bridge_bind_trans_file(std::string_view dev_id);  // may ask the cloud

// --- acknowledged commands and MCUs

// OPRT_RELIABLE_PASS: not its command; `frame.data` is then what is left to decode.
constexpr int OPRT_RELIABLE_PASS = -2001;
int rori_reliable_cmd_process(const DEV_IF_S& dev, TY_APS_FRAME_S& frame);
// `records` are bare: it adds the sequence number.
int rori_reliable_dp_data_down(uint32_t uddd, std::span<const uint8_t> records,
                               const TY_APS_FRAME_S& to);
uint16_t rori_encrypt_get_seq();

int rori_reliable_mcu_ver_query(std::string_view dev_id);
int rori_reliable_mcu_ver_check(const EUI64& eui64);
int rori_reliable_mcu_ver_update(const DEV_IF_S& dev, std::span<const uint8_t> payload);
// Reads the image, so its file may go afterwards. -4: the device has no MCU; -2: no such
// device, or a version that fits no byte; -1: no image of that size, or not sent. Each
// failure ends the update.
int rori_reliable_mcu_ug_start(std::string_view dev_id, const FW_UG_S& fw, const std::string& path);
void rori_reliable_mcu_ug_reset();  // ends with rori_z3_mcu_ug_end

// --- other makers' devices behind a bridge

struct TRD_DEV_HEAD_S {
    uint8_t type = 0;
    std::vector<uint8_t> addr = {};
};
int rori_reliable_trd_init();
// `head_len`: how many bytes at the start of `payload` address the child.
int rori_reliable_trd_get_dev_id(std::string_view parent_id, std::span<const uint8_t> payload,
                                 std::string& child_id, size_t& head_len);
int rori_reliable_trd_send_rsp(std::string_view parent_id, const TRD_DEV_HEAD_S& head);
int rori_reliable_trd_clean_list(std::string_view parent_id);
int rori_reliable_trd_dp_down(std::string_view child_id, std::span<const uint8_t> records);
int rori_reliable_trd_dev_del_match(std::string_view child_id);
int rori_reliable_trd_father_check(std::string_view child_id);

// Each hook may be empty.
struct RELIABLE_TRD_OPS_S {
    std::function<void(const TY_Z3_DEV_IF_S& dev, uint32_t uddd, std::string_view version)> join;
    std::function<void(std::string_view dev_id)> heard;
    std::function<void(std::string_view dev_id, std::string_view version)> version;  // a new one
    std::function<void(std::string_view dev_id)> upgrade_progress;
    std::function<void()> tick;  // each second of the status queries after the start
    std::function<void(std::string_view dev_id, std::span<const OBJ_DP_S> dps)> obj_report;
    std::function<void(std::string_view dev_id)> del;
};
const RELIABLE_TRD_OPS_S& rori_reliable_trd_get_ops();

// --- locks

// The two kinds of session encryption keep their state apart.
enum ENCRYPT_CTX_E { ENCRYPT_CTX_RORI, ENCRYPT_CTX_REX };
constexpr ENCRYPT_CTX_E rori_encrypt_get_ctx() {
    return ENCRYPT_CTX_RORI;
}
constexpr ENCRYPT_CTX_E rex_encrypt_get_ctx() {
    return ENCRYPT_CTX_REX;
}

int gw_encrypt_init(ENCRYPT_CTX_E ctx);
int rex_lock_encrypt_init(ENCRYPT_CTX_E ctx);
int rori_reliable_finger_init();
void gw_lock_cmd_timer_cb(ENCRYPT_CTX_E ctx);  // every 3 s on "z3_work"
// Decrypts `frame.data` in its place.
int gw_encrypt_decode_data(ENCRYPT_CTX_E ctx, std::string_view dev_id, TY_APS_FRAME_S& frame);
int gw_encrypt_dev_add(ENCRYPT_CTX_E ctx, const DEV_IF_S& dev);
int rex_gw_encrypt_dev_add(ENCRYPT_CTX_E ctx, std::string_view dev_id);
int gw_encrypt_dev_del(ENCRYPT_CTX_E ctx, std::string_view dev_id);
int rex_gw_encrypt_del_dev(ENCRYPT_CTX_E ctx, std::string_view dev_id);

constexpr uint32_t REX_LOCK_WITH_SESSION_KEY = 17;
struct REX_LOCK_CMD_S {
    std::string dev_id;
    std::vector<uint8_t> data;  // the DP's bare value, 128 bytes at most; never log it
    uint8_t dpid = 0;
    uint8_t dp_type = 0;
    uint32_t encrypt = 0;  // REX_LOCK_WITH_SESSION_KEY, or it goes in the clear
    uint8_t max_send = 0;
    uint32_t ack_type = 0;  // the answer is 0 handed back, 1 acknowledged to the cloud, 2 dropped
    uint8_t priority = 0;   // not 0: at once, and first in the queue
};
int rex_encrypt_process_cmd(ENCRYPT_CTX_E ctx, const REX_LOCK_CMD_S& cmd);

struct REX_LOCK_ANSWER_S {
    uint32_t ack_type = 0;    // of the command that it answers; only 0 is reported
    uint8_t result_dpid = 0;  // 0: it was part of a key exchange
    uint8_t result_dp_type = 0;
    std::vector<uint8_t> result = {};  // the DP's bare value
};
// `data` is the frame behind its counter. On "delay_queue".
int rex_encrypt_process_rept(ENCRYPT_CTX_E ctx, std::string_view dev_id,
                             std::span<const uint8_t> data, REX_LOCK_ANSWER_S& out);

constexpr int OPRT_ENCRYPT_SYNC_CLOUD = -2050;  // the cloud's list was not to be had
int encrypt_sync_config(ENCRYPT_CTX_E ctx);     // may ask the cloud
uint32_t gw_encrypt_adjust_sync_time(ENCRYPT_CTX_E ctx, uint32_t period_s);  // seconds to wait

// --- further services of devices

int rori_z3_packet_init();
int rori_svc_packet_send(const TY_APS_FRAME_S& frame);
int rori_svc_packet_recv(const TY_APS_FRAME_S& frame);

int rori_z3_dev_info_sto_get(std::string_view dev_id, uint32_t& hb_timeout_s);
int rori_z3_dev_info_sto_set(std::string_view dev_id, uint32_t hb_timeout_s, bool low_power);
int rori_z3_dev_info_sto_del(std::string_view dev_id);

int temp_ctrl_send_default(const TY_APS_FRAME_S& to);  // asks a thermostat of subtype 0
int temp_ctrl_dp_to_zcl(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);  // commands one
void temp_ctrl_report_parse(const TY_APS_FRAME_S& frame, std::string_view dev_id);   // and hears it

int rori_svc_ir_attribute_report(uint8_t type_index, uint8_t version, std::string_view dev_id);
// A code that was learned.
int gw_svc_ir_study_report(std::string_view dev_id, std::span<const uint8_t> code);

// Keeps what a device reports before it is bound. Each slot may be empty.
struct ZIGBEE_SUBDEV_DP_CACHE_OPS_S {
    std::function<int(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data,
                      uint32_t timeout)>
        raw_dp_add;
    std::function<int(std::string_view dev_id, std::span<const OBJ_DP_S> dps, uint8_t query_type)>
        obj_dp_add, obj_dp_add_nocntl;
    // SUBDEV_CACHE_STAT_E; also on "ty_z3_msg".
    std::function<int(std::string_view dev_id, uint8_t stat)> set_stat;
};
int zigbee_subdev_dp_cache_init();
const ZIGBEE_SUBDEV_DP_CACHE_OPS_S& zigbee_subdev_dp_cache_get_ops();

void rori_zigbee_weather_request(std::string_view dev_id, uint8_t type,
                                 std::span<const uint8_t> payload);
void zigbee_weather_result_notify_cb(int result, const ZIGBEE_WEATHER_RESULT_S& weather);

// --- installer mode and replacement

int rori_iot_engr_reg_extra_lan(std::string_view req_type,
                                std::function<int(std::string_view json)> handler);
int dev_replace_is_idle();
int dev_replace_is_new_dev(std::string_view dev_id);
int fault_replace_is_enabled();
int fault_replace_last_stat_set();  // 1 while a replaced gateway is restored
int fault_replace_backup_timer_start();
