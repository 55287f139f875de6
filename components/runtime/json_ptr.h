// JSON_PTR, a cJSON tree with an owner, and the short ways to read from a tree.
#pragma once

#include <cjson/cJSON.h>

#include <memory>
#include <string>

struct JSON_FREE {
    void operator()(cJSON* tree) const { cJSON_Delete(tree); }
};
using JSON_PTR = std::unique_ptr<cJSON, JSON_FREE>;

// The tree as text, without blanks; empty for no tree.
inline std::string json_text(const cJSON* tree) {
    const std::unique_ptr<char, decltype(&cJSON_free)> text(
        tree ? cJSON_PrintUnformatted(tree) : nullptr, cJSON_free);
    return text ? text.get() : std::string();
}
inline std::string json_text(const JSON_PTR& tree) {
    return json_text(tree.get());
}

// A member's text; empty when it is missing or no text.
inline std::string json_string(const cJSON* object, const char* member) {
    const char* text = cJSON_GetStringValue(cJSON_GetObjectItem(object, member));
    return text ? text : "";
}
// A member's number; `otherwise` when it is missing or no number.
inline double json_number(const cJSON* object, const char* member, double otherwise = 0) {
    const cJSON* item = cJSON_GetObjectItem(object, member);
    return cJSON_IsNumber(item) ? item->valuedouble : otherwise;
}

// Moves the members of `from` into another object, over those of the same name.
inline void json_merge(cJSON* into, const JSON_PTR& from) {
    while (from && from->child) {
        cJSON* item = cJSON_DetachItemViaPointer(from.get(), from->child);
        const std::string name = item->string;
        cJSON_DeleteItemFromObjectCaseSensitive(into, name.c_str());
        cJSON_AddItemToObject(into, name.c_str(), item);
    }
}

// Whether two texts are the same JSON but for blanks. For outside input never
// cJSON_Compare: its work doubles with each level of nesting.
inline bool json_same(const std::string& a, const std::string& b) {
    const JSON_PTR left(cJSON_Parse(a.c_str()));
    const JSON_PTR right(cJSON_Parse(b.c_str()));
    return left && right && json_text(left) == json_text(right);
}
