#include "tal_zigbee_host_slabs/zcl_attribute.h"

#include <gtest/gtest.h>

#include "host_bytes.h"

namespace {

TEST(ZclAttribute, FindsOneValue) {
    const struct {
        const char* what;
        uint8_t cmd;
        std::string payload;
        std::optional<std::string> value;
    } cases[] = {
        {"report", 0x0A, "0000 10 01  0500 21 3412", "3412"},
        {"behind a refused one", 0x01, "0000 86  0500 00 42 02 4142", "4142"},
        {"refused", 0x01, "0500 86", {}},
        {"array as a string", 0x0A, "0500 48 01 07", "07"},
        {"long string", 0x0A, "0500 44 0200 4142", "4142"},
        {"empty string", 0x0A, "0500 42 00", {}},
        {"longer than the buffer", 0x0A, "0500 24 0102030405", {}},
        {"behind 300 bytes", 0x0A, "0000 44 2C01" + zeros(300) + "0500 20 01", {}},
        {"behind an unknown type", 0x0A, "0000 4C 00 0500 20 01", {}},
        {"before a cut one", 0x0A, "0500 20 01 0600 23 01", "01"},
        {"cut", 0x0A, "0500 42 03 4142", {}},
        {"another command", 0x02, "0500 20 01", {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BYTES value(4);
        size_t size = 0;
        ASSERT_EQ(rori_z3_GetAttributerVal(bytes_from(c.payload), 5, value, size, c.cmd),
                  c.value ? 0 : -1);
        value.resize(size);
        EXPECT_EQ(value, bytes_from(c.value.value_or("")));
    }
}

TEST(ZclAttribute, EveryCutOfAPayloadWithAllKindsGivesOnlyWholeRecords) {
    const std::pair<const char*, size_t> values[] = {
        {"00", 0}, {"30", 1}, {"E9", 2}, {"22", 3},  {"E2", 4},    {"24", 5},
        {"1D", 6}, {"2E", 7}, {"F0", 8}, {"F1", 16}, {"41 03", 3}, {"43 0401", 260}};
    std::string digits;
    std::vector<size_t> ends;
    for (const auto& [type, size] : values)
        ends.push_back(bytes_from(digits += std::string("0100") + type + zeros(size)).size());
    const BYTES all = bytes_from(digits);

    for (size_t size = 1; size <= all.size(); ++size) {
        SCOPED_TRACE(size);
        const BYTES cut(all.begin(), all.begin() + size);
        const size_t whole = std::ranges::upper_bound(ends, size) - ends.begin();
        const bool at_an_end = std::ranges::binary_search(ends, size);
        const ZCL_RECORDS_S found = zcl_attribute_records(cut, ZCL_REPORT_ATTRIBUTES);
        ASSERT_EQ(found.records.size(), whole);
        EXPECT_EQ(found.whole, at_an_end);
        for (size_t i = 0; i < whole; ++i)
            EXPECT_EQ(found.records[i].value.size(), values[i].second);

        std::vector<ZCL_ATTR_S> items;
        EXPECT_EQ(rori_z3_GetAttributerList(cut, ZCL_REPORT_ATTRIBUTES, items, 20),
                  at_an_end ? 0 : -1);
        EXPECT_EQ(rori_z3_GetAttributerList(cut, ZCL_REPORT_ATTRIBUTES, items, 2),
                  at_an_end || whole >= 2 ? 0 : -1);
    }
}

TEST(ZclAttribute, Typ5Names) {
    std::string key;
    TYP5_ABILITIES bits{};
    ASSERT_TRUE(rori_z3_typ5_manu_name_parse("_TZ0A003_homelight0000001", key, 16, bits));
    EXPECT_EQ(key, "homelight0000001");
    EXPECT_EQ(bits, (TYP5_ABILITIES{0xA0, 0, 3}));
    for (unsigned n = 0; n < 24; ++n) {
        EXPECT_EQ(rori_z3_typ5_ability_bit(bits, n), n == 5 || n == 7 || n == 16) << n;
        EXPECT_EQ(rori_z3_typ5_name_bit("_TZ0A003_homelight0000001", n),
                  n == 5 || n == 7 || n == 16)
            << n;
    }
    for (const char* name : {"_TZ0a_homelight0000001", "_TZ18_short", "_TZ000000000000_homelight",
                             "_TZ18_homelight00000001"})
        EXPECT_FALSE(rori_z3_typ5_manu_name_parse(name, key, 16, bits)) << name;
}

}  // namespace
