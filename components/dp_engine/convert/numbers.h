// Conversions by a format list: a DP's number in the fields of a value, or its
// text in a field of length 0. Pure. Results: 0, or -1 and a line in the log.
#pragma once

#include <span>

#include "dp_engine/convert/values.h"
#include "dp_engine/file/format.h"

// What happens to the number on its way, in whichever direction.
enum ACC_VAL_E {
    ACC_COPY,
    ACC_1000_TO_254,
    ACC_254_TO_1000,
    ACC_HALVE,
    ACC_DOUBLE,
    ACC_MEASURED_TO_LUX,  // measured = 10000 * log10(lux) + 1
    ACC_LUX_TO_MEASURED,
};

int numbers_to_frame(ACC_VAL_E acc_val, const DP_DATA_T& dp, const MT_FORMAT_S& format,
                     MT_DATA_T& mt);
int numbers_to_dp(ACC_VAL_E acc_val, const MT_DATA_T& mt, const MT_FORMAT_S& format, DP_DATA_T& dp);

// --- for other conversions; the format has passed mt_format_check

// All fields as zeros, but those that carry the value.
int numbers_write(int32_t number, const MT_FORMAT_S& format, std::vector<uint8_t>& payload);
// The field at `index` as a number of that type. A value may be shorter than the
// type only if the format has no other field.
std::optional<int32_t> numbers_read(std::span<const uint8_t> payload, const MT_FORMAT_S& format,
                                    size_t index, const MT_TYPE_S& type);
// Without its fraction. None: not finite, or too great.
std::optional<int32_t> numbers_whole(double number);
