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
    if (cloud.hide(command_device(cloud.home(), args[0]), HIDDEN) != 0) command_fail("not stored");
}

}  // namespace

TOPIC_S cloud_screen_commands(StandInCloud& cloud) {
    return {
        "What wall panels show",
        {
            {"room", "NAME [MEMBER...]", "put devices and groups into a room; none deletes it",
             "room Study a001 10010", command_on(cloud, do_room)},
            {"name", "DEVICE TEXT", "give a device a name", "name a001 Desk",
             command_on(cloud, do_name)},
            {"hide", "DEVICE", "take it off the screens", "hide a001",
             command_on(cloud, do_hide<true>)},
            {"show", "DEVICE", "bring it back", "show a001", command_on(cloud, do_hide<false>)},
        },
    };
}
