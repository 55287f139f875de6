// Files and logs that a gateway sends. A file counts once it is saved; the cloud keeps
// track of the archives among them, for answers/replacement.cpp.
#include <filesystem>

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_objects.h"

namespace {

constexpr char BACKUP_NAME[] = "gw_fr.tar.gz";

// Hands out a place for one upload: the same random name ends the URL and comes back as
// "allocateId", by which save_for later finds the entry. Until that save, no archive is recorded.
CLOUD_ANSWER_S on_upload_path(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const std::string name = CLOUD_UPLOAD_PREFIX + cloud_random_text(16);
    // The assignment yields the map's own entry, so the reference stays good while the answer is
    // built from it.
    const CLOUD_UPLOAD_PLACE_S& place =
        home.uploads[name] = {cloud_random_text(24), cloud_random_text(16)};
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "url", (call.url + "/files/" + name).c_str());
    cJSON_AddStringToObject(cJSON_AddObjectToObject(json.get(), "headers"), CLOUD_UPLOAD_HEADER,
                            place.token.c_str());
    cJSON_AddStringToObject(json.get(), "allocateId", name.c_str());
    cJSON_AddStringToObject(json.get(), "localKey", place.key.c_str());
    return cloud_result(json);
}

// Without an owner it is just a file.
CLOUD_ANSWER_S save_for(const std::string& owner, CLOUD_HOME_S& home, const CLOUD_CALL_S& call) {
    // Only names given out by on_upload_path are found here, so the path below is built from a
    // known name and not from the request's text. A failure leaves archives and token as they
    // were.
    const auto place = home.uploads.find(json_string(call.body, "allocateId"));
    if (place == home.uploads.end() ||
        !std::filesystem::exists(call.dir + "/files/" + place->first))
        return cloud_failure("PARAM_INVALID");
    // One archive for each owner: a later one replaces the record of the earlier.
    if (!owner.empty()) home.archives[owner] = {place->first, place->second.key};
    // The entry itself stays, so a repeated save of the same id succeeds while the file exists.
    place->second.token = cloud_random_text(24);  // nobody writes it again
    return {"true", ""};
}

// Only a file called BACKUP_NAME becomes the archive of the gateway; other names pass an empty
// owner.
CLOUD_ANSWER_S on_save(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    return save_for(json_string(call.body, "fileName") == BACKUP_NAME ? gw.dev_id : "", home, call);
}

// Here the request names the owner, so a gateway can save an archive for another device.
CLOUD_ANSWER_S on_device_save(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    return save_for(json_string(call.body, "devId"), home, call);
}

// One storage and one key serve all kinds of files and all devices.
CLOUD_ANSWER_S on_storage(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const std::string endpoint = call.url.substr(call.url.rfind('/') + 1);
    // The table only borrows its texts, so `endpoint` must outlive the loop below; cJSON makes its
    // own copies.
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
    // 604800 seconds, a week.
    cJSON_AddNumberToObject(json.get(), "keepSeconds", 7 * 86400);
    return cloud_result(json);
}

// Writes the archives alone, keyed by owner; places in home.uploads are not put into this object.
void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* archives = cJSON_AddObjectToObject(root, "archives");
    for (const auto& [owner, archive] : home.archives) {
        cJSON* entry = cJSON_AddObjectToObject(archives, owner.c_str());
        cJSON_AddStringToObject(entry, "file", archive.file.c_str());
        cJSON_AddStringToObject(entry, "key", archive.key.c_str());
    }
}

// Without an "archives" object the home stays as it is. Otherwise each child's key is the owner,
// as written by save.
void load(const cJSON* root, CLOUD_HOME_S& home) {
    const cJSON* archives = cJSON_GetObjectItem(root, "archives");
    if (!cJSON_IsObject(archives)) return;
    for (const cJSON* entry = archives->child; entry; entry = entry->next)
        home.archives[entry->string] = {json_string(entry, "file"), json_string(entry, "key")};
}

// Names must match exactly. The rows with cloud_says_true accept a report and keep nothing of it.
constexpr CLOUD_API_S APIS[] = {
    {"rori.device.oss.upload.filepath.get", on_upload_path},
    {"rori.device.oss.filepath.save", on_save},
    {"rori.device.transfer.sub.dev.oss.filepath.save", on_device_save},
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

const CLOUD_FAMILY_S CLOUD_UPLOADS = {.apis = APIS, .save = save, .load = load};
