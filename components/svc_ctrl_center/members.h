// Members of the cloud's JSON as the mirror reads them: one of the wrong kind is missing.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"

constexpr size_t TY_CTRL_NAME_LEN = 64;
constexpr std::string_view TY_CTRL_GROUP_PREFIX = "$G_";  // and its number: a group's id

constexpr int OPRT_CTRL_BAD_FORM = -9;  // an answer or an item that has not the form of its kind

std::optional<int32_t> ctrl_integer(const cJSON* item);      // a number without a fraction
std::optional<int32_t> ctrl_integer(std::string_view text);  // decimal, and nothing else
uint8_t ctrl_dp_id(const cJSON* item);                       // 0 for all but 1 to 255
uint32_t ctrl_time(const cJSON* object);                     // its "t", or 0
std::string ctrl_group_id(const cJSON* number);              // empty for what is no integer
// The node id in a report or command that travels under `id`; empty when that itself is meant.
std::string ctrl_cid(const cJSON* message, std::string_view id);

// Not empty, not longer, and fit for a log line.
bool ctrl_is_id(std::string_view text, size_t size_max);
std::string ctrl_name(std::string_view text);  // cut to what a name may be

JSON_PTR ctrl_parse(std::string_view text);

void rori_ctrl_utils_print_json(const cJSON* message);  // without its secrets
