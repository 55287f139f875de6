/*
 * Brings the scene store into line with the cloud's rules, by a full sync or by one notice at a
 * time. What concerns all scenes arms one timer; its callback posts a job that fetches the shown
 * list, then the hidden one, and publishes TY_SCENE_ALL. A notice about one scene is looked up in
 * NOTICES by type and source, and the function of that row runs as a job and gives back the change
 * to publish. Requests are made outside change() and their answers stored inside it, under the
 * home number that the job was given, so an answer that outlives a reset is dropped.
 */
#include "panel_scenes/scene_sync.h"

#include <algorithm>
#include <set>

#include "network_link/events.h"
#include "panel_scenes/scene_actions.h"
#include "panel_scenes/scene_events.h"
#include "panel_scenes/scene_images.h"
#include "panel_scenes/scene_store.h"
#include "panel_services/language.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/notices.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/members.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char EVENT_DESC[] = "scene_ctrl";
constexpr uint32_t PRO_GW_COM_SENCE_UPDATE = 401;
constexpr int64_t DELAY_TIME = 1000;  // ms, from a reason to its sync

void __tmm_scene_sync_msg_cb();

// Never destroyed: threads may still use it while the process exits.
QueueTimer& tmm_scene_sync() {
    // The timer runs on the thread of the scene jobs. It is made at the first call, and
    // rori_iot_scene_sync_init makes that call so that a failure shows at the start.
    static auto* timer = new QueueTimer(scene_thread(), __tmm_scene_sync_msg_cb);
    return *timer;
}

// Subscribers get a pointer to a local, good only until the publish returns. The id stays empty
// for a change of all scenes.
void tell_change(TY_SCENE_CHANGE_E type, const std::string& id = {}) {
    PR_DEBUG("scene id:%s change type:%d", id.c_str(), type);
    const TY_SCENE_CHANGE_S change = {type, id};
    rori_ctrl_publish(TY_EVENT_SCENE_CHANGE, &change);
}

// False, and nothing is done, when a reset has come between.
bool change(HOME_NO home, const HomeJobs::CHANGE& work) {
    return scene_jobs().change(home, work);
}

// `members`: those of the body before the language.
int ask(const char* api, const std::string& members, JSON_PTR& result) {
    // A language that can't be read doesn't stop the request, which then goes out with what `lang`
    // holds.
    std::string lang = "zh";
    if (gw_cc_lang_get(lang) != OPRT_OK)
        PR_ERR("get language err, user default language: %s", lang.c_str());
    // The members are put in as they are, so they must be JSON without the outer braces or a comma
    // at the end: "ruleId":"a1" becomes {"ruleId":"a1","lang":"zh"}.
    const std::string body = "{" + members + ",\"lang\":" + json_quoted(lang) + "}";
    return rori_ctrl_http_post(api, "3.0", {}, body, {}, &result);
}

int ask_list(bool shown, JSON_PTR& list) {
    // An answer that isn't an array must count as a failure. take_shown would find no items in it,
    // take that for a home without scenes and erase them all. An empty array does pass, and means
    // just that.
    const int ret =
        ask("thing.screen.linkage.rule.all", shown ? "\"isShow\":true" : "\"isShow\":false", list);
    return ret != OPRT_OK || cJSON_IsArray(list.get()) ? ret : OPRT_CTRL_BAD_FORM;
}

// The new rule, with what the panel knew of the old one.
RORI_SCENE_NODE_S renewed(const RORI_SCENE_RULE_PTR& rule) {
    // Starting from the stored node keeps what the cloud doesn't send, such as the count of runs.
    // A path to an icon is dropped when the new rule has no icon; a scene not seen before starts
    // from an empty node.
    RORI_SCENE_NODE_S node = scene_store_find(rule->info.id).value_or(RORI_SCENE_NODE_S{});
    node.rule = rule;
    if (rule->icon.empty()) node.icon_path.clear();
    return node;
}

void write_records(const RORI_SCENE_NODE_S& node, const cJSON* item) {
    // Two records for one scene: the cloud's item as it came, and the panel's own data. A failed
    // write is logged and leaves the scene in memory as it is.
    if (const int ret = rori_scene_list_write(node.id(), item))
        PR_ERR("rori_scene_list_write failed:%d", ret);
    LOG_CALL(rori_scene_data_write(node));
}

// --- all scenes

void take_shown(const cJSON* list) {
    // Collects the ids that the cloud has named, so that the second loop can tell which stored
    // scenes are gone. Must run inside change().
    std::set<std::string> listed;
    uint32_t written = 0;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, list) {
        listed.insert(json_string(item, "id"));  // one that can't be read stays as it was
        const RORI_SCENE_RULE_PTR rule = scene_rule_parse(item);
        if (!rule) continue;
        RORI_SCENE_NODE_S node = renewed(rule);
        // The scene is in the shown list, so a hidden mark carried over by renewed() no longer
        // holds.
        node.is_hide = false;
        scene_store_put(node);
        // Counts just the rules that could be read, from 0. The limit is for the disk alone: a
        // scene beyond it has been put in memory all the same.
        if (scene_store_allows(written++)) write_records(node, item);
    }
    PR_DEBUG("storage scene sync begin.");
    // With a, b and c stored and a and c listed, b is erased. That also takes the node of a hidden
    // scene which the cloud leaves out here; the hidden list, fetched next, brings back its info
    // but not its rule.
    for (const RORI_SCENE_NODE_S& node : scene_store_all()) {
        if (listed.contains(node.id())) continue;
        PR_DEBUG("delete cache scene: %s name: %s", node.id().c_str(),
                 uni_printable(node.rule->info.name).c_str());
        scene_store_erase(node.id());
    }
}

int rori_get_scene_list_all(HOME_NO home) {
    JSON_PTR list;
    if (const int ret = ask_list(true, list)) return ret;
    // The whole answer is applied in one change, or none of it when a reset came during the
    // request.
    return change(home, [&] { take_shown(list.get()); }) ? OPRT_OK : OPRT_COM_ERROR;
}

int rori_get_scene_hide_list(HOME_NO home) {
    JSON_PTR list;
    if (const int ret = ask_list(false, list)) return ret;
    RORI_SCENE_LIST hidden;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, list.get()) {
        const auto info = scene_info_parse(item);
        // An item without readable info or without a numeric resourceType is left out of the
        // hidden list, and the others still count.
        if (info && cJSON_IsNumber(cJSON_GetObjectItem(item, "resourceType")))
            hidden.push_back(*info);
    }
    // The list is replaced as a whole, so a scene that is no longer hidden needs no step of its
    // own.
    return change(home, [&] { scene_store_set_hidden(hidden); }) ? OPRT_OK : OPRT_COM_ERROR;
}

// If the shown list fails, the sync ends with nothing changed and nothing told. If just the hidden
// list fails, the shown scenes are already new, so the icons and the subscribers are still seen
// to, and the error is returned at the end.
int __tmm_sync_process(HOME_NO home) {
    if (const int ret = rori_get_scene_list_all(home)) {
        PR_ERR("call %s return %d", "rori_get_scene_list_all()", ret);
        return ret;
    }
    const int ret = rori_get_scene_hide_list(home);
    if (ret != OPRT_OK) PR_ERR("call %s return %d", "rori_get_scene_hide_list()", ret);
    scene_images_follow();
    tell_change(TY_SCENE_ALL);
    PR_DEBUG("end scene sync");
    return ret;
}

void __tmm_scene_sync_msg_cb() {
    // Dropping this one loses nothing: the sync that is waiting asks the cloud when its turn
    // comes, and so sees this change too.
    if (!scene_jobs().post_sync(__tmm_sync_process))
        PR_DEBUG("%d tasks are waiting, cancel this synchronization task.", 1);
}

int __start_scene_sync() {
    tmm_scene_sync().within(DELAY_TIME);
    return OPRT_OK;
}

// --- one scene. Each of these gives the change to tell, if any.

using TOLD = std::optional<TY_SCENE_CHANGE_E>;

// Gives the old name of one that was there.
std::optional<std::string> take_one(const RORI_SCENE_RULE_PTR& rule, const cJSON* item) {
    // Read before the put, which replaces it. No value in the return means that the scene is new,
    // and the caller tells an add from an update by that. Must run inside change().
    const auto old = scene_store_find(rule->info.id);
    RORI_SCENE_NODE_S node = renewed(rule);
    if (old)
        PR_DEBUG("update scene name:%s, id:%s", uni_printable(old->rule->info.name).c_str(),
                 node.id().c_str());
    // The hidden list decides here, not the old node, because a hidden scene may have no node
    // after a full sync. Hiding it again gives the list the new info, such as a changed name.
    if (scene_store_is_hidden(node.id())) {
        node.is_hide = true;
        scene_store_hide(rule->info);
    }
    scene_store_put(node);
    write_records(node, item);
    return old ? std::optional(old->rule->info.name) : std::nullopt;
}

TOLD rori_iot_scene_add(HOME_NO home, const std::string& id) {
    JSON_PTR item;
    if (const int ret = ask("thing.screen.linkage.rule", "\"ruleId\":" + json_quoted(id), item)) {
        PR_ERR("call %s return %d", "get_scene_info(id, &result)", ret);
        // Falls back on a full sync, which covers this scene as well. It is armed inside change()
        // so that a job from before a reset doesn't start one for the next home.
        change(home, [] { LOG_CALL(__start_scene_sync()); });  // that repeats itself
        return {};
    }
    const RORI_SCENE_RULE_PTR rule = scene_rule_parse(item.get());
    std::optional<std::string> old_name;
    // The answer must be for the scene that was asked for, or another one would be changed and the
    // change told under the wrong id. The store is touched only after both checks.
    if (!rule || rule->info.id != id ||
        !change(home, [&] { old_name = take_one(rule, item.get()); })) {
        PR_ERR("add scene failed.");
        return {};
    }
    // A scene stored as "Evening" that comes back as "Night" publishes the new name here, and
    // after that the caller tells TY_SCENE_UPDATE.
    if (old_name && *old_name != rule->info.name) {
        PR_DEBUG("scene id:%s update name from:%s to %s", id.c_str(),
                 uni_printable(*old_name).c_str(), uni_printable(rule->info.name).c_str());
        const TY_SCENE_NAME_EVENT_S renamed = {id, rule->info.name};
        rori_ctrl_publish(TY_EVENT_SCENE_NAME_UPDATE, &renamed);
    }
    scene_images_follow();
    return old_name ? TY_SCENE_UPDATE : TY_SCENE_ADD;
}

// Who waits for the new scene hears that it won't come.
TOLD add_announced(HOME_NO home, const std::string& id) {
    // The test is whether there is a value, not what it is. TY_SCENE_DEL is told when the fetch
    // brought nothing and the id is in neither the store nor the hidden list; a scene that is
    // still known stays as it was, untold.
    if (const TOLD told = rori_iot_scene_add(home, id)) return told;
    return scene_store_find(id) || scene_store_is_hidden(id) ? TOLD() : TY_SCENE_DEL;
}

TOLD rori_iot_scene_del(HOME_NO home, const std::string& id) {
    // Node and hidden entry go in one change, so that no trace of the scene stays in either place.
    // The deletion is told even for an id that was in neither.
    const auto erase = [&] {
        scene_store_erase(id);
        scene_store_unhide(id);
    };
    if (!change(home, erase)) return {};
    scene_images_follow();
    return TY_SCENE_DEL;
}

void __rori_iot_scene_set_hide(const std::string& id, bool is_hide) {
    PR_DEBUG("__rori_iot_scene_set_hide id:%s, is_hide:%d.", id.c_str(), is_hide);
    // Comes before the lookup, since a hidden scene may have no node and must still leave the
    // hidden list.
    if (!is_hide) scene_store_unhide(id);
    auto node = scene_store_find(id);
    if (!node) return;
    PR_DEBUG("hide status:%d, scene name:%s, id:%s", is_hide,
             uni_printable(node->rule->info.name).c_str(), id.c_str());
    // The node is a copy, and the mark counts only once it is put back.
    node->is_hide = is_hide;
    scene_store_put(*node);
    if (is_hide) scene_store_hide(node->rule->info);
    LOG_CALL(rori_scene_data_write(*node));
}

TOLD rori_iot_scene_hide(HOME_NO home, const std::string& id) {
    if (!change(home, [&] { __rori_iot_scene_set_hide(id, true); })) return {};
    scene_lists_changed();
    return TY_SCENE_HIDE;
}

TOLD rori_iot_scene_restore(HOME_NO home, const std::string& id) {
    if (!change(home, [&] { __rori_iot_scene_set_hide(id, false); })) return {};
    // The id has left the hidden list by now, so take_one doesn't mark the fetched scene as hidden
    // again. Add and update are both told as a restore.
    if (rori_iot_scene_add(home, id)) return TY_SCENE_RESTORE;
    scene_lists_changed();  // it has left the hide list all the same
    return {};
}

TOLD unknown_source(HOME_NO, const std::string&) {
    return TY_SCENE_UNKNOWN;
}

// --- notices

struct NOTICE_S {
    std::string_view type;
    std::string_view source;                             // empty: any other
    TOLD (*apply)(HOME_NO home, const std::string& id);  // null: all are fetched
};
// The first match wins, so the row with the empty source must come last among those of its type.
// "update" with "UPD" fetches the scene, while "update" with a source not listed reaches the empty
// row and is told as unknown. A scene that can't be fetched is told as deleted only for "add".
constexpr NOTICE_S NOTICES[] = {
    {"add", "RESTORE", rori_iot_scene_restore},
    {"add", "ADD", add_announced},
    {"add", "UPD", add_announced},
    {"add", "", unknown_source},
    {"update", "SORT", nullptr},
    {"update", "RESTORE", rori_iot_scene_restore},
    {"update", "ADD", rori_iot_scene_add},
    {"update", "UPD", rori_iot_scene_add},
    {"update", "", unknown_source},
    {"del", "HIDE", rori_iot_scene_hide},
    {"del", "DEL", rori_iot_scene_del},
    {"del", "", unknown_source},
    {"all", "ALL", nullptr},
};

int __mqc_scene_process(const std::string& id, std::string_view type, std::string_view source) {
    const auto notice = std::ranges::find_if(NOTICES, [&](const NOTICE_S& row) {
        return row.type == type && (row.source == source || row.source.empty());
    });
    // "all" has no row for other sources; these are passed over without an error, while an unknown
    // type is one.
    if (notice == std::end(NOTICES)) return type == "all" ? OPRT_OK : OPRT_COM_ERROR;
    if (!notice->apply) return __start_scene_sync();
    // Checked only now, because the notices that fetch everything need no id.
    if (!ctrl_is_id(id, RORI_SCENE_ID_LEN)) {
        PR_ERR("%s is null!", "id");
        return OPRT_INVALID_PARM;
    }
    // The job may run after this function has returned. It keeps a pointer into NOTICES, which
    // lasts as long as the program, and its own copy of the id, but neither `type` nor `source`,
    // which are views of the message.
    return scene_jobs().post([notice, id](HOME_NO home) {
        if (const TOLD told = notice->apply(home, id)) tell_change(*told, id);
    });
}

int lacks(const char* member, int code) {
    PR_ERR("%s null", member);
    return code;
}

int __mqc_proto_cb_scene_update(cJSON* message) {
    const cJSON* data = json_find_object(message, "data");
    const char* type = json_find_text(message, "type");
    const char* source = json_find_text(data, "source");
    if (!data) return lacks("data", OPRT_NOT_FOUND);
    if (!type) return lacks("type", OPRT_NOT_FOUND);
    if (!source) return lacks("source", OPRT_NOT_FOUND);

    const std::string id = json_string(data, "id");
    PR_DEBUG("scene:%s update,type:%s, source:%s.", id.empty() ? "all" : uni_printable(id).c_str(),
             uni_printable(type).c_str(), uni_printable(source).c_str());
    const int ret = __mqc_scene_process(id, type, source);
    if (ret != OPRT_OK) PR_ERR("call %s return %d", "__mqc_scene_process(id, type, source)", ret);
    return ret;
}

// Brings a light scene's notice into the form of the other one: the type is that of the message,
// the source is the body's light_event_type and the id its ruleId. Messages of another kind are
// passed over with OPRT_OK.
int __mqc_screen_msg_notify_handler_cb(cJSON* message) {
    const cJSON* data = json_find_object(message, "data");
    const char* kind = json_find_text(data, "type");
    if (!kind) return lacks("data", OPRT_INVALID_PARM);
    if (std::string_view(kind) != "screen_light") return OPRT_OK;

    rori_ctrl_utils_print_json(message);
    const char* type = json_find_text(message, "type");
    const cJSON* body = json_find_object(data, "body");
    if (!type) return lacks("type", OPRT_INVALID_PARM);
    if (!body) return lacks("body", OPRT_INVALID_PARM);
    // A missing ruleId is allowed, as in a notice about all scenes. One that is there but isn't
    // text makes the message invalid.
    const bool bad_id = cJSON_HasObjectItem(body, "ruleId") && !json_find_text(body, "ruleId");
    const char* source = json_find_text(body, "light_event_type");
    if (bad_id || !source) {
        PR_ERR("%s", bad_id ? "Invalid ruleId" : "Invalid light_event_type");
        return OPRT_INVALID_PARM;
    }
    return __mqc_scene_process(json_string(body, "ruleId"), type, source);
}

// --- events

int __event_mqtt_conn_cb() {
    PR_DEBUG("mqtt connect");
    return __start_scene_sync();
}

int __event_init_data_ok_cb(void*) {
    return __start_scene_sync();
}

// Each request names the language in its body, so the stored rules are those of the old one until
// they are fetched again.
int __event_cc_lang_change_cb(void*) {
    PR_DEBUG("language change");
    return __start_scene_sync();
}

// Ends the home for the jobs as well as deleting the records: a job still under way holds the old
// home number, and its change() is refused.
void __event_reset_factory_cb(GW_RESET_TYPE_E) {
    scene_jobs().end_home(rori_scene_storage_delete_all);
}

}  // namespace

int rori_iot_scene_sync_init() {
    return tmm_scene_sync().result();
}

int rori_iot_scene_event_init() {
    // The step keeps copies of the protocol and the handler, as it runs after this helper has
    // returned.
    const auto on_message = [](uint32_t protocol, int (*handler)(cJSON*)) {
        return STEP_S{"call iot_mqc_app_register_cb() return ",
                      [=] { return iot_mqc_app_register_cb(protocol, handler); }};
    };
    const auto on_event = [](const char* name, int (*handler)(void*)) {
        return STEP_S{"call ty_subscribe_event() return ",
                      [=] { return rori_base_event_subscribe(name, EVENT_DESC, handler); }};
    };
    const STEP_S steps[] = {
        on_message(PRO_GW_COM_SENCE_UPDATE, __mqc_proto_cb_scene_update),
        on_message(TY_PRO_SCREEN_MSG_NOTIFY, __mqc_screen_msg_notify_handler_cb),
        {"call EVENT_MQTT_CON.listen() return ",
         [] { return EVENT_MQTT_CON.listen(EVENT_DESC, __event_mqtt_conn_cb); }},
        {"call reset_listen() return ",
         [] { return reset_listen(EVENT_DESC, __event_reset_factory_cb); }},
        on_event(TY_EVENT_FAMILY_INIT_OK, __event_init_data_ok_cb),
        on_event(TY_EVENT_CC_LANG_CHANGE, __event_cc_lang_change_cb),
    };
    return run_steps(steps);
}
