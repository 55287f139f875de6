// What the user does with groups and scenes in the app.
#include <algorithm>

#include "tools/cloud/cloud_state.h"

namespace {

constexpr int DP_COMMAND = 5;
constexpr int GROUP_OPERATION = 202;
constexpr int SCENE_OPERATION = 204;
constexpr int SCENE_RUN = 206;

// The value goes in as it is and must be JSON text; `more` is members without braces. Device "a1",
// DP 1 and true with "ctype":3 give {"cid":"a1","dps":{"1":true},"ctype":3}.
std::string dp_command(const CLOUD_VALUE_S& value, const std::string& more) {
    return R"({"cid":)" + json_quoted(value.device) + R"(,"dps":{")" + std::to_string(value.dp) +
           "\":" + value.json + "}," + more + '}';
}

std::string operation(bool add, const std::vector<std::string>& ids, const std::string& more) {
    // The action is the negation of `add`: 0 adds, 1 removes.
    return R"({"action":)" + std::to_string(!add) + R"(,"cids":)" + json_text(json_array_of(ids)) +
           ',' + more + '}';
}

std::string scene_ids(const std::string& gid, const std::string& sid) {
    return R"("gid":)" + json_quoted(gid) + R"(,"sid":)" + json_quoted(sid);
}

std::string gateway_of(const CLOUD_HOME_S& home, const std::string& device) {
    return home.devices.contains(device) ? home.devices.at(device).gw : "";
}

void forget_report(CLOUD_STATE_S& st, const std::string& device, int dp) {
    st.events.forget(CLOUD_EVENT_E::REPORT, device, std::to_string(dp));
}

}  // namespace

std::vector<std::string> cloud_group_members(const CLOUD_HOME_S& home, const std::string& gid) {
    std::vector<std::string> ids;
    for (const auto& [id, device] : home.devices)
        if (device.groups.contains(gid)) ids.push_back(id);
    return ids;
}

std::string cloud_scene_name(const std::string& gid, const std::string& sid) {
    return gid + '/' + sid;
}

// All words are turned into ids before anything is sent, so one unknown device stops the whole
// call. The message goes to the gateway of the first device only, and the home's record of members
// is not changed here.
int StandInCloud::group(const std::string& gid, std::vector<std::string> devices, bool add,
                        std::string* line) {
    if (devices.empty()) return -2;
    for (std::string& device : devices)
        if ((device = device_id(device)).empty()) return -2;
    // Old answers are dropped before sending, so that a later wait cannot take one of them for the
    // answer to this message.
    st_->events.forget(CLOUD_EVENT_E::MESSAGE, "", std::to_string(CLOUD_GROUP_ANSWER));
    return send(gateway_of(home(), devices.front()), GROUP_OPERATION,
                operation(add, devices, R"("gid":)" + json_quoted(gid)), "", line);
}

// Changes only the cloud's own record and sends nothing. -2 also means that the device was not in
// the group, and then nothing is saved.
int StandInCloud::drop_member(const std::string& gid, std::string_view device) {
    const std::string id = device_id(device);
    {
        const std::lock_guard lock(st_->mtx);
        const auto found = st_->home.devices.find(id);
        if (found == st_->home.devices.end() || found->second.groups.erase(gid) == 0) return -2;
    }
    return cloud_save(*st_);
}

int StandInCloud::group_set(const std::string& gid, int dp, const std::string& json) {
    const std::vector<std::string> members = cloud_group_members(home(), gid);
    if (members.empty()) return -2;
    // Reports from before the command could pass for its result, so they go first, for every
    // member.
    for (const std::string& id : members) forget_report(*st_, id, dp);
    // One command is sent, by way of the first member; "mbid" makes it one for the group.
    return send(members.front(), DP_COMMAND,
                dp_command({members.front(), dp, json}, R"("ctype":2,"mbid":)" + json_quoted(gid)));
}

int StandInCloud::scene_save(const std::string& gid, const std::string& sid,
                             std::vector<CLOUD_VALUE_S> values, std::string* line) {
    std::vector<std::string> ids;
    for (CLOUD_VALUE_S& value : values) {
        if ((value.device = device_id(value.device)).empty()) return -2;
        // A device with several DPs has several values but belongs in the list of ids once.
        if (std::ranges::count(ids, value.device) == 0) ids.push_back(value.device);
    }
    if (ids.empty()) return -2;
    {
        const std::lock_guard lock(st_->mtx);
        // This replaces all values of an earlier scene with the same name. It stays recorded even
        // when a send below fails.
        st_->home.scenes[cloud_scene_name(gid, sid)] = values;
    }
    if (const int ret = cloud_save(*st_)) return ret;

    st_->events.forget(CLOUD_EVENT_E::MESSAGE, "", std::to_string(CLOUD_SCENE_ANSWER));
    // Each device gets its values first; the scene operation follows only when all of these were
    // sent.
    for (const CLOUD_VALUE_S& value : values)
        if (const int ret = send(value.device, DP_COMMAND, dp_command(value, R"("ctype":3)")))
            return ret;
    return send(gateway_of(home(), ids.front()), SCENE_OPERATION,
                operation(true, ids, scene_ids(gid, sid)), "", line);
}

int StandInCloud::scene_run(const std::string& gid, const std::string& sid, std::string* line) {
    // The copy is declared in the loop's head so that it lives as long as the loop. For an unknown
    // scene the [] adds an empty entry to this copy only, and the run is sent all the same.
    for (CLOUD_HOME_S known = home();
         const CLOUD_VALUE_S& value : known.scenes[cloud_scene_name(gid, sid)])
        forget_report(*st_, value.device, value.dp);
    return send("gw", SCENE_RUN, '{' + scene_ids(gid, sid) + '}', "", line);
}
