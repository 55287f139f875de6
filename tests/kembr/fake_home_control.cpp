/*
 * Answers the home control, list and scene calls from one home in memory, so that a test decides
 * which devices exist and which calls fail. A test fills that object directly; the free functions
 * read it under its mutex, and those that need a device go from the handle to its id and then to
 * the device. Opening a device stores its callbacks, which a report later calls on the reporting
 * thread with the mutex held. A set is only recorded as text and leaves the device's values as
 * they were.
 */
#include "tests/kembr/fake_home_control.h"

#include <algorithm>

#include "panel_scenes/scene_trigger.h"

namespace {

using HANDLE = RORI_HOME_CTRL_DEV_DES_S;
FAKE_HOME_S& home = fake_home();

// Anything that is neither bool nor int32_t counts as an enum, which is how a text gets its type.
TY_CTRL_PROP_TP type_of(const TY_CTRL_DP_VALUE& value) {
    if (std::holds_alternative<bool>(value)) return PROP_BOOL;
    return std::holds_alternative<int32_t>(value) ? PROP_VALUE : PROP_ENUM;
}

// A bool becomes "1" or "0" and a colour "h/s/v"; "-" stands for any other alternative.
std::string text_of(const RORI_HOME_CTRL_VALUE& value) {
    if (const auto* on = std::get_if<bool>(&value)) return std::to_string(*on);
    if (const auto* number = std::get_if<int32_t>(&value)) return std::to_string(*number);
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* c = std::get_if<RORI_HOME_CTRL_COLOUR_S>(&value))
        return std::to_string(c->h) + '/' + std::to_string(c->s) + '/' + std::to_string(c->v);
    return "-";
}

// Holds the mutex for the whole of `use`. The result is -2 for a handle that is not open and -6
// when the handle is open but a test has taken its device out of the list.
int with_device(HANDLE handle, const std::function<int(FAKE_DEVICE_S&)>& use) {
    const std::lock_guard lock(home.mtx);
    if (!home.handles.contains(handle.fd)) return -2;
    const auto found =
        std::ranges::find(home.devices, home.handles[handle.fd].first, &FAKE_DEVICE_S::id);
    return found == home.devices.end() ? -6 : use(*found);
}

// An empty list leaves `out` as the caller had it, so only the result tells.
template <class LIST>
int give(const LIST& list, LIST& out, int when_empty) {
    if (list.empty()) return when_empty;
    out = list;
    return 0;
}

}  // namespace

// Never deleted, so threads that still run at exit find it alive.
FAKE_HOME_S& fake_home() {
    static auto* one = new FAKE_HOME_S;
    return *one;
}

// The id must be in the list, as the result of the search is dereferenced unchecked. Takes no
// lock: once other threads run, the caller holds the mutex for as long as it uses the reference.
FAKE_DEVICE_S& FAKE_HOME_S::device(std::string_view id) {
    return *std::ranges::find(devices, id, &FAKE_DEVICE_S::id);
}

std::vector<std::string> FAKE_HOME_S::open_ids() {
    const std::lock_guard lock(mtx);
    std::vector<std::string> ids;
    for (const auto& [fd, open] : handles) ids.push_back(open.first);
    std::ranges::sort(ids);
    return ids;
}

// The callbacks run under the mutex, which is recursive so that they may call back into the home.
// They must not close the handle they belong to, because the loop stands on its map entry.
void FAKE_HOME_S::tell(std::string_view id,
                       const std::function<void(const RORI_HOME_CTRL_DEV_CBS_S&)>& tell) {
    const std::lock_guard lock(mtx);
    for (const auto& [fd, open] : handles)
        if (open.first == id) tell(open.second);
}

// Replaces a stored DP only if code and type both match, and adds none. An integer 1 for a bool
// switch_led is thus told to the callbacks while the stored bool stays.
void FAKE_HOME_S::report(std::string_view id, const RORI_HOME_CTRL_DP_S& dp) {
    const std::lock_guard lock(mtx);
    for (auto& known : device(id).dps)
        if (known.dp_code == dp.dp_code && known.dp_type == dp.dp_type) known = dp;
    tell(id, [&](const auto& cbs) {
        if (cbs.report_cb) cbs.report_cb(dp);
    });
}

void FAKE_HOME_S::report(std::string_view id, const RORI_HOME_CTRL_CUSTOM_DP_S& dp) {
    const std::lock_guard lock(mtx);
    for (auto& known : device(id).custom)
        if (known.dp_id == dp.dp_id && known.prop_tp == dp.prop_tp) known = dp;
    tell(id, [&](const auto& cbs) {
        if (cbs.report_custom_cb) cbs.report_custom_cb(dp);
    });
}

RORI_HOME_CTRL_DP_S dp(std::string code, TY_CTRL_DP_VALUE value) {
    return {std::move(code), TY_CTRL_MODE_RW, type_of(value), {}, rori_home_ctrl_value_of(value)};
}

// Keeps the value as given, whereas the DP with a code converts it first.
RORI_HOME_CTRL_CUSTOM_DP_S dp(int id, TY_CTRL_DP_VALUE value) {
    return {uint32_t(id), type_of(value), TY_CTRL_MODE_RW, {}, value};
}

int rori_get_dev_brief_info_list(std::vector<RORI_DEV_BRIEF_INFO_S>& list) {
    const std::lock_guard lock(home.mtx);
    std::vector<RORI_DEV_BRIEF_INFO_S> shown;
    for (const FAKE_DEVICE_S& dev : home.devices)
        if (dev.shown) shown.push_back({dev.id, dev.name, dev.category, "", dev.online});
    // A set failure code wins over the contents. Without one, no shown device gives -6, as no room
    // does below, while an empty scene list counts as success.
    return home.list_failure ? home.list_failure : give(shown, list, -6);
}

int rori_get_room_info_list(std::vector<RORI_ROOM_INFO_S>& list) {
    const std::lock_guard lock(home.mtx);
    return home.list_failure ? home.list_failure : give(home.rooms, list, -6);
}

int rori_iot_scene_get_list(RORI_SCENE_LIST& list) {
    const std::lock_guard lock(home.mtx);
    return home.list_failure ? home.list_failure : give(home.scenes, list, 0);
}

// Writes the status in both cases; nothing is run or recorded.
int rori_scene_triggle(std::string_view id, RORI_SCENE_STATUS_E& status) {
    const std::lock_guard lock(home.mtx);
    const bool is_known = std::ranges::count(home.scenes, id, &RORI_SCENE_INFO_S::id) > 0;
    status = is_known ? RORI_SCENE_ALL_ONLINE : RORI_SCENE_CANNOT_RUN;
    return is_known ? 0 : -1;
}

HANDLE rori_home_ctrl_dev_open(std::string_view dev_id, RORI_HOME_CTRL_DEV_CBS_S cbs) {
    const std::lock_guard lock(home.mtx);
    const auto found = std::ranges::find(home.devices, dev_id, &FAKE_DEVICE_S::id);
    if (found == home.devices.end() || !found->opens) return {};
    // Numbers start at 1 and are not used again after a close. A refused open returns earlier and
    // so does not count in `opens`.
    home.handles[++home.opens] = {found->id, std::move(cbs)};
    return {home.opens};
}

int rori_home_ctrl_dev_close(HANDLE handle) {
    const std::lock_guard lock(home.mtx);
    return home.handles.erase(handle.fd) ? 0 : -2;
}

int rori_home_ctrl_get_dev_brief(HANDLE handle, RORI_HOME_CTRL_DEV_BRIEF_S& brief) {
    return with_device(handle, [&](const FAKE_DEVICE_S& dev) {
        brief = {dev.id, dev.pid, dev.name, dev.category, dev.online, ""};
        return 0;
    });
}

int rori_home_ctrl_dev_get_all_dp(HANDLE handle, std::vector<RORI_HOME_CTRL_DP_S>& dps) {
    return with_device(handle, [&](const FAKE_DEVICE_S& dev) { return give(dev.dps, dps, -952); });
}

int rori_home_ctrl_dev_get_all_custom_dp(HANDLE handle,
                                         std::vector<RORI_HOME_CTRL_CUSTOM_DP_S>& dps) {
    return with_device(handle, [&](const FAKE_DEVICE_S& dev) { return give(dev.custom, dps, 0); });
}

int rori_home_ctrl_get_dp_name_list(HANDLE handle, std::vector<RORI_HOME_CTRL_DP_NAME_S>& list) {
    return with_device(handle,
                       [&](const FAKE_DEVICE_S& dev) { return give(dev.dp_names, list, -952); });
}

int rori_home_ctrl_dev_get_scene_switch_info(HANDLE, RORI_HOME_CTRL_SCENE_SWITCH_INFO_S&) {
    return 0;
}

// The result -6 means either that the device is gone or that it has no such code.
int rori_home_ctrl_dev_get_dp_value(HANDLE handle, std::string_view code,
                                    RORI_HOME_CTRL_DP_S& out) {
    return with_device(handle, [&](const FAKE_DEVICE_S& dev) {
        const auto found = std::ranges::find(dev.dps, code, &RORI_HOME_CTRL_DP_S::dp_code);
        if (found == dev.dps.end()) return -6;
        out = *found;
        return 0;
    });
}

int rori_home_ctrl_dev_set_dp_value(HANDLE handle, std::string_view code, TY_CTRL_PROP_TP type,
                                    const RORI_HOME_CTRL_VALUE& value) {
    return with_device(handle, [&](const FAKE_DEVICE_S& dev) {
        // Recorded even when set_result is a failure, so a test can see the attempt as well as the
        // result.
        home.sets.push_back(dev.id + ' ' + std::string(code) + ' ' + std::to_string(type) + ' ' +
                            text_of(value));
        return home.set_result;
    });
}
