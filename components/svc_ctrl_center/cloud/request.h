// How the mirror asks the cloud. Both calls wait: make them in a job (lanes.h).
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"

// As the panel, up to three times in a row unless the cloud refuses it. Arguments and results
// are those of iot_httpc_common_post.
int rori_ctrl_http_post(std::string_view api, std::string_view version, std::string_view uuid,
                        std::string_view body, std::string_view extra, JSON_PTR* result);

struct CTRL_REQUEST_S {
    const char* api;
    const char* version;
    std::string body;  // may be empty
};

// Asks, and hands the result, which may be null, to `apply` inside ctrl_home_change.
int ctrl_fetch(const CTRL_REQUEST_S& request, const std::function<int(cJSON* result)>& apply);
