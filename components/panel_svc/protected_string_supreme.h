// Guarded strings: text buffers of a fixed size that show when somebody has
// written beside them. For code that hands out a `char*`; records use std::string.
//
//   | 0x2200, capacity | the text, `capacity` bytes | 0x2200, capacity |
//                      ^ what callers hold
#pragma once

#include <cstdint>
#include <string_view>

using PROTECTED_STRING_S = char*;

constexpr int OPRT_STRING_CUT = -24;

// `capacity` counts the NUL. Null when the text doesn't fit.
PROTECTED_STRING_S protected_string_new(uint32_t capacity, std::string_view text);
// Keeps what fits of a longer text, and gives OPRT_STRING_CUT.
int protected_string_copy(PROTECTED_STRING_S string, std::string_view text);
int protected_string_check(const char* string);  // not 0: a guard is damaged
void protected_string_free(PROTECTED_STRING_S string);
