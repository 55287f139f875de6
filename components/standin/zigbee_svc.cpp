// No Zigbee device has a service of its own, and the cloud can force no parameter.
#include "runtime/types.h"
#include "zigbee_svc/devices/zigbee_data_query.h"
#include "zigbee_svc/locks/rex_lock_encrypt.h"
#include "zigbee_svc/master_only/mcu_version_check.h"
#include "zigbee_svc/master_only/query_cache.h"
#include "zigbee_svc/master_only/rori_z3_force_param_set.h"
#include "zigbee_svc/master_only/rori_zigbee_smb_set.h"
#include "zigbee_svc/reliable/rori_reliable.h"
#include "zigbee_svc/reliable/rori_reliable_trd_dev.h"

void rori_reliable_net_stat_notify_all() {}

int rori_reliable_trd_dev_match(std::string_view, int) {
    return 0;
}

void rori_reliable_trd_father_online_update(std::string_view, bool) {}

void rex_lock_encrypt_sync_timer_restart(uint32_t) {}

int zigbee_dev_dp_query(const SF_DP_QUERY_S&) {
    return OPRT_NOT_SUPPORTED;
}

void zigbee_query_async_init(const ZIGBEE_QUERY_ASYNC_CFG_S&) {}

void ___zigbee_dev_mcu_ver_check_timmer_enable_() {}

int rori_zigbee_smb_set_del() {
    return OPRT_OK;
}

int rori_z3_force_param_init() {
    return OPRT_OK;
}

int rori_z3_force_cca_set(int) {
    return OPRT_NOT_SUPPORTED;
}

int rori_z3_force_tx_power_set(int) {
    return OPRT_NOT_SUPPORTED;
}

int rori_z3_force_channel_set(int, int) {
    return OPRT_NOT_SUPPORTED;
}

int rori_z3_force_nwk_key_set(std::string_view) {
    return OPRT_NOT_SUPPORTED;
}

int rori_z3_force_nwk_fc_set(uint32_t) {
    return OPRT_NOT_SUPPORTED;
}

int rori_z3_force_nwk_seq_set(int) {
    return OPRT_NOT_SUPPORTED;
}

int rori_z3_force_nwk_param_apply() {
    return OPRT_NOT_SUPPORTED;
}
