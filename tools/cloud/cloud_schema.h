// What the data points of a device take, by its product's schema.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

struct CLOUD_DP_S {
    std::string type;  // "bool", "value", "enum", "string", "bitmap", "raw", ...
    bool read_only = false;
    bool is_event = false;           // each report counts, also of the same value
    int64_t least = 0;               // of a value or a bitmap
    int64_t most = 0;                // ... or of the length of a string
    std::vector<std::string> names;  // of an enum
};

// By id. `schema` is the text of a JSON array.
std::map<int, CLOUD_DP_S> cloud_schema_dps(const std::string& schema);

// Whether a device that was told `sent` may answer with `reported`. Lamps, curtains and the
// like round a number to steps of their own, 254 at the least; what a text or bytes become
// is the device's own.
bool cloud_dp_answers(const CLOUD_DP_S& dp, const std::string& sent, const std::string& reported);

std::string cloud_dp_takes(const CLOUD_DP_S& dp);  // "true or false"
// The JSON text of a value as a person types it; none when the DP doesn't take it.
std::optional<std::string> cloud_dp_json(const CLOUD_DP_S& dp, const std::string& word);
