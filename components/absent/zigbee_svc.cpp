// In the place of zigbee_svc/master_only/: a panel keeps no settings of its Zigbee
// network, caches nothing, and has no weather for devices.
#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/needs/mcu.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/needs/weather.h"
#include "runtime/types.h"
#include "zigbee_svc/devices/zigbee_data_query.h"
#include "zigbee_svc/master_only/mcu_version_check.h"
#include "zigbee_svc/master_only/query_cache.h"
#include "zigbee_svc/master_only/rori_z3_dev_info_sto.h"
#include "zigbee_svc/master_only/rori_z3_force_param_set.h"
#include "zigbee_svc/master_only/rori_zigbee_smb_set.h"
#include "zigbee_svc/master_only/rori_zigbee_weather.h"
#include "zigbee_svc/master_only/zigbee_subdev_dp_cache.h"

int rori_reliable_mcu_ver_check(const EUI64&) {
    return OPRT_OK;
}
void ___zigbee_dev_mcu_ver_check_timmer_enable_() {}

void zigbee_query_async_init(const ZIGBEE_QUERY_ASYNC_CFG_S&) {}
int zigbee_dp_query_cache(const DP_QUERY_S& query) {
    return zigbee_dev_dp_query_post(query);
}

int rori_z3_dev_info_sto_get(std::string_view, uint32_t&) {
    return OPRT_NOT_FOUND;
}
int rori_z3_dev_info_sto_set(std::string_view, uint32_t, bool) {
    return OPRT_OK;
}
int rori_z3_dev_info_sto_del(std::string_view) {
    return OPRT_OK;
}

int rori_zigbee_smb_get_sce_interval() {
    return -1;
}
int rori_zigbee_smb_interval_report() {
    return OPRT_OK;
}
int rori_zigbee_smb_interval_handler(cJSON*) {
    return OPRT_NOT_SUPPORTED;
}
int rori_zigbee_smb_set_del() {
    return OPRT_OK;
}

int rori_z3_force_param_init() {
    return OPRT_OK;
}
int8_t rori_z3_force_tx_power_get() {
    return 0;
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

int zigbee_subdev_dp_cache_init() {
    return OPRT_OK;
}
const ZIGBEE_SUBDEV_DP_CACHE_OPS_S& zigbee_subdev_dp_cache_get_ops() {
    static const auto* none = new ZIGBEE_SUBDEV_DP_CACHE_OPS_S;
    return *none;
}

void rori_zigbee_weather_request(std::string_view, uint8_t, std::span<const uint8_t>) {}
void zigbee_weather_result_notify_cb(int, const ZIGBEE_WEATHER_RESULT_S&) {}
