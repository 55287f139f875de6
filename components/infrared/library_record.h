// A remote's code library as a value, and as JSON. Pure functions.
//
//   {"head":"02...","issueType":4,"singleAir":0,"codeDataType":1,"sendTwoTimes":false,
//    "latestUpdateTime":1700000000,"keyCodeList":[{"key":"power","keyId":1,
//    "compressPulse":"01...","keyName":{"zh":"..."},"sendNum":1,"frequency":38000,"weatherStudy":0}]}
//
// That is the stored form. The cloud's differs in "keyName", which is one text there.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "infrared/air_keys.h"
#include "infrared/ir_code.h"
#include "runtime/json_ptr.h"

constexpr std::string_view IR_SINGLE_AIR = "ir_air";  // an air conditioner with plain keys

// Ids name databases and files: 1 to 25 letters, digits, "-" or "_".
bool ir_is_sound_id(std::string_view id);

struct TY_IR_LIB_BASE_S {
    std::string head;
    int issueType = 4;  // how its blaster wants commands
    int singleAir = 0;
    bool sendTwoTimes = false;
    int codeDataType = 1;
    double latestUpdateTime = 0;  // of the cloud; only compared
    uint16_t delay = IR_KEY_DELAY_MS;
};

struct TY_IR_LIB_KEY_S {
    std::string key;   // as the cloud calls it
    std::string name;  // as the panel does: the category's standard name, else the same
    int keyId = 0;
    int sendNum = 1;
    int frequency = IR_LEARNED_HZ;
    std::string code;  // two with a ":" between them are sent in turn
    bool learned = false;
    std::map<std::string, std::string, std::less<>> names;  // for people, by language

    // Null in a language that was not downloaded; one that has no names at all has its own.
    const std::string* name_in(std::string_view lang) const;
};

// The members of a key in the cloud's answers. None without one that is needed.
std::optional<TY_IR_LIB_KEY_S> ir_library_key_read(const cJSON* item);

struct IR_LIBRARY_S {
    TY_IR_LIB_BASE_S base;
    std::vector<TY_IR_LIB_KEY_S> keys;

    std::map<std::string, size_t, std::less<>> by_name;
    std::vector<AIR_KEY_S> state_keys;                   // sorted
    mutable std::vector<std::atomic<uint32_t>> toggles;  // how often each key was sent

    const TY_IR_LIB_KEY_S* find(std::string_view name) const;
    std::atomic<uint32_t>& toggle(const TY_IR_LIB_KEY_S& key) const {
        return toggles[size_t(&key - keys.data())];
    }
};
using IR_LIBRARY_PTR = std::shared_ptr<const IR_LIBRARY_S>;

// From either form; null when it is not whole. `category` is the device's.
std::shared_ptr<IR_LIBRARY_S> ir_library_read(const cJSON* json, std::string_view category);
// Takes the keys' names out of the cloud's answer in that language.
void ir_library_add_names(IR_LIBRARY_S& library, const cJSON* answer, const std::string& lang);
std::string ir_library_print(const IR_LIBRARY_S& library);
