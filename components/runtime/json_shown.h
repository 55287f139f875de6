// A JSON message as it may stand in a log line.
//
// The texts in "dps", and in the "executorProperty" of a rule's action, may be the passwords of
// a lock, so they become "***", at any depth, and so does a "localKey". Pure; any thread.
#pragma once

#include <cjson/cJSON.h>

#include <string>
#include <string_view>

std::string json_shown(const cJSON* message);
// A text that is no JSON, but names one of these members, is "***" as a whole.
std::string json_shown(std::string_view message);
// What stands in "dps", alone.
std::string dps_shown(std::string_view dps);
