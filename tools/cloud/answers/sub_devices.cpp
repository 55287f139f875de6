// The devices behind a gateway: joining, leaving, the list, who is online.
#include <algorithm>
#include <sstream>

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_screens.h"

namespace {

constexpr int ONLINE_REPORT = 25;

// A device that has only reported values has no product, and was never bound. A remote is the
// cloud's own, and no node of its gateway.
bool is_bound_to(const CLOUD_HOME_S& home, const CLOUD_GATEWAY_S& gw, const std::string& id,
                 const CLOUD_DEVICE_S& device) {
    return device.gw == gw.dev_id && id != gw.dev_id && !device.pid.empty() &&
           !home.remotes.contains(id);
}

CLOUD_DEVICE_S* find(CLOUD_HOME_S& home, const CLOUD_GATEWAY_S& gw, const std::string& id) {
    const auto it = home.devices.find(id);
    return it != home.devices.end() && is_bound_to(home, gw, id, it->second) ? &it->second
                                                                             : nullptr;
}

// "lamp", "lamp-2", ...
std::string free_name(const CLOUD_HOME_S& home, const std::string& pid) {
    for (int n = 1;; ++n) {
        const std::string name = n == 1 ? pid : pid + '-' + std::to_string(n);
        const auto has_it = [&](const auto& item) { return item.second.name == name; };
        if (std::ranges::none_of(home.devices, has_it)) return name;
    }
}

// What the bind and the details both tell.
JSON_PTR describe(const CLOUD_HOME_S& home, const std::string& id, const CLOUD_DEVICE_S& device) {
    JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "devId", cloud_screen_id(home, id).c_str());
    cJSON_AddStringToObject(json.get(), "schemaId", device.schema_id.c_str());
    return json;
}

CLOUD_ANSWER_S on_bind(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string id = json_string(call.body, "nodeId");
    const std::string pid = json_string(call.body, "productKey");
    if (id.empty() || pid.empty() || cloud_find_gateway(home, id))
        return cloud_failure("PARAM_INVALID");

    CLOUD_DEVICE_S& device = home.devices[id];
    if (device.pid != pid)
        device = {
            .gw = {}, .name = free_name(home, pid), .pid = pid, .schema_id = cloud_schema_id(pid)};
    device.gw = gw.dev_id;
    device.type = json_int(call.body, "type");
    device.online = true;
    const JSON_PTR json = describe(home, id, device);
    cJSON_AddStringToObject(json.get(), "schema", cloud_schema(call.dir, pid).c_str());
    return cloud_result(json);
}

CLOUD_ANSWER_S on_unbind(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string id = json_string(call.body, "nodeId");
    if (find(home, gw, id)) home.devices.erase(id);
    return cloud_says_nothing(home, gw, call);
}

CLOUD_ANSWER_S on_list(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    std::vector<std::string> ids;
    const JSON_PTR typed(cJSON_CreateArray());
    for (const auto& [id, device] : home.devices) {
        if (!is_bound_to(home, gw, id, device)) continue;
        ids.push_back(id);
        cJSON* entry = cJSON_CreateObject();
        cJSON_AddItemToArray(typed.get(), entry);
        cJSON_AddStringToObject(entry, "node", id.c_str());
        cJSON_AddNumberToObject(entry, "type", device.type);
    }
    if (call.version == "3.0") return cloud_result(typed);
    return {R"({"nodes":)" + json_text(json_array_of(ids)) + '}', ""};
}

// Each mesh device is a lamp.
void add_radio_details(cJSON* entry, const std::string& id, int type) {
    constexpr int MATTER_MANAGER = 1;
    if (type == CLOUD_MATTER_DEVICE) {
        cJSON_AddNumberToObject(entry, "attribute", MATTER_MANAGER);
        cJSON_AddNumberToObject(entry, "ability", 0);
    } else if (type == CLOUD_MESH_DEVICE) {
        cJSON_AddNumberToObject(entry, "ability", CLOUD_CAPABILITY_MESH);
        cJSON_AddStringToObject(entry, "meshCategory", "1310");
        cJSON_AddStringToObject(entry, "deviceKey", cloud_mesh_key(id).c_str());
    }
}

CLOUD_ANSWER_S details(CLOUD_HOME_S& home, const CLOUD_GATEWAY_S& gw, const cJSON* ids) {
    const JSON_PTR entries(cJSON_CreateArray());
    for (const std::string& id : json_strings(ids)) {
        const CLOUD_DEVICE_S* device = find(home, gw, id);
        if (!device) continue;
        JSON_PTR entry = describe(home, id, *device);
        cJSON_AddStringToObject(entry.get(), "nodeId", id.c_str());
        cJSON_AddStringToObject(entry.get(), "cid", id.c_str());
        cJSON_AddStringToObject(entry.get(), "pid", device->pid.c_str());
        add_radio_details(entry.get(), id, device->type);
        cJSON_AddItemToArray(entries.get(), entry.release());
    }
    return cloud_result(entries);
}

CLOUD_ANSWER_S on_details(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    return details(home, gw, json_parse_whole(json_string(call.body, "nodes")).get());
}

CLOUD_ANSWER_S on_matter_details(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw,
                                 const CLOUD_CALL_S& call) {
    return details(home, gw, cJSON_GetObjectItem(call.body, "nodeIds"));
}

CLOUD_ANSWER_S on_cloud_ids(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const JSON_PTR entries(cJSON_CreateObject());
    std::istringstream ids(json_string(call.body, "nodeId"));
    for (std::string id; std::getline(ids, id, ',');)
        if (const CLOUD_DEVICE_S* device = find(home, gw, id))
            cJSON_AddItemToObject(entries.get(), id.c_str(), describe(home, id, *device).release());
    return cloud_result(entries);
}

CLOUD_ANSWER_S on_firmware_check(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw,
                                 const CLOUD_CALL_S& call) {
    const auto offer = home.offers.extract(cloud_subject(gw, call));
    return {offer ? offer.mapped() : "null", ""};
}

void on_online(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const cJSON* data) {
    for (const bool online : {true, false})
        for (const auto& id :
             json_strings(cJSON_GetObjectItem(data, online ? "online" : "offline")))
            if (CLOUD_DEVICE_S* device = find(home, gw, id)) device->online = online;
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.sub.bind", on_bind},
    {"rori.device.ble.mesh.join", on_bind},
    {"rori.device.sub.info.fetch", on_cloud_ids},
    {"rori.device.sub.unbind", on_unbind},
    {"rori.device.sub.list", on_list},
    {"rori.device.sub.detail.batch.get", on_details},
    {"thing.matter.info.detail.get", on_matter_details},
    {"rori.device.sub.add.result", cloud_says_nothing},
    {"rori.device.meta.sub.save", cloud_says_nothing},
    {"rori.device.debug.log.v2", cloud_says_nothing},
    {"rori.device.cache.mark.publish", cloud_says_nothing},
    {"rori.device.cache.dp.publish", cloud_says_nothing},  // a result would mean failure
    {"rori.device.upgrade.silent.get", on_firmware_check},
    {"rori.device.upgrade.group.get", cloud_says_nothing},  // nobody upgrades groups here
    {"rori.device.upgrade.group.status.update", cloud_says_true},
    {"rori.device.upgrade.group.versions.update", cloud_says_true},
};

constexpr CLOUD_HEARS_S MESSAGES[] = {{ONLINE_REPORT, on_online}};

}  // namespace

const CLOUD_FAMILY_S CLOUD_SUB_DEVICES = {.apis = APIS, .messages = MESSAGES};
