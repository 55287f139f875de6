/*
 * Reads the list of fields that lays out a frame, and answers questions about it. Parsing never
 * refuses: a text that is no JSON array gives a record with is_list false and no fields, and
 * mt_format_check reports it later. The size and type queries do not look at is_list, so to them a
 * broken list is the same as an empty one.
 */
#include "dp_engine/file/format.h"

#include <algorithm>

#include "dp_engine/failure.h"
#include "dp_engine/file/members.h"

namespace {

constexpr size_t FIELDS_MAX = 32;
constexpr int64_t FIELD_BYTES_MAX = 255;

// Up to 20 they are the element types of Matter's TLV encoding.
constexpr MT_TYPE_S MT_TYPES[] = {
    {0, 0x28, 1, true}, {1, 0x29, 2, true}, {2, 0x2B, 4, true}, {3, 0x2F},  // signed
    {4, 0x20, 1},       {5, 0x21, 2},       {6, 0x23, 4},       {7, 0x27},  // unsigned
    {8, 0x10, 1},       {9, 0x10, 1},                                       // boolean
    {10, 0x39},         {11, 0x3A},                                         // floating point
    {12, 0x42},         {13, 0x44},                                         // text
    {16, 0x41},         {17, 0x43},                                         // bytes
    {20, 0x00},                                                             // nothing
    {80, 0x18, 1},      {81, 0x19, 2},      {82, 0x1B, 4},                  // bitmap
    {96, 0x30, 1},      {97, 0x31, 2},                                      // enumeration
};

}  // namespace

MT_FORMAT_S mt_format_parse(std::string text) {
    const JSON_PTR list(cJSON_Parse(text.c_str()));
    MT_FORMAT_S format = {std::move(text), cJSON_IsArray(list.get()) != 0};
    for (const cJSON* item = format.is_list ? list->child : nullptr; item; item = item->next)
        format.fields.push_back(
            {trans_number(item, "T"), trans_number(item, "L"), trans_number(item, "F") == 1});
    return format;
}

// An empty array passes, and so do 32 fields; 33 are refused.
int mt_format_check(const MT_FORMAT_S& format) {
    if (!format.is_list) return DP_ENG_FAIL("Json is null.");
    if (format.fields.size() > FIELDS_MAX)
        return DP_ENG_FAIL("Param num is too big:%zu.", format.fields.size());
    for (const MT_FIELD_S& field : format.fields)
        if (!field.L) return DP_ENG_FAIL("ty_cJSON_GetObjectItem error,str:%s.", "L");
    return 0;
}

std::optional<size_t> mt_format_size(const MT_FORMAT_S& format) {
    size_t size = 0;
    for (const MT_FIELD_S& field : format.fields) {
        if (!field.L) return 0;
        // The range is tested before the cast, which would turn -1 into a huge size. Lengths 1 and
        // 2 add up to 3.
        if (*field.L < 0 || *field.L > FIELD_BYTES_MAX) {
            PR_ERR("dp_engine can't build a field of %lld bytes", static_cast<long long>(*field.L));
            return std::nullopt;
        }
        size += size_t(*field.L);
    }
    return size;
}

// A single field with T 4 gives 4. Two fields, or one without T, give 0, which is also a type in
// the table.
uint32_t mt_format_type(const MT_FORMAT_S& format) {
    return format.fields.size() == 1 ? uint32_t(format.fields[0].T.value_or(0)) : 0;
}

// The number is compared at its full width, so 260 finds nothing instead of being cut to 4.
const MT_TYPE_S* mt_type_find(int64_t T) {
    const MT_TYPE_S* row = std::ranges::find(MT_TYPES, T, &MT_TYPE_S::T);
    return row == std::end(MT_TYPES) ? nullptr : row;
}
