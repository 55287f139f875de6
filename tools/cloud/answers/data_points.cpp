// Schemas, and the values that the cloud has of each device.
#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"

namespace {

// Gives a gateway the stored values of its devices, and the schemas of products in the home. The
// values come from the device records, filtered by the asking gateway and by the ids it names, if
// any. A schema is looked up through a device that has the asked schema id, and read by that
// device's pid. When there is none, on_schema fails, while on_newest leaves the answer to
// cloud_says_nothing.
CLOUD_ANSWER_S on_shadow(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string asked = json_string(call.body, "nodeIds");
    const JSON_PTR json(cJSON_CreateArray());
    for (const auto& [id, device] : home.devices) {
        if (device.gw != gw.dev_id) continue;
        // The commas around both sides make only whole ids match: in ",lamp10,plug," there is no
        // ",lamp1,", though "lamp1" is part of the text. An empty request means all devices of the
        // gateway.
        if (!asked.empty() && (',' + asked + ',').find(',' + id + ',') == std::string::npos)
            continue;
        cJSON* node = cJSON_CreateObject();
        cJSON_AddItemToArray(json.get(), node);
        cJSON_AddStringToObject(node, "nodeId", id.c_str());
        cJSON* properties = cJSON_AddArrayToObject(node, "property");
        for (const auto& [dp, value] : device.dps) {
            cJSON* property = cJSON_CreateObject();
            cJSON_AddItemToArray(properties, property);
            cJSON_AddNumberToObject(property, "dpId", dp);
            json_add(property, "value", value);
        }
    }
    return cloud_result(json);
}

// The schema that the request names; empty when no device of the home has it.
std::string asked_schema(const CLOUD_HOME_S& home, const CLOUD_CALL_S& call) {
    const std::string schema_id = json_string(call.body, "schemaId");
    // A request without an id matches nothing, not even a device whose own schema id is empty. If
    // several devices have the id, the first in the order of the map decides which pid is used.
    for (const auto& [id, device] : home.devices)
        if (!schema_id.empty() && device.schema_id == schema_id)
            return cloud_schema(call.dir, device.pid);
    return {};
}

CLOUD_ANSWER_S on_schema(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    // The schema goes out as a quoted string, not as nested JSON.
    const std::string schema = asked_schema(home, call);
    return schema.empty() ? cloud_failure("SCHEMA_NOT_EXIST")
                          : CLOUD_ANSWER_S{json_quoted(schema), ""};
}

CLOUD_ANSWER_S on_newest(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string schema = asked_schema(home, call);
    if (schema.empty()) return cloud_says_nothing(home, gw, call);
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "schemaId", json_string(call.body, "schemaId").c_str());
    // The first 8 hex digits, or 4 bytes, of the hash of the text. So the version follows the
    // content, and nobody has to count it up when a schema is edited.
    const std::string version = cloud_hex(cloud_sha256(schema)).substr(0, 8);
    cJSON_AddStringToObject(json.get(), "version", version.c_str());
    cJSON_AddStringToObject(json.get(), "schema", schema.c_str());
    return cloud_result(json);
}

constexpr CLOUD_API_S APIS[] = {
    {"thing.shadow.properties.get", on_shadow},
    {"rori.device.schema.get", on_schema},
    {"rori.device.schema.newest.get", on_newest},
    {"rori.device.schema.version.update", cloud_says_true},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_DATA_POINTS = {.apis = APIS};
