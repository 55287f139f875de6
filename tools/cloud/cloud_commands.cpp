/*
 * Checks what a person typed against the home and the product's schema, and waits for the report
 * that shows a command worked. A device word becomes an id first, then the DP and its value are
 * looked up in the schema of that device's product. The result is a TYPED_DP_S, against which
 * command_answer compares the reports. Mistakes and failures end the command inside
 * command_mistake and command_fail, so functions here have no return after them.
 */
#include "tools/cloud/cloud_commands.h"

#include <algorithm>

#include "runtime/plat_clock.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_schema.h"

namespace {

TYPED_DP_S typed_dp(const CLOUD_HOME_S& home, const std::string& dir, const std::string& device,
                    const std::string& dp, const std::string& value, bool to_set) {
    // at() finds its entry, because command_device gives back only ids that the home contains.
    const std::string& pid = home.devices.at(command_device(home, device)).pid;
    const auto dps = cloud_schema_dps(cloud_schema(dir, pid));
    std::string ids;
    for (const auto& [id, known] : dps) {
        // The ids are gathered along the way, so that the message after the loop can list them all
        // when no DP fits.
        ids += (ids.empty() ? "" : ", ") + std::to_string(id);
        // Compared as text, so "01" does not find DP 1, and a word that is no number needs no case
        // of its own.
        if (std::to_string(id) != dp) continue;
        const std::string name = "DP " + dp + " of " + device;
        if (to_set && known.read_only) command_mistake(name + " only reports");
        if (const auto json = cloud_dp_json(known, value)) return {id, *json, known};
        command_mistake(name + " takes " + cloud_dp_takes(known) + ", not \"" + value + '"');
    }
    command_mistake(device + " has no DP \"" + dp + "\", only " + ids);
}

}  // namespace

JSON_PTR command_answer(const TYPED_DP_S& dp, int timeout_ms,
                        const std::function<JSON_PTR(int left_ms)>& next) {
    // The end is fixed once, so unfitting reports do not prolong the wait: with 5000 ms and a
    // report after 2000, the next wait gets 3000.
    const int64_t until_ms = plat_now_ms() + timeout_ms;
    std::string last;
    for (int64_t left_ms = timeout_ms; left_ms > 0; left_ms = until_ms - plat_now_ms()) {
        JSON_PTR value = next(int(left_ms));
        if (!value) break;
        last = json_text(value);
        if (cloud_dp_answers(dp.type, dp.value, last)) return value;
    }
    // The last unfitting value is kept to tell a silent device from one that reports something
    // else.
    command_fail(last.empty() ? "no report" : "it reports only " + last + ", not " + dp.value);
}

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
    // An empty id, for an unknown or ambiguous word, fails here, and so does the id of a gateway
    // that is not among the devices.
    if (home.devices.contains(id)) return id;
    const auto has_name = [&](const auto& item) { return item.second.name == word; };
    // Only a shared name gets its own message; an id start that fits several devices ends in the
    // general one below.
    if (const auto count = std::ranges::count_if(home.devices, has_name); count > 1)
        command_mistake(std::to_string(count) + " devices are called \"" + word +
                        "\"; take the start of an id");
    command_mistake('"' + word + "\" is not one device of the home; list shows them");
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
