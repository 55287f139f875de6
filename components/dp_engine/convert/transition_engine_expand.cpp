/*
 * Converts between a DP and a frame by the expansion of a rule. The expansion's type selects a row
 * of KINDS, with one function for each direction; check then refuses broken rules and unsuitable
 * DPs before that function runs. The functions share no state and write only to the mt or dp they
 * are given. Math takes the longest way: the format shows which field carries the value, evaluate
 * puts the number into the rule's pattern and computes it, and the numbers functions handle the
 * bytes.
 */
#include "dp_engine/convert/transition_engine_expand.h"

#include <algorithm>

#include "dp_engine/convert/math_expr.h"
#include "dp_engine/convert/numbers.h"
#include "dp_engine/failure.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"

namespace {

using RULE = TRANSITION_NODE_T;

// --- maps

constexpr int64_t NO_BYTES = -1;

// The ranges join signed and unsigned values: -2 and 254 both take one byte, 300 takes two, 70000
// four. NO_BYTES has to be tested first, because -1 would fit one byte; a map that means the byte
// FF has to say 255.
size_t fewest_bytes(int64_t value) {
    if (value == NO_BYTES) return 0;
    if (value >= INT8_MIN && value <= UINT8_MAX) return 1;
    return value >= INT16_MIN && value <= UINT16_MAX ? 2 : 4;
}

int map_to_frame(const RULE& rule, const DP_DATA_T& dp, MT_DATA_T& mt) {
    // If a DP value stands in several pairs, the first in the list counts.
    const auto pair = std::ranges::find(rule.Exp.pairs, dp.number(), &EXPAND_PAIR_S::dpV);
    if (pair == rule.Exp.pairs.end()) return OPRT_COM_ERROR;
    PR_DEBUG("do_engine expand enumMap dp2mt match successful dpValue:%d mtValue:%d", pair->dpV,
             int(pair->mtV));
    mt.payload = ByteWriter().le(uint64_t(pair->mtV), fewest_bytes(pair->mtV)).take();
    return 0;
}

int map_to_dp(const RULE& rule, const MT_DATA_T& mt, DP_DATA_T& dp) {
    // A byte is read as 0 to 255, so no real byte can be mistaken for NO_BYTES; a pair with -1
    // matches the empty payload alone.
    const int64_t given = mt.payload.empty() ? NO_BYTES : mt.payload[0];
    const auto pair = std::ranges::find(rule.Exp.pairs, given, &EXPAND_PAIR_S::mtV);
    if (pair == rule.Exp.pairs.end()) return OPRT_COM_ERROR;
    PR_DEBUG("do_engine expand enumMap mt2dp match successful mtValue:%d dpValue:%d", int(given),
             pair->dpV);
    dp.set_number(pair->dpV);
    return 0;
}

int event_to_frame(const RULE& rule, const DP_DATA_T& dp, MT_DATA_T& mt) {
    if (rule.key.SType != MT_EVENT) return DP_ENG_FAIL("dp_engine sub_map without an event");
    const auto pair = std::ranges::find(rule.Exp.pairs, dp.number(), &EXPAND_PAIR_S::dpV);
    if (pair == rule.Exp.pairs.end()) return OPRT_COM_ERROR;
    PR_DEBUG("dp_engine sub_map match successful dpValue:%d mtSubId %d", pair->dpV, int(pair->mtV));
    // Only the event id is set, and the payload stays as it was.
    mt.event = uint32_t(pair->mtV);
    return 0;
}

// --- bits, defaults, patterns

int bit_to_dp(const RULE& rule, const MT_DATA_T& mt, DP_DATA_T& dp) {
    const int64_t byte = rule.Exp.byte, bit = rule.Exp.bit;
    PR_DEBUG("BitMap get byte[%d]bit[%d]", int(byte), int(bit));
    // Both numbers count from 1, and the byte has to lie within the payload before it is read
    // below.
    if (byte < 1 || bit < 1 || byte > std::ssize(mt.payload))
        return DP_ENG_FAIL("dp_engine no such bit in a value of %zu bytes", mt.payload.size());
    // Byte 2 and bit 3 test the second byte with the mask 4, which gives 4 or 0, and for a bool 1
    // or 0. A bit above 8 gives 0 without an error.
    const int32_t masked = bit <= 8 ? mt.payload[size_t(byte - 1)] & 1 << (bit - 1) : 0;
    dp.set_number(dp.mt_obj_dp.type == PROP_BOOL ? masked != 0 : masked);
    return 0;
}

int default_to_dp(const RULE& rule, const MT_DATA_T&, DP_DATA_T& dp) {
    // Without a value in the rule the DP keeps its number, and the result is still 0.
    if (rule.Exp.value) dp.set_number(*rule.Exp.value);
    return 0;
}

int hex_to_frame(const RULE& rule, const DP_DATA_T& dp, MT_DATA_T& mt) {
    const DP_PROP_TP_E type = dp.mt_obj_dp.type;
    ByteWriter head;
    head.u8(type);
    if (!dp.is_text()) head.be32(type == PROP_BOOL ? dp.number() != 0 : uint32_t(dp.number()));
    // The key is the type as one byte and, unless the DP is a text, the number as four bytes, all
    // in hex digits: a number 5 ends in 00000005. A text follows as it is, not in hex. The whole
    // must equal hex_in.
    if (uni_hex_to_ascs(head.view()) + dp.mt_obj_dp.value.dp_str != rule.Exp.hex_in)
        return OPRT_COM_ERROR;
    PR_DEBUG("dp_engine hex match successful dp-hex:%s mt-hex %s",
             uni_printable(rule.Exp.hex_in).c_str(), uni_hex_to_ascs(rule.Exp.hex_out).c_str());
    mt.payload = rule.Exp.hex_out;
    return 0;
}

// --- math

int evaluate(const std::optional<std::string>& pattern, int32_t& number) {
    constexpr size_t EXPRESSION_MAX = 255;
    constexpr std::string_view NUM = "num";
    // A pattern without "num" would ignore the value, so it fails like a missing one.
    if (!pattern || pattern->find(NUM) == pattern->npos)
        return DP_ENG_FAIL("dp_engine math_str error, %s",
                           uni_printable(pattern.value_or("")).c_str());
    std::string text;
    std::string_view rest = *pattern;
    // Replaces each "num" by decimal digits, and goes on behind it, so what was inserted is not
    // searched again. With 7, "num*9/5+32" becomes "7*9/5+32", and integer division gives 44. A
    // negative number works after a minus too: "3-num" with -7 becomes "3--7", which is 10.
    for (size_t at; (at = rest.find(NUM)) != rest.npos; rest.remove_prefix(at + NUM.size()))
        text.append(rest.substr(0, at)).append(std::to_string(number));
    text += rest;
    PR_DEBUG("math_str:%s", uni_printable(text).c_str());

    MATH_VALUE value;
    // The limit holds for the text after replacement, so a pattern may pass with a short number
    // and fail with a long one.
    if (text.size() > EXPRESSION_MAX || math_expr_eval(value, text) < 0) return OPRT_COM_ERROR;
    // Integers are cut to their low 32 bits, so 4294967297 becomes 1. Floating results lose their
    // fraction, and fail if they are not finite or too great.
    const std::optional<int32_t> result = std::visit(
        []<class T>(T v) { return std::is_integral_v<T> ? int32_t(v) : numbers_whole(double(v)); },
        value);
    if (!result) return OPRT_COM_ERROR;
    number = *result;
    return 0;
}

// Where the first field that carries the value stands.
int _msg_format(const MT_FORMAT_S& format, size_t& index) {
    const auto field = std::ranges::find(format.fields, true, &MT_FIELD_S::F);
    if (mt_format_check(format) != 0 || field == format.fields.end())
        return DP_ENG_FAIL("dp_engine _msg_format fail ");
    // The index is of use only after both tests above; with no carrying field it would point
    // behind the last one.
    index = size_t(field - format.fields.begin());
    return 0;
}

int math_to_frame(const RULE& rule, const DP_DATA_T& dp, MT_DATA_T& mt) {
    // Called for its checks alone: the index is dropped, because numbers_write puts the number
    // into every field that carries the value.
    if (size_t index = 0; _msg_format(rule.MFmt, index) != 0) return OPRT_COM_ERROR;
    int32_t number = dp.number();
    if (evaluate(rule.Exp.math_down, number) != 0) return DP_ENG_FAIL("dp_engine math trans fail.");
    PR_DEBUG("dp_engine dp2mt expandType: math, str:%s = %d", uni_printable(rule.Exp.Data).c_str(),
             number);
    return numbers_write(number, rule.MFmt, mt.payload);
}

// Integers of up to four bytes are read; the other types of numbers count as 0.
std::optional<int32_t> math_operand(const MT_FORMAT_S& format, const MT_DATA_T& mt) {
    constexpr int64_t LAST_INTEGER = 6, LAST_NUMBER = 11;
    size_t index = 0;
    if (_msg_format(format, index) != 0) return std::nullopt;
    const int64_t T = format.fields[index].T.value_or(0);
    // This range test has to come before the lookup, whose result is dereferenced at once.
    if (T < 0 || T > LAST_NUMBER) return std::nullopt;
    const MT_TYPE_S& type = *mt_type_find(T);
    return T <= LAST_INTEGER && type.size ? numbers_read(mt.payload, format, index, type) : 0;
}

int math_to_dp(const RULE& rule, const MT_DATA_T& mt, DP_DATA_T& dp) {
    std::optional<int32_t> number = math_operand(rule.MFmt, mt);
    // The number goes in as the operand and comes out as the result. The DP is set only after that
    // has succeeded.
    if (!number || evaluate(rule.Exp.math_up, *number) != 0)
        return DP_ENG_FAIL("dp_engine mt2dp expandType: math, str:%s fail",
                           uni_printable(rule.Exp.Data).c_str());
    PR_DEBUG("dp_engine mt2dp expandType: math, str:%s = %d", uni_printable(rule.Exp.Data).c_str(),
             *number);
    dp.set_number(*number);
    return 0;
}

// By EXPAND_TYPE_E.
constexpr struct {
    // The rows are found by position, and nothing checks their order against the enum: a new type
    // needs its row in the same place. A null means that the type has no such direction.
    int (*to_frame)(const RULE&, const DP_DATA_T&, MT_DATA_T&);
    int (*to_dp)(const RULE&, const MT_DATA_T&, DP_DATA_T&);
} KINDS[] = {
    {nullptr, nullptr},       {map_to_frame, map_to_dp},   {nullptr, bit_to_dp},
    {nullptr, default_to_dp}, {math_to_frame, math_to_dp}, {event_to_frame, nullptr},
    {hex_to_frame, nullptr},
};

int check(const EXPAND_S& exp, const DP_DATA_T& dp) {
    // An error kept in the rule's expansion is reported each time the rule is used, before the DP
    // is looked at.
    if (!exp.error.empty()) return DP_ENG_FAIL("%s", exp.error.c_str());
    if (dp.is_number() || (dp.is_text() && exp.EType == EXPAND_HEX)) return 0;
    if (dp.is_raw) return DP_ENG_FAIL("dp_engine expand dont support a raw dp");
    return DP_ENG_FAIL("dp_engine expand dont support this dp_type:%d", dp.mt_obj_dp.type);
}

}  // namespace

int expand_to_frame(const TRANSITION_NODE_T& rule, const DP_DATA_T& dp, MT_DATA_T& mt) {
    const auto convert = KINDS[rule.Exp.EType].to_frame;
    // A missing direction is settled before check, so it gives only a debug line, even when the
    // expansion holds an error.
    if (convert) return check(rule.Exp, dp) == 0 ? convert(rule, dp, mt) : OPRT_COM_ERROR;
    PR_DEBUG("dp_engine change mt_data by expand not support type:%u", rule.Exp.EType);
    return OPRT_COM_ERROR;
}

int expand_to_dp(const TRANSITION_NODE_T& rule, const MT_DATA_T& mt, DP_DATA_T& dp) {
    const auto convert = KINDS[rule.Exp.EType].to_dp;
    if (convert) return check(rule.Exp, dp) == 0 ? convert(rule, mt, dp) : OPRT_COM_ERROR;
    PR_DEBUG("dp_engine change mt_dp by expand not support type:%u", rule.Exp.EType);
    return OPRT_COM_ERROR;
}
