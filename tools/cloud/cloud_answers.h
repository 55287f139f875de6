// What the stand-in cloud answers to each API: one function an API, over the
// records of the home. Pure but for the random keys; the caller guards the home.
#pragma once

#include <string>
#include <string_view>

#include "tools/cloud/cloud_home.h"

// All that an answer depends on beside the home.
struct CLOUD_CALL_S {
    std::string_view api;
    const cJSON* body;
    std::string schema;  // of the gateway's product, the text of an array
    std::string url;     // "https://HOST:PORT"
};

struct CLOUD_ANSWER_S {
    std::string result;      // JSON text
    std::string error_code;  // not empty: this instead of a result
};

// False for an API without built-in answer.
bool cloud_answer(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call,
                  CLOUD_ANSWER_S& answer);

// The schema of products without a file: a switch (1) and a value (2).
extern const char* const CLOUD_DEFAULT_SCHEMA;

// Names of uploaded files begin so; gateways may write no other.
constexpr const char* CLOUD_UPLOAD_PREFIX = "up-";

std::string cloud_random_text(size_t size);  // letters and digits, 5 bits each
