// Arithmetic as in C, without names and without unary operators. Pure.
//
//   numbers     12  -3  0x1F  10L  1.5  1.5f  1.0e3
//   operators   * / %   + -   << >>   &   ^   |      the first bind most tightly
//
// Integers wrap around. A token has 31 characters at most, and no more than 64
// numbers, operators and parentheses may wait for what follows them.
#pragma once

#include <cstdint>
#include <string_view>
#include <variant>

using MATH_VALUE = std::variant<int32_t, int64_t, float, double>;

// The kind of the result, 1 to 4 in the order above. -1: no expression, a
// division of integers by zero, or a floating operand for % or for bits.
int math_expr_eval(MATH_VALUE& result, std::string_view text);
