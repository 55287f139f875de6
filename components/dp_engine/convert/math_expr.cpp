/*
 * Evaluates an arithmetic text in one pass from left to right with two stacks, one of numbers and
 * one of waiting operators and open parentheses. Evaluation reads an operand, then closing
 * parentheses, then an operator, and carries out what binds at least as tightly before a new
 * operator has to wait. Each step computes in the common type of its two operands, so the type can
 * widen on the way. A failure at any point ends as an empty RESULT, and math_expr_eval then leaves
 * the caller's variable as it was.
 */
#include "dp_engine/convert/math_expr.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <optional>
#include <vector>

#include "runtime/types.h"

namespace {

using RESULT = std::optional<MATH_VALUE>;

constexpr size_t TOKEN_MAX = 31, STACK_MAX = 64;
constexpr char OPERAND_CHARACTERS[] =
    "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_.";

struct OPERATOR_S {
    std::string_view sign;
    int level;  // the smaller binds more tightly
};
// compute() tells the operators apart by their first character alone, so no two signs may begin
// alike. ANY_LEVEL must not be below the greatest level here, or closing a parenthesis would leave
// operators waiting.
constexpr OPERATOR_S OPERATORS[] = {{"*", 3},  {"/", 3},  {"%", 3}, {"+", 4}, {"-", 4},
                                    {"<<", 5}, {">>", 5}, {"&", 8}, {"^", 9}, {"|", 10}};
constexpr int ANY_LEVEL = 10;

// --- numbers

RESULT floating_of(std::string_view token, int sign) {
    double value = 0;
    const auto read = std::from_chars(token.begin(), token.end(), value);
    const std::string_view suffix(read.ptr, token.end());
    if (read.ec != std::errc()) return std::nullopt;
    if (suffix == "f" || suffix == "F") return float(sign * value);
    return suffix.empty() ? RESULT(sign * value) : std::nullopt;
}

RESULT integer_of(std::string_view token, int base, int sign) {
    // On overflow from_chars leaves the value alone but moves past the digits, so
    // 9223372036854775808 counts as INT64_MAX and its suffix is still checked.
    int64_t value = INT64_MAX;  // stays when it is too great
    const auto read = std::from_chars(token.begin(), token.end(), value, base);
    const std::string_view suffix(read.ptr, token.end());
    if (read.ec == std::errc::invalid_argument) return std::nullopt;
    // The magnitude is compared before the sign is applied, so -2147483648 becomes an int64_t, as
    // in C.
    if (suffix.empty() && value <= INT32_MAX) return int32_t(sign * value);
    return suffix.empty() || suffix == "L" || suffix == "l" ? RESULT(sign * value) : std::nullopt;
}

RESULT number_of(std::string_view token) {
    if (token.size() > TOKEN_MAX) return std::nullopt;
    const int sign = token.starts_with('-') ? -1 : 1;
    if (sign < 0) token.remove_prefix(1);
    // Hex goes first, so that a final f in 0x1f is a digit. Only a point makes a number floating:
    // 1.5f is a float, but 1f and 1e3 are refused for their suffix.
    if (token.starts_with("0x")) return integer_of(token.substr(2), 16, sign);
    return token.find('.') != token.npos ? floating_of(token, sign) : integer_of(token, 10, sign);
}

// --- operations

template <std::floating_point T>
RESULT compute(T a, char sign, T b) {
    // clang-format off
    switch (sign) {
        case '+': return a + b;
        case '-': return a - b;
        case '*': return a * b;
        // Zero as divisor is no failure here: it gives an infinity or a NaN, which stays the
        // result unless the caller rejects it.
        case '/': return a / b;
        default:  return std::nullopt;
    }
    // clang-format on
}

// Without sign where it could overflow: that wraps, and never traps.
template <std::integral T>
RESULT compute(T a, char sign, T b) {
    using BITS = std::make_unsigned_t<T>;
    constexpr int WIDTH = std::numeric_limits<BITS>::digits;
    // Only the low eight bits of the count matter, read without sign: -1 becomes 255, and a left
    // shift by it gives 0.
    const int shift = uint8_t(b);
    if (b == 0 && (sign == '/' || sign == '%')) return std::nullopt;
    // clang-format off
    switch (sign) {
        case '+': return T(BITS(a) + BITS(b));
        case '-': return T(BITS(a) - BITS(b));
        case '*': return T(BITS(a) * BITS(b));
        // The smallest integer divided by -1 doesn't fit its type and may trap, so that divisor is
        // handled by negating without sign; the smallest integer stays itself.
        case '/': return b == -1 ? T(-BITS(a)) : a / b;
        case '%': return b == -1 ? 0 : a % b;
        case '<': return shift < WIDTH ? T(BITS(a) << shift) : 0;
        // The cap leaves copies of the sign: -8 >> 40 gives -1, and 8 >> 40 gives 0.
        case '>': return a >> std::min(shift, WIDTH - 1);
        case '&': return a & b;
        case '^': return a ^ b;
        default:  return a | b;
    }
    // clang-format on
}

RESULT compute(const MATH_VALUE& left, const OPERATOR_S& op, const MATH_VALUE& right) {
    return std::visit(
        [&](auto a, auto b) {
            using COMMON = decltype(a + b);
            // A shift also takes the common type: 1 << 40 is 0 in 32 bits, while 1 << 40L is
            // 1099511627776.
            return compute(COMMON(a), op.sign[0], COMMON(b));
        },
        left, right);
}

// --- the expression

// Operands and operators take turns; a parenthesis may stand before any operand.
class Evaluation final {
public:
    explicit Evaluation(std::string_view text) : rest_(text) {}

    RESULT run() {
        while (read_operand()) {
            while (take(")"))
                if (!close()) return std::nullopt;
            // The failed take(")") before this has already dropped blanks, so trailing spaces
            // don't hide the end. The text may end only here, after an operand.
            if (rest_.empty()) return finish();
            if (!read_operator()) break;
        }
        return std::nullopt;
    }

private:
    bool take(std::string_view sign) {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t"), rest_.size()));
        if (!rest_.starts_with(sign)) return false;
        rest_.remove_prefix(sign.size());
        return true;
    }

    bool read_operand() {
        while (take("(")) waiting_.push_back(nullptr);
        // A minus counts as part of the number only in the place of an operand: 3-2 is a
        // subtraction, and 3--2 gives 5.
        const std::string_view token =
            rest_.substr(0, rest_.find_first_not_of(OPERAND_CHARACTERS, rest_.starts_with('-')));
        rest_.remove_prefix(token.size());
        const RESULT number = number_of(token);
        if (number) operands_.push_back(*number);
        return number && operands_.size() + waiting_.size() <= STACK_MAX;
    }

    bool read_operator() {
        for (const OPERATOR_S& op : OPERATORS) {
            if (!take(op.sign)) continue;
            // Reducing before the push groups equal levels from the left: 10-4-3 does 10-4 first.
            // In 2+3*4 the plus has level 4, above 3, so it waits for the product.
            if (!reduce(op.level)) return false;
            waiting_.push_back(&op);
            return true;
        }
        return false;
    }

    // Carries out what waits and binds at least as tightly, back to a parenthesis.
    bool reduce(int level) {
        // Stops at the null of a parenthesis. There is always one operand more than waiting
        // operators, so both operands exist.
        while (!waiting_.empty() && waiting_.back() && waiting_.back()->level <= level) {
            const MATH_VALUE right = operands_.back();
            operands_.pop_back();
            const RESULT value = compute(operands_.back(), *waiting_.back(), right);
            if (!value) return false;
            operands_.back() = *value;
            waiting_.pop_back();
        }
        return true;
    }

    bool close() {
        if (!reduce(ANY_LEVEL) || waiting_.empty()) return false;
        waiting_.pop_back();
        return true;
    }

    RESULT finish() {
        return reduce(ANY_LEVEL) && waiting_.empty() ? RESULT(operands_.back()) : std::nullopt;
    }

    std::string_view rest_;
    std::vector<MATH_VALUE> operands_;
    std::vector<const OPERATOR_S*> waiting_;  // null: an opening parenthesis
};

}  // namespace

// The kind is the variant's index plus 1: 7/2 stores 3 and returns 1, 7/2.0 stores 3.5 and returns
// 4.
int math_expr_eval(MATH_VALUE& result, std::string_view text) {
    const RESULT value = Evaluation(text).run();
    if (!value) return OPRT_COM_ERROR;
    result = *value;
    return int(value->index()) + 1;
}
