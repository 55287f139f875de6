#include "tools/cloud/cloud_commands.h"

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_schema.h"

namespace {

TYPED_DP_S typed_dp(const CLOUD_HOME_S& home, const std::string& dir, const std::string& device,
                    const std::string& dp, const std::string& value, bool to_set) {
    const std::string& pid = home.devices.at(command_device(home, device)).pid;
    const auto dps = cloud_schema_dps(cloud_schema(dir, pid));
    std::string ids;
    for (const auto& [id, known] : dps) {
        ids += (ids.empty() ? "" : ", ") + std::to_string(id);
        if (std::to_string(id) != dp) continue;
        const std::string name = "DP " + dp + " of " + device;
        if (to_set && known.read_only) command_mistake(name + " only reports");
        if (const auto json = cloud_dp_json(known, value)) return {id, *json};
        command_mistake(name + " takes " + cloud_dp_takes(known) + ", not \"" + value + '"');
    }
    command_mistake(device + " has no DP \"" + dp + "\", only " + ids);
}

}  // namespace

TOPICS cloud_commands(StandInCloud& cloud) {
    return {
        cloud_device_commands(cloud),   cloud_rule_commands(cloud),
        cloud_gateway_commands(cloud),  cloud_lock_commands(cloud),
        cloud_group_commands(cloud),    cloud_security_commands(cloud),
        cloud_screen_commands(cloud),   cloud_replacement_commands(cloud),
        cloud_coupling_commands(cloud),
    };
}

void command_needs_cloud(const StandInCloud& cloud) {
    if (!cloud.is_on()) command_fail("the cloud is off");
}

std::string command_device(const CLOUD_HOME_S& home, const std::string& word) {
    const std::string id = cloud_find_device(home, word);
    if (!home.devices.contains(id))
        command_mistake('"' + word + "\" is not one device of the home; list shows them");
    return id;
}

TYPED_DP_S command_dp(const CLOUD_HOME_S& home, const std::string& dir, const std::string& device,
                      const std::string& dp, const std::string& value) {
    return typed_dp(home, dir, device, dp, value, true);
}

TYPED_DP_S command_dp_value(const CLOUD_HOME_S& home, const std::string& dir,
                            const std::string& device, const std::string& dp,
                            const std::string& value) {
    return typed_dp(home, dir, device, dp, value, false);
}
