/*
 * Passes events of the bus on to callbacks that the application registers.
 * `rori_home_ctrl_event_init` subscribes a table of handlers; a handler logs its record, for some
 * events first brings the open device up to date through dev_reports, and then calls the callbacks
 * in the event's Registry. The public subscribe and unsubscribe functions only add to and remove
 * from these registries, so they work before the init too, though no event arrives until then.
 * Handlers and callbacks run one after the other in the thread that delivers the event.
 */
#include "home_control/event_registry.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "home_control/dev_reports.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/callback.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"

namespace {

// The callbacks for one kind of event, called in the order in which they were added. `mtx_` is
// held only while the list is read or changed, never during a call.
template <class ARGUMENT>
class Registry final {
public:
    using CALLBACK = std::function<void(ARGUMENT)>;

    // Only the pointer is kept, so `name` must live as long as the registry; string literals do.
    explicit Registry(const char* name) : name_(name) {}

    int add(const CALLBACK& cb) {
        if (!is_given(cb)) return OPRT_INVALID_PARM;
        std::unique_lock lock(mtx_);
        // Adding a callback twice is no error, but it is kept and called once. A single `remove`
        // then takes it out, as nothing is counted.
        if (find(cb) != all_.end()) return OPRT_OK;
        all_.push_back(cb);
        lock.unlock();
        PR_DEBUG("register SUCCESSFULLY: %p.", callback_address(cb));
        return OPRT_OK;
    }

    int remove(const CALLBACK& cb) {
        if (!is_given(cb)) return OPRT_INVALID_PARM;
        CALLBACK removed;  // ends outside the lock: what it has captured may call in
        std::unique_lock lock(mtx_);
        const auto found = find(cb);
        if (found == all_.end()) return OPRT_NOT_FOUND;
        // `erase` then destroys only an empty function under the lock. Without the swap, the
        // captures would end while `mtx_` is held, and one that calls in here would lock it a
        // second time.
        removed.swap(*found);
        all_.erase(found);
        lock.unlock();
        PR_DEBUG("unregister SUCCESSFULLY: %p.", callback_address(cb));
        return OPRT_OK;
    }

    void tell(ARGUMENT argument) {
        // The callbacks run on a copy, so they may add or remove, even themselves. One removed
        // during the round may still be called in that round, and one added waits for the next
        // event. Whatever a callback refers to must therefore stay valid a little beyond its
        // removal.
        std::unique_lock lock(mtx_);
        const std::vector<CALLBACK> all = all_;
        lock.unlock();
        for (const CALLBACK& cb : all) cb(argument);
        if (!all.empty()) PR_DEBUG("FINISH CALL cb %u in total.", unsigned(all.size()));
    }

private:
    bool is_given(const CALLBACK& cb) const {
        // Logs the name, as the caller only sees OPRT_INVALID_PARM.
        if (!cb) PR_ERR("%s null", name_);
        return bool(cb);
    }

    auto find(const CALLBACK& cb) {
        // Call it with `mtx_` held, and use the iterator only until the lock is released.
        // `std::function` has no comparison of its own, hence `same_callback`.
        return std::ranges::find_if(
            all_, [&](const CALLBACK& known) { return same_callback(known, cb); });
    }

    const char* name_;
    std::mutex mtx_;  // guards the callbacks
    std::vector<CALLBACK> all_;
};

// The argument type must fit the record that the matching handler passes on. Records go by
// reference, while a room id and the time go by value.
struct REGISTRIES_S {
    Registry<const TY_CTRL_ONLINE_EVENT_S&> dev_online{"dev_online_cb"};
    Registry<const TY_CTRL_SHORTCUT_EVENT_S&> dev_shortcut{"dev_shortcut_cb"};
    Registry<const TY_CTRL_DP_NAME_EVENT_S&> dp_name_update{"dp_name_update_cb"};
    Registry<const TY_CTRL_DEV_CHANGE_S&> dev_change{"dev_change_cb"};
    Registry<const TY_CTRL_ICON_EVENT_S&> dev_icon_update{"dev_icon_update_cb"};
    Registry<const TY_CTRL_DEV_NAME_EVENT_S&> dev_name_update{"dev_name_update_cb"};
    Registry<const TY_CTRL_DPS_CHANGE_S&> dev_dps_update{"dev_dps_update_cb"};
    Registry<const TY_CTRL_ROOM_CHANGE_S&> room_change{"room_change_cb"};
    Registry<const TY_SCENE_CHANGE_S&> scene_change{"scene_change_cb"};
    Registry<const TY_SCENE_ICON_EVENT_S&> scene_icon_update{"scene_icon_update_cb"};
    Registry<const TY_SCENE_NAME_EVENT_S&> scene_name_update{"scene_name_update_cb"};
    Registry<int32_t> scene_room_change{"scene_room_change_cb"};
    Registry<const SCENE_SWITCH_RULE_NOTIFY_S&> scene_switch_info_notify{
        "scene_switch_info_notify_cb"};
    Registry<TIME_S> time_sync{"time_sync_cb"};
};

// Never destroyed: threads may still use it while the process exits.
REGISTRIES_S& registries() {
    // The first call creates it, and the language makes that safe when several threads come at
    // once.
    static auto* all = new REGISTRIES_S;
    return *all;
}

// The handlers. The open device comes first, so that a callback that calls in finds it current.

void on_online(const TY_CTRL_ONLINE_EVENT_S& event) {
    PR_DEBUG("event oneline devid : %s, online state : %d", event.dev_id.c_str(), event.online);
    // Its Turn has ended on return, so the registry's callbacks run without `tell_mtx` and may
    // themselves cause a refresh.
    _rori_home_ctrl_dev_online_update_event(event);
    registries().dev_online.tell(event);
}

void on_shortcut(const TY_CTRL_SHORTCUT_EVENT_S& event) {
    PR_DEBUG("dev shortcut update: dev_id %s.", event.dev_id.c_str());
    // Open devices have no part in this event, so only the registry is told.
    registries().dev_shortcut.tell(event);
}

void on_dp_name(const TY_CTRL_DP_NAME_EVENT_S& event) {
    PR_DEBUG("dp name update: devid %s, dp_code %s, dp_name %s", event.dev_id.c_str(),
             uni_printable(event.std_code).c_str(), uni_printable(event.name).c_str());
    _rori_home_ctrl_dp_name_update_notify(event);
    registries().dp_name_update.tell(event);
}

void on_dev_change(const TY_CTRL_DEV_CHANGE_S& event) {
    PR_DEBUG("dev:%s change type: %d", uni_printable(event.dev_id).c_str(), event.kind);
    // The refresh finds out by itself whether the device is gone, back or changed; `kind` is only
    // logged. An empty id would refresh all open devices.
    home_ctrl_refresh(event.dev_id);
    registries().dev_change.tell(event);
}

void on_dev_icon(const TY_CTRL_ICON_EVENT_S& event) {
    PR_DEBUG("icon path update: devid %s, icon_path %s.", event.dev_id.c_str(),
             event.icon_path.c_str());
    _rori_home_ctrl_dev_icon_path_update_notify(event);
    registries().dev_icon_update.tell(event);
}

void on_dev_name(const TY_CTRL_DEV_NAME_EVENT_S& event) {
    PR_DEBUG("dev name update: devid %s, name %s.", event.dev_id.c_str(),
             uni_printable(event.name).c_str());
    // Handles hear of the name only if it differs from the cached one, whereas the registry below
    // is told each time.
    _rori_home_ctrl_dev_name_update_notify(event);
    registries().dev_name_update.tell(event);
}

void on_dps_change(const TY_CTRL_DPS_CHANGE_S& event) {
    PR_DEBUG("dev dps update: devid: %s, is_category_changed: %d, is_has_shortcut: %d",
             event.dev_id.c_str(), event.is_category_changed, event.is_has_shortcut);
    // Forces a rebuild even if the shape is the same, so the handles of an open device are told
    // before the registry's callbacks run.
    _ir_code_get_cb(event);
    registries().dev_dps_update.tell(event);
}

void on_room_change(const TY_CTRL_ROOM_CHANGE_S& event) {
    PR_DEBUG("change type: %d room:%d dev num old:%u --> new:%u", event.type, event.room_id,
             event.old_num, event.new_num);
    registries().room_change.tell(event);
}

void on_scene_change(const TY_SCENE_CHANGE_S& event) {
    PR_DEBUG("scene:%s change type: %d", uni_printable(event.id).c_str(), event.type);
    registries().scene_change.tell(event);
}

void on_scene_icon(const TY_SCENE_ICON_EVENT_S& event) {
    PR_DEBUG("icon path update: scene %s, icon_path %s.", uni_printable(event.id).c_str(),
             event.icon_path.c_str());
    registries().scene_icon_update.tell(event);
}

void on_scene_name(const TY_SCENE_NAME_EVENT_S& event) {
    PR_DEBUG("scene:%s update name : %s", uni_printable(event.id).c_str(),
             uni_printable(event.name).c_str());
    registries().scene_name_update.tell(event);
}

// Takes a reference although the registry takes a value, because `hand_over` accepts only handlers
// of a `const RECORD&`.
void on_scene_room(const int32_t& room_id) {
    PR_DEBUG("room: %d", room_id);
    registries().scene_room_change.tell(room_id);
}

void on_switch_rules(const SCENE_SWITCH_RULE_NOTIFY_S& event) {
    PR_DEBUG("dev:%s rule_cnt:%d", event.dev_id.c_str(), int(event.items.size()));
    __event_scene_switch_info_notify_cb(event);
    registries().scene_switch_info_notify.tell(event);
}

// Ignores the event's data and reads the clock once, so all callbacks of a round get the same
// time. It needs no record and so stands in the table without `with_record`.
int on_time_sync(void*) {
    PR_DEBUG("time changed");
    registries().time_sync.tell(uni_time_get_posix());
    return OPRT_OK;
}

template <class RECORD>
int hand_over(void (*handler)(const RECORD&), const void* data) {
    // RECORD is deduced from the handler, and the cast cannot be checked. The event in the table
    // must therefore carry exactly the type that its handler takes.
    if (!data) {
        PR_ERR("%s null", "event");
        return OPRT_INVALID_PARM;
    }
    handler(*static_cast<const RECORD*>(data));
    return OPRT_OK;
}

// A handler as a subscriber of the bus.
template <auto HANDLER>
int with_record(void* data) {
    // The bus takes a plain function with no context argument. Having the handler as a template
    // argument gives each one a function of its own.
    return hand_over(HANDLER, data);
}

// To add an event, write a handler that takes its record by const reference and list it here. Two
// events share `on_dps_change`, so both cause a rebuild and reach the same registry.
constexpr std::pair<const char*, int (*)(void*)> EVENTS[] = {
    {TY_EVENT_DEV_SHORTCUT_REPORT, with_record<on_shortcut>},
    {TY_EVENT_DEV_ONLINE_UPDATE, with_record<on_online>},
    {TY_EVENT_DEV_DP_NAME_UPDATE, with_record<on_dp_name>},
    {TY_EVENT_CC_DEV_CHANGE, with_record<on_dev_change>},
    {TY_EVENT_DEV_NAME_UPDATE, with_record<on_dev_name>},
    {TY_EVENT_DEV_ICON_PATH_UPDATE, with_record<on_dev_icon>},
    {TY_EVENT_SCENE_CHANGE, with_record<on_scene_change>},
    {TY_EVENT_SCENE_NAME_UPDATE, with_record<on_scene_name>},
    {TY_EVENT_SCENE_ICON_PATH_UPDATE, with_record<on_scene_icon>},
    {TY_EVENT_CC_IR_CODE_GET, with_record<on_dps_change>},
    {TY_EVENT_CC_DPS_CHANGE, with_record<on_dps_change>},
    {"time.sync", on_time_sync},
    {TY_EVENT_CC_ROOM_CHANGE, with_record<on_room_change>},
    {TY_EVENT_SCENE_ROOM_CHANGE, with_record<on_scene_room>},
    {RORI_SCENE_SWITCH_MGR_RULE_INFO_ASYNC, with_record<on_switch_rules>},
};

}  // namespace

int rori_home_ctrl_event_init() {
    // The reports that keep open devices current are subscribed before the events below.
    LOG_CALL(_rori_home_ctrl_dev_sub_or_unsubscribe_event(true));
    for (const auto& [event, handler] : EVENTS)
        if (const int ret = rori_base_event_subscribe(event, HOME_CTR_SDK_DES, handler))
            PR_ERR("call rori_subscribe(%s) return %d", event, ret);
    return OPRT_OK;
}

// As with the other subscribe functions below, an empty callback gives OPRT_INVALID_PARM, and one
// already known gives OPRT_OK without being added again.
int rori_home_ctrl_subscribe_dev_online(const RORI_HOME_CTRL_CB<TY_CTRL_ONLINE_EVENT_S>& cb) {
    return registries().dev_online.add(cb);
}
int rori_home_ctrl_unsubscribe_dev_online(const RORI_HOME_CTRL_CB<TY_CTRL_ONLINE_EVENT_S>& cb) {
    // The callback must match the one that was added, by `same_callback`; otherwise the result is
    // OPRT_NOT_FOUND. This holds for the other unsubscribe functions too.
    return registries().dev_online.remove(cb);
}

int rori_home_ctrl_subscribe_dev_shortcut(const RORI_HOME_CTRL_CB<TY_CTRL_SHORTCUT_EVENT_S>& cb) {
    return registries().dev_shortcut.add(cb);
}
int rori_home_ctrl_unsubscribe_dev_shortcut(const RORI_HOME_CTRL_CB<TY_CTRL_SHORTCUT_EVENT_S>& cb) {
    return registries().dev_shortcut.remove(cb);
}

int rori_home_ctrl_subscribe_dp_name_update(const RORI_HOME_CTRL_CB<TY_CTRL_DP_NAME_EVENT_S>& cb) {
    return registries().dp_name_update.add(cb);
}
int rori_home_ctrl_unsubscribe_dp_name_update(
    const RORI_HOME_CTRL_CB<TY_CTRL_DP_NAME_EVENT_S>& cb) {
    return registries().dp_name_update.remove(cb);
}

// Called for any device, open or not. If it is open, its views have been refreshed by then.
int rori_home_ctrl_subscribe_dev_change(const RORI_HOME_CTRL_CB<TY_CTRL_DEV_CHANGE_S>& cb) {
    return registries().dev_change.add(cb);
}
int rori_home_ctrl_unsubscribe_dev_change(const RORI_HOME_CTRL_CB<TY_CTRL_DEV_CHANGE_S>& cb) {
    return registries().dev_change.remove(cb);
}

int rori_home_ctrl_subscribe_dev_icon_update(const RORI_HOME_CTRL_CB<TY_CTRL_ICON_EVENT_S>& cb) {
    return registries().dev_icon_update.add(cb);
}
int rori_home_ctrl_unsubscribe_dev_icon_update(const RORI_HOME_CTRL_CB<TY_CTRL_ICON_EVENT_S>& cb) {
    return registries().dev_icon_update.remove(cb);
}

// Called for each name event, even one that leaves the name as it was.
int rori_home_ctrl_subscribe_dev_name_update(
    const RORI_HOME_CTRL_CB<TY_CTRL_DEV_NAME_EVENT_S>& cb) {
    return registries().dev_name_update.add(cb);
}
int rori_home_ctrl_unsubscribe_dev_name_update(
    const RORI_HOME_CTRL_CB<TY_CTRL_DEV_NAME_EVENT_S>& cb) {
    return registries().dev_name_update.remove(cb);
}

// Called for both TY_EVENT_CC_IR_CODE_GET and TY_EVENT_CC_DPS_CHANGE; the record does not say
// which of the two it was.
int rori_home_ctrl_subscribe_dev_dps_update(const RORI_HOME_CTRL_CB<TY_CTRL_DPS_CHANGE_S>& cb) {
    return registries().dev_dps_update.add(cb);
}
int rori_home_ctrl_unsubscribe_dev_dps_update(const RORI_HOME_CTRL_CB<TY_CTRL_DPS_CHANGE_S>& cb) {
    return registries().dev_dps_update.remove(cb);
}

int rori_home_ctrl_subscribe_room_change(const RORI_HOME_CTRL_CB<TY_CTRL_ROOM_CHANGE_S>& cb) {
    return registries().room_change.add(cb);
}
int rori_home_ctrl_unsubscribe_room_change(const RORI_HOME_CTRL_CB<TY_CTRL_ROOM_CHANGE_S>& cb) {
    return registries().room_change.remove(cb);
}

// Scene changes go straight to these callbacks, with no device refreshed before.
int rori_home_ctrl_subscribe_scene_change(const RORI_HOME_CTRL_CB<TY_SCENE_CHANGE_S>& cb) {
    return registries().scene_change.add(cb);
}
int rori_home_ctrl_unsubscribe_scene_change(const RORI_HOME_CTRL_CB<TY_SCENE_CHANGE_S>& cb) {
    return registries().scene_change.remove(cb);
}

int rori_home_ctrl_subscribe_scene_icon_update(const RORI_HOME_CTRL_CB<TY_SCENE_ICON_EVENT_S>& cb) {
    return registries().scene_icon_update.add(cb);
}
int rori_home_ctrl_unsubscribe_scene_icon_update(
    const RORI_HOME_CTRL_CB<TY_SCENE_ICON_EVENT_S>& cb) {
    return registries().scene_icon_update.remove(cb);
}

int rori_home_ctrl_subscribe_scene_name_update(const RORI_HOME_CTRL_CB<TY_SCENE_NAME_EVENT_S>& cb) {
    return registries().scene_name_update.add(cb);
}
int rori_home_ctrl_unsubscribe_scene_name_update(
    const RORI_HOME_CTRL_CB<TY_SCENE_NAME_EVENT_S>& cb) {
    return registries().scene_name_update.remove(cb);
}

// The callback gets the bare room id, by value, so it may keep it after the call.
int rori_home_ctrl_subscribe_scene_room_change(const std::function<void(int32_t)>& cb) {
    return registries().scene_room_change.add(cb);
}
int rori_home_ctrl_unsubscribe_scene_room_change(const std::function<void(int32_t)>& cb) {
    return registries().scene_room_change.remove(cb);
}

// These callbacks get the whole event with all its items, while the handles of an open device get
// a reduced list just before.
int rori_home_ctrl_subscribe_scene_switch_info_notify(
    const RORI_HOME_CTRL_CB<SCENE_SWITCH_RULE_NOTIFY_S>& cb) {
    return registries().scene_switch_info_notify.add(cb);
}
int rori_home_ctrl_unsubscribe_scene_switch_info_notify(
    const RORI_HOME_CTRL_CB<SCENE_SWITCH_RULE_NOTIFY_S>& cb) {
    return registries().scene_switch_info_notify.remove(cb);
}

// The time is the one read when the event was handled, so a callback late in the round gets a
// slightly older one.
int rori_home_ctrl_subscribe_time_sync(const std::function<void(TIME_S)>& cb) {
    return registries().time_sync.add(cb);
}
int rori_home_ctrl_unsubscribe_time_sync(const std::function<void(TIME_S)>& cb) {
    return registries().time_sync.remove(cb);
}
