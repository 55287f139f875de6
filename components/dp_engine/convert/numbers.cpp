/*
 * Carries a DP's value into the fields of a frame and back, either as a text or as one whole
 * number that passes through an entry of ARITHMETIC. Both directions begin with check, which
 * refuses a format that doesn't suit the DP's type. numbers_to_frame then leaves the layout to
 * numbers_write, and numbers_to_dp takes the fields that carry the value from numbers_read.
 * Numbers are computed as double and come back to 32 bits only through numbers_whole, which
 * rejects what doesn't fit.
 */
#include "dp_engine/convert/numbers.h"

#include <algorithm>
#include <cmath>

#include "dp_engine/failure.h"
#include "runtime/bytes.h"
#include "runtime/uni_text.h"

namespace {

// By ACC_VAL_E. Where single precision is used, files count on its rounding.
constexpr double (*ARITHMETIC[])(int32_t) = {
    [](int32_t v) -> double { return v; },
    [](int32_t v) -> double { return v / 1000.0 * 254.0 + 0.5; },
    [](int32_t v) -> double { return v / 254.0 * 1000.0 + 0.5; },
    [](int32_t v) -> double { return v / 2.0; },
    [](int32_t v) -> double { return int32_t(uint32_t(v) << 1); },
    [](int32_t v) -> double { return std::pow(10.0, double((float(v) - 1) / 10000)) + 0.5; },
    [](int32_t v) -> double { return v <= 0 ? 0 : (log10f(float(v)) + 0.00005) * 10000 + 1; },
};
// Catches a missing or extra entry, but not a wrong order. The added 0.5 rounds, because
// numbers_whole later cuts the fraction: 500 of 1000 gives 127.5 and so 127 of 254, and 127 gives
// 500.5 and so 500. One lux gives 1.5 and so 1, which leads back to 1.
static_assert(std::size(ARITHMETIC) == ACC_LUX_TO_MEASURED + 1);

int check_number_field(const MT_FIELD_S& field) {
    if (field.L == 1 || field.L == 2 || field.L == 4) return 0;
    return DP_ENG_FAIL("Error: param num is 1,but not support data len:%d.", int(*field.L));
}

// A text has a format without length, and a number needs one.
int check(const DP_DATA_T& dp, const MT_FORMAT_S& format) {
    PR_DEBUG("c_josn_str :%s.", uni_printable(format.text).c_str());
    if (mt_format_check(format) != 0) return DP_ENG_FAIL("_mt_param_json_parse error.");
    // One field with a length is enough for a number, while a text is refused as soon as any field
    // has one.
    const bool has_length =
        std::ranges::any_of(format.fields, [](const MT_FIELD_S& field) { return field.L != 0; });
    if (dp.is_text())
        return has_length ? DP_ENG_FAIL("Error:dp->mt_obj_dp->type:%d.", dp.mt_obj_dp.type) : 0;
    if (!has_length) return DP_ENG_FAIL("payload_len is no 0.");
    return dp.is_number() ? 0 : DP_ENG_FAIL("Don't support dp type:%d.", dp.mt_obj_dp.type);
}

bool carries_value(const MT_FORMAT_S& format) {
    return std::ranges::any_of(format.fields, &MT_FIELD_S::F);
}

std::string text_in(const MT_DATA_T& mt) {
    std::string_view text = text_of(mt.payload);
    // The text ends at the first zero byte, and only then does the marker go: the bytes of "0abc",
    // a zero and "x" give "abc". With a zero in front nothing is left to remove.
    text = text.substr(0, text.find('\0'));
    if (mt.has_marker && !text.empty()) text.remove_prefix(1);
    return std::string(text);
}

}  // namespace

int numbers_to_frame(ACC_VAL_E acc_val, const DP_DATA_T& dp, const MT_FORMAT_S& format,
                     MT_DATA_T& mt) {
    if (check(dp, format) != 0) return OPRT_COM_ERROR;
    if (dp.is_text()) {
        if (!carries_value(format)) return DP_ENG_FAIL("dp_engine no field carries the text");
        // Replaces the whole of mt, so an event id set earlier is gone as well.
        mt = {ByteWriter().u8(MT_TEXT_MARKER).text(dp.mt_obj_dp.value.dp_str).take(), true};
        return 0;
    }
    // Else a brightness just above the top would come out as dark.
    const int32_t given =
        acc_val == ACC_1000_TO_254 ? std::clamp(dp.number(), 0, 1000) : dp.number();
    const std::optional<int32_t> number = numbers_whole(ARITHMETIC[acc_val](given));
    if (!number) return OPRT_COM_ERROR;
    PR_DEBUG("dp_val=%d, acc_val:%d.", *number, acc_val);
    return numbers_write(*number, format, mt.payload);
}

int numbers_to_dp(ACC_VAL_E acc_val, const MT_DATA_T& mt, const MT_FORMAT_S& format,
                  DP_DATA_T& dp) {
    if (check(dp, format) != 0) return OPRT_COM_ERROR;
    if (dp.is_text()) {
        dp.mt_obj_dp.value.dp_str = carries_value(format) ? text_in(mt) : "";
        return 0;
    }
    // With several fields that carry the value, the last one decides. If a later one fails, the DP
    // already holds the number of an earlier one, so the result has to be checked before the DP is
    // used.
    for (size_t i = 0; i < format.fields.size(); ++i) {
        const MT_FIELD_S& field = format.fields[i];
        if (!field.F) continue;
        if (check_number_field(field) != 0) return OPRT_COM_ERROR;
        // A field without a type is looked up as type 0. The size of the type must equal the
        // field's length, since numbers_read goes by the type.
        const MT_TYPE_S* type = mt_type_find(field.T.value_or(0));
        if (!type || type->size != field.L)
            return DP_ENG_FAIL("dp_engine type %d is no number of %d bytes",
                               int(field.T.value_or(0)), int(*field.L));
        std::optional<int32_t> number = numbers_read(mt.payload, format, i, *type);
        if (number) number = numbers_whole(ARITHMETIC[acc_val](*number));
        if (!number) return OPRT_COM_ERROR;
        dp.set_number(*number);
    }
    return 0;
}

int numbers_write(int32_t number, const MT_FORMAT_S& format, std::vector<uint8_t>& payload) {
    // Rejects a format without a usable size before the loop relies on the lengths. The payload is
    // replaced only after all fields are written, so a failure leaves it alone.
    if (!mt_format_size(format)) return OPRT_COM_ERROR;
    ByteWriter out;
    for (const MT_FIELD_S& field : format.fields) {
        if (!field.F)
            out.fill(size_t(*field.L));
        else if (check_number_field(field) == 0)
            out.le(uint32_t(number), size_t(*field.L));
        else
            return OPRT_COM_ERROR;
    }
    payload = out.take();
    return 0;
}

std::optional<int32_t> numbers_read(std::span<const uint8_t> payload, const MT_FORMAT_S& format,
                                    size_t index, const MT_TYPE_S& type) {
    ByteReader in(payload);
    // A length that is no size_t, such as a negative one, skips as far as possible, so that the
    // read behind it fails instead of starting at a wrong place.
    for (const MT_FIELD_S& before : std::span(format.fields).first(index))
        in.skip(std::in_range<size_t>(*before.L) ? size_t(*before.L) : SIZE_MAX);
    // A lone field may be short: two bytes for a four-byte type are read as two, with their sign
    // if the type has one. An empty payload still asks for one byte and so fails below. The type's
    // size must be at least 1.
    const size_t size =
        format.fields.size() == 1 ? std::clamp<size_t>(payload.size(), 1, type.size) : type.size;
    // An unsigned four-byte value above INT32_MAX turns negative: 0xFFFFFFFF becomes -1.
    const auto number = int32_t(type.is_signed ? in.le_signed(size) : int64_t(in.le(size)));
    if (in.ok()) return number;
    PR_ERR("dp_engine a value of %zu bytes is too short for its format", payload.size());
    return std::nullopt;
}

std::optional<int32_t> numbers_whole(double number) {
    // The bounds lie one further out because the cast drops the fraction: 2147483647.9 still fits
    // as 2147483647. A NaN fails both comparisons.
    if (number > INT32_MIN - 1.0 && number < INT32_MAX + 1.0) return int32_t(number);
    PR_ERR("dp_engine %g is no value of a dp", number);
    return std::nullopt;
}
