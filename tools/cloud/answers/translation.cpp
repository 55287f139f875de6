// Translation files, and the products of other makers' devices: all that it knows
// of both stands in the files of "trans/".
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"

namespace {

constexpr int ZIGBEE_FILE = 3, TLS_MODE = 4;

std::vector<std::string> models_of(const cJSON* file) {
    const JSON_PTR basic =
        json_parse_whole(json_string(cJSON_GetObjectItem(file, "MTDes"), "Basic"));
    std::vector<std::string> keys;
    const cJSON* element = nullptr;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(element, basic) {
        cJSON_ArrayForEach(item, cJSON_GetObjectItem(element, "pidKey"))
            keys.push_back(json_string(item, "str"));
    }
    return keys;
}

std::string file_name(const std::string& pid, const std::string& schema_id,
                      const std::string& version) {
    return pid + '_' + schema_id + '_' + version + ".Z";
}

CLOUD_ANSWER_S on_product_id(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    for (const CLOUD_TRANS_S& file : cloud_trans_files(call.dir))
        if (std::ranges::count(file.models, json_string(call.body, "key")) > 0)
            return {R"({"productId":)" + json_quoted(file.pid) + '}', {}};
    return cloud_failure("PRODUCT_NOT_EXIST");
}

// Every product asks, and an error would have it ask again.
CLOUD_ANSWER_S on_file(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const CLOUD_ANSWER_S none = {R"({"file_exists":false})", {}};
    const auto found = home.devices.find(json_string(call.body, "nodeId"));
    if (found == home.devices.end() || json_int(call.body, "type") != ZIGBEE_FILE) return none;
    const CLOUD_DEVICE_S& device = found->second;
    if (!cloud_is_name(device.pid)) return none;
    const std::string text = cloud_read_file(cloud_trans_path(call.dir, device.pid));
    const std::string version = json_string(json_parse_whole(text).get(), "FVer");
    const std::string name = file_name(device.pid, device.schema_id, version);
    if (version.empty() || !cloud_is_name(name)) return none;
    // Not again while somebody may be fetching it.
    if (const std::string served = call.dir + "/files/" + name; cloud_read_file(served) != text)
        std::ofstream(served, std::ios::binary) << text;

    const JSON_PTR json(cJSON_CreateObject());
    const std::string digest = cloud_hex(cloud_file_digest(gw.sec_key, cloud_sha256(text)));
    cJSON_AddStringToObject(json.get(), "url", (call.url + "/files/" + name).c_str());
    cJSON_AddStringToObject(json.get(), "latestVersion", version.c_str());
    cJSON_AddNumberToObject(json.get(), "type", ZIGBEE_FILE);
    cJSON_AddBoolToObject(json.get(), "needUpgrade", json_string(call.body, "version") != version);
    cJSON_AddStringToObject(json.get(), "name", name.c_str());
    cJSON_AddStringToObject(json.get(), "hmac", digest.c_str());
    cJSON_AddNumberToObject(json.get(), "size", double(text.size()));
    cJSON_AddNumberToObject(json.get(), "tlsMode", TLS_MODE);
    return cloud_result(json);
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.manufacturer.pid.get", on_product_id},
    {"rori.device.file.pk.get", on_file},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_TRANSLATION = {.apis = APIS};

std::string cloud_trans_path(const std::string& dir, const std::string& pid) {
    return dir + "/trans/" + pid + ".json";
}

int cloud_trans_put(const std::string& dir, const std::string& text) {
    const JSON_PTR file = json_parse_whole(text);
    const std::string pid = json_string(file.get(), "TPID");
    for (const std::string& word : {pid, json_string(file.get(), "FVer")})
        if (!cloud_is_name(word) || word.find('_') != word.npos) return -2;
    std::ofstream out(cloud_trans_path(dir, pid), std::ios::binary);
    return out << text << std::flush ? 0 : -1;
}

std::vector<CLOUD_TRANS_S> cloud_trans_files(const std::string& dir) {
    std::vector<CLOUD_TRANS_S> files;
    std::error_code error;  // then there are none
    for (const auto& entry : std::filesystem::directory_iterator(dir + "/trans", error)) {
        const std::string text = cloud_read_file(entry.path());
        const JSON_PTR file = json_parse_whole(text);
        const std::string pid = json_string(file.get(), "TPID");
        const std::string name =
            file_name(pid, cloud_schema_id(pid), json_string(file.get(), "FVer"));
        if (!pid.empty()) files.push_back({pid, name, text, models_of(file.get())});
    }
    return files;
}
