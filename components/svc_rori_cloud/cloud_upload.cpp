#include "svc_rori_cloud/cloud_upload.h"

#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/https_client.h"

namespace {

std::string body_of(const CLOUD_UPLOAD_S& upload, const std::string& allocate_id) {
    const JSON_PTR body(cJSON_CreateObject());
    if (!upload.dev_id.empty()) cJSON_AddStringToObject(body.get(), "devId", upload.dev_id.c_str());
    if (!allocate_id.empty())
        cJSON_AddStringToObject(body.get(), "allocateId", allocate_id.c_str());
    cJSON_AddStringToObject(body.get(), "fileName", upload.file_name.c_str());
    cJSON_AddStringToObject(body.get(), "contentType", "application/txt");
    cJSON_AddNumberToObject(body.get(), "storageType", -1);
    return json_text(body);
}

std::optional<std::vector<std::string>> read_headers(const cJSON* object) {
    if (!cJSON_IsObject(object)) return std::nullopt;
    std::vector<std::string> headers;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, object) {
        if (cJSON_IsString(item))
            headers.push_back(std::string(item->string) + ": " + item->valuestring);
    }
    return headers;
}

}  // namespace

int cloud_upload_place_get(CLOUD_UPLOAD_S& upload) {
    JSON_PTR place;
    const int ret = iot_httpc_common_post_simple("rori.device.oss.upload.filepath.get",
                                                 upload.dev_id.empty() ? "1.0" : "2.0",
                                                 body_of(upload, {}), {}, &place);
    if (ret != OPRT_OK) return ret;
    upload.url = json_string(place.get(), "url");
    upload.allocate_id = json_string(place.get(), "allocateId");
    upload.local_key = json_string(place.get(), "localKey");
    upload.headers = read_headers(cJSON_GetObjectItem(place.get(), "headers"));
    return OPRT_OK;
}

int cloud_upload_put(const CLOUD_UPLOAD_S& upload, std::string_view data, int& status) {
    const auto headers = upload.headers.value_or(std::vector<std::string>());
    for (const std::string& header : headers) {
        if (header.find_first_of("\r\n") == header.npos) continue;
        PR_ERR("a header for %s has a line break", upload.file_name.c_str());
        return OPRT_INVALID_PARM;
    }
    return http_inf_put_file(upload.url, headers, data, status);
}

int cloud_upload_save(const CLOUD_UPLOAD_S& upload) {
    const char* api = upload.dev_id.empty() ? "rori.device.oss.filepath.save"
                                            : "rori.device.transfer.sub.dev.oss.filepath.save";
    return iot_httpc_common_post_simple(api, "1.0", body_of(upload, upload.allocate_id), {},
                                        nullptr);
}
