#include "tal_zigbee_host_slabs/zcl_attribute.h"

#include <algorithm>
#include <cstring>

#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"

namespace {

constexpr size_t STRING_MAX = 255;  // for those who copy a value
constexpr size_t KEY_SIZE = 16;
constexpr size_t RECORD_MIN = 3;

struct TYPES_S {
    uint8_t kind;
    std::initializer_list<uint8_t> types;
};

constexpr std::array<uint8_t, 256> KINDS = [] {
    const TYPES_S rows[] = {
        {0, {0x00}},
        {1, {0x08, 0x10, 0x18, 0x20, 0x28, 0x30}},
        {2, {0x09, 0x19, 0x21, 0x29, 0x31, 0x38, 0xE8, 0xE9}},
        {3, {0x0A, 0x1A, 0x22, 0x2A}},
        {4, {0x0B, 0x1B, 0x23, 0x2B, 0x39, 0xE0, 0xE1, 0xE2, 0xEA}},
        {5, {0x0C, 0x1C, 0x24, 0x2C}},
        {6, {0x0D, 0x1D, 0x25, 0x2D}},
        {7, {0x0E, 0x1E, 0x26, 0x2E}},
        {8, {0x0F, 0x1F, 0x27, 0x2F, 0x3A, 0xF0}},
        {ZCL_KIND_KEY, {0xF1}},
        {ZCL_KIND_STRING, {0x41, 0x42, 0x48}},  // devices send their arrays as strings
        {ZCL_KIND_LONG_STRING, {0x43, 0x44}},
    };
    std::array<uint8_t, 256> kinds{};
    kinds.fill(ZCL_KIND_UNSUPPORTED);
    for (const TYPES_S& row : rows)
        for (const uint8_t type : row.types) kinds[type] = row.kind;
    return kinds;
}();

// The reader is bad afterwards if the value is cut off or its type unknown.
std::span<const uint8_t> read_value(ByteReader& in, uint8_t type, const char* who) {
    switch (const uint8_t kind = KINDS[type]) {
        case ZCL_KIND_KEY:
            return in.bytes(KEY_SIZE);
        case ZCL_KIND_STRING:
            return in.bytes(in.u8());
        case ZCL_KIND_LONG_STRING:
            return in.bytes(in.le16());
        case ZCL_KIND_UNSUPPORTED:
            PR_DEBUG("Warning[%s:%d]: Don't suspport data type: %d.", who, __LINE__, type);
            in.fail();
            return {};
        default:
            return in.bytes(kind);
    }
}

bool fits_a_copy(std::span<const uint8_t> value, const char* who) {
    if (value.size() <= STRING_MAX) return true;
    PR_DEBUG("Warning[%s:%d]: String lenth err: %zu.", who, __LINE__, value.size());
    return false;
}

// Shows `visit` each record until it answers false. False: a record that can't be
// read came first.
bool walk(std::span<const uint8_t> payload, uint8_t cmd_id, const char* who, auto visit) {
    if (cmd_id != ZCL_READ_ATTRIBUTES_RESPONSE && cmd_id != ZCL_REPORT_ATTRIBUTES) {
        PR_DEBUG("[%s:%d]Waring:Don't support command :0x%x.", who, __LINE__, cmd_id);
        return false;
    }
    for (ByteReader in(payload); in.left() > 0;) {
        if (in.left() < RECORD_MIN) {
            PR_DEBUG("[%s:%d] Len is error.%zu:%zu", who, __LINE__, in.left(), payload.size());
            return false;
        }
        ZCL_ATTR_S record;
        const auto rest = payload.last(in.left());
        record.id = in.le16();
        if (cmd_id == ZCL_READ_ATTRIBUTES_RESPONSE) record.status = in.u8();
        if (record.status == 0) {
            record.type = in.u8();
            record.value = read_value(in, record.type, who);
        }
        if (!in.ok()) {
            PR_DEBUG("[%s:%d]Waring:data type error", who, __LINE__);
            return false;
        }
        record.record = rest.first(rest.size() - in.left());
        if (!visit(record)) break;
    }
    return true;
}

constexpr size_t TYP5_PREFIX = 3;
constexpr size_t TYP5_SEARCH = 12;  // characters behind the prefix that hold the '_'
constexpr unsigned TYP5_LAST_BIT = 16;

// The characters between the prefix and the '_'.
std::optional<std::string_view> typ5_digits(std::string_view name) {
    if (name.size() < 16 || name.size() > 32) return std::nullopt;
    const size_t count = name.substr(TYP5_PREFIX, TYP5_SEARCH).find('_');
    if (count == std::string_view::npos) return std::nullopt;
    return name.substr(TYP5_PREFIX, count);
}

bool is_typ5_digit(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F');
}

}  // namespace

ZCL_VALUE_S attributer_analysis_function(std::span<const uint8_t> bytes, uint8_t type) {
    ByteReader in(bytes);
    const auto value = read_value(in, type, __func__);
    if (!in.ok() || !fits_a_copy(value, __func__)) return {};
    return {value, bytes.size() - in.left(), KINDS[type]};
}

int attributer_analysis_function2(std::span<const uint8_t> bytes, uint8_t type, size_t& prefix) {
    ByteReader in(bytes);
    const auto value = read_value(in, type, __func__);
    if (!in.ok()) return -1;
    const size_t consumed = bytes.size() - in.left();
    prefix = consumed - value.size();
    return int(consumed);
}

ZCL_RECORDS_S zcl_attribute_records(std::span<const uint8_t> payload, uint8_t cmd_id) {
    ZCL_RECORDS_S found;
    found.whole = walk(payload, cmd_id, __func__, [&](const ZCL_ATTR_S& record) {
        found.records.push_back(record);
        return true;
    });
    return found;
}

std::vector<uint8_t> zcl_makers_attributes(std::span<const uint8_t> payload, uint8_t cmd_id) {
    constexpr uint16_t MAKERS_FIRST = 0x4000;
    std::vector<uint8_t> kept;
    for (const ZCL_ATTR_S& attr : zcl_attribute_records(payload, cmd_id).records)
        if (attr.id >= MAKERS_FIRST)
            kept.insert(kept.end(), attr.record.begin(), attr.record.end());
    return kept;
}

int rori_z3_GetAttributerVal(std::span<const uint8_t> payload, uint16_t id, std::span<uint8_t> out,
                             size_t& length, uint8_t cmd_id) {
    const char* const who = __func__;
    std::optional<ZCL_ATTR_S> found;
    walk(payload, cmd_id, who, [&](const ZCL_ATTR_S& record) {
        if (!fits_a_copy(record.value, who)) return false;
        if (record.status == 0 && record.id == id) found = record;
        return !found;
    });
    if (!found) return -1;
    const size_t size = found->value.size();
    if ((size == 0 && found->type != 0) || size > out.size()) {
        PR_DEBUG("[%s:%d]Error:string tmp_iLen = %zu iLen = %zu valbufLen = %zu.", who, __LINE__,
                 size, payload.size(), out.size());
        return -1;
    }
    std::ranges::copy(found->value, out.begin());
    length = size;
    return 0;
}

std::optional<uint64_t> zcl_attribute_number(std::span<const uint8_t> payload, uint16_t id,
                                             size_t max_size, uint8_t cmd_id) {
    std::array<uint8_t, 8> value{};
    size_t size = 0;
    const auto room = std::span(value).first(std::min(max_size, value.size()));
    if (rori_z3_GetAttributerVal(payload, id, room, size, cmd_id) != 0 || size == 0)
        return std::nullopt;
    return ByteReader(value).le(size);
}

int rori_z3_GetAttributerList(std::span<const uint8_t> payload, uint8_t cmd_id,
                              std::vector<ZCL_ATTR_S>& items, size_t capacity) {
    if (capacity == 0) return -1;
    std::vector<ZCL_ATTR_S> found;
    const bool whole = walk(payload, cmd_id, __func__, [&](const ZCL_ATTR_S& record) {
        if (record.status == 0) found.push_back(record);
        return found.size() < capacity;
    });
    if (!whole || found.empty()) return -1;
    items = std::move(found);
    return 0;
}

const ZCL_ATTR_S* rori_z3_attr_find(std::span<const ZCL_ATTR_S> items, uint16_t id) {
    const auto it = std::ranges::find(items, id, &ZCL_ATTR_S::id);
    return it == items.end() ? nullptr : &*it;
}

bool rori_z3_u16_in_list(std::span<const uint16_t> values, uint16_t value) {
    return std::ranges::find(values, value) != values.end();
}

bool rori_z3_str_equal(const char* a, const char* b) {
    return a && b ? std::strcmp(a, b) == 0 : a == b;
}

uint8_t rori_z3_hex_digit(char digit) {
    return uni_hex_char_to_nibble(digit);
}

bool rori_z3_typ5_manu_name_parse(std::string_view name, std::string& product_key,
                                  size_t key_capacity, TYP5_ABILITIES& abilities) {
    const auto digits = typ5_digits(name);
    if (!digits || !std::ranges::all_of(*digits, is_typ5_digit)) return false;
    const std::string_view key = name.substr(TYP5_PREFIX + digits->size() + 1);
    if (key.size() > key_capacity) return false;
    product_key = key;
    abilities = {};
    for (size_t i = 0; i < digits->size(); ++i)
        abilities[i / 2] |= uint8_t(rori_z3_hex_digit((*digits)[i]) << (i % 2 * 4));
    return true;
}

bool rori_z3_typ5_ability_bit(const TYP5_ABILITIES& abilities, unsigned n) {
    return n <= TYP5_LAST_BIT && (abilities[n / 8] >> n % 8 & 1) != 0;
}

bool rori_z3_typ5_name_bit(std::string_view name, unsigned n) {
    const auto digits = typ5_digits(name);
    if (!digits || n > TYP5_LAST_BIT || n / 4 >= digits->size()) return false;
    const char digit = (*digits)[n / 4];
    return is_typ5_digit(digit) && (rori_z3_hex_digit(digit) >> n % 4 & 1) != 0;
}
