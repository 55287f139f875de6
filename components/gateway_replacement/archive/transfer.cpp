#include "gateway_replacement/archive/transfer.h"

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/https_client.h"

namespace {

constexpr size_t DOWNLOAD_BLOCK = 512 << 10;
constexpr int HTTP_OK = 200;

int post(const char* api, std::string_view body, JSON_PTR* result = nullptr) {
    const int ret = rori_iot_httpc_gw_common_post(api, "1.0", body, {}, result);
    if (ret != 0) PR_ERR("%s ret:%d", api, ret);
    return ret;
}

// The rest of a URL is what lets its holder in.
std::string host_of(std::string_view url) {
    return uni_printable(https_server_of(url));
}

const char* lacking_member(const FLT_RPL_OSS_CFG_S& target) {
    if (!target.headers) return "headers";
    if (target.url.empty()) return "url";
    if (target.allocate_id.empty()) return "allocateId";
    return target.local_key.size() < BACKUP_KEY_MIN ? "localKey" : nullptr;
}

int __oss_put_data(const FLT_RPL_OSS_CFG_S& target, std::string_view data) {
    PR_DEBUG("Final PUT:%s,size %d", host_of(target.url).c_str(), int(data.size()));
    for (const std::string& header : target.headers.value_or(std::vector<std::string>()))
        PR_DEBUG("%s --> %s", uni_printable(header.substr(0, header.find(':'))).c_str(), "***");

    int status = 0;
    if (const int ret = cloud_upload_put(target, data, status); ret != 0) {
        PR_ERR("HTTP Put Content Fails: %d", ret);
        return OPRT_RPL_NO_ANSWER;
    }
    if (status != HTTP_OK) {
        PR_ERR("OSS Put Fail.%d", status);
        return OPRT_RPL_PUT_REFUSED;
    }
    PR_DEBUG("HTTPS PUT done");
    return 0;
}

int get_source(const char* api, std::string_view body, RESTORE_SOURCE_S& source) {
    JSON_PTR answer;
    if (const int ret = post(api, body, &answer); ret != 0) {
        PR_ERR("restore url get failed.");
        return ret;
    }
    if (const auto named = restore_source_read(answer.get())) {
        source = *named;
        PR_DEBUG("url:%s,key:%s.", host_of(source.url).c_str(), "***");
        return 0;
    }
    if (json_string(answer.get(), "url").empty())
        PR_ERR("json url get failed.");
    else if (!cJSON_IsObject(cJSON_GetObjectItem(answer.get(), "encryption")))
        PR_ERR("restore encryption get failed.");
    else
        PR_ERR("restore key get failed.");
    return OPRT_RPL_NO_MEMBER;
}

int __http_transfer_gw_inited(int status, std::string_view ncp_mac, int error) {
    std::string message = "{";
    if (!ncp_mac.empty()) message += R"("ncpMac":)" + json_quoted(ncp_mac) + ',';
    message += error == 0 ? R"("success":true})"
                          : R"("success":false,"errorCode":)" + std::to_string(error) + '}';
    return post("rori.device.transfer.gw.inited", R"({"transferStatus":)" + std::to_string(status) +
                                                      R"(,"message":)" + json_quoted(message) +
                                                      '}');
}

// `more`: further members, each with its comma.
std::string result_body(int id, const std::string& more, std::string_view reason) {
    return R"({"id":)" + std::to_string(id) + R"(,"result":)" + (reason.empty() ? "1," : "0,") +
           more + R"("resultReason":)" + json_quoted(reason.empty() ? "success" : reason) + '}';
}

}  // namespace

// --- uploads

int http_get_config_backup_filepath(FLT_RPL_OSS_CFG_S& target) {
    if (const int ret = cloud_upload_place_get(target); ret != 0) {
        PR_ERR("http_get_config_backup_filepath call fail.");
        return ret;
    }
    const char* lacking = lacking_member(target);
    if (lacking) PR_ERR("%s null", lacking);
    return lacking ? OPRT_RPL_NO_MEMBER : 0;
}

int http_put_config_backup_file(const FLT_RPL_OSS_CFG_S& target, std::string_view packed,
                                std::optional<FLT_RPL_META_DATA_S> meta) {
    std::string file;
    const int ret = backup_file_seal(packed, target.local_key, meta, file);
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret != 0 ? ret : __oss_put_data(target, file);
}

int http_save_config_backup_filepath(const FLT_RPL_OSS_CFG_S& target) {
    const int ret = cloud_upload_save(target);
    if (ret != 0) PR_ERR("http_save_backup_filepath call fail.");
    return ret;
}

// --- downloads

std::optional<RESTORE_SOURCE_S> restore_source_read(const cJSON* object) {
    const RESTORE_SOURCE_S source = {json_string(object, "url"),
                                     json_string(cJSON_GetObjectItem(object, "encryption"), "key")};
    if (source.url.empty() || source.key.size() < BACKUP_KEY_MIN) return std::nullopt;
    return source;
}

int http_get_config_restore_filepath(RESTORE_SOURCE_S& source) {
    return get_source("rori.device.transfer.gw.filepath.get", {}, source);
}

int http_sub_dev_filepath_get(std::string_view dev_id, RESTORE_SOURCE_S& source) {
    return get_source("rori.device.transfer.sub.dev.filepath.get",
                      R"({"devId":)" + json_quoted(dev_id) + '}', source);
}

int __download_config(std::string_view url, std::string& file) {
    file.clear();
    const auto take = [&](int64_t, int64_t, std::string_view data, size_t& remain) {
        PR_DEBUG("wrtie cfg data,len:%d.", int(data.size()));
        remain = 0;
        if (data.size() > BACKUP_FILE_MAX - file.size()) return OPRT_INVALID_PARM;
        file += data;
        return OPRT_OK;
    };
    std::string digest;
    const int ret = rori_iot_httpc_download_file(url, DOWNLOAD_BLOCK, take, 0, digest);
    if (ret != 0) {
        PR_ERR("downlaod file fails %d %s", ret, host_of(url).c_str());
        PR_ERR("__download_config failed.");
        return ret;
    }
    PR_DEBUG("sdk calc file hmac:%s", cloud_hex(digest).c_str());
    return 0;
}

// --- reports

int http_device_config_restore_done_notify(int error) {
    return __http_transfer_gw_inited(3, {}, error);
}

int http_service_config_restore_done_notify(std::string_view ncp_mac, int error) {
    return __http_transfer_gw_inited(2, ncp_mac, error);
}

int http_recover_status_report(int id, std::string_view reason) {
    const std::string body = result_body(id, {}, reason);
    PR_DEBUG("recover status report postdata: %s", body.c_str());
    return post("rori.device.recover.status.report", body);
}

int http_replace_mac_result_report(int id, std::string_view former_mac, std::string_view reason) {
    if (former_mac.empty() && reason.empty()) {
        PR_ERR("mac and err_msg all is null");
        return OPRT_INVALID_PARM;
    }
    const std::string before = reason.empty() ? json_quoted(former_mac) : "null";
    const std::string body = result_body(id, R"("beforeReplaceMac":)" + before + ',', reason);
    PR_DEBUG("updata ncp mac postdata: %s", body.c_str());
    return post("rori.device.transfer.replace.mac.result.report", body);
}

int dev_replace_http_done_notify(std::string_view body) {
    const int ret = post("rori.device.transfer.sub.device.report", body);
    if (ret != 0)
        PR_ERR("dev_replace_http_done_notify error:%d, data:%s", ret, uni_printable(body).c_str());
    return ret;
}
