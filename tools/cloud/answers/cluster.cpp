// Which gateways belong together, and their keys. One that has left its home, or
// was never here, is a stranger to all.
#include "tools/cloud/cloud_answers.h"

namespace {

// Tells a gateway which of the gateways it names share its home, and gives it their local keys.
// Both calls sort the ids first and begin their answer with the two lists from that. A report then
// adds a map of keys and records the asker as master of its home's cluster; a sync adds an entry
// for each gateway and records nothing. The list "own" holds pointers to gateway records, not
// copies, and serves only within one call.
struct SORTED_S {
    std::vector<const CLOUD_GATEWAY_S*> own;  // of the asker's home
    JSON_PTR answer;                          // with "success" and "fail"
};

// Keeps the order of the request, and an id named twice comes out twice. The asker gets no special
// treatment: it is among its own only if it names itself.
SORTED_S sort_out(CLOUD_HOME_S& home, const CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    SORTED_S sorted = {{}, JSON_PTR(cJSON_CreateObject())};
    cJSON* success = cJSON_AddArrayToObject(sorted.answer.get(), "success");
    cJSON* fail = cJSON_AddArrayToObject(sorted.answer.get(), "fail");
    for (const std::string& id : json_strings(cJSON_GetObjectItem(call.body, "devIds"))) {
        const CLOUD_GATEWAY_S* gw = cloud_find_gateway(home, id);
        // The null check has to come first, as an unknown id has no record. The same home isn't
        // enough: the gateway must be bound too.
        const bool is_own = gw && gw->bound && gw->home == asker.home;
        if (is_own) sorted.own.push_back(gw);
        cJSON_AddItemToArray(is_own ? success : fail, cJSON_CreateString(id.c_str()));
    }
    return sorted;
}

CLOUD_ANSWER_S on_report(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const SORTED_S sorted = sort_out(home, asker, call);
    cJSON* keys = cJSON_AddObjectToObject(sorted.answer.get(), "keyMap");
    // A new report replaces the cluster of this home, members included, so gateways that it
    // doesn't name drop out.
    CLOUD_CLUSTER_S& cluster = home.clusters[asker.home] = {.master = asker.dev_id};
    for (const CLOUD_GATEWAY_S* gw : sorted.own) {
        cJSON_AddStringToObject(keys, gw->dev_id.c_str(), gw->local_key.c_str());
        // Compares addresses, so cloud_find_gateway has to give the very record that came in as
        // the asker. The master's key goes into the map, but it isn't listed as its own member.
        if (gw != &asker) cluster.members.push_back(gw->dev_id);
    }
    return cloud_result(sorted.answer);
}

CLOUD_ANSWER_S on_sync(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const SORTED_S sorted = sort_out(home, asker, call);
    cJSON* nodes = cJSON_AddArrayToObject(sorted.answer.get(), "nodes");
    for (const CLOUD_GATEWAY_S* gw : sorted.own) {
        cJSON* node = cJSON_CreateObject();
        // Attached before it is filled, so the answer owns it from the start.
        cJSON_AddItemToArray(nodes, node);
        cJSON_AddStringToObject(node, "devId", gw->dev_id.c_str());
        cJSON_AddStringToObject(node, "cadVersion", gw->cad_version.c_str());
        cJSON_AddStringToObject(node, "localKey", gw->local_key.c_str());
        cJSON_AddStringToObject(node, "pv", "2.3");
    }
    return cloud_result(sorted.answer);
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* clusters = cJSON_AddObjectToObject(root, "clusters");
    for (const auto& [name, cluster] : home.clusters) {
        cJSON* item = cJSON_AddObjectToObject(clusters, name.c_str());
        cJSON_AddStringToObject(item, "master", cluster.master.c_str());
        // The tree takes the array over, hence the release; otherwise it would be freed twice.
        cJSON_AddItemToObject(item, "members", json_array_of(cluster.members).release());
    }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    const cJSON* clusters = cJSON_GetObjectItem(root, "clusters");
    // Each entry's name is the home's, read from item->string below. The entries of an array have
    // no name, and a null pointer can't become a key.
    if (!cJSON_IsObject(clusters)) return;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, clusters) {
        home.clusters[item->string] = {json_string(item, "master"),
                                       json_strings(cJSON_GetObjectItem(item, "members"))};
    }
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.lan.node.report", on_report},
    {"rori.device.lan.node.sync", on_sync},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_CLUSTER = {.apis = APIS, .save = save, .load = load};
