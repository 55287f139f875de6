// The Zigbee device layer finds no locks, bridges, scripts or user devices above it.
#include "rori_z3/needs.h"
#include "rori_z3/network/firmware.h"

using TEXT = std::string_view;

int rori_zigbee_smb_get_sce_interval() {
    return -1;
}
int rori_zigbee_smb_interval_report() {
    return 0;
}
int rori_zigbee_smb_interval_handler(cJSON*) {
    return OPRT_NOT_SUPPORTED;
}
int8_t rori_z3_force_tx_power_get() {
    return 0;
}

int rori_zigbee_lc_dev_join_notify(TEXT, TEXT, TEXT) {
    return 0;
}
int rori_zigbee_lc_dev_leave_notify(TEXT) {
    return 0;
}
int rori_zigbee_lc_dev_offline_notify(TEXT) {
    return 0;
}
int rori_zigbee_lc_dev_online_notify(TEXT, TEXT) {
    return 0;
}
int rori_zigbee_lc_dev_upgrade_status_notify(TEXT, int) {
    return 0;
}
int rori_zigbee_lc_dev_upgrade_progress_notify(TEXT, uint32_t, uint32_t) {
    return 0;
}
int rori_zigbee_lc_dp_obj_report(TEXT, std::span<const OBJ_DP_S>) {
    return 0;
}
int rori_zigbee_lc_dp_raw_report(TEXT, uint8_t, std::span<const uint8_t>) {
    return 0;
}

int rori_z3_user_dev_load() {
    return 0;
}
int rori_z3_user_dev_db_is_empty() {
    return 1;
}
int rori_z3_user_dev_db_clear() {
    return 0;
}
int rori_z3_user_dev_match(TEXT, TEXT) {
    return 0;
}
int rori_z3_user_dev_find(TEXT) {
    return 0;
}
int rori_z3_user_dev_join(const TY_Z3_DEV_IF_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_user_dev_leave(TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_user_dev_del(TEXT) {
    return 0;
}
int rori_z3_user_dev_report(const TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_user_dev_notify() {
    return 0;
}
int rori_z3_user_dev_upgrade_end(TEXT, int, uint8_t) {
    return 0;
}

int rori_z3_lua_dev_register(TEXT, TEXT, uint8_t) {
    return 0;
}
int rori_z3_lua_dev_config(TEXT) {
    return -1;
}
int rori_z3_lua_data_report(TY_APS_FRAME_S&) {
    return -1;
}
int rori_z3_lua_dev_del(TEXT) {
    return -1;
}
int rori_z3_lua_reset() {
    return 0;
}
int rori_z3_lua_data_down(TEXT, const Z3_CMD_S&) {
    return -1;
}
int rori_z3_lua_get_dp_ep(TEXT, uint8_t, uint8_t&) {
    return -1;
}
int rori_z3_lua_get_hb_ep(TEXT, uint8_t&) {
    return -1;
}
int rori_z3_lua_get_grp_eps(TEXT, std::vector<uint8_t>&) {
    return -1;
}
int rori_z3_lua_get_grp_index(TEXT, uint8_t, std::vector<int>&) {
    return -1;
}
Z3_PID_OPERATURE_CB rori_z3_get_pid_operature() {
    return {};
}

int rori_reliable_cmd_process(const DEV_IF_S&, TY_APS_FRAME_S&) {
    return OPRT_RELIABLE_PASS;
}
int rori_reliable_dp_data_down(uint32_t, std::span<const uint8_t>, const TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
uint16_t rori_encrypt_get_seq() {
    return 1;
}
int rori_reliable_mcu_ver_query(TEXT) {
    return 0;
}
int rori_reliable_mcu_ver_check(const EUI64&) {
    return 0;
}
int rori_reliable_mcu_ver_update(const DEV_IF_S&, std::span<const uint8_t>) {
    return OPRT_NOT_SUPPORTED;
}
void rori_reliable_mcu_ug_reset() {
    rori_z3_mcu_ug_end();
}

int rori_reliable_trd_init() {
    return 0;
}
int rori_reliable_trd_get_dev_id(TEXT, std::span<const uint8_t>, std::string&, size_t&) {
    return OPRT_COM_ERROR;
}
int rori_reliable_trd_send_rsp(TEXT, const TRD_DEV_HEAD_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rori_reliable_trd_clean_list(TEXT) {
    return 0;
}
int rori_reliable_trd_dp_down(TEXT, std::span<const uint8_t>) {
    return OPRT_NOT_SUPPORTED;
}
int rori_reliable_trd_dev_del_match(TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int rori_reliable_trd_father_check(TEXT) {
    return 0;
}
const RELIABLE_TRD_OPS_S& rori_reliable_trd_get_ops() {
    static const auto* none = new RELIABLE_TRD_OPS_S;
    return *none;
}

int gw_encrypt_init(ENCRYPT_CTX_E) {
    return 0;
}
int rex_lock_encrypt_init(ENCRYPT_CTX_E) {
    return 0;
}
int rori_reliable_finger_init() {
    return 0;
}
void gw_lock_cmd_timer_cb(ENCRYPT_CTX_E) {}
int gw_encrypt_decode_data(ENCRYPT_CTX_E, TEXT, TY_APS_FRAME_S&) {
    return OPRT_NOT_FOUND;
}
int gw_encrypt_dev_add(ENCRYPT_CTX_E, const DEV_IF_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rex_gw_encrypt_dev_add(ENCRYPT_CTX_E, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int gw_encrypt_dev_del(ENCRYPT_CTX_E, TEXT) {
    return 0;
}
int rex_encrypt_process_cmd(ENCRYPT_CTX_E, const REX_LOCK_CMD_S&) {
    return OPRT_COM_ERROR;
}
int rex_gw_encrypt_del_dev(ENCRYPT_CTX_E, TEXT) {
    return 0;
}
int rex_encrypt_process_rept(ENCRYPT_CTX_E, TEXT, std::span<const uint8_t>, REX_LOCK_ANSWER_S&) {
    return OPRT_COM_ERROR;
}
int encrypt_sync_config(ENCRYPT_CTX_E) {
    return 0;
}
uint32_t gw_encrypt_adjust_sync_time(ENCRYPT_CTX_E, uint32_t period_s) {
    return period_s;
}

int rori_z3_packet_init() {
    return 0;
}
int rori_svc_packet_send(const TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rori_svc_packet_recv(const TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_dev_info_sto_get(TEXT, uint32_t&) {
    return OPRT_NOT_FOUND;
}
int rori_z3_dev_info_sto_set(TEXT, uint32_t, bool) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_dev_info_sto_del(TEXT) {
    return 0;
}
int temp_ctrl_dp_to_zcl(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_COM_ERROR;
}
int temp_ctrl_send_default(const TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
void temp_ctrl_report_parse(const TY_APS_FRAME_S&, TEXT) {}
int rori_svc_ir_attribute_report(uint8_t, uint8_t, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int gw_svc_ir_study_report(TEXT, std::span<const uint8_t>) {
    return OPRT_NOT_SUPPORTED;
}

int zigbee_subdev_dp_cache_init() {
    return 0;
}
const ZIGBEE_SUBDEV_DP_CACHE_OPS_S& zigbee_subdev_dp_cache_get_ops() {
    static const auto* none = new ZIGBEE_SUBDEV_DP_CACHE_OPS_S;
    return *none;
}

void rori_zigbee_weather_request(TEXT, uint8_t, std::span<const uint8_t>) {}
void zigbee_weather_result_notify_cb(int, const ZIGBEE_WEATHER_RESULT_S&) {}
