// Groups and scenes.
#include <algorithm>

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_commands.h"
#include "tools/cloud/cloud_lines.h"
#include "tools/cloud/cloud_schema.h"

namespace {

constexpr int ID_MAX = 65535;
constexpr int GROUP_MIN = 10000;  // a lower one holds scenes
constexpr int ENDPOINT_WAIT_MS = 10000;
constexpr size_t ENDPOINTS_MAX = 10;
constexpr int ASKED_AFTER_MS = 15000;  // a member that doesn't report by itself

std::string id_of(const std::string& word, std::string_view argument) {
    return std::to_string(command_number(word, argument, 0, ID_MAX));
}

// The cloud doesn't know a device's endpoints, but each has a DP.
int patience_ms(StandInCloud& cloud, const WORDS& ids) {
    const CLOUD_HOME_S home = cloud.home();
    size_t endpoints = 0;
    for (const std::string& id : ids) {
        const auto dps = cloud_schema_dps(cloud_schema(cloud.dir(), home.devices.at(id).pid));
        endpoints += std::min(dps.size(), ENDPOINTS_MAX);
    }
    return CLOUD_WAIT_MS + int(endpoints) * ENDPOINT_WAIT_MS;
}

constexpr const char* RESULTS[] = {"", "has no room for it", "is silent", "can't",
                                   "didn't store it"};

// `done` is what those that succeed have done.
void show_results(StandInCloud& cloud, const WORDS& ids, int protocol, const char* done,
                  std::ostream& out) {
    const std::string gw = cloud.home().devices.at(ids.front()).gw;
    const JSON_PTR message = cloud.wait_message(gw, protocol, patience_ms(cloud, ids));
    if (!message) command_fail("no answer");
    const cJSON* data = cJSON_GetObjectItem(message.get(), "data");
    const CLOUD_HOME_S home = cloud.home();
    bool failed = false;
    for (size_t i = 0; i < ids.size(); i++) {
        const cJSON* ret = cJSON_GetArrayItem(cJSON_GetObjectItem(data, "rets"), int(i));
        const size_t code = ret ? size_t(ret->valueint) : std::size(RESULTS);
        const char* result = code == 0                   ? done
                             : code < std::size(RESULTS) ? RESULTS[code]
                                                         : "failed";
        out << cloud_line("answer", home.devices.at(ids[i]).name + ' ' + result) << std::endl;
        failed = failed || code != 0;
    }
    if (failed) command_fail("not all of them");
}

// Only what changes is reported.
void show_reports(StandInCloud& cloud, const CLOUD_HOME_S& before,
                  const std::vector<CLOUD_VALUE_S>& values, std::ostream& out) {
    const int wait_ms = CLOUD_WAIT_MS + ASKED_AFTER_MS + 1000 * int(values.size());
    for (const auto& [device, dp, json] : values) {
        if (!before.devices.contains(device)) continue;
        const auto& known = before.devices.at(device).dps;
        if (known.contains(dp) && known.at(dp) == json) continue;
        const auto types =
            cloud_schema_dps(cloud_schema(cloud.dir(), before.devices.at(device).pid));
        std::string line;
        (void)command_answer({dp, json, types.at(dp)}, wait_ms, [&](int left_ms) {
            return cloud.wait_report(device, dp, left_ms, &line);
        });
        out << line << std::endl;
    }
}

template <bool ADD>
void do_members(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const std::string gid = id_of(args[0], "GID");
    if (ADD && std::stoi(gid) < GROUP_MIN)
        command_mistake("only scene save puts devices into a group below 10000");
    const CLOUD_HOME_S home = cloud.home();
    WORDS ids;
    for (const std::string& word : std::span(args).subspan(1))
        ids.push_back(command_device(home, word));
    command_needs_cloud(cloud);
    std::string line;
    if (cloud.group(gid, ids, ADD, &line) != 0) command_fail("not sent");
    out << line << std::endl;
    show_results(cloud, ids, CLOUD_GROUP_ANSWER, ADD ? "is in the group" : "has left the group",
                 out);
}

void do_set(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const std::string gid = id_of(args[0], "GID");
    const CLOUD_HOME_S home = cloud.home();
    const WORDS members = cloud_group_members(home, gid);
    if (members.empty()) command_mistake("group " + gid + " has no members");
    const TYPED_DP_S dp = command_dp(home, cloud.dir(), members.front(), args[1], args[2]);
    command_needs_cloud(cloud);
    if (cloud.group_set(gid, dp.id, dp.value) != 0) command_fail("not sent");
    out << cloud_line("command", "group " + gid + ' ' + args[1] + " = " + dp.value) << std::endl;
    std::vector<CLOUD_VALUE_S> values;
    for (const std::string& id : members) values.push_back({id, dp.id, dp.value});
    show_reports(cloud, home, values, out);
}

void do_save(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const std::string gid = id_of(args[0], "GID"), sid = id_of(args[1], "SID");
    if (args.size() % 3 != 2) command_mistake("each DEVICE needs its DP and VALUE");
    const CLOUD_HOME_S home = cloud.home();
    std::vector<CLOUD_VALUE_S> values;
    WORDS ids;
    for (size_t at = 2; at < args.size(); at += 3) {
        const TYPED_DP_S dp = command_dp(home, cloud.dir(), args[at], args[at + 1], args[at + 2]);
        const std::string id = command_device(home, args[at]);
        if (!std::ranges::count(ids, id)) ids.push_back(id);  // it answers once
        values.push_back({id, dp.id, dp.value});
    }
    command_needs_cloud(cloud);
    std::string line;
    if (cloud.scene_save(gid, sid, values, &line) != 0) command_fail("not sent");
    out << line << std::endl;
    show_results(cloud, ids, CLOUD_SCENE_ANSWER, "has stored the scene", out);
}

void do_run(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const std::string gid = id_of(args[0], "GID"), sid = id_of(args[1], "SID");
    const CLOUD_HOME_S home = cloud.home();
    const auto scene = home.scenes.find(cloud_scene_name(gid, sid));
    if (scene == home.scenes.end()) command_mistake("group " + gid + " has no scene " + sid);
    command_needs_cloud(cloud);
    std::string line;
    if (cloud.scene_run(gid, sid, &line) != 0) command_fail("not sent");
    out << line << std::endl;
    show_reports(cloud, home, scene->second, out);
}

}  // namespace

TOPIC_S cloud_group_commands(StandInCloud& cloud) {
    return {
        "groups: 10010, 10020, ...; scene save makes those below 10000",
        {
            {"group add", "GID DEVICE...", "put devices into a group", "group add 10010 a001 a002",
             command_on(cloud, do_members<true>)},
            {"group remove", "GID DEVICE...", "take them out", "group remove 10010 a002",
             command_on(cloud, do_members<false>)},
            {"group set", "GID DP VALUE", "switch all members with one frame",
             "group set 10010 1 true", command_on(cloud, do_set)},
            {"scene save", "GID SID DEVICE DP VALUE...", "let devices keep values as a scene",
             "scene save 7 1 a001 1 false a002 1 true", command_on(cloud, do_save)},
            {"scene run", "GID SID", "let them take these values", "scene run 7 1",
             command_on(cloud, do_run)},
        },
    };
}
