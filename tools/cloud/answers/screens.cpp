// What wall panels ask of their home: its devices and rooms, and what is shown or hidden.
#include <algorithm>
#include <ranges>

#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_screens.h"

namespace {

constexpr int RESOURCE_DEVICE = 0;

void add_text(cJSON* object, const char* member, const std::string& text) {
    cJSON_AddStringToObject(object, member, text.c_str());
}

JSON_PTR describe(const CLOUD_HOME_S& home, const CLOUD_SHOWN_S& shown, const CLOUD_CALL_S& call) {
    const CLOUD_DEVICE_S& device = *shown.device;
    JSON_PTR json(cJSON_CreateObject());
    add_text(json.get(), "devId", shown.id);
    add_text(json.get(), "name", device.name);
    add_text(json.get(), "productId", device.pid);
    add_text(json.get(), "iconUrl", cloud_icon_url(call, device.pid));
    if (shown.is_sub()) {
        add_text(cJSON_AddObjectToObject(json.get(), "deviceTopo"), "nodeId", shown.node);
    } else {
        add_text(json.get(), "localKey", shown.gw->local_key);
        add_text(json.get(), "gatewayVerCAD", shown.gw->cad_version);
    }
    const auto gateway = home.devices.find(device.gw);
    cJSON_AddBoolToObject(json.get(), "cloudOnline",
                          device.online && gateway != home.devices.end() && gateway->second.online);

    cJSON* communication = cJSON_AddObjectToObject(json.get(), "communication");
    add_text(communication, "communicationNode", device.gw);
    json_add(communication, "communicationModes",
             shown.is_sub() ? "[]" : R"([{"type":1,"pv":"2.3"}])");

    cJSON* info = cJSON_AddObjectToObject(json.get(), "dataPointInfo");
    cJSON* dps = cJSON_AddObjectToObject(info, "dps");
    for (const auto& [dp, value] : device.dps) json_add(dps, std::to_string(dp).c_str(), value);
    cJSON* names = cJSON_AddObjectToObject(info, "dpName");
    for (const auto& [dp, name] : device.dp_names)
        add_text(names, std::to_string(dp).c_str(), name);
    return json;
}

JSON_PTR describe_all(const CLOUD_HOME_S& home, const CLOUD_GATEWAY_S& asker,
                      const CLOUD_CALL_S& call, const auto& is_wanted) {
    JSON_PTR list(cJSON_CreateArray());
    for (const CLOUD_SHOWN_S& shown : cloud_shown(home, asker.home))
        if (is_wanted(shown))
            cJSON_AddItemToArray(list.get(), describe(home, shown, call).release());
    return list;
}

CLOUD_ANSWER_S on_devices(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    return cloud_result(describe_all(home, asker, call, [](const CLOUD_SHOWN_S&) { return true; }));
}

CLOUD_ANSWER_S on_sub_devices(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker,
                              const CLOUD_CALL_S& call) {
    const std::string gw = json_string(call.body, "gwId");
    return cloud_result(describe_all(home, asker, call, [&](const CLOUD_SHOWN_S& shown) {
        return shown.is_sub() && shown.device->gw == gw;
    }));
}

CLOUD_ANSWER_S on_device(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    for (const CLOUD_SHOWN_S& shown : cloud_shown(home, asker.home))
        if (shown.id == json_string(call.body, "devId"))
            return cloud_result(describe(home, shown, call));
    return cloud_failure("DEVICE_NOT_EXIST");
}

template <bool HIDDEN>
CLOUD_ANSWER_S on_display(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S&) {
    const JSON_PTR list(cJSON_CreateArray());
    const std::vector<CLOUD_SHOWN_S> all = cloud_shown(home, asker.home);
    for (const CLOUD_SHOWN_S& shown : all | std::views::reverse) {
        const bool is_gateway = !shown.is_sub() && !shown.gw->wifi;
        if (is_gateway || shown.device->hidden != HIDDEN) continue;
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(list.get(), item);
        cJSON_AddNumberToObject(item, "resourceType", RESOURCE_DEVICE);
        add_text(cJSON_AddObjectToObject(item, "deviceDisplayShowDetail"), "devId", shown.id);
        if (const auto remote = home.remotes.find(shown.node); remote != home.remotes.end())
            add_text(item, "irCategoryName", remote->second.category);
    }
    return cloud_result(list);
}

template <bool HIDDEN>
CLOUD_ANSWER_S on_resource(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const auto ids = json_strings(cJSON_GetObjectItem(call.body, "resourceIds"));
    if (json_int(call.body, "resourceType", -1) == RESOURCE_DEVICE)
        for (const CLOUD_SHOWN_S& shown : cloud_shown(home, asker.home))
            if (std::ranges::count(ids, shown.id)) home.devices[shown.node].hidden = HIDDEN;
    if (json_int(call.body, "resourceType") == CLOUD_RESOURCE_SCENE)
        for (const auto& [id, rule] : cloud_scenes(home, asker.home))
            if (std::ranges::count(ids, id)) home.rules[id].hidden = HIDDEN;
    return cloud_says_true(home, asker, call);
}

// Neighbours have none.
CLOUD_ANSWER_S on_rooms(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S&) {
    const JSON_PTR list(cJSON_CreateArray());
    if (!asker.home.empty()) return cloud_result(list);
    for (const auto& [id, room] : home.rooms) {
        std::vector<std::string> ids;
        for (const std::string& node : room.devices) ids.push_back(cloud_screen_id(home, node));
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(list.get(), item);
        cJSON_AddNumberToObject(item, "id", id);
        add_text(item, "name", room.name);
        cJSON_AddItemToObject(item, "devIds", json_array_of(ids).release());
        cJSON_AddItemToObject(item, "groupIds", json_array_of(room.groups).release());
    }
    return cloud_result(list);
}

CLOUD_ANSWER_S on_ability(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    home.ability_reports[asker.dev_id]++;
    return cloud_says_true(home, asker, call);
}

CLOUD_ANSWER_S on_meshes(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {"[]", ""};
}

CLOUD_ANSWER_S on_mesh(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return cloud_failure("PARAM_INVALID");  // that list has none
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* shown = cJSON_AddObjectToObject(root, "shown");
    for (const auto& [node, device] : home.devices) {
        cJSON* item = cJSON_AddObjectToObject(shown, node.c_str());
        cJSON_AddNumberToObject(item, "joined", device.joined);
        cJSON_AddBoolToObject(item, "hidden", device.hidden);
        cJSON* names = cJSON_AddObjectToObject(item, "dpNames");
        for (const auto& [dp, name] : device.dp_names)
            add_text(names, std::to_string(dp).c_str(), name);
    }
    cJSON* rooms = cJSON_AddObjectToObject(root, "rooms");
    for (const auto& [id, room] : home.rooms) {
        cJSON* item = cJSON_AddObjectToObject(rooms, std::to_string(id).c_str());
        add_text(item, "name", room.name);
        cJSON_AddItemToObject(item, "devices", json_array_of(room.devices).release());
        cJSON_AddItemToObject(item, "groups", json_array_of(room.groups).release());
    }
}

const cJSON* first_member(const cJSON* parent, const char* object) {
    const cJSON* found = cJSON_GetObjectItem(parent, object);
    return cJSON_IsObject(found) ? found->child : nullptr;
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    for (const cJSON* item = first_member(root, "shown"); item; item = item->next) {
        if (!home.devices.contains(item->string)) continue;
        CLOUD_DEVICE_S& device = home.devices[item->string];
        device.joined = json_int(item, "joined");
        device.hidden = cJSON_IsTrue(cJSON_GetObjectItem(item, "hidden"));
        for (const cJSON* name = first_member(item, "dpNames"); name; name = name->next)
            if (cJSON_IsString(name)) device.dp_names[atoi(name->string)] = name->valuestring;
    }
    for (const cJSON* item = first_member(root, "rooms"); item; item = item->next)
        home.rooms[atoi(item->string)] = {json_string(item, "name"),
                                          json_strings(cJSON_GetObjectItem(item, "devices")),
                                          json_strings(cJSON_GetObjectItem(item, "groups"))};
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.screen.home.device.all", on_devices},
    {"rori.device.screen.sub.devices.get", on_sub_devices},
    {"rori.device.screen.device.get", on_device},
    {"rori.device.screen.device.all", on_display<false>},
    {"rori.device.screen.device.hide.all", on_display<true>},
    {"rori.device.screen.hide.resource", on_resource<true>},
    {"rori.device.screen.restore.resource", on_resource<false>},
    {"rori.device.screen.room.device.all", on_rooms},
    {"rori.device.screen.device.ability.report", on_ability},
    {"rori.device.screen.linux.get.mesh.data.list", on_meshes},
    {"rori.device.screen.linux.get.mesh.data", on_mesh},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_SCREENS = {.apis = APIS, .save = save, .load = load};

std::vector<CLOUD_SHOWN_S> cloud_shown(const CLOUD_HOME_S& home, const std::string& name) {
    std::vector<CLOUD_SHOWN_S> all;
    for (const auto& [node, device] : home.devices) {
        const auto gw = std::ranges::find(home.gateways, device.gw, &CLOUD_GATEWAY_S::dev_id);
        if (!device.pid.empty() && gw != home.gateways.end() && gw->bound && gw->home == name)
            all.push_back({cloud_screen_id(home, node), node, &device, &*gw});
    }
    std::ranges::stable_sort(all, {}, [](const CLOUD_SHOWN_S& shown) {
        return shown.device->joined ? shown.device->joined : INT32_MAX;
    });
    return all;
}

std::string cloud_screen_id(const CLOUD_HOME_S& home, const std::string& node) {
    const auto found = home.devices.find(node);
    if (found == home.devices.end()) return "";
    return found->second.gw == node ? node : "vd" + cloud_hex(cloud_sha256(node)).substr(0, 18);
}

void cloud_screens_tidy(CLOUD_HOME_S& home) {
    for (const auto& [node, device] : home.devices)
        home.last_joined = std::max(home.last_joined, device.joined);
    for (auto& [node, device] : home.devices)
        if (device.joined == 0 && !device.pid.empty()) device.joined = ++home.last_joined;
    for (auto& [id, room] : home.rooms)
        std::erase_if(room.devices, [&](const auto& node) { return !home.devices.contains(node); });
}
