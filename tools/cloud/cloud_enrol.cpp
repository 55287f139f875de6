// The configuration file of a gateway or a wall panel, as its maker would fill it.
#include <filesystem>

#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "storage/store_file.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/stand_in_cloud.h"

namespace {

// Returns the text member; a missing one gets the given value first.
std::string text_or(cJSON* root, const char* name, const std::string& otherwise) {
    // A member of another type is deleted before the text is added, since cJSON would otherwise
    // keep two of the same name. An empty text counts as present and is kept.
    if (!cJSON_IsString(cJSON_GetObjectItem(root, name))) {
        cJSON_DeleteItemFromObject(root, name);
        cJSON_AddStringToObject(root, name, otherwise.c_str());
    }
    return json_string(root, name);
}

// Gives the object of that name, and replaces a member of any other type by an empty object. Calls
// can be nested, as in "rori" and then "zigbee".
cJSON* object_in(cJSON* root, const char* name) {
    if (cJSON* found = cJSON_GetObjectItem(root, name); cJSON_IsObject(found)) return found;
    cJSON_DeleteItemFromObject(root, name);
    return cJSON_AddObjectToObject(root, name);
}

std::string random_key() {
    std::array<uint8_t, 16> key;
    uni_random_bytes(key);
    return uni_hex_to_ascs(key);
}

// Fills only what is missing. The random values are made on each call but dropped where the file
// has its own, so a second enrolment keeps the keys and salts of the first.
void complete_gateway(cJSON* root) {
    text_or(root, "pid", "homegateway00001");
    text_or(root, "pid_engr", "homeinstaller001");
    text_or(root, "storage_path", "/customer/nbx/");
    cJSON* zigbee = object_in(object_in(root, "rori"), "zigbee");
    text_or(zigbee, "dev_name", "/dev/ttyS1");
    text_or(zigbee, "safe_mode_key", random_key());
    text_or(zigbee, "lock_salt", cloud_random_text(8));
    text_or(zigbee, "rex_lock_salt", cloud_random_text(8));
    text_or(zigbee, "lock_dynamic_salt", uni_random_string(4));
}

void complete_panel(cJSON* root) {
    text_or(root, "pid", "homepanel0000001");
    text_or(root, "storage_path", "/customer/qzo/rori_db_files/");
    text_or(root, "cache_path", "/tmp/");
    text_or(object_in(object_in(root, "rori"), "center_ctrl"), "img_path", "/customer/qzo/img/");
    cJSON* products = object_in(object_in(object_in(root, "rori"), "panel"), "products");
    // Only the presence is checked, so a list from the file stays, even an empty one.
    if (!cJSON_HasObjectItem(products, "pids_wk_ac"))
        json_add(products, "pids_wk_ac", R"(["homeheat00000001"])");  // the radio's thermostat
}

std::string enrol_in(StandInCloud& cloud, const std::string& path, std::string_view home,
                     bool panel) {
    // A file that does not exist starts as an empty object, but one that exists with no text or
    // broken JSON is refused and left untouched.
    const JSON_PTR root =
        json_parse_whole(std::filesystem::exists(path) ? cloud_read_file(path) : "{}");
    if (!cJSON_IsObject(root.get())) return "";
    const std::string uuid = text_or(root.get(), "uuid", "rori" + cloud_random_text(12));
    const std::string auth_key = text_or(root.get(), "authkey", cloud_random_text(32));
    (panel ? complete_panel : complete_gateway)(root.get());
    // The cloud learns of the device before the file is written, with the pid that the file had or
    // has just been given. If it refuses, the file stays as it was.
    if (cloud.add(uuid, auth_key, json_string(root.get(), "pid"), home, panel) != 0) return "";

    cJSON* rori = object_in(root.get(), "rori");
    // The section is replaced as a whole, so that a file enrolled again gets the present
    // configuration and not a second "cloud" member.
    cJSON_DeleteItemFromObject(rori, "cloud");
    json_add(rori, "cloud", cloud.config());

    char* printed = cJSON_Print(root.get());
    const std::string text = std::string(printed) + '\n';
    cJSON_free(printed);
    // The uuid is the sign of success, so it is given only when the file was written.
    return replace_file(path, bytes_of(text)) == 0 ? uuid : "";
}

}  // namespace

std::string StandInCloud::enrol(const std::string& path, std::string_view home) {
    return enrol_in(*this, path, home, false);
}

std::string StandInCloud::enrol_panel(const std::string& path) {
    return enrol_in(*this, path, "", true);
}
