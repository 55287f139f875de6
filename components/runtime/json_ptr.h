// JSON_PTR: a cJSON tree with an owner; json_text: its text, without blanks.
#pragma once

#include <cjson/cJSON.h>

#include <memory>
#include <string>

struct JSON_FREE {
    void operator()(cJSON* tree) const { cJSON_Delete(tree); }
};
using JSON_PTR = std::unique_ptr<cJSON, JSON_FREE>;

// Empty for no tree.
inline std::string json_text(const cJSON* tree) {
    const std::unique_ptr<char, decltype(&cJSON_free)> text(
        tree ? cJSON_PrintUnformatted(tree) : nullptr, cJSON_free);
    return text ? text.get() : std::string();
}
