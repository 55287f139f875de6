// The "Exp" of a rule: a small mapping that stands in the place of a conversion
// function. Here it is read; convert/transition_engine_expand.h applies it. Pure.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

enum EXPAND_TYPE_E : uint32_t {
    EXPAND_NONE = 0,
    EXPAND_MAP = 1,        // {"map":[{"dpV":0,"mtV":16}]}
    EXPAND_BIT = 2,        // {"byte":1,"bit":3}
    EXPAND_DEFAULT = 3,    // {"dp":[{"t":1,"v":5}]}
    EXPAND_MATH = 4,       // {"1":"num/10","2":"num*10"}
    EXPAND_EVENT_MAP = 5,  // {"subMap":[{"dpV":0,"mtV":1}]}
    EXPAND_HEX = 6,        // {"HEX":{"in":"0000000001","out":"A1B2"}}
};

struct EXPAND_PAIR_S {
    int32_t dpV = 0;
    int64_t mtV = 0;
};

// The type says which members count.
struct EXPAND_S {
    EXPAND_TYPE_E EType = EXPAND_NONE;
    std::string Data = {};
    std::string error = {};  // not empty: why `Data` is of no use

    std::vector<EXPAND_PAIR_S> pairs = {};
    int64_t byte = 0, bit = 0;  // both count from 1
    std::optional<int32_t> value = {};
    std::optional<std::string> math_up = {}, math_down = {};
    std::string hex_in = {};
    std::vector<uint8_t> hex_out = {};
};

EXPAND_S expand_parse(EXPAND_TYPE_E type, std::string data);
