// Between the gateway and its cloud.
#include <algorithm>

#include "tools/cloud/cloud_commands.h"

namespace {

constexpr int BIND_MS = 60000;

void do_bind(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const std::string device = args.empty() ? "gw" : args[0];
    const CLOUD_HOME_S home = cloud.home();
    const CLOUD_GATEWAY_S* known = cloud_find_named(home, device);
    if (!args.empty() && !known) command_mistake('"' + device + "\" is no gateway and no panel");
    const bool with_mesh = args.size() > 1;
    if (with_mesh && (device != "gw" || args[1] != "mesh")) command_mistake("only gw takes a mesh");
    command_needs_cloud(cloud);
    if (cloud.wait_home(device, BIND_MS)) {
        if (with_mesh) command_fail("it is in the home; only one that joins is granted a mesh");
        out << cloud.device_id(device) << " is in the home\n";
        return;
    }
    if (with_mesh && cloud.grant(CLOUD_CAPABILITY_MESH) != 0) command_fail("not stored");
    if (cloud.bind(device, BIND_MS) != 0)
        command_fail("no gateway took the token; does one run, not bound yet?");
    // One that has left the home joins without the name that it may be called by here.
    const std::string id = cloud_find_named(cloud.home(), known ? known->uuid : device)->dev_id;
    if (known && home.devices.contains(known->dev_id))
        (void)cloud.rename(id, home.devices.at(known->dev_id).name);
    if (!cloud.wait_session(id, BIND_MS)) command_fail(id + " joined the home and stays away");
    out << id << " joined the home\n";
}

bool is_version(const std::string& word) {
    const auto dots = std::ranges::count(word, '.');
    return dots >= 1 && dots <= 3 && word.front() != '.' && word.back() != '.' &&
           word.find("..") == word.npos && word.find_first_not_of("0123456789.") == word.npos;
}

void do_upgrade(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const CLOUD_HOME_S home = cloud.home();
    const std::string id = command_device(home, args[0]);
    if (cloud_read_file(args[1]).empty()) command_mistake(args[1] + " is no file, or empty");
    if (!is_version(args[2])) command_mistake("VERSION is like 1.2.3, not \"" + args[2] + '"');
    const int type = args.size() > 3 ? int(command_number(args[3], "TYPE", 0, UINT8_MAX))
                                     : home.devices.at(id).type;
    command_needs_cloud(cloud);
    if (cloud.upgrade(id, args[1], args[2], {type}) != 0) command_fail("not offered");
    out << "offered\n";
}

void do_role(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const CLOUD_HOME_S home = cloud.home();
    const std::string id = command_device(home, args[0]);
    if (home.devices.at(id).gw != id) command_mistake(args[0] + " is no gateway");
    const bool on = command_on_or_off(args[1]);
    command_needs_cloud(cloud);
    std::string line;
    if (cloud.role(id, on, &line) != 0) command_fail("not sent");
    out << line << '\n';
}

void do_trans(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const int ret = cloud.trans(cloud_read_file(args[0]));
    if (ret == -2) command_mistake(args[0] + R"( is no JSON file with a "TPID" and an "FVer")");
    if (ret != 0) command_fail("not stored");
    out << "offered from the gateway's next start on\n";
}

void do_script(StandInCloud& cloud, const WORDS& args, std::ostream&) {
    if (const std::string what = cloud_script_mistake(args[0]); !what.empty())
        command_mistake(what);
    command_needs_cloud(cloud);
    if (cloud.script(args[0]) != 0) command_fail("not carried out");
}

}  // namespace

TOPIC_S cloud_gateway_commands(StandInCloud& cloud) {
    return {
        "setup: the gateway and its cloud",
        {
            {"bind", "[DEVICE] [mesh]", "let gw, or the panel, join the home if it has left",
             "bind", command_on(cloud, do_bind)},
            {"upgrade", "DEVICE FILE VERSION [TYPE]",
             "offer new firmware; TYPE 3: Zigbee, 9: an MCU's", "upgrade gw README.md 2.0.0",
             command_on(cloud, do_upgrade)},
            {"role", "DEVICE on|off", "let a gateway take part in the cluster, or not",
             "role gw off", command_on(cloud, do_role)},
            {"trans", "FILE", "add or replace a product's translation file", "trans mister.json",
             command_on(cloud, do_trans)},
            {"script", "JSON", "let something go wrong in the cloud", R"(script {"fail":3})",
             command_on(cloud, do_script)},
        },
    };
}
