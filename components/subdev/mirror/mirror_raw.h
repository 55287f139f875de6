// A value on its way from one DP to another, and how such values lie in a raw DP:
//
//   01 | DP id, kind, length (2 bytes, high first), value | DP id, ...
//
// A bool is one byte, a number or a bitmap four (high first), a text its
// characters, and an enum its name with a NUL. Pure functions.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The kinds are the property types up to PROP_BITMAP, and this one. It has the
// number of PROP_STRUCT: structs and arrays are not mirrored.
constexpr uint8_t MIRROR_RAW = 5;

struct MIRROR_VALUE_S {
    uint8_t kind = 0;
    int32_t number = 0;     // of a bool (0 or 1), a value, a bitmap
    std::string text = {};  // of a string; the name of an enum; the bytes of a raw one
    bool operator==(const MIRROR_VALUE_S&) const = default;
};

struct MIRROR_ENTRY_S {
    uint8_t dpid = 0;
    MIRROR_VALUE_S value;
};

// Up to the first entry that is cut off, without those too short for their kind.
std::vector<MIRROR_ENTRY_S> mirror_raw_entries(std::string_view raw);

// What a raw DP gets: the entry, or of a raw one only its bytes. Empty: too long.
std::string mirror_raw_build(const MIRROR_ENTRY_S& entry);
