// Members of a JSON object, for readers that must know whether one is there.
//
// One of another kind counts as missing, and a null object has none. Where a default will
// do, json_ptr.h is shorter. What is found belongs to the tree. Pure; any thread.
#pragma once

#include <cjson/cJSON.h>

#include <optional>
#include <string>

// Null for none.
inline const char* json_find_text(const cJSON* object, const char* member) {
    return cJSON_GetStringValue(cJSON_GetObjectItem(object, member));
}
inline const cJSON* json_find_object(const cJSON* object, const char* member) {
    const cJSON* item = cJSON_GetObjectItem(object, member);
    return cJSON_IsObject(item) ? item : nullptr;
}
inline const cJSON* json_find_array(const cJSON* object, const char* member) {
    const cJSON* item = cJSON_GetObjectItem(object, member);
    return cJSON_IsArray(item) ? item : nullptr;
}

inline bool json_has_number(const cJSON* object, const char* member) {
    return cJSON_IsNumber(cJSON_GetObjectItem(object, member));
}

// Copies of a text, which outlive the tree.
inline std::optional<std::string> json_optional_text(const cJSON* object, const char* member) {
    const char* text = json_find_text(object, member);
    return text ? std::optional<std::string>(text) : std::nullopt;
}
// False, and `text` stays as it is, for none.
inline bool json_take_text(const cJSON* object, const char* member, std::string& text) {
    const char* found = json_find_text(object, member);
    if (found) text = found;
    return found != nullptr;
}
