// What a replacement asks of the cloud: places for its archives, and reports.
//
// No call repeats itself. Each logs its failure, and never a key, a header's value
// or more of a URL than its host. Results, waiting and threads as in cloud_api.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "gateway_replacement/archive/backup_file.h"
#include "runtime/json_ptr.h"
#include "svc_rori_cloud/cloud_upload.h"

constexpr int OPRT_RPL_NO_ANSWER = -5;  // to a PUT
constexpr int OPRT_RPL_NO_MEMBER = -9;  // the answer or the request lacks one
constexpr int OPRT_RPL_PUT_REFUSED = -943;

// --- uploads: the gateway's backup, or with a device's id the archive of that device

using FLT_RPL_OSS_CFG_S = CLOUD_UPLOAD_S;

int http_get_config_backup_filepath(FLT_RPL_OSS_CFG_S& target);
// Encrypts what is packed and sends it in one PUT.
int http_put_config_backup_file(const FLT_RPL_OSS_CFG_S& target, std::string_view packed,
                                std::optional<FLT_RPL_META_DATA_S> meta);
int http_save_config_backup_filepath(const FLT_RPL_OSS_CFG_S& target);

// The same three as a job knows them.
constexpr auto http_oss_upload_filepath_get = http_get_config_backup_filepath;
inline int http_put_backup_file_to_oss(const FLT_RPL_OSS_CFG_S& target, std::string_view packed) {
    return http_put_config_backup_file(target, packed, std::nullopt);
}
constexpr auto http_sub_dev_oss_filepath_save = http_save_config_backup_filepath;

// --- downloads

struct RESTORE_SOURCE_S {
    std::string url;
    std::string key;
};

// From "url" and "encryption"."key". None unless both are there.
std::optional<RESTORE_SOURCE_S> restore_source_read(const cJSON* object);

// The backup of the gateway that this one replaces; the archive of a gateway or a device.
int http_get_config_restore_filepath(RESTORE_SOURCE_S& source);
int http_sub_dev_filepath_get(std::string_view dev_id, RESTORE_SOURCE_S& source);

int __download_config(std::string_view url, std::string& file);  // BACKUP_FILE_MAX at most

// --- reports; an `error` of 0 and an empty `reason` are a success

// Transfer status 3: the archive is installed. 2: the restore has ended; `ncp_mac` may be empty.
int http_device_config_restore_done_notify(int error);
int http_service_config_restore_done_notify(std::string_view ncp_mac, int error);

int http_recover_status_report(int id, std::string_view reason);
int http_replace_mac_result_report(int id, std::string_view former_mac, std::string_view reason);

int dev_replace_http_done_notify(std::string_view body);  // of a job's step
