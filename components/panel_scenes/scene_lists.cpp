/*
 * Builds sorted lists of shown and hidden scenes out of the scene store, and asks the cloud to
 * hide or restore some. Each list getter passes a filter; shown entries come from the store's
 * nodes, hidden ones from its hide list. Both are paired with their rule for sorting, then
 * stripped to the plain info. Hiding only posts a request: the store is not changed here.
 */
#include "panel_scenes/scene_lists.h"

#include <algorithm>
#include <functional>
#include <tuple>

#include "panel_scenes/scene_store.h"
#include "runtime/tal_log.h"
#include "svc_ctrl_center/cloud/sync.h"

namespace {

using FILTER = std::function<bool(const RORI_SCENE_INFO_S&)>;

// An entry, and its rule unless it is known only from the hide list.
struct ENTRY_S {
    RORI_SCENE_INFO_S info;
    RORI_SCENE_RULE_PTR rule;
};

// The sort key, compared from left to right: type, entries with a rule before those without, place
// in the room, age, and last the id, so that ties have a fixed order. Only light scenes with a
// rule get a place in the room, where light type 2 goes before 1 and 1 before the rest; the others
// share zeros.
auto place_of(const ENTRY_S& entry) {
    const RORI_SCENE_INFO_S& info = entry.info;
    const bool light = entry.rule && info.type == RORI_SCENE_LIGHT;
    const int kind = info.light_type == 2 ? 0 : info.light_type == 1 ? 1 : 2;
    const auto in_room =
        light ? std::tuple(info.room_id, kind, entry.rule->sort) : std::tuple(0U, 0, 0);
    // Turned round so that ascending order puts the newest first: created at 200 gives a smaller
    // number than at 100.
    const uint64_t age = entry.rule ? UINT64_MAX - entry.rule->gmt_create : 0;
    return std::tuple(info.type, !entry.rule, in_room, age, std::string_view(info.id));
}

RORI_SCENE_LIST sorted(std::vector<ENTRY_S> entries) {
    std::ranges::sort(entries, {}, place_of);
    RORI_SCENE_LIST list;
    for (ENTRY_S& entry : entries) list.push_back(std::move(entry.info));
    return list;
}

RORI_SCENE_INFO_S __fill_scene_info(const RORI_SCENE_NODE_S& node) {
    // Icon path and frequency are taken from the node, not from the rule, so they are laid over a
    // copy of the rule's info.
    RORI_SCENE_INFO_S info = node.rule->info;
    info.icon_path = node.icon_path;
    info.frequency = node.frequency;
    return info;
}

RORI_SCENE_LIST _gw_cc_scene_info_list_get(const FILTER& wanted) {
    std::vector<ENTRY_S> entries;
    for (const RORI_SCENE_NODE_S& node : scene_store_all())
        if (!node.is_hide && wanted(node.rule->info))
            entries.push_back({__fill_scene_info(node), node.rule});
    if (entries.empty()) PR_DEBUG("not find show scene");
    return sorted(std::move(entries));
}

RORI_SCENE_LIST _gw_cc_scene_hide_list_get(const FILTER& wanted) {
    std::vector<ENTRY_S> entries;
    for (const RORI_SCENE_INFO_S& info : scene_store_hidden()) {
        if (!wanted(info)) continue;
        const auto node = scene_store_find(info.id);
        // A scene known only from the hide list stays in, with a null rule, and sorts behind those
        // of its type that have one.
        entries.push_back({info, node ? node->rule : nullptr});
    }
    return sorted(std::move(entries));
}

int get_both(const FILTER& wanted, RORI_SCENE_LIST& display, RORI_SCENE_LIST& hide) {
    display = _gw_cc_scene_info_list_get(wanted);
    hide = _gw_cc_scene_hide_list_get(wanted);
    return OPRT_OK;
}

int rori_iot_scene_post_hide_stat(std::span<const std::string> ids, bool hide) {
    std::vector<std::string> differing;
    for (const std::string& id : ids) {
        const bool is_hidden = scene_store_is_hidden(id);
        PR_DEBUG("target_hide_stat: %d, cmp stat: %d", hide, is_hidden);
        // Only ids not yet in the wanted state are posted: to hide a and b when a is hidden
        // already sends just b, and with none left no request is made.
        if (is_hidden != hide) differing.push_back(id);
    }
    if (differing.empty()) return OPRT_OK;
    const int ret = rori_ctrl_sync_post_resource(
        differing, TY_CTRL_RESOURCE_SCENE, hide ? TY_HTTP_HIDE_RESOURCE : TY_HTTP_RESTORE_RESOURCE);
    if (ret == OPRT_OK) return OPRT_OK;
    PR_ERR("ret:%d", ret);
    return OPRT_COM_ERROR;
}

}  // namespace

int rori_iot_scene_get_list(RORI_SCENE_LIST& list) {
    list = _gw_cc_scene_info_list_get(
        [](const auto& info) { return info.type == RORI_SCENE_TAP_TO_RUN; });
    return OPRT_OK;
}

int rori_iot_scene_get_show_and_hide_list(RORI_SCENE_LIST& display, RORI_SCENE_LIST& hide) {
    return get_both([](const auto&) { return true; }, display, hide);
}

int rori_iot_scene_get_list_by_room(uint32_t room_id, RORI_SCENE_LIST& display,
                                    RORI_SCENE_LIST& hide) {
    return get_both([=](const auto& info) { return info.room_id == room_id; }, display, hide);
}

int rori_iot_scene_get_list_by_type(RORI_SCENE_TYPE_E type, RORI_SCENE_LIST& display,
                                    RORI_SCENE_LIST& hide) {
    return get_both([=](const auto& info) { return info.type == type; }, display, hide);
}

int rori_iot_scene_get_info(std::string_view id, RORI_SCENE_INFO_S& info) {
    const auto node = scene_store_find(id);
    // A hidden scene counts as not found here, and `info` is left as it was.
    if (!node || node->is_hide) {
        PR_DEBUG("not find scene");
        return OPRT_NOT_FOUND;
    }
    info = __fill_scene_info(*node);
    return OPRT_OK;
}

int rori_iot_scene_set_hide_stat(std::span<const std::string> show,
                                 std::span<const std::string> hide) {
    if (show.empty() && hide.empty()) return OPRT_INVALID_PARM;
    // Both are posted even if the first fails; its error then goes before that of the second.
    const int shown = rori_iot_scene_post_hide_stat(show, false);
    const int hidden = rori_iot_scene_post_hide_stat(hide, true);
    return shown != OPRT_OK ? shown : hidden;
}
