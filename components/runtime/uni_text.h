// Small questions about texts. Case means the letters A to Z only.
#pragma once

#include <span>
#include <string>
#include <string_view>

constexpr char uni_tolower(char c) {
    return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c;
}

int uni_strcmp(std::string_view a, std::string_view b);  // -1, 0 or 1
// Compares the first n bytes without regard to case: 0 when they agree, else
// the difference of the first two that don't. A text that ends early differs.
int uni_strncasecmp(std::string_view a, std::string_view b, size_t n);
inline bool uni_same_text(std::string_view a, std::string_view b) {  // but for case
    return a.size() == b.size() && uni_strncasecmp(a, b, a.size()) == 0;
}

std::string uni_join(std::span<const std::string> texts, char separator);

// What printf would write, however long.
[[gnu::format(printf, 1, 2)]] std::string uni_format(const char* format, ...);

// Index of the last `c`, not looking at the last `skip` characters: -1 when
// nothing is left to look at, -2 when it isn't there.
int uni_find_last_char(std::string_view text, size_t skip, char c);

// A version such as 1.0.12: one to three groups of digits, at most 10
// characters in all.
bool uni_is_valid_version(std::string_view text);

// Text from outside as it may stand in a log line: control characters, which
// could forge further lines, become \xNN.
std::string uni_printable(std::string_view text);

// A copy from tal_malloc, for callers that hand it to tal_free; null for null.
char* mm_strdup(const char* text);
