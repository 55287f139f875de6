// JSON_PTR, a cJSON tree with an owner, and short ways to read from one.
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
