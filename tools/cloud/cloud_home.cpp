/*
 * Turns the home into the text of its state file and back, and finds the gateway or device that a
 * word means. Writing and reading mirror each other, so a member added to one side needs its
 * counterpart on the other; families add further parts through their save and load hooks. The
 * lookups for gateways return pointers into the home's vector, which hold only until that vector
 * changes.
 */
#include "tools/cloud/cloud_home.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <ranges>
#include <sstream>

#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"

namespace {

constexpr size_t NAME_MAX_SIZE = 64;

// Ties a JSON name to a text member. Writing and reading both walk the one table below, so a new
// row is enough to save another text of a gateway.
struct TEXT_FIELD_S {
    const char* name;
    std::string CLOUD_GATEWAY_S::*field;
};
constexpr TEXT_FIELD_S GATEWAY_FIELDS[] = {
    {"authKey", &CLOUD_GATEWAY_S::auth_key},   {"pid", &CLOUD_GATEWAY_S::pid},
    {"token", &CLOUD_GATEWAY_S::token},        {"usedToken", &CLOUD_GATEWAY_S::used_token},
    {"devId", &CLOUD_GATEWAY_S::dev_id},       {"secKey", &CLOUD_GATEWAY_S::sec_key},
    {"localKey", &CLOUD_GATEWAY_S::local_key}, {"home", &CLOUD_GATEWAY_S::home},
};

void add_gateway(cJSON* gateways, const CLOUD_GATEWAY_S& gw) {
    // The uuid is the key of the object, not a member in it; read_gateway takes it from there.
    cJSON* item = cJSON_AddObjectToObject(gateways, gw.uuid.c_str());
    for (const auto& [name, field] : GATEWAY_FIELDS)
        cJSON_AddStringToObject(item, name, (gw.*field).c_str());
    // The presence of this member is also what marks a Wi-Fi device when reading, so it is written
    // even when the version is empty.
    if (gw.wifi) cJSON_AddStringToObject(item, "wifiCadVersion", gw.cad_version.c_str());
    cJSON_AddBoolToObject(item, "panel", gw.panel);
    cJSON_AddBoolToObject(item, "bound", gw.bound);
    cJSON_AddBoolToObject(item, "resetFactory", gw.reset_factory);
    cJSON_AddNumberToObject(item, "capability", gw.capability);
}

void add_device(cJSON* devices, const std::string& id, const CLOUD_DEVICE_S& device) {
    cJSON* item = cJSON_AddObjectToObject(devices, id.c_str());
    cJSON_AddStringToObject(item, "gw", device.gw.c_str());
    cJSON_AddStringToObject(item, "name", device.name.c_str());
    cJSON_AddStringToObject(item, "firstName", device.first_name.c_str());
    cJSON_AddStringToObject(item, "pid", device.pid.c_str());
    cJSON_AddStringToObject(item, "schemaId", device.schema_id.c_str());
    cJSON_AddNumberToObject(item, "type", device.type);
    cJSON_AddBoolToObject(item, "online", device.online);
    cJSON_AddStringToObject(item, "mcuVersion", device.mcu_version.c_str());
    cJSON_AddStringToObject(item, "zigbeeVersion", device.zigbee_version.c_str());
    cJSON* dps = cJSON_AddObjectToObject(item, "dps");
    // The values are JSON text and go in as JSON, not as strings; one that cannot be parsed is
    // saved as null.
    for (const auto& [dp, value] : device.dps) json_add(dps, std::to_string(dp).c_str(), value);
}

CLOUD_GATEWAY_S read_gateway(const cJSON* item) {
    CLOUD_GATEWAY_S gw;
    gw.uuid = item->string;
    for (const auto& [name, field] : GATEWAY_FIELDS) gw.*field = json_string(item, name);
    gw.wifi = cJSON_HasObjectItem(item, "wifiCadVersion");
    // Others keep the default version of the struct, as the file says nothing about theirs.
    if (gw.wifi) gw.cad_version = json_string(item, "wifiCadVersion");
    gw.panel = cJSON_IsTrue(cJSON_GetObjectItem(item, "panel"));
    gw.bound = cJSON_IsTrue(cJSON_GetObjectItem(item, "bound"));
    gw.reset_factory = cJSON_IsTrue(cJSON_GetObjectItem(item, "resetFactory"));
    gw.capability = json_int(item, "capability");
    return gw;
}

CLOUD_DEVICE_S read_device(const cJSON* item) {
    CLOUD_DEVICE_S device;
    device.gw = json_string(item, "gw");
    device.name = json_string(item, "name");
    device.first_name = json_string(item, "firstName");
    device.pid = json_string(item, "pid");
    device.schema_id = json_string(item, "schemaId");
    device.type = json_int(item, "type");
    // A missing "online" counts as true, unlike the flags of a gateway, which are false when
    // missing.
    device.online = !cJSON_IsFalse(cJSON_GetObjectItem(item, "online"));
    device.mcu_version = json_string(item, "mcuVersion");
    device.zigbee_version = json_string(item, "zigbeeVersion");
    const cJSON* dp = nullptr;
    // The keys are DP numbers as text, so "101" becomes 101. Without "dps" the loop does not run.
    cJSON_ArrayForEach(dp, cJSON_GetObjectItem(item, "dps"))
        device.dps[atoi(dp->string)] = json_text(dp);
    return device;
}

bool is_kind(std::string_view name) {
    return name == "gw" || name == "panel";
}

}  // namespace

// Refusing a leading dot and every slash keeps "..", hidden files and paths out: "gw-1" passes,
// "../x" does not. The unsigned char matters, since isalnum is undefined for negative values.
bool cloud_is_name(std::string_view name) {
    return !name.empty() && name.size() <= NAME_MAX_SIZE && name[0] != '.' &&
           std::ranges::all_of(name, [](unsigned char c) {
               return isalnum(c) || c == '.' || c == '-' || c == '_';
           });
}

std::string cloud_read_file(const std::string& path) {
    std::ostringstream text;
    // If the file can't be opened, nothing is inserted and only the fail bit of `text` is set, so
    // the result is empty.
    text << std::ifstream(path, std::ios::binary).rdbuf();  // nothing of a folder
    return text.str();
}

// The proof is computed from the key file in the directory, so whoever compares it must read the
// same file.
std::string cloud_admin_proof(const std::string& dir) {
    return cloud_hex(cloud_key(cloud_read_file(dir + "/api-key.pem"), "admin"));
}

JSON_PTR json_parse_whole(std::string_view text) {
    // The copy is needed because cJSON wants a terminated text here, which a string_view need not
    // be.
    return JSON_PTR(cJSON_ParseWithOpts(std::string(text).c_str(), nullptr, true));
}

void json_add(cJSON* object, const char* member, std::string_view text) {
    cJSON* item = cJSON_ParseWithLength(text.data(), text.size());
    cJSON_AddItemToObject(object, member, item ? item : cJSON_CreateNull());
}

std::string cloud_home_text(const CLOUD_HOME_S& home) {
    const JSON_PTR root(cJSON_CreateObject());
    cJSON_AddNumberToObject(root.get(), "serial", home.serial);
    cJSON_AddStringToObject(root.get(), "listen", home.listen.c_str());
    cJSON_AddNumberToObject(root.get(), "apiPort", home.api_port);
    cJSON_AddNumberToObject(root.get(), "mqttPort", home.mqtt_port);
    cJSON* gateways = cJSON_AddObjectToObject(root.get(), "gateways");
    for (const auto& gw : home.gateways) add_gateway(gateways, gw);
    cJSON* devices = cJSON_AddObjectToObject(root.get(), "devices");
    for (const auto& [id, device] : home.devices) add_device(devices, id, device);
    // Runs after the gateways and devices are written; a family without a save hook is skipped.
    for (const CLOUD_FAMILY_S* family : cloud_families())
        if (family->save) family->save(home, root.get());
    return json_text(root);
}

// Reads into a fresh home and moves it over at the end, so on -1 the caller's home is unchanged.
// On success it is replaced entirely, and whatever the text lacks does not survive from before.
int cloud_home_parse(const std::string& text, CLOUD_HOME_S& home) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!cJSON_IsObject(root.get())) return -1;

    CLOUD_HOME_S read;
    read.serial = static_cast<uint32_t>(json_number(root.get(), "serial"));
    read.listen = json_string(root.get(), "listen");
    read.api_port = static_cast<uint16_t>(json_number(root.get(), "apiPort"));
    read.mqtt_port = static_cast<uint16_t>(json_number(root.get(), "mqttPort"));
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(root.get(), "gateways"))
        read.gateways.push_back(read_gateway(item));
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(root.get(), "devices"))
        read.devices[item->string] = read_device(item);
    // The hooks come last, so they find the gateways and devices already read.
    for (const CLOUD_FAMILY_S* family : cloud_families())
        if (family->load) family->load(root.get(), read);
    home = std::move(read);
    return 0;
}

CLOUD_GATEWAY_S* cloud_find_uuid(CLOUD_HOME_S& home, std::string_view uuid) {
    const auto it = std::ranges::find(home.gateways, uuid, &CLOUD_GATEWAY_S::uuid);
    return it == home.gateways.end() ? nullptr : &*it;
}

CLOUD_GATEWAY_S* cloud_find_gateway(CLOUD_HOME_S& home, std::string_view dev_id) {
    const auto it = std::ranges::find(home.gateways, dev_id, &CLOUD_GATEWAY_S::dev_id);
    // A gateway that has no id yet has an empty one, so without this check an empty `dev_id` would
    // find the first of those.
    return it == home.gateways.end() || dev_id.empty() ? nullptr : &*it;
}

// This and cloud_find_device call each other. "gw" and "panel" are settled here and all other
// words are looked up there, which is what keeps the two from calling each other endlessly.
const CLOUD_GATEWAY_S* cloud_find_named(const CLOUD_HOME_S& home, std::string_view name) {
    const std::string id = is_kind(name) ? "" : cloud_find_device(home, name);
    // Backwards, so that the last one added wins. A Wi-Fi device is not found as "gw" or "panel",
    // only by its uuid or its device id.
    for (const CLOUD_GATEWAY_S& gw : home.gateways | std::views::reverse)
        if ((!gw.wifi && name == (gw.panel ? "panel" : "gw")) || name == gw.uuid ||
            (!id.empty() && id == gw.dev_id))
            return &gw;
    return nullptr;
}

// A whole id comes before everything else, then the name, the first name and the start of an id.
// For "gw" and "panel" the result is also empty while that gateway has no id yet.
std::string cloud_find_device(const CLOUD_HOME_S& home, std::string_view name) {
    if (is_kind(name)) {
        const CLOUD_GATEWAY_S* last = cloud_find_named(home, name);
        return last ? last->dev_id : "";
    }
    if (name.empty()) return {};
    if (home.devices.contains(name)) return std::string(name);
    std::vector<std::string> named, named_first, begun;
    for (const auto& [id, device] : home.devices) {
        if (device.name == name) named.push_back(id);
        if (device.first_name == name) named_first.push_back(id);
        if (id.starts_with(name)) begun.push_back(id);
    }
    // The first list with an entry decides alone. Two devices named "lamp" give nothing, even if
    // just one id starts with "lamp"; with the ids "bf12" and "bf34", "bf" gives nothing and "bf1"
    // the first.
    for (const auto& found : {named, named_first, begun})
        if (!found.empty()) return found.size() == 1 ? found[0] : "";
    return {};
}

// The gateway's entry stays in the list with its id and keys; only its flags are cleared. The
// devices are matched by that id, so it must still be set when this is called.
void cloud_unbind(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw) {
    gw.bound = false;
    gw.reset_factory = false;
    std::erase_if(home.devices, [&](const auto& item) { return item.second.gw == gw.dev_id; });
}
