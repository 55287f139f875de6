// What any module may ask of the core: requests to the cloud, the data-point
// model, the activation state, abilities, firmware downloads.
//
// Call from any thread. Requests wait for the answer, see cloud_api.h. An empty
// device id is the gateway itself.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "smart_frame/dp_model.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/https_client.h"

// --- the cloud

int rori_iot_httpc_common_post_raw(std::string_view api, std::string_view version,
                                   std::string_view uuid, std::string_view device_id,
                                   std::string_view json, std::string_view extra, JSON_PTR* result);
int rori_iot_httpc_common_post(std::string_view api, std::string_view version,
                               std::string_view uuid, std::string_view device_id,
                               std::string_view json, std::string_view extra, JSON_PTR* result);
// Speaks as the gateway.
int rori_iot_httpc_gw_common_post(std::string_view api, std::string_view version,
                                  std::string_view json, std::string_view extra, JSON_PTR* result);
// A file that was made for this gateway; see iot_httpc_download_file.
int rori_iot_httpc_download_file(std::string_view url, size_t max_block, const HTTPS_BLOCK_CB& take,
                                 int64_t total, std::string& digest);
int rori_iot_upload_construction_config(std::string_view json);

// --- data points

std::shared_ptr<DP_CNTL_S> rori_iot_get_dp_cntl(std::string_view dev_id, uint8_t dpid);
// What the schema says about it: range, names of values. Null: no such DP.
std::shared_ptr<const DP_SCHEMA_S> rori_iot_get_dp_prop(std::string_view dev_id, uint8_t dpid);
int rori_iot_regist_dp_rept_cb(const SF_DP_REPT_CBS_S& hooks);

uint8_t rori_iot_get_active_stat();  // GW_ACTIVE_STAT_E

// --- abilities

// They go along with the activation: bits are added. A service that
// sets one after the start repeats the report itself.
constexpr uint32_t GW_PROTOCOL_ATTR_ZIGBEE_DEV = 2;
int rori_gw_dev_protocol_attr_set(uint32_t bits);
int rori_iot_gw_cap_report();

// --- the log

int rori_iot_set_log_bool_time(bool with_ms);  // milliseconds in each line's time
int rori_iot_gw_log_persist_trigger();         // asks the application to keep its log

// --- firmware

// Downloads it, see rori_svc_upgrade_start.
int rori_iot_upgrade_dev_fw(const FW_UG_S& info, GET_FILE_CB get_file, UPGRADE_NOTIFY_CB notify,
                            bool report_progress, uint32_t max_block);
int rori_iot_dev_upgd_progress_rept(uint32_t percent, std::string_view dev_id, uint8_t type,
                                    uint32_t remain_time_s);

// 1 for equal texts, also when there are none.
int rori_iot_str_equal(std::optional<std::string_view> a, std::optional<std::string_view> b);
