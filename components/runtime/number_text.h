// A number that came as a text. Pure; any thread.
//
//   const std::optional<uint16_t> group = number_of_text<uint16_t>("00ff", 16);
#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string_view>

// None unless the whole text is a number that NUMBER can hold: no blank, no "+", no "0x",
// and a "-" only where NUMBER has a sign.
template <std::integral NUMBER>
std::optional<NUMBER> number_of_text(std::string_view text, int base = 10) {
    NUMBER number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number, base);
    if (error != std::errc() || end != text.end()) return std::nullopt;
    return number;
}

// The same into a field, which stays as it is for none.
template <std::integral NUMBER>
bool number_take(std::string_view text, NUMBER& field, int base = 10) {
    const std::optional<NUMBER> number = number_of_text<NUMBER>(text, base);
    if (number) field = *number;
    return number.has_value();
}
