// Format lists ("MFmt"): how a value is laid out in a frame. Pure.
//
//   [{"T":4,"L":1,"F":1},{"T":5,"L":2}]     one byte for the DP's value, then two zeros
//
// A broken list is no reason to refuse its file: most rules never look at theirs.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct MT_FIELD_S {
    std::optional<int64_t> T = {};  // type, see MT_TYPES
    std::optional<int64_t> L = {};  // bytes
    bool F = false;                 // it carries the DP's value
};

struct MT_FORMAT_S {
    std::string text = {};
    bool is_list = false;  // the text is a JSON array
    std::vector<MT_FIELD_S> fields = {};
};

MT_FORMAT_S mt_format_parse(std::string text);

// For who reads by it: a list of 32 fields at most, each with a length. Else -1, logged.
int mt_format_check(const MT_FORMAT_S& format);
// For who builds by it: the bytes of all fields. None, logged: one is not 0 to 255 long.
std::optional<size_t> mt_format_size(const MT_FORMAT_S& format);
// The type of its only field, else 0.
uint32_t mt_format_type(const MT_FORMAT_S& format);

struct MT_TYPE_S {
    uint8_t T;
    uint8_t zcl_type;
    uint8_t size = 0;  // not 0: a number that fits a DP
    bool is_signed = false;
};
const MT_TYPE_S* mt_type_find(int64_t T);  // null: none
