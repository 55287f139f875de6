// What a gateway asks about its Bluetooth mesh, and of its Matter devices.
#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"

namespace {

// Makes the keys of a gateway's mesh, and answers which groups a node is in and which nodes are
// the gateway's. The keys aren't stored but hashed from its local key, so they stay the same until
// an activation gives it a new one. The other two calls only read the home's devices.
CLOUD_ANSWER_S on_create(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    return {R"({"netKey":")" + cloud_mesh_key("net " + gw.local_key) + R"(","appKey":")" +
                cloud_mesh_key("app " + gw.local_key) + R"(","nodeId":"6000"})",
            ""};
}

CLOUD_ANSWER_S on_groups(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const auto device = home.devices.find(json_string(call.body, "nodeId"));
    if (device == home.devices.end()) return cloud_failure("PARAM_INVALID");
    // The round brackets matter: with braces this would be a vector of two iterators instead of
    // the ids between them.
    const std::vector ids(device->second.groups.begin(), device->second.groups.end());
    return {R"({"localIds":)" + json_text(json_array_of(ids)) + '}', ""};
}

CLOUD_ANSWER_S on_relation(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    std::vector<std::string> confirmed;
    const cJSON* node = nullptr;
    cJSON_ArrayForEach(node, cJSON_GetObjectItem(call.body, "nodes")) {
        const auto device = home.devices.find(json_string(node, "nodeId"));
        // Unknown nodes and those of other gateways are left out without a failure, so the asker
        // has to compare the lists.
        if (device != home.devices.end() && device->second.gw == gw.dev_id)
            confirmed.push_back(device->first);
    }
    return {R"({"success":)" + json_text(json_array_of(confirmed)) + '}', ""};
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.sig.mesh.create", on_create},
    {"rori.device.sub.local.group.relation.get", on_groups},
    {"thing.device.relation.update.for.matter", on_relation},
};

}  // namespace

std::string cloud_mesh_key(const std::string& seed) {
    // 32 hex digits are the first 16 bytes of the hash, the length of an AES-128 key. The words
    // "net" and "app" in the seeds keep the two keys of one gateway apart.
    return cloud_hex(cloud_sha256(seed)).substr(0, 32);
}

const CLOUD_FAMILY_S CLOUD_MESH = {.apis = APIS};
