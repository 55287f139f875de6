// Files and logs that a gateway sends.
#include "tools/cloud/cloud_answers.h"

namespace {

CLOUD_ANSWER_S on_upload_path(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const JSON_PTR json(cJSON_CreateObject());
    const std::string name = CLOUD_UPLOAD_PREFIX + cloud_random_text(16);
    cJSON_AddStringToObject(json.get(), "url", (call.url + "/files/" + name).c_str());
    cJSON_AddObjectToObject(json.get(), "headers");
    cJSON_AddStringToObject(json.get(), "allocateId", "1");
    cJSON_AddStringToObject(json.get(), "localKey", cloud_random_text(16).c_str());
    return cloud_result(json);
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.oss.upload.filepath.get", on_upload_path},
    {"rori.device.oss.filepath.save", cloud_says_true},
    {"atop.online.debug.log", cloud_says_true},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_UPLOADS = {.apis = APIS};
