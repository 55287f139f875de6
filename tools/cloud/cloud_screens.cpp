// What the user does in the app, and wall panels show: rooms, names, buttons, what is hidden.
#include "tools/cloud/cloud_screens.h"

#include <algorithm>

#include "runtime/bytes.h"
#include "storage/store_file.h"
#include "tools/cloud/cloud_state.h"

namespace {

constexpr size_t GROUP_ID_MAX_SIZE = 5;

bool is_group_id(std::string_view word) {
    return !word.empty() && word.size() <= GROUP_ID_MAX_SIZE &&
           word.find_first_not_of("0123456789") == word.npos;
}

int change_device(CLOUD_STATE_S& st, std::string_view name, const auto& change) {
    std::unique_lock lock(st.mtx);
    const auto found = st.home.devices.find(cloud_find_device(st.home, name));
    if (found == st.home.devices.end()) return -2;
    change(found->second);
    lock.unlock();
    return cloud_save(st);
}

// 0: that product has no such button.
int button_dp(const cJSON* screen, int number) {
    const cJSON* codes = cJSON_GetObjectItem(screen, "codes");
    if (json_string(screen, "category") != "cjkg" || !cJSON_IsObject(codes)) return 0;
    for (const cJSON* code = codes->child; code; code = code->next)
        if (json_string(codes, code->string) == "scene_" + std::to_string(number))
            return atoi(code->string);
    return 0;
}

}  // namespace

std::string StandInCloud::screen_id(std::string_view device) const {
    const std::lock_guard lock(st_->mtx);
    return cloud_screen_id(st_->home, cloud_find_device(st_->home, device));
}

int StandInCloud::room(const std::string& name, const std::vector<std::string>& members) {
    std::unique_lock lock(st_->mtx);
    CLOUD_HOME_S& home = st_->home;
    CLOUD_ROOM_S room = {name};
    for (const std::string& member : members) {
        if (is_group_id(member))
            room.groups.push_back(member);
        else if (!home.devices.contains(room.devices.emplace_back(cloud_find_device(home, member))))
            return -2;
    }
    const auto known = std::ranges::find_if(
        home.rooms, [&](const auto& entry) { return entry.second.name == name; });
    if (known == home.rooms.end() && members.empty()) return -2;
    if (members.empty())
        home.rooms.erase(known);
    else if (known != home.rooms.end())
        known->second = room;
    else
        home.rooms.emplace(home.rooms.empty() ? 1 : home.rooms.rbegin()->first + 1, room);
    lock.unlock();
    return cloud_save(*st_);
}

int StandInCloud::name_dp(std::string_view device, int dp, std::string_view name) {
    return change_device(*st_, device, [&](CLOUD_DEVICE_S& found) { found.dp_names[dp] = name; });
}

int StandInCloud::hide(std::string_view device_or_rule, bool hidden) {
    std::unique_lock lock(st_->mtx);
    const auto rule = st_->home.rules.find(std::string(device_or_rule));
    const bool is_rule = rule != st_->home.rules.end();
    if (is_rule) rule->second.hidden = hidden;
    lock.unlock();
    if (is_rule) return cloud_save(*st_);
    return change_device(*st_, device_or_rule,
                         [&](CLOUD_DEVICE_S& found) { found.hidden = hidden; });
}

int StandInCloud::button(std::string_view device, int number, const std::string& rule) {
    const CLOUD_HOME_S known = home();
    const auto found = known.devices.find(cloud_find_device(known, device));
    if (found == known.devices.end() || (!rule.empty() && !known.rules.contains(rule))) return -2;
    const int dp = button_dp(cloud_screen_file(st_->dir, found->second.pid).get(), number);
    if (dp == 0) return -2;
    return change_device(*st_, device, [&](CLOUD_DEVICE_S& changed) {
        changed.buttons[number] = {dp, rule};
        if (rule.empty()) changed.buttons.erase(number);
    });
}

int StandInCloud::screen(std::string_view pid, std::string_view text) {
    if (!cloud_is_name(pid) || !cJSON_IsObject(json_parse_whole(text).get())) return -2;
    return replace_file(st_->dir + "/products/" + std::string(pid) + ".screen.json",
                        bytes_of(text));
}

JSON_PTR StandInCloud::wait_command(std::string_view device, int dp, int timeout_ms) {
    const std::string id = device_id(device);
    if (id.empty()) return nullptr;
    const auto event = st_->events.take(CLOUD_EVENT_E::COMMAND, id, std::to_string(dp), timeout_ms);
    return event ? json_parse_whole(event->json) : nullptr;
}
