// Which data points follow each other. This cloud keeps that and never mirrors by itself.
#include <set>

#include "tools/cloud/cloud_answers.h"

namespace {

// Keeps pairs of data points, one of which follows the other, and lists them to the gateway that
// has the source device. A question gets either the ids of all sources or one rule for a single
// source. cloud_mirror_rule makes that rule from the flat pairs, and is open to other files too.
// The pairs are saved flat, with the two devices next to the fields that a rule also has.
constexpr int SEARCH_SOURCES = 0;

CLOUD_ANSWER_S on_list(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string asked = json_string(call.body, "devIds");
    std::set<std::string> sources;
    std::vector<CLOUD_MIRROR_S> of_asked;
    for (const CLOUD_MIRROR_S& pair : home.mirrors) {
        const auto source = home.devices.find(pair.from);
        if (source == home.devices.end() || source->second.gw != gw.dev_id) continue;
        // A target is a group, known by its prefix, or a device that has to be in the home still.
        // A pair whose target is gone stays stored and is only left out here.
        if (!pair.to.starts_with(CLOUD_MIRROR_GROUP) && !home.devices.contains(pair.to)) continue;
        sources.insert(pair.from);
        if (pair.from == asked) of_asked.push_back(pair);
    }
    if (json_int(call.body, "searchType") == SEARCH_SOURCES) {
        // The set has dropped repeats, so a source with three pairs is named once.
        const std::vector ids(sources.begin(), sources.end());
        return {R"({"devIds":)" + json_text(json_array_of(ids)) + '}', ""};
    }
    if (of_asked.empty()) return {R"({"configs":[]})", ""};
    const JSON_PTR rule = cloud_mirror_rule(of_asked);
    // The rule itself doesn't say whose it is. One id is enough, as of_asked holds pairs of this
    // source only.
    cJSON_AddStringToObject(rule.get(), "fromDevId", asked.c_str());
    return {R"({"configs":[)" + json_text(rule) + "]}", ""};
}

// Used for rules and for the saved state, so a field renamed here changes both, and load() has to
// follow.
cJSON* add_pair(cJSON* array, const CLOUD_MIRROR_S& pair) {
    cJSON* entry = cJSON_CreateObject();
    cJSON_AddItemToArray(array, entry);
    cJSON_AddNumberToObject(entry, "from", pair.from_dp);
    cJSON_AddNumberToObject(entry, "to", pair.to_dp);
    cJSON_AddNumberToObject(entry, "type", pair.way);
    return entry;
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* mirrors = cJSON_AddArrayToObject(root, "mirrors");
    for (const CLOUD_MIRROR_S& pair : home.mirrors) {
        cJSON* entry = add_pair(mirrors, pair);
        cJSON_AddStringToObject(entry, "source", pair.from.c_str());
        cJSON_AddStringToObject(entry, "target", pair.to.c_str());
    }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    const cJSON* entry = nullptr;
    // Keeps the order of the pairs, which sets the positions in a rule.
    cJSON_ArrayForEach(entry, cJSON_GetObjectItem(root, "mirrors"))
        home.mirrors.push_back({json_string(entry, "source"), json_int(entry, "from"),
                                json_string(entry, "target"), json_int(entry, "to"),
                                CLOUD_MIRROR_WAY_E(json_int(entry, "type"))});
}

constexpr CLOUD_API_S APIS[] = {{"thing.device.dp.trans.mapping.list", on_list}};

}  // namespace

// Targets refer to the mappings by position. Two pairs to a lamp and then one to a plug give three
// entries in "dpMapping", the lamp and the plug in "toResId", and [0,1] for the lamp and [2] for
// the plug in "devMapping".
JSON_PTR cloud_mirror_rule(std::span<const CLOUD_MIRROR_S> pairs) {
    JSON_PTR rule(cJSON_CreateObject());
    cJSON* targets = cJSON_AddArrayToObject(rule.get(), "toResId");
    cJSON* dps = cJSON_AddArrayToObject(rule.get(), "dpMapping");
    cJSON* uses = cJSON_AddObjectToObject(rule.get(), "devMapping");
    for (const CLOUD_MIRROR_S& pair : pairs) {
        cJSON* places = cJSON_GetObjectItem(uses, pair.to.c_str());
        // First pair for this target: only now is it added to "toResId", so it appears there once.
        if (!places) {
            places = cJSON_AddArrayToObject(uses, pair.to.c_str());
            cJSON_AddItemToArray(targets, cJSON_CreateString(pair.to.c_str()));
        }
        // The size before the pair is added is the position it will get. After add_pair each
        // number would be one too high.
        cJSON_AddItemToArray(places, cJSON_CreateNumber(cJSON_GetArraySize(dps)));
        add_pair(dps, pair);
    }
    return rule;
}

const CLOUD_FAMILY_S CLOUD_MIRROR = {.apis = APIS, .save = save, .load = load};
