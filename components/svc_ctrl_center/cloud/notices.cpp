/*
 * Turns the cloud's messages about the home into work, and sets topics, a sync and a delayed
 * activation going when the MQTT session comes up. For a device or room message, read_change picks
 * out the members, the source chooses a function, and queue() posts it as a job whose failure goes
 * to ctrl_sync_after. Screen messages are matched against a table by two type strings; run_notice
 * then calls the row's function, if it has one, and publishes the row's event, if it names one.
 */
#include "svc_ctrl_center/cloud/notices.h"

#include <algorithm>

#include "network_link/events.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/ability.h"
#include "svc_ctrl_center/cloud/home_changes.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/cloud/topics.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/traffic/online.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t TY_MQ_CONN_SYNC_DELAY_TM = 100;
constexpr uint32_t HOME_READY_SYNC_MS = 5;
constexpr uint32_t DELAY_ACTIVE_MS = 20'000;

// Logs the first of these texts that is missing or empty.
bool has_texts(const cJSON* object, std::initializer_list<const char*> members) {
    for (const char* member : members) {
        if (!json_string(object, member).empty()) continue;
        PR_ERR("%s is null!", member);
        return false;
    }
    return true;
}

// `what` names the job in the log when it fails.
int queue(const char* what, std::function<int()> job) {
    // The returned code tells only whether the job was posted; the job's own result goes to
    // ctrl_sync_after. `what` is kept as a bare pointer until then, so pass a literal or something
    // else that outlives the job.
    return ctrl_job_post([what, job = std::move(job)] { ctrl_sync_after(what, job()); });
}

// --- devices and rooms

// Both have these members; `kind` is for the log.
bool read_change(const cJSON* message, const char* kind, std::string& source, std::string& id) {
    // The message's type must be there but is only logged; what happens depends on the source. The
    // outputs are written only when every member is present, so callers may use them only after
    // true.
    const cJSON* data = json_find_object(message, "data");
    if (!has_texts(message, {"type"}) || !has_texts(data, {"id", "source"})) return false;
    source = json_string(data, "source");
    id = json_string(data, "id");
    PR_DEBUG("mqc %s type: %s, source :%s id: %s", kind,
             uni_printable(json_string(message, "type")).c_str(), uni_printable(source).c_str(),
             uni_printable(id).c_str());
    return true;
}

// A source must match a name whole and in the same letter case, so "add" finds no row. `run` is
// called later, in the job; needs_product makes the handler insist on product ids first.
constexpr struct DEV_SOURCE_S {
    const char* name;
    int (*run)(const CTRL_DEV_NOTICE_S& notice);
    bool needs_product;
} DEV_SOURCES[] = {
    {"ADD", ctrl_on_dev_added, true},
    {"RESTORE", ctrl_on_dev_restored, true},
    {"DEL", ctrl_on_dev_deleted, false},
    {"HIDE", ctrl_on_dev_hidden, false},
};

int on_dev_notice(cJSON* message) {
    std::string source;
    std::string id;
    if (!read_change(message, "dev", source, id)) return OPRT_BAD_JSON;
    const auto* row = std::ranges::find(DEV_SOURCES, source, &DEV_SOURCE_S::name);
    if (row == std::end(DEV_SOURCES)) {
        PR_ERR("mqc dev source :%s error", uni_printable(source).c_str());
        return OPRT_NOT_SUPPORTED;
    }
    const cJSON* data = json_find_object(message, "data");
    const CTRL_DEV_NOTICE_S notice = {id, json_string(data, "pid"), json_string(data, "gwid"),
                                      json_string(data, "gwpid")};
    // An ADD without a pid is refused, and so is one that has a gwid but no gwpid. A DEL or HIDE
    // passes with the id alone. Refusing here gives the caller OPRT_BAD_JSON instead of a failed
    // job and a sync to make up for it.
    if (row->needs_product &&
        (!has_texts(data, {"pid"}) || (!notice.gw_id.empty() && !has_texts(data, {"gwpid"}))))
        return OPRT_BAD_JSON;
    return queue(row->name, [row, notice] { return row->run(notice); });
}

int on_room_notice(cJSON* message) {
    std::string source;
    std::string id;
    if (!read_change(message, "room", source, id)) return OPRT_BAD_JSON;
    if (source == "ADD" || source == "UPD")
        return queue("rori_ctrl_http_get_room_list(change_list)", ctrl_on_rooms_changed);
    if (source != "DEL") {
        PR_ERR("room source :%s error ", uni_printable(source).c_str());
        return OPRT_NOT_SUPPORTED;
    }
    const std::optional<int32_t> room_id = ctrl_integer(id);
    if (!room_id) return OPRT_NOT_FOUND;
    return queue("rori_ctrl_del_room(room_id)", [=] { return ctrl_on_room_deleted(*room_id); });
}

// --- screen notices

const cJSON* data_of(const cJSON* message) {
    return json_find_object(message, "data");
}

const cJSON* whole(const cJSON* message) {
    return message;
}

// An entry may be a bare id or an object: ["a", {"devId": "b"}] gives a and b. Without an array
// the loop does not run, and an empty list is handed on.
int move_devs(const cJSON* message) {
    std::vector<std::string> ids;
    const cJSON* devices = json_find_array(json_find_object(data_of(message), "body"), "devices");
    const cJSON* device = nullptr;
    cJSON_ArrayForEach(device, devices) {
        ids.push_back(cJSON_IsString(device) ? device->valuestring : json_string(device, "devId"));
    }
    return ctrl_on_devs_moved(ids);
}

int activate(const cJSON*) {
    return ctrl_sync_activate(HOME_READY_SYNC_MS);
}

int set_online(const cJSON* message) {
    const char* id = json_find_text(json_find_object(data_of(message), "body"), "devId");
    if (!id) {
        PR_ERR("parse body_js err");
        return OPRT_INVALID_PARM;
    }
    const bool online = json_string(data_of(message), "type") == "online";
    return rori_ctrl_recv_dev_lan_online(
        {CTRL_CHANNEL_CLOUD, id, online ? CTRL_ONLINE : CTRL_OFFLINE, CTRL_ONLINE_MQ_NOTICE});
}

// A row may do something, and may publish something after that.
struct NOTICE_S {
    std::string_view data_type;  // both: empty for any
    std::string_view root_type;
    const char* event;
    const cJSON* (*event_data)(const cJSON* message) = data_of;
    int (*run)(const cJSON* message) = nullptr;
};

// The first text is compared with data.type and the second with the message's own type: {"type":
// "add", "data": {"type": "screen_mesh"}} publishes TY_EVENT_MESHID_CHANGE with the whole message.
// A message that fits no row is left alone, with OPRT_OK.
constexpr NOTICE_S SCREEN_NOTICES[] = {
    {"sub_device_join_or_remove_from_gw", "", nullptr, nullptr, move_devs},
    {"screen", "all", TY_EVENT_FAMILY_INIT_OK, whole, activate},
    {"screen_lock", "update", "rori_door_bell_link_lock"},
    {"screen_mesh", "add", TY_EVENT_MESHID_CHANGE, whole},
    {"screen_mesh", "del", TY_EVENT_MESHID_CHANGE, whole},
    {"screen_infrared_diy", "update", TY_EVENT_CC_IR_DIY_UPDATE},
    {"screen_group", "", "cc_group_change"},
    {"screen_ability", "add", TY_EVENT_CC_SCREEN_ABILITY},
    {"screen_button_config", "all", "cc_screen_button_config"},
};

// The last row matches any message that has both types, so it must stay last: "online" with a root
// type of "add" falls through to it and is published as unknown.
constexpr NOTICE_S FREQUENT_NOTICES[] = {
    {"online", "update", nullptr, nullptr, set_online},
    {"offline", "update", nullptr, nullptr, set_online},
    {"card_clicked", "update", "cc_card_clicked"},
    {"family_member_change", "", "cc_app_member_change"},
    {"talk_back", "", "cc_screen_talk_back"},
    {"", "", "cc_screen_unknown_type", whole},
};

// `row` stays null for a notice that is somebody else's.
int find_notice(const cJSON* message, std::span<const NOTICE_S> rows, const NOTICE_S*& row) {
    rori_ctrl_utils_print_json(message);
    const char* root_type = json_find_text(message, "type");
    const char* data_type = json_find_text(data_of(message), "type");
    if (!root_type || !data_type) {
        PR_ERR("%s null", !root_type ? "type" : data_of(message) ? "data_type" : "data");
        return OPRT_INVALID_PARM;
    }
    const auto found = std::ranges::find_if(rows, [&](const NOTICE_S& notice) {
        return (notice.data_type.empty() || notice.data_type == data_type) &&
               (notice.root_type.empty() || notice.root_type == root_type);
    });
    // The row lives in a constant table, so a job may keep the pointer. A null row means either no
    // match, with OPRT_OK, or a missing type, with an error; callers test the row and return the
    // code for both.
    if (found != rows.end()) row = &*found;
    return OPRT_OK;
}

int run_notice(const NOTICE_S& row, const cJSON* message) {
    if (const int ret = row.run ? row.run(message) : OPRT_OK) return ret;
    if (row.event) rori_ctrl_publish(row.event, row.event_data(message));
    return OPRT_OK;
}

int on_screen_notice(cJSON* message) {
    const NOTICE_S* row = nullptr;
    if (const int ret = find_notice(message, SCREEN_NOTICES, row); !row) return ret;
    // Checked here because activate() does not look at the message: a notice with another panel's
    // id would otherwise activate this home.
    if (row->run == activate && !rori_ctrl_is_local_gw(json_string(data_of(message), "id"))) {
        PR_ERR("screen msg id is not match current dev gw id");
        return OPRT_COM_ERROR;
    }
    // The job may run after this handler has returned, when the message is no longer its to use,
    // so it gets a deep copy. The copy is shared because std::function needs a lambda that can be
    // copied.
    const std::shared_ptr<const cJSON> copy = JSON_PTR(cJSON_Duplicate(message, true));
    return queue(row->data_type.data(), [row, copy] { return run_notice(*row, copy.get()); });
}

int on_frequent_notice(cJSON* message) {
    const NOTICE_S* row = nullptr;
    if (const int ret = find_notice(message, FREQUENT_NOTICES, row); !row) return ret;
    return run_notice(*row, message);
}

// --- the session

int on_connect() {
    PR_NOTICE("mqtt connect");
    // None of these steps depends on the success of the one before. The sync starts with a fresh
    // count of retries but does nothing while the home is inactive; the delayed activation then
    // starts a sync of its own.
    ctrl_topics_follow();
    LOG_CALL(rori_ctrl_sync_all_info(TY_MQ_CONN_SYNC_DELAY_TM, 0));
    LOG_CALL(rori_ctrl_delay_active(DELAY_ACTIVE_MS));
    return ctrl_job_post([] { LOG_CALL(rori_ctrl_http_report_dev_ability()); });
}

int on_disconnect() {
    PR_NOTICE("mqtt disconnect");
    return rori_ctrl_post_all_dev_offline();
}

}  // namespace

int rori_ctrl_mqc_init() {
    const STEP_S steps[] = {
        {"call EVENT_MQTT_CON.listen() return ",
         [] { return EVENT_MQTT_CON.listen(TY_CTRL_EVENT_DESC, on_connect); }},
        {"call EVENT_MQTT_DISC.listen() return ",
         [] { return EVENT_MQTT_DISC.listen(TY_CTRL_EVENT_DESC, on_disconnect); }},
    };
    if (const int ret = run_steps(steps)) return ret;

    constexpr std::pair<uint32_t, int (*)(cJSON*)> HANDLERS[] = {
        {TY_PRO_ROOM_UPDATE, on_room_notice},
        {TY_PRO_DEV_REQ, on_dev_notice},
        {TY_PRO_SCREEN_MSG_NOTIFY, on_screen_notice},
        {TY_PRO_SCREEN_FREQUENTLY_MSG_NOTIFY, on_frequent_notice},
    };
    for (const auto& [protocol, handler] : HANDLERS)
        if (const int ret = iot_mqc_app_register_cb(protocol, handler)) return ret;
    return OPRT_OK;
}
