// JSON_PTR: a cJSON tree with an owner.
#pragma once

#include <cjson/cJSON.h>

#include <memory>

struct JSON_FREE {
    void operator()(cJSON* tree) const { cJSON_Delete(tree); }
};
using JSON_PTR = std::unique_ptr<cJSON, JSON_FREE>;
