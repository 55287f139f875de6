// What the frames between a phone and the gateway mean.
#pragma once

#include <cstdint>

enum LAN_FRAME_TYPE_E : uint32_t {
    LAN_TYPE_KEY_START = 3,   // the phone's random bytes
    LAN_TYPE_KEY_ANSWER = 4,  // the gateway's, and its proof of the local key
    LAN_TYPE_KEY_FINISH = 5,  // the phone's proof
    LAN_TYPE_COMMAND = 7,
    LAN_TYPE_REPORT = 8,
    LAN_TYPE_HEARTBEAT = 9,
    LAN_TYPE_QUERY = 10,
    LAN_TYPE_TOKEN = 12,
    LAN_TYPE_COMMAND_NEW = 13,
    LAN_TYPE_ADD_SUB_DEV = 14,
    LAN_TYPE_WIFI = 15,
    LAN_TYPE_QUERY_NEW = 16,
    LAN_TYPE_SCENE = 17,
    LAN_TYPE_QUERY_DPS = 18,
    LAN_TYPE_SCENE_BY_ID = 19,
    LAN_TYPE_EXTENSION = 64,
    LAN_TYPE_OWN_KEY = 66,  // has a key of its own before the activation
    LAN_TYPE_GROUP_RESULT = 208,
};

// The response words.
constexpr uint32_t LAN_WORD_OK = 0;
constexpr uint32_t LAN_WORD_ERROR = 1;  // a text follows
