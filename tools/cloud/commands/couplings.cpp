// Data points that follow each other, and devices that the cloud hands to the gateway.
#include "tools/cloud/cloud_commands.h"

namespace {

int dp_of(const std::string& word) {
    return int(command_number(word, "DP", 1, 255));
}

std::string target_of(const CLOUD_HOME_S& home, const std::string& word) {
    return word.starts_with(CLOUD_MIRROR_GROUP) ? word : command_device(home, word);
}

CLOUD_MIRROR_WAY_E way_of(const std::string& word) {
    if (word == "forward") return CLOUD_MIRROR_FORWARD;
    if (word == "backward") return CLOUD_MIRROR_BACKWARD;
    command_mistake("forward or backward, not \"" + word + '"');
}

void show_ack(int ack, std::ostream& out) {
    if (ack < 0) command_fail("no answer");
    if (ack != 0) command_fail("ack " + std::to_string(ack) + ": the gateway refuses it");
    out << "ack 0\n";
}

void do_add(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const CLOUD_HOME_S home = cloud.home();
    const CLOUD_MIRROR_S pair = {command_device(home, args[0]), dp_of(args[1]),
                                 target_of(home, args[2]), dp_of(args[3]),
                                 args.size() > 4 ? way_of(args[4]) : CLOUD_MIRROR_BOTH};
    command_needs_cloud(cloud);
    show_ack(cloud.mirror_add(pair), out);
}

void do_remove(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const CLOUD_HOME_S home = cloud.home();
    const std::string from = command_device(home, args[0]);
    const std::string to = args.size() > 1 ? target_of(home, args[1]) : "";
    command_needs_cloud(cloud);
    show_ack(cloud.mirror_remove(from, to), out);
}

void do_sync(StandInCloud& cloud, const WORDS&, std::ostream& out) {
    command_device(cloud.home(), "gw");
    command_needs_cloud(cloud);
    std::string line;
    if (cloud.mirror_sync(&line) != 0) command_fail("not sent");
    out << line << '\n';
}

void do_adopt(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    if (args[0] != "mesh" && args[0] != "matter")
        command_mistake("mesh or matter, not \"" + args[0] + '"');
    command_device(cloud.home(), "gw");
    command_needs_cloud(cloud);
    std::string line;
    const int ret =
        cloud.adopt(args[0] == "mesh" ? CLOUD_MESH_DEVICE : CLOUD_MATTER_DEVICE, args[1], &line);
    if (ret == -2) command_mistake('"' + args[1] + "\" is taken, or unfit for an id");
    if (ret != 0) command_fail("not sent");
    out << line << '\n';
}

}  // namespace

TOPIC_S cloud_coupling_commands(StandInCloud& cloud) {
    return {
        "couplings: mirrored data points (TO is a device, or a group as gid_10010); mesh and "
        "Matter",
        {
            {"mirror add", "FROM DP TO DP [forward|backward]",
             "let two data points follow each other", "mirror add a001 1 a002 1",
             command_on(cloud, do_add)},
            {"mirror remove", "FROM [TO]", "end that, for one target or all", "mirror remove a001",
             command_on(cloud, do_remove)},
            {"mirror sync", "", "let the gateway fetch them all anew", "mirror sync",
             command_on(cloud, do_sync)},
            {"adopt", "mesh|matter ID", "hand the gateway a device of another radio",
             "adopt mesh 0008", command_on(cloud, do_adopt)},
        },
    };
}
