// The gateway's own requests to the cloud: each builds one body and makes one
// API request. Results, waiting and threads as in cloud_api.h.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/json_ptr.h"

// --- activation

int http_gw_active(JSON_PTR& result);  // -4374: already bound
int http_gw_active_info_get(JSON_PTR& result);
int token_create();  // a new token in GW_WSM
int http_gw_reset(bool keep_network);
int http_device_authorization_get(std::string_view product_id, std::string_view client_id,
                                  std::string_view client_secret, JSON_PTR& result);
int http_qrcode_info_get(std::string_view uuid, std::string_view app_id, JSON_PTR& result);

// --- what the gateway tells

int http_gw_versions_update();
int http_online_debug_log_get();  // the reason of the last restart
int http_gw_dm_wifi_enable();
int http_meta_save(const cJSON* metas);
inline int iot_httpc_meta_save(const cJSON* metas) {
    return http_meta_save(metas);
}
int iot_httpc_construction_config_upload(std::string_view json);

// --- what it asks

int gw_pskkey_get(JSON_PTR& result);

constexpr uint32_t DYNAMIC_CFG_TIMEZONE = 1;
constexpr uint32_t DYNAMIC_CFG_RATE_RULE = 2;
constexpr uint32_t DYNAMIC_CFG_SENIOR_ABILITY = 4;
int dynamic_cfg_get(uint32_t items, JSON_PTR& result);
// Confirms what was applied; an empty id stands for none, -2 when all are.
int http_dynamic_cfg_ack(std::string_view timezone_id, std::string_view rate_rule_id,
                         std::string_view ability_id);

int http_gw_timer_count_get(uint32_t last_fetch_time, JSON_PTR& result);
int http_gw_timer_get(uint32_t offset, uint32_t limit, JSON_PTR& result);
