// Backups, and the replacement of a device. That of a gateway needs the whole home.
#include <algorithm>

#include "tools/cloud/cloud_commands.h"
#include "tools/cloud/cloud_lines.h"

namespace {

void do_backup(StandInCloud& cloud, const WORDS&, std::ostream& out) {
    command_device(cloud.home(), "gw");
    command_needs_cloud(cloud);
    if (cloud.backup("gw", command_lines(out)) == 0) return;
    const CLOUD_HOME_S home = cloud.home();
    const std::string gw = cloud.device_id();
    if (std::ranges::none_of(home.devices, [&](const auto& item) {
            return item.second.gw == gw && item.first != gw;
        }))
        command_fail("no backup came; a gateway without devices makes none");
    for (const auto& [device, file] : home.offers)
        if (home.devices.contains(device) && home.devices.at(device).gw == gw)
            command_fail("no backup came; the gateway is busy with the update of " +
                         cloud_short_name(home, device));
    command_fail("no backup came; the gateway is busy with a restore or a replacement");
}

void do_recover(StandInCloud& cloud, const WORDS&, std::ostream& out) {
    command_needs_backup(cloud);
    if (cloud.recover("gw", command_lines(out)) != 0) command_fail("it has not recovered");
}

void do_replace(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const std::string broken = command_device(cloud.home(), args[0]);
    const std::string fresh = command_device(cloud.home(), args[1]);
    command_needs_cloud(cloud);
    const int ret = cloud.replace(broken, fresh, command_lines(out));
    if (ret == -2) command_mistake("OLD and NEW are two devices of one gateway");
    if (ret != 0) command_fail("the job has failed");
    out << args[1] << " has taken the place of " << args[0] << '\n';
}

}  // namespace

CLOUD_TELL_CB command_lines(std::ostream& out) {
    return [&out](const std::string& line) { out << line << std::endl; };
}

void command_needs_backup(const StandInCloud& cloud) {
    const CLOUD_HOME_S home = cloud.home();
    if (!home.archives.contains(command_device(home, "gw")))
        command_mistake("the cloud has no backup of the gateway; try: backup");
    command_needs_cloud(cloud);
}

TOPIC_S cloud_replacement_commands(StandInCloud& cloud) {
    return {
        "replacing: a gateway, or a device",
        {
            {"backup", "", "have the gateway make one now", "backup", command_on(cloud, do_backup)},
            {"gateway recover", "", "have it go back to its last backup", "gateway recover",
             command_on(cloud, do_recover)},
            {"replace", "OLD NEW", "put a new device into a broken one's groups",
             "replace a002 a004", command_on(cloud, do_replace)},
        },
    };
}
