// A JSON tree as text without white space; "" when it can't be printed.
#pragma once

#include <memory>
#include <string>

#include "runtime/json_ptr.h"

inline std::string json_text(const cJSON* tree) {
    const std::unique_ptr<char, decltype(&cJSON_free)> text(cJSON_PrintUnformatted(tree),
                                                            cJSON_free);
    return text ? text.get() : "";
}
