/*
 * Keeps which rule each button of a scene switch runs, and tells listeners when that changes. The
 * records fill the map at the start. After that a cloud message, a changed device or a finished
 * sync posts a job, which asks the cloud and hands the answer to __sync_local_data_by_devid.
 * There, inside a change of the jobs, old and new rules are compared, the map and the record
 * replaced and the difference published. A full sync also drops devices that are no longer
 * switches. The getters read the map alone.
 */
#include "panel_scenes/scene_switch.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <set>

#include "panel_scenes/scene_rule.h"
#include "panel_scenes/two_level_map.h"
#include "panel_services/async_event.h"
#include "panel_services/home_jobs.h"
#include "panel_services/rcd_encap.h"
#include "panel_svc/rori_base_event.h"
#include "panel_svc/utf8_tail.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/api/lists.h"
#include "svc_ctrl_center/cloud/notices.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char RCD_FILE[] = "scene_switch_mgr";
constexpr char EVENT_DESC[] = "scene_switch";
constexpr char CATEGORY[] = "cjkg";
constexpr char BIND_QUERY[] = "rori.device.linkage.rule.bind.wifi.query";
constexpr int NOT_INITED = -23;

using RULES = std::vector<SCENE_SWITCH_RULE_S>;

struct STATE_S {
    HomeJobs jobs;  // its lock comes first
    // True once the records are loaded. Until then, and after a reset that does not go on, the
    // getters and handlers answer NOT_INITED.
    std::atomic<bool> inited = false;

    // Held for work on the map only. It is not recursive, so it must be free before rules_of or
    // set_rules is called.
    std::mutex map_mutex;                    // guards the map
    TWO_LEVEL_MAP<SCENE_SWITCH_RULE_S> map;  // by device id and standard code; none is empty
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool is_inited() {
    if (!state().inited) PR_ERR("module is not inited.");
    return state().inited;
}

RULES rules_of(const std::string& dev_id) {
    RULES rules;
    const auto take = [&](const auto&, const auto&, const auto& rule) { rules.push_back(rule); };
    const std::lock_guard lock(state().map_mutex);
    (void)two_level_nesting_map_2rd_level_traversal_all(state().map, dev_id, take);  // or none
    return rules;
}

void set_rules(const std::string& dev_id, const RULES& rules) {
    STATE_S& st = state();
    const std::lock_guard lock(st.map_mutex);
    // Deleted first, so that buttons without a rule in the new list vanish. With an empty list the
    // device is left out of the map altogether. One lock spans both steps, so a getter can't find
    // the device half filled.
    two_level_nesting_map_del_node(st.map, dev_id);
    for (const SCENE_SWITCH_RULE_S& rule : rules)
        two_level_nesting_map_add_sec_level_node(st.map, dev_id, rule.std_code, rule);
}

// In the cloud's order. Of two for one button the later counts.
RULES parse_rules(const cJSON* list) {
    // A null list runs no round of the loop and gives no rules, which is how a device is cleared.
    RULES rules;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, list) {
        const auto dp_id = ctrl_integer(cJSON_GetObjectItem(item, "dpId"));
        const auto btn_id = ctrl_integer(cJSON_GetObjectItem(item, "btnId"));
        const std::string rule_id = json_string(item, "ruleId");
        const char* name = json_find_text(item, "ruleName");
        // A bad item is left out and the others still count.
        if (!dp_id || !btn_id || !name || !ctrl_is_id(rule_id, RORI_SCENE_ID_LEN)) {
            PR_ERR("parse item FAILED: invalid item.");
            continue;
        }
        // Keeps one rule for each button, on which the map's key and the counting in announce
        // rely. Buttons 1, 2, 1 leave 2 and then the later 1.
        std::erase_if(rules, [&](const auto& rule) { return rule.btn_id == *btn_id; });
        // The standard code is made from the button: button 3 gets "scene_3".
        rules.push_back({"scene_" + std::to_string(*btn_id), *dp_id, *btn_id, rule_id,
                         rori_ctrl_utils_cut_utf8(name, RORI_SCENE_NAME_LEN)});
    }
    return rules;
}

void announce(const std::string& dev_id, const RULES& old, const RULES& rules) {
    auto notify = std::make_shared<SCENE_SWITCH_RULE_NOTIFY_S>(dev_id);
    size_t changed = 0;
    // Starts with all old rules, and each button found again takes one off. Old buttons 1 and 2
    // against new 1 (altered) and 3 give 2 changed and 1 removed. That works only with one rule
    // for each button in both lists.
    size_t removed = old.size();
    // For A same, B altered, C same, D new, the list grows as A; B A; B C A; B D C A. The changed
    // ones keep their order, the same ones end up reversed. Removed rules are not in it: a
    // listener knows them by their absence, as every rule that is left is listed.
    for (const SCENE_SWITCH_RULE_S& rule : rules) {
        const auto had = std::ranges::find(old, rule.btn_id, &SCENE_SWITCH_RULE_S::btn_id);
        const SCENE_SWITCH_ACT_E act = had == old.end() ? SCENE_SWITCH_ACT_ADD
                                       : *had == rule   ? SCENE_SWITCH_ACT_SAME
                                                        : SCENE_SWITCH_ACT_UPDATE;
        // Behind the changed ones, and so before those that are the same.
        notify->items.insert(notify->items.begin() + ptrdiff_t(changed), {act, rule});
        changed += act != SCENE_SWITCH_ACT_SAME;
        removed -= had != old.end();
    }
    // An answer that brings nothing new stays silent, so repeated syncs cause no events.
    if (changed + removed == 0) return;
    if (const int ret = rori_async_publish_event(RORI_SCENE_SWITCH_MGR_RULE_INFO_ASYNC, notify))
        PR_ERR("rori_async_publish_event FAILED: rt %d.", ret);
    else
        PR_DEBUG("rori_async_publish_event SUCCESSFULLY: dev_id %s, add/update num %u, del num %u.",
                 dev_id.c_str(), unsigned(changed), unsigned(removed));
}

void write_record(const std::string& dev_id, const cJSON* list) {
    if (list) {
        // The cloud's list is stored as it came, and not the parsed rules. The next start runs it
        // through parse_rules again.
        if (const int ret = rcd_encap_add_obj(RCD_FILE, dev_id, json_text(list)))
            PR_ERR("rcd_entry_kv_write FAILED: rt %d, dev_id %s.", ret, dev_id.c_str());
        return;
    }
    const int ret = rcd_entry_kv_delete(RCD_FILE, dev_id);
    if (ret != OPRT_OK && ret != OPRT_NOT_FOUND)
        PR_ERR("rcd_entry_kv_delete FAILED: rt %d, dev_id %s.", ret, dev_id.c_str());
}

// In a change of the jobs. No list: the device has no rules.
void __sync_local_data_by_devid(const std::string& dev_id, const cJSON* list, bool sync_rcd) {
    // Must be read before set_rules replaces it. As changes run inside the jobs, no other sync can
    // come between the two.
    const RULES old = rules_of(dev_id);
    const RULES rules = parse_rules(list);
    set_rules(dev_id, rules);
    if (rules.empty() && !old.empty())
        PR_DEBUG("Removed dev %s with %u rule items.", dev_id.c_str(), unsigned(old.size()));
    // A list without one usable item counts as no rules, and its record is deleted. While the
    // records are being loaded sync_rcd is false, since the list has just come from there.
    if (sync_rcd) write_record(dev_id, rules.empty() ? nullptr : list);
    // Last, so that a listener who asks back already finds the new rules.
    announce(dev_id, old, rules);
}

// A device whose product is not known counts as no switch.
bool is_switch(const std::string& dev_id) {
    const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_dev_prod(dev_id);
    if (!prod)
        PR_ERR("%s is null!", "p_prod");
    else if (prod->category != CATEGORY)
        PR_DEBUG("SKIP: dev %s is not %s: category %s.", dev_id.c_str(), CATEGORY,
                 prod->category.c_str());
    return prod && prod->category == CATEGORY;
}

int __update_dev_scene_switch_info(HOME_NO home, const std::string& dev_id) {
    // Other devices are a success without a request, so callers may pass any device that changed.
    if (!is_switch(dev_id)) return OPRT_OK;
    const std::string body = "{\"devId\":" + json_quoted(dev_id) + "}";
    PR_DEBUG("rori_ctrl_http_post CALLED: request %s: %s.", BIND_QUERY, body.c_str());
    JSON_PTR list;
    // Asked outside the change below, so that the jobs' lock is not held while the network is
    // slow.
    int ret = rori_ctrl_http_post(BIND_QUERY, "1.0", {}, body, {}, &list);
    // Anything but an array is a failure and keeps the old rules. Only an empty array says that
    // the device has none.
    if (ret == OPRT_OK && !cJSON_IsArray(list.get())) ret = OPRT_CTRL_BAD_FORM;
    if (ret != OPRT_OK) {
        PR_ERR("rori_ctrl_http_post FAILED: rt %d, request %s: %s.", ret, BIND_QUERY, body.c_str());
        PR_ERR("__update_dev_scene_switch_info FAILED: dev_id %s.", dev_id.c_str());
        return ret;
    }
    // If change() returns false only the log line is left out. The result is still OPRT_OK, so
    // update_soon does not start a full sync.
    if (state().jobs.change(home, [&] { __sync_local_data_by_devid(dev_id, list.get(), true); }))
        PR_DEBUG("__update_dev_scene_switch_info SUCCESSFULLY: dev_id %s.", dev_id.c_str());
    return OPRT_OK;
}

// By the records too: one that found no product at the start is not in the map.
void forget_all_but(const std::set<std::string>& switches) {
    std::vector<std::string> stored;
    LOG_CALL(rcd_entry_keys_get(RCD_FILE, stored));
    // Gathers the ids of records and map, then takes away the switches that still exist. With A
    // and B in the records, C in the map and B still a switch, A and C are dropped.
    std::set<std::string> invalid(stored.begin(), stored.end());
    std::unique_lock lock(state().map_mutex);
    two_level_nesting_map_1st_level_traversal_all(state().map,
                                                  [&](const auto& id) { invalid.insert(id); });
    // __sync_local_data_by_devid takes this mutex itself, so to hold it any longer would block the
    // thread for good.
    lock.unlock();

    for (const std::string& dev_id : switches) invalid.erase(dev_id);
    for (const std::string& dev_id : invalid) {
        PR_DEBUG("condition satisfied: dev not found: dev_id %s.", uni_printable(dev_id).c_str());
        // Without a list the device leaves the map and the records. Listeners hear of it only if
        // it had rules in the map.
        __sync_local_data_by_devid(dev_id, nullptr, true);
    }
    PR_DEBUG("Removed invalid dev num: %u.", unsigned(invalid.size()));
}

int __update_dev_scene_switch_info_all_from_cloud(HOME_NO home) {
    if (!is_inited()) return OPRT_OK;
    PR_DEBUG("====== start sync from cloud ======");
    std::vector<RORI_DEV_BRIEF_INFO_S> devices;
    int ret = rori_get_dev_brief_info_list(devices);
    // OPRT_NOT_FOUND means that there are no devices, and the sync goes on to remove everything.
    // Any other error returns here, before a failed query could pass for an empty home.
    if (ret != OPRT_OK && ret != OPRT_NOT_FOUND) {
        PR_ERR("rori_get_dev_brief_info_list FAILED: rt %d.", ret);
        return ret;
    }
    if (devices.empty())
        PR_DEBUG("No Dev Found from rori_get_dev_brief_info_list, will remove all data.");

    std::set<std::string> switches;
    for (const RORI_DEV_BRIEF_INFO_S& device : devices)
        if (device.category == CATEGORY) switches.insert(device.dev_id);
    ret = OPRT_OK;
    // One failure does not stop the rest; the last one is returned. The device that failed is
    // still in `switches`, so forget_all_but leaves its old rules alone.
    for (const std::string& dev_id : switches)
        if (const int failed = __update_dev_scene_switch_info(home, dev_id)) ret = failed;
    state().jobs.change(home, [&] { forget_all_but(switches); });
    return ret;
}

int update_soon(const std::string& dev_id) {
    // The id is captured by value, as the job may run after the caller's string is gone. The
    // result tells only whether the job was posted, not how the request went.
    return state().jobs.post([dev_id](HOME_NO home) {
        // Asked again here, since a reset may have come between posting and running. If the one
        // device fails, a sync of all of them is posted.
        if (is_inited() && __update_dev_scene_switch_info(home, dev_id) != OPRT_OK)
            state().jobs.post_sync(__update_dev_scene_switch_info_all_from_cloud);
    });
}

// --- notices and events

int _screen_msg_notify_cb(cJSON* message) {
    if (!is_inited()) return NOT_INITED;
    const cJSON* data = json_find_object(message, "data");
    const char* type = json_find_text(data, "type");
    if (!type) {
        const cJSON* item = cJSON_GetObjectItem(data, "type");
        PR_ERR("json type is not string: %d.", item ? item->type : cJSON_Invalid);
        return OPRT_INVALID_PARM;
    }
    // Other types of message are not for this module and are no error.
    if (std::string_view(type) != "screen_linkage_rule_bind") {
        PR_DEBUG("data_type not matched: %s.", uni_printable(type).c_str());
        return OPRT_OK;
    }
    const std::string dev_id = json_string(json_find_object(data, "body"), "devId");
    // The id comes from outside and goes into a request and a record key, so its form is checked
    // first.
    const int ret = ctrl_is_id(dev_id, DEV_ID_LEN) ? update_soon(dev_id) : OPRT_INVALID_PARM;
    if (ret == OPRT_OK)
        PR_DEBUG("_screen_msg_notify_cb SUCCESSFULLY: dev_id %s.", dev_id.c_str());
    else
        PR_ERR("_screen_msg_notify_cb FAILED: rt %d, dev_id %s.", ret,
               uni_printable(dev_id).c_str());
    return ret;
}

int _event_dev_change_cb(void* data) {
    if (!is_inited()) return NOT_INITED;
    const auto& change = *static_cast<const TY_CTRL_DEV_CHANGE_S*>(data);
    // No request for these two. The rules of a deleted device go with the next full sync, in
    // forget_all_but.
    if (change.kind == TY_CTRL_DEV_DEL || change.kind == TY_CTRL_DEV_ALL) return OPRT_OK;
    return update_soon(change.dev_id);
}

int _event_dev_all_cb(void* data) {
    const auto kind = *static_cast<const TY_CTRL_SYNC_E*>(data);
    // Only a finished sync starts the work, as the full update goes by the list of devices.
    if (kind != TY_CTRL_SYNC_FINISH) {
        PR_DEBUG("ignore sync_tp %d.", kind);
        return OPRT_OK;
    }
    if (!is_inited()) return NOT_INITED;
    state().jobs.post_sync(__update_dev_scene_switch_info_all_from_cloud);
    return OPRT_OK;
}

void __rori_scene_switch_mgr_uninit() {
    STATE_S& st = state();
    // Cleared first, so that calls from other threads are turned away while the map and the
    // records go. Listeners get no event for the rules lost here.
    st.inited = false;
    std::unique_lock lock(st.map_mutex);
    two_level_nesting_map_delete(st.map);
    lock.unlock();
    LOG_CALL(rcd_encap_delete(RCD_FILE));
    PR_DEBUG("__rori_scene_switch_mgr_uninit SUCCESSFULLY.");
}

int __rori_scene_switch_mgr_init() {
    if (const int ret = rcd_encap_create(RCD_FILE)) return ret;
    PR_DEBUG("====== start sync from rcd ======");
    // A record that is no array, or whose device is not known as a switch, is passed over but not
    // deleted. A later full sync either refreshes it or removes it. Every device loaded with rules
    // is announced as added, since the map has none of it yet.
    const int ret = rcd_encap_traversal_all_obj(RCD_FILE, [](const auto& dev_id, const auto& text) {
        const JSON_PTR list = ctrl_parse(text);
        if (!cJSON_IsArray(list.get()))
            PR_ERR("ty_cJSON_Parse FAILED: data: %s.", uni_printable(text).c_str());
        else if (is_switch(dev_id))
            __sync_local_data_by_devid(dev_id, list.get(), false);
    });
    // Set after the map is filled, so a getter can't take a half-loaded map for the whole.
    state().inited = ret == OPRT_OK;
    return ret;
}

void _event_reset_cb(GW_RESET_TYPE_E type) {
    state().jobs.end_home([type] {
        __rori_scene_switch_mgr_uninit();
        // Only a reset after which the panel goes on opens the module again, now with an empty
        // record set. Otherwise it stays closed.
        if (reset_kind(type).goes_on) LOG_CALL(__rori_scene_switch_mgr_init());
    });
}

}  // namespace

int rori_scene_switch_mgr_init() {
    STATE_S& st = state();
    if (st.inited) {
        PR_DEBUG("module is already inited.");
        return OPRT_OK;
    }
    const auto on_event = [](const char* name, int (*handler)(void*)) {
        return STEP_S{"call ty_subscribe_event() return ",
                      [=] { return rori_base_event_subscribe(name, EVENT_DESC, handler); }};
    };
    // The order matters. The handlers post jobs, so the jobs are ready first, and the records are
    // loaded before the first event can arrive, or the handlers would answer NOT_INITED.
    const STEP_S steps[] = {
        {"call gw_thread_pool_temp_get() return ", [&] { return st.jobs.init(); }},
        {"call __rori_scene_switch_mgr_init() return ", __rori_scene_switch_mgr_init},
        {"call reset_listen() return ", [] { return reset_listen(EVENT_DESC, _event_reset_cb); }},
        on_event(TY_EVENT_CC_SYNC, _event_dev_all_cb),
        on_event(TY_EVENT_CC_DEV_CHANGE, _event_dev_change_cb),
        {"call iot_mqc_app_register_cb() return ",
         [] { return iot_mqc_app_register_cb(TY_PRO_SCREEN_MSG_NOTIFY, _screen_msg_notify_cb); }},
    };
    if (const int ret = run_steps(steps)) {
        // Handlers that were subscribed before the failure may still be called, and this makes
        // them turn events away.
        st.inited = false;  // the records stay for the next start
        PR_ERR("rori_scene_switch_mgr_init FAILED.");
        return ret;
    }
    // Without a connection nothing is asked now; the next finished sync posts the same job through
    // _event_dev_all_cb.
    if (get_mqc_conn_stat()) st.jobs.post_sync(__update_dev_scene_switch_info_all_from_cloud);
    PR_DEBUG("rori_scene_switch_mgr_init SUCCESSFULLY.");
    return OPRT_OK;
}

int rori_scene_switch_mgr_get_rule_list_by_devid(std::string_view dev_id,
                                                 std::vector<SCENE_SWITCH_RULE_S>& rules) {
    if (!is_inited()) return NOT_INITED;
    RULES found = rules_of(std::string(dev_id));
    // The map has no empty devices, so this means an unknown one. The caller's list is left as it
    // was.
    if (found.empty()) {
        PR_DEBUG("rori_scene_switch_mgr_get_rule_list_by_devid FAILED: dev_id %s.",
                 uni_printable(dev_id).c_str());
        return OPRT_NOT_FOUND;
    }
    rules = std::move(found);
    return OPRT_OK;
}

int rori_scene_switch_mgr_get_rule_data_by_std_dp_code(std::string_view dev_id,
                                                       std::string_view std_dp_code,
                                                       SCENE_SWITCH_RULE_S& rule) {
    if (!is_inited()) return NOT_INITED;
    std::unique_lock lock(state().map_mutex);
    // The code is the one parse_rules made, such as "scene_3" for button 3.
    const int ret = two_level_nesting_map_get_sec_level_node(state().map, std::string(dev_id),
                                                             std::string(std_dp_code), rule);
    lock.unlock();
    if (ret != OPRT_OK)
        PR_DEBUG(
            "rori_scene_switch_mgr_get_rule_data_by_std_dp_code FAILED: dev_id %s, std_dp_code %s.",
            uni_printable(dev_id).c_str(), uni_printable(std_dp_code).c_str());
    return ret;
}
