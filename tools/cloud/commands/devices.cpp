// Looking at devices and switching them.
#include "tools/cloud/cloud_commands.h"

namespace {

constexpr int PROTOCOL_MAX = 65535;
constexpr int PERMIT_MAX_S = 86400;

void do_list(StandInCloud& cloud, const WORDS&, std::ostream& out) {
    out << cloud.list();
}

void do_set(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const CLOUD_HOME_S home = cloud.home();
    const TYPED_DP_S dp = command_dp(home, cloud.dir(), args[0], args[1], args[2]);
    const CLOUD_GATEWAY_S* own = cloud_find_named(home, command_device(home, args[0]));
    if (own && own->wifi) command_mistake(args[0] + " hears the panels, not this cloud");
    command_needs_cloud(cloud);
    std::string line;
    if (cloud.set(args[0], dp.id, dp.value, &line) != 0) command_fail("not sent");
    out << line << std::endl;
    (void)command_answer(dp, CLOUD_WAIT_MS, [&](int left_ms) {
        return cloud.wait_report(args[0], dp.id, left_ms, &line);
    });
    out << line << '\n';
}

void do_send(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    command_device(cloud.home(), args[0]);
    const int protocol = int(command_number(args[1], "PROTOCOL", 0, PROTOCOL_MAX));
    const std::string members = args.size() > 3 ? args[3] : "";
    if (!json_parse_whole(args[2])) command_mistake("DATA is no JSON");
    if (!members.empty() && !cJSON_IsObject(json_parse_whole(members).get()))
        command_mistake("MEMBERS is no JSON object");
    command_needs_cloud(cloud);
    std::string line;
    if (cloud.send(args[0], protocol, args[2], members, &line) != 0) command_fail("not sent");
    out << line << '\n';
}

void do_permit(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    command_device(cloud.home(), "gw");
    const int seconds = int(command_number(args[0], "SECONDS", 0, PERMIT_MAX_S));
    command_needs_cloud(cloud);
    std::string line;
    if (cloud.permit(seconds, &line) != 0) command_fail("not sent");
    out << line << std::endl;
    const JSON_PTR answer = cloud.wait_message("gw", CLOUD_PERMIT_ANSWER);
    if (!answer) command_fail("no answer; is the alarm armed?");
    if (cJSON_HasObjectItem(cJSON_GetObjectItem(answer.get(), "data"), "errorCode"))
        command_fail("the gateway has no room for more devices");
    out << (seconds > 0 ? "devices may join\n" : "no more devices join\n");
}

void do_remove(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const CLOUD_HOME_S home = cloud.home();
    const std::string id = command_device(home, args[0]);
    const CLOUD_GATEWAY_S* own = cloud_find_named(home, id);
    if (own && !own->wifi)
        command_mistake(args[0] + " is a gateway; it leaves by: send " + args[0] + " 11 {}");
    command_needs_cloud(cloud);
    if (own) {  // nobody but the panels has to know
        if (cloud.remove(id) != 0) command_fail("not stored");
        return;
    }
    std::string line;
    if (cloud.remove_sub_device(id, &line) != 0) command_fail("not sent");
    out << line << '\n';
}

}  // namespace

TOPIC_S cloud_device_commands(StandInCloud& cloud) {
    return {
        "app: devices, named by name, by the start of the id, or as gw and panel",
        {
            {"list", "", "the devices, their data points and values", "list",
             command_on(cloud, do_list)},
            {"set", "DEVICE DP VALUE", "switch something and wait for its report", "set gw 1 true",
             command_on(cloud, do_set)},
            {"send", "DEVICE PROTOCOL DATA [MEMBERS]", "send any message, unchecked",
             R"(send gw 5 {"dps":{"2":7}})", command_on(cloud, do_send)},
            {"permit", "SECONDS", "let devices join the home; 0 ends it", "permit 60",
             command_on(cloud, do_permit)},
            {"remove", "DEVICE", "take a device out of the home", "remove a001",
             command_on(cloud, do_remove)},
        },
    };
}
