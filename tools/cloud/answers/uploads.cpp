// Files and logs that a gateway sends.
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_objects.h"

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

// One storage and one key serve all kinds of files and all devices.
CLOUD_ANSWER_S on_storage(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const std::string endpoint = call.url.substr(call.url.rfind('/') + 1);
    const std::pair<const char*, const char*> members[] = {
        {"provider", "s3"},
        {"endpoint", endpoint.c_str()},
        {"region", CLOUD_STORAGE_REGION},
        {"bucket", CLOUD_BUCKET},
        {"path", "p"},
        {"accessId", CLOUD_STORAGE_ID},
        {"secret", CLOUD_STORAGE_SECRET},
        {"token", CLOUD_STORAGE_TOKEN},
        {"encryptKey", "0123456789abcdef"},
    };
    const JSON_PTR json(cJSON_CreateObject());
    for (const auto& [name, text] : members) cJSON_AddStringToObject(json.get(), name, text);
    cJSON_AddNumberToObject(json.get(), "keepSeconds", 7 * 86400);
    return cloud_result(json);
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.oss.upload.filepath.get", on_upload_path},
    {"rori.device.oss.filepath.save", cloud_says_true},
    {"atop.online.debug.log", cloud_says_true},
    {"rori.device.log.report", cloud_says_true},
    {"rori.device.common.file.upload.complete", cloud_says_true},
    {"rori.device.storage.config.get", on_storage},
    {"rori.device.ipc.storage.config.get", on_storage},
    {"rori.device.ipc.storage.secret.get", on_storage},
    {"rori.device.unify.token.get", on_storage},
    {"rori.device.restriction.config.get", on_storage},
    {"rori.device.ty.sub.stor.config.get", on_storage},
    {"rori.device.ty.sub.unify.config.get", on_storage},
    {"rori.device.ipc.ty.sub.storage.secret.get", on_storage},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_UPLOADS = {.apis = APIS};
