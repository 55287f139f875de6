// Puts the cloud's object for a device into the mirror.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>

struct CTRL_DEV_PARSED_S {
    std::string id;
    std::string name;
    bool is_updated = false;  // it was there before
    bool is_renamed = false;  // also a new one that has a name
};

// What a message has set since ctrl_frame_count gave `asked_at` stays. A new device gets
// `seq`. -1 for an object that lacks a member, or whose ids or key are too long.
int __parse_dev_unlock(const cJSON* object, uint64_t asked_at, int32_t seq,
                       CTRL_DEV_PARSED_S& parsed);
