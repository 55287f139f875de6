// What a person can ask of the stand-in cloud, at the prompt and of `rori-cloud`.
//
// One file in commands/ for each topic. A new one is such a file, its line
// below, and its row in cloud_commands.cpp.
#pragma once

#include "tools/cloud/cloud_home.h"
#include "tools/cloud/cloud_schema.h"
#include "tools/cloud/stand_in_cloud.h"
#include "tools/prompt/commands.h"

TOPICS cloud_commands(StandInCloud& cloud);

TOPIC_S cloud_coupling_commands(StandInCloud& cloud);
TOPIC_S cloud_device_commands(StandInCloud& cloud);
TOPIC_S cloud_group_commands(StandInCloud& cloud);
TOPIC_S cloud_security_commands(StandInCloud& cloud);
TOPIC_S cloud_gateway_commands(StandInCloud& cloud);
TOPIC_S cloud_lock_commands(StandInCloud& cloud);
TOPIC_S cloud_replacement_commands(StandInCloud& cloud);
TOPIC_S cloud_rule_commands(StandInCloud& cloud);
TOPIC_S cloud_screen_commands(StandInCloud& cloud);

// For the rows, also those of other peers. Each ends the command when it isn't so.
void command_needs_cloud(const StandInCloud& cloud);   // it is on
void command_needs_backup(const StandInCloud& cloud);  // ... and has one of "gw"
CLOUD_TELL_CB command_lines(std::ostream& out);
// The id of the device that the word names.
std::string command_device(const CLOUD_HOME_S& home, const std::string& word);

struct TYPED_DP_S {
    int id;
    std::string value;  // JSON text
    CLOUD_DP_S type = {};
};
// Waits for the report that answers a command, and gives its value. `next` is to wait for the
// next one of this DP. With none, or only with other values, the command ends as a failure.
JSON_PTR command_answer(const TYPED_DP_S& dp, int timeout_ms,
                        const std::function<JSON_PTR(int left_ms)>& next);
// A value that the device's schema lets a command set. `dir` is the cloud's.
TYPED_DP_S command_dp(const CLOUD_HOME_S& home, const std::string& dir, const std::string& device,
                      const std::string& dp, const std::string& value);
// The same for a value that the device may report.
TYPED_DP_S command_dp_value(const CLOUD_HOME_S& home, const std::string& dir,
                            const std::string& device, const std::string& dp,
                            const std::string& value);

// The JSON of a rule, from the arguments of `rule add`.
std::string command_rule(const CLOUD_HOME_S& home, const std::string& dir, const WORDS& words);
