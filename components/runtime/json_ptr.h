// JSON_PTR, a cJSON tree with an owner, and the short ways to read from a tree.
#pragma once

#include <cjson/cJSON.h>

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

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
// The same as a whole number; one beyond the range is its end.
inline int json_int(const cJSON* object, const char* member, int otherwise = 0) {
    const cJSON* item = cJSON_GetObjectItem(object, member);
    return cJSON_IsNumber(item) ? item->valueint : otherwise;
}

// The texts in an array, without its other elements; none for what is no array.
inline std::vector<std::string> json_strings(const cJSON* array) {
    std::vector<std::string> texts;
    for (const cJSON* item = cJSON_IsArray(array) ? array->child : nullptr; item; item = item->next)
        if (cJSON_IsString(item)) texts.emplace_back(item->valuestring);
    return texts;
}
inline JSON_PTR json_array_of(std::span<const std::string> texts) {
    JSON_PTR array(cJSON_CreateArray());
    for (const std::string& text : texts)
        cJSON_AddItemToArray(array.get(), cJSON_CreateString(text.c_str()));
    return array;
}

// A text as it stands in JSON: with quotes, and escaped.
inline std::string json_quoted(std::string_view text) {
    return json_text(JSON_PTR(cJSON_CreateString(std::string(text).c_str())));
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
