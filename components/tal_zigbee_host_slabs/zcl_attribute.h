// ZCL attribute records, and the makers' names that carry ability bits.
//
// A payload is what follows the ZCL header of a Read Attributes Response or of a
// Report Attributes. It comes from a device, so it may be anything: nothing is
// read beyond it. No state; call from any thread.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr uint8_t ZCL_READ_ATTRIBUTES = 0x00;
constexpr uint8_t ZCL_READ_ATTRIBUTES_RESPONSE = 0x01;
constexpr uint8_t ZCL_WRITE_ATTRIBUTES = 0x02;
constexpr uint8_t ZCL_WRITE_ATTRIBUTES_RESPONSE = 0x04;
constexpr uint8_t ZCL_CONFIGURE_REPORTING = 0x06;
constexpr uint8_t ZCL_REPORT_ATTRIBUTES = 0x0A;
constexpr uint8_t ZCL_DEFAULT_RESPONSE = 0x0B;

// Of a record: the answer had no room for it. Asked for alone, it may have a value.
constexpr uint8_t ZCL_NO_ROOM = 0x89;

// Kinds 0 to 8 are values of that many bytes.
constexpr uint8_t ZCL_KIND_KEY = 9;
constexpr uint8_t ZCL_KIND_STRING = 10;
constexpr uint8_t ZCL_KIND_LONG_STRING = 11;
constexpr uint8_t ZCL_KIND_UNSUPPORTED = 254;

struct ZCL_VALUE_S {
    std::span<const uint8_t> bytes;  // inside the argument; a string without its length
    size_t consumed = 0;
    uint8_t kind = ZCL_KIND_UNSUPPORTED;
};

// The value of `type` at the start of `bytes`. Unsupported is also one that is
// cut off, and a string of 256 bytes or more.
ZCL_VALUE_S attributer_analysis_function(std::span<const uint8_t> bytes, uint8_t type);
// Its length with the prefix, strings of any length included, or -1.
int attributer_analysis_function2(std::span<const uint8_t> bytes, uint8_t type, size_t& prefix);

struct ZCL_ATTR_S {
    uint16_t id = 0;
    std::span<const uint8_t> value;  // inside the payload; a string without its length
    uint8_t type = 0;
    uint8_t status = 0;                 // not 0: the device refused, and there is no value
    std::span<const uint8_t> record{};  // all of it, as it lies in the payload
};

struct ZCL_RECORDS_S {
    std::vector<ZCL_ATTR_S> records;  // the refused ones too
    bool whole = false;  // false: they end before one that is cut off or of an unknown type
};
ZCL_RECORDS_S zcl_attribute_records(std::span<const uint8_t> payload, uint8_t cmd_id);

// Makers number the attributes under their own code as they like: 0x0000 of On/Off isn't "on"
// there. Gives the payload without those that have a number of the standard's.
std::vector<uint8_t> zcl_makers_attributes(std::span<const uint8_t> payload, uint8_t cmd_id);

// Copies the attribute's value to the start of `out`. -1: it is absent, refused,
// empty, longer than `out`, or behind a record that can't be read.
int rori_z3_GetAttributerVal(std::span<const uint8_t> payload, uint16_t id, std::span<uint8_t> out,
                             size_t& length, uint8_t cmd_id);
// The same for a number of at most `max_size` bytes (up to 8), read without sign.
std::optional<uint64_t> zcl_attribute_number(std::span<const uint8_t> payload, uint16_t id,
                                             size_t max_size, uint8_t cmd_id);

// The first `capacity` attributes that have a value. -1: there is none, or a
// record on the way can't be read.
int rori_z3_GetAttributerList(std::span<const uint8_t> payload, uint8_t cmd_id,
                              std::vector<ZCL_ATTR_S>& items, size_t capacity);
const ZCL_ATTR_S* rori_z3_attr_find(std::span<const ZCL_ATTR_S> items, uint16_t id);

bool rori_z3_u16_in_list(std::span<const uint16_t> values, uint16_t value);
bool rori_z3_str_equal(const char* a, const char* b);  // either may be null
uint8_t rori_z3_hex_digit(char digit);                 // 0 for anything but a digit

// A TYP5 name: three characters, upper-case hexadecimal digits of ability bits
// (the lowest four first), '_', the product key. "_TZ18_homelight0000001".
using TYP5_ABILITIES = std::array<uint8_t, 8>;
bool rori_z3_typ5_manu_name_parse(std::string_view name, std::string& product_key,
                                  size_t key_capacity, TYP5_ABILITIES& abilities);
bool rori_z3_typ5_ability_bit(const TYP5_ABILITIES& abilities, unsigned n);  // n up to 16
bool rori_z3_typ5_name_bit(std::string_view name, unsigned n);
