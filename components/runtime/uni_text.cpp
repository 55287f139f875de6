/*
 * Compares, checks, escapes, formats and joins texts, keeping no state between calls. Views need
 * not end with a NUL, and new texts come back as strings that own their memory. The exception is
 * mm_strdup, whose copy belongs to the caller.
 */
#include "runtime/uni_text.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>

#include "runtime/tal_os.h"

int uni_strcmp(std::string_view a, std::string_view b) {
    const int order = a.compare(b);
    // compare promises only a sign, so this reduces it to -1, 0 or 1.
    return (order > 0) - (order < 0);
}

int uni_strncasecmp(std::string_view a, std::string_view b, size_t n) {
    // No more than the longer text is looked at, so n may be larger than both.
    n = std::min(n, std::max(a.size(), b.size()));
    const auto at = [](std::string_view text, size_t i) {
        // Past its end a text reads as 0: "ab" against "abc" gives 0 - 99 = -99. Bytes count as
        // unsigned, so those above 0x7F sort after the letters.
        return i < text.size() ? int{uint8_t(uni_tolower(text[i]))} : 0;
    };
    for (size_t i = 0; i < n; ++i)
        if (const int diff = at(a, i) - at(b, i)) return diff;
    return 0;
}

int uni_find_last_char(std::string_view text, size_t skip, char c) {
    if (skip >= text.size()) return -1;
    // For "a.b.c" with skip 2 the search starts at index 5 - 2 - 1 = 2 and finds the dot at 1. The
    // check above keeps this subtraction from wrapping.
    const size_t at = text.rfind(c, text.size() - skip - 1);
    return at == text.npos ? -2 : int(at);
}

bool uni_is_valid_version(std::string_view text) {
    constexpr size_t MAX_CHARS = 10, MAX_DIGITS = 8;
    if (text.size() > MAX_CHARS) return false;
    for (int groups = 1; groups <= 3; ++groups) {
        // When only digits are left the search finds nothing, and min turns that into the length
        // of the rest.
        const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
        if (digits == 0 || digits > MAX_DIGITS) return false;
        if (digits == text.size()) return true;
        if (text[digits] != '.') return false;
        text.remove_prefix(digits + 1);
    }
    return false;
}

std::string uni_printable(std::string_view text) {
    constexpr char HEX[] = "0123456789abcdef";
    std::string out;
    // Unsigned, so that the bytes of UTF-8 from 0x80 on are kept and not taken for control
    // characters.
    for (const uint8_t c : text) {
        if (c < 0x20 || c == 0x7F)
            out += {'\\', 'x', HEX[c >> 4], HEX[c & 15]};
        else
            out += char(c);
    }
    return out;
}

char* mm_strdup(const char* text) {
    if (!text) return nullptr;
    const size_t size = std::strlen(text) + 1;
    auto* copy = static_cast<char*>(tal_malloc(size));
    if (copy) std::memcpy(copy, text, size);
    return copy;
}

std::string uni_format(const char* format, ...) {
    va_list args, again;
    va_start(args, format);
    // The first pass, which only measures, uses up its arguments; the second needs its own copy.
    va_copy(again, args);
    const int size = std::vsnprintf(nullptr, 0, format, args);
    va_end(args);
    // A format error gives a negative size and ends as an empty text.
    std::string text(size_t(std::max(size, 0)), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    return text;
}

std::string uni_join(std::span<const std::string> texts, char separator) {
    std::string joined;
    for (const std::string& text : texts) joined += text + separator;
    // Each text brought a separator: "a" and "b" with a comma make "a,b,", and the last one goes.
    if (!joined.empty()) joined.pop_back();
    return joined;
}
