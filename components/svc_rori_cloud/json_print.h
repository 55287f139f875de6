// The text of a JSON tree, without spaces.
#pragma once

#include <memory>
#include <string>

#include "runtime/json_ptr.h"

inline std::string json_print(const cJSON* tree) {
    const std::unique_ptr<char, decltype(&cJSON_free)> text(cJSON_PrintUnformatted(tree),
                                                            cJSON_free);
    return text ? text.get() : "";
}
inline std::string json_print(const JSON_PTR& tree) {
    return json_print(tree.get());
}
