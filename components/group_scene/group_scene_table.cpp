/*
 * Finds, adds and deletes members in a list of group and scene entries that the caller owns, and
 * turns that list into JSON text and back. The list functions take no lock, so the caller must
 * guard the list, as group_scene_sto_change does. Those that change it return whether they did,
 * which is what that function's callback has to report. Adding, deleting and parsing leave no
 * entry without members behind. Apart from this, scene_tmp maps device ids to DP ids under a lock
 * of its own.
 */
#include "group_scene/group_scene_table.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "runtime/json_ptr.h"
#include "runtime/number_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_gw_base/needs.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

struct SCENE_TMP_S {
    std::mutex mtx;  // guards the map
    std::map<std::string, std::vector<uint8_t>> dpids;
};

// Never destroyed: threads may still use it while the process exits.
SCENE_TMP_S& scene_tmp() {
    static auto* st = new SCENE_TMP_S;
    return *st;
}

// False: it was there.
template <class T, class V>
bool add_once(std::vector<T>& values, const V& value) {
    if (std::ranges::find(values, value) != values.end()) return false;
    values.emplace_back(value);
    return true;
}

// Without a scene this is the group's first entry, whichever scene that has. Treat the pointer as
// good only until entries are added or erased.
auto* find_entry(auto& list, uint16_t group, std::optional<uint16_t> scene) {
    const auto it = std::ranges::find_if(list, [&](const GRP_SCE_ENTRY_S& entry) {
        return entry.group == group && (!scene || entry.scene == *scene);
    });
    return it == list.end() ? nullptr : &*it;
}

// Tested before the casts to smaller types, where too large a value would wrap: DP 300 would turn
// into 44 as a uint8_t.
bool is_number_upto(const cJSON* item, int max) {
    return cJSON_IsNumber(item) && item->valueint >= 0 && item->valueint <= max;
}

const cJSON* first_element(const cJSON* object, const char* member) {
    const cJSON* array = cJSON_GetObjectItem(object, member);
    return cJSON_IsArray(array) ? array->child : nullptr;
}

GRP_SCE_MEMBER_S read_member(const cJSON* json) {
    GRP_SCE_MEMBER_S member = {json_string(json, "dev"), {}};
    for (const cJSON* dpid = first_element(json, "dpid"); dpid; dpid = dpid->next)
        if (is_number_upto(dpid, UINT8_MAX)) add_once(member.dpids, uint8_t(dpid->valueint));
    return member;
}

std::optional<GRP_SCE_ENTRY_S> read_entry(const cJSON* json) {
    const cJSON* group = cJSON_GetObjectItem(json, "grp");
    const cJSON* scene = cJSON_GetObjectItem(json, "sce");
    if (!is_number_upto(group, UINT16_MAX) || !is_number_upto(scene, UINT16_MAX))
        return std::nullopt;
    GRP_SCE_ENTRY_S entry = {.group = uint16_t(group->valueint),
                             .scene = uint16_t(scene->valueint),
                             .flags = json_strings(cJSON_GetObjectItem(json, "flag"))};
    for (const cJSON* item = first_element(json, "dev_list"); item; item = item->next)
        if (GRP_SCE_MEMBER_S member = read_member(item); !member.dev_id.empty())
            entry.members.push_back(std::move(member));
    if (entry.members.empty()) return std::nullopt;
    return entry;
}

void print_entry(const GRP_SCE_ENTRY_S& entry, cJSON* json) {
    cJSON_AddNumberToObject(json, "grp", entry.group);
    cJSON_AddNumberToObject(json, "sce", entry.scene);
    cJSON* members = cJSON_AddArrayToObject(json, "dev_list");
    for (const GRP_SCE_MEMBER_S& member : entry.members) {
        cJSON* item = cJSON_CreateObject();
        // The array owns the item from here on, so freeing the root in grp_sce_list_print frees it
        // too.
        cJSON_AddItemToArray(members, item);
        cJSON_AddStringToObject(item, "dev", member.dev_id.c_str());
        cJSON* dpids = cJSON_AddArrayToObject(item, "dpid");
        for (const uint8_t dpid : member.dpids)
            cJSON_AddItemToArray(dpids, cJSON_CreateNumber(dpid));
    }
    if (!entry.flags.empty())
        cJSON_AddItemToObject(json, "flag", json_array_of(entry.flags).release());
}

}  // namespace

bool GRP_SCE_ENTRY_S::has(std::string_view dev_id) const {
    return std::ranges::find(members, dev_id, &GRP_SCE_MEMBER_S::dev_id) != members.end();
}

const GRP_SCE_ENTRY_S* grp_sce_list_find(const GRP_SCE_LIST& list, uint16_t group,
                                         std::optional<uint16_t> scene) {
    return find_entry(list, group, scene);
}

// False only if the member already has the DP in this entry. Adding device a with DP 1, then 2,
// then 1 again gives true, true, false and one member with {1, 2}.
bool grp_sce_list_add(GRP_SCE_LIST& list, uint16_t group, uint16_t scene, std::string_view dev_id,
                      uint8_t dpid) {
    GRP_SCE_ENTRY_S* entry = find_entry(list, group, scene);
    if (!entry) entry = &list.emplace_back(GRP_SCE_ENTRY_S{group, scene});
    const auto member = std::ranges::find(entry->members, dev_id, &GRP_SCE_MEMBER_S::dev_id);
    if (member != entry->members.end()) return add_once(member->dpids, dpid);
    entry->members.push_back({std::string(dev_id), {dpid}});
    return true;
}

// The flag goes to the group's first entry alone, whatever its scene. False if the group has no
// entry or that entry has the flag already.
bool grp_sce_list_add_flag(GRP_SCE_LIST& list, uint16_t group, std::string_view flag) {
    GRP_SCE_ENTRY_S* entry = find_entry(list, group, {});
    return entry && add_once(entry->flags, flag);
}

// Without a group the device leaves all groups. `emptied` gets the group once for each erased
// entry, so it can repeat, and the group may still have other entries. If a device is the only
// member of scenes 1 and 2 of group 5, `emptied` receives 5 and 5.
bool grp_sce_list_del_dev(GRP_SCE_LIST& list, std::optional<uint16_t> group,
                          std::string_view dev_id, std::vector<uint16_t>& emptied) {
    bool changed = false;
    for (auto entry = list.begin(); entry != list.end();) {
        if (!group || entry->group == *group)
            changed |= std::erase_if(entry->members, [&](auto& m) { return m.dev_id == dev_id; });
        if (!entry->members.empty()) {
            ++entry;
            continue;
        }
        // Moved out first, because its flags are needed after the erase. Handing them on alters
        // another entry but not the list's length, so the iterator from erase stays good.
        const GRP_SCE_ENTRY_S gone = std::move(*entry);
        entry = list.erase(entry);
        emptied.push_back(gone.group);
        // The members of its other entries have joined by these flags.
        for (const std::string& flag : gone.flags) grp_sce_list_add_flag(list, gone.group, flag);
    }
    return changed;
}

bool grp_sce_list_del_grp(GRP_SCE_LIST& list, uint16_t group) {
    return std::erase_if(list, [&](const auto& entry) { return entry.group == group; }) != 0;
}

std::string grp_sce_list_print(const GRP_SCE_LIST& list) {
    const JSON_PTR array(cJSON_CreateArray());
    for (const GRP_SCE_ENTRY_S& entry : list) {
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(array.get(), item);
        print_entry(entry, item);
    }
    return json_text(array);
}

// None means that the text is no JSON array, and the loader then turns to the other file. A single
// bad entry is only logged and dropped, and the rest counts.
std::optional<GRP_SCE_LIST> grp_sce_list_parse(const std::string& text) {
    const JSON_PTR array(cJSON_Parse(text.c_str()));
    if (!cJSON_IsArray(array.get())) return std::nullopt;
    GRP_SCE_LIST list;
    for (const cJSON* item = array->child; item; item = item->next) {
        if (std::optional<GRP_SCE_ENTRY_S> entry = read_entry(item))
            list.push_back(std::move(*entry));
        else
            PR_ERR("ty_cJSON_GetObjectItem error,str:%s", json_text(item).c_str());
    }
    return list;
}

std::optional<uint16_t> grp_sce_id_parse(std::string_view text, int base) {
    if (const auto id = number_of_text<uint16_t>(text, base)) return id;
    PR_ERR("invalid group or scene id:%s", uni_printable(text).c_str());
    return std::nullopt;
}

// The base depends on the device: "10" is group 16 for a DEV_TYPE_BT device and group 10 for
// others. An empty or unknown device id means decimal.
std::optional<uint16_t> grp_sce_group_parse(std::string_view text, std::string_view dev_id) {
    const DEV_IF_PTR dev = dev_id.empty() ? nullptr : rori_iot_get_dev_if(dev_id);
    return grp_sce_id_parse(text, dev && dev->tp == DEV_TYPE_BT ? 16 : 10);
}

void scene_tmp_add(std::string_view dev_id, uint8_t dpid) {
    SCENE_TMP_S& st = scene_tmp();
    const std::lock_guard lock(st.mtx);
    add_once(st.dpids[std::string(dev_id)], dpid);
}

std::vector<uint8_t> scene_tmp_take(std::string_view dev_id) {
    SCENE_TMP_S& st = scene_tmp();
    const std::lock_guard lock(st.mtx);
    // Extracting reads and removes under one lock, so no DP is handed out twice; a second take
    // without an add in between gives an empty list.
    const auto node = st.dpids.extract(std::string(dev_id));
    return node ? std::move(node.mapped()) : std::vector<uint8_t>();
}

void scene_tmp_clear() {
    SCENE_TMP_S& st = scene_tmp();
    const std::lock_guard lock(st.mtx);
    st.dpids.clear();
}
