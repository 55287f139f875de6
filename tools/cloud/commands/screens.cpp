// What wall panels show.
#include "tools/cloud/cloud_commands.h"

namespace {

void do_room(StandInCloud& cloud, const WORDS& args, std::ostream&) {
    const WORDS members(args.begin() + 1, args.end());
    const int ret = cloud.room(args[0], members);
    if (ret == -2 && members.empty()) command_mistake("there is no room \"" + args[0] + '"');
    if (ret == -2) command_mistake("a MEMBER is one device of the home, or the number of a group");
    if (ret != 0) command_fail("not stored");
}

void do_name(StandInCloud& cloud, const WORDS& args, std::ostream&) {
    if (cloud.rename(command_device(cloud.home(), args[0]), args[1]) != 0)
        command_fail("not stored");
}

template <bool HIDDEN>
void do_hide(StandInCloud& cloud, const WORDS& args, std::ostream&) {
    const CLOUD_HOME_S home = cloud.home();
    const std::string id = home.rules.contains(args[0]) ? args[0] : command_device(home, args[0]);
    if (cloud.hide(id, HIDDEN) != 0) command_fail("not stored");
}

void do_button(StandInCloud& cloud, const WORDS& args, std::ostream&) {
    const std::string id = command_device(cloud.home(), args[0]);
    const int ret = cloud.button(id, int(command_number(args[1], "N", 1, UINT8_MAX)), args[2]);
    if (ret == -2 && !cloud.home().rules.contains(args[2]))
        command_mistake("there is no rule \"" + args[2] + "\"; rules shows them");
    if (ret == -2) command_mistake("its product is no scene switch with the code scene_" + args[1]);
    if (ret != 0) command_fail("not stored");
}

}  // namespace

TOPIC_S cloud_screen_commands(StandInCloud& cloud) {
    return {
        "screens: what wall panels show",
        {
            {"room", "NAME [MEMBER...]", "put devices and groups into a room; none deletes it",
             "room Study a001 10010", command_on(cloud, do_room)},
            {"name", "DEVICE TEXT", "give a device a name", "name a001 Desk",
             command_on(cloud, do_name)},
            {"hide", "DEVICE|RULE", "take it off the screens", "hide a001",
             command_on(cloud, do_hide<true>)},
            {"show", "DEVICE|RULE", "bring it back", "show a001",
             command_on(cloud, do_hide<false>)},
            {"button", "DEVICE N RULE",
             "let a button of a scene switch run a rule without conditions", "button a002 1 night",
             command_on(cloud, do_button)},
        },
    };
}
