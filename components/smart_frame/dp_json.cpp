/*
 * Appends JSON strings and integers to the caller's buffer without clearing it, so that successive
 * calls compose one message.
 */
#include "smart_frame/dp_json.h"

#include <charconv>

namespace {

// The letter after the backslash; 0: none, written as a number if at all.
char escape_of(char c) {
    constexpr std::string_view PLAIN = "\"\\\b\f\n\r\t";
    constexpr std::string_view ESCAPED = "\"\\bfnrt";
    const size_t i = PLAIN.find(c);
    return i == PLAIN.npos ? '\0' : ESCAPED[i];
}

}  // namespace

void dp_json_text(std::string_view text, std::string& out) {
    constexpr char DIGITS[] = "0123456789abcdef";
    out += '"';
    for (const char c : text) {
        if (const char letter = escape_of(c)) {
            out += '\\';
            out += letter;
        } else if (uint8_t(c) < ' ') {
            out += "\\u00";
            out += DIGITS[uint8_t(c) >> 4];
            out += DIGITS[uint8_t(c) & 15];
        } else {
            out += c;
        }
    }
    out += '"';
}

void dp_json_number(int64_t number, std::string& out) {
    char text[24];
    out.append(text, std::to_chars(text, text + sizeof text, number).ptr);
}
