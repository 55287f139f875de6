/*
 * Checks that numbers and padded texts survive writing and reading, and that a reader which has
 * once run past its end stays failed.
 */
#include "runtime/bytes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

TEST(Bytes, NumbersKeepTheirOrderAndSign) {
    const struct {
        int64_t value;
        std::vector<uint8_t> big_endian;
    } cases[] = {
        {0x7F, {0x7F}},
        {-1, {0xFF}},
        {0x1234, {0x12, 0x34}},
        {-0x800000, {0x80, 0x00, 0x00}},
        {0x0102030405, {1, 2, 3, 4, 5}},
        {INT64_MIN + 2, {0x80, 0, 0, 0, 0, 0, 0, 2}},
    };
    // The number of bytes listed is the field's width, so odd widths such as 3 and 5 are covered,
    // and negative values must get their sign back from the top bit.
    for (const auto& [value, big] : cases) {
        SCOPED_TRACE(value);
        const std::vector<uint8_t> little(big.rbegin(), big.rend());
        EXPECT_EQ(ByteWriter().be(value, big.size()).take(), big);
        EXPECT_EQ(ByteWriter().le(value, big.size()).take(), little);
        EXPECT_EQ(ByteReader(big).be_signed(big.size()), value);
        EXPECT_EQ(ByteReader(little).le_signed(big.size()), value);
    }
}

TEST(Bytes, TextsAreCutOrFilledToTheirField) {
    // A text that fills its field has no closing zero: "cdefg" in 3 bytes is just "cde".
    const auto data = ByteWriter().padded_text("ab", 4).padded_text("cdefg", 3).u8(9).take();
    EXPECT_THAT(data, testing::ElementsAre('a', 'b', 0, 0, 'c', 'd', 'e', 9));

    ByteReader in(data);
    EXPECT_EQ(in.padded_text(4), "ab");
    EXPECT_EQ(in.padded_text(3), "cde");
    EXPECT_EQ(in.u8(), 9);
    EXPECT_TRUE(in.ok());
}

TEST(Bytes, AReadPastTheEndSpoilsAllLaterOnes) {
    const uint8_t data[12] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    ByteReader in(data);
    // Leaves 3 of 12 bytes, one too few for le32().
    in.skip(9);
    EXPECT_EQ(in.le32(), 0u);
    EXPECT_EQ(in.u8(), 0);  // although there was one left
    EXPECT_THAT(in.array<2>(), testing::ElementsAre(0, 0));
    EXPECT_TRUE(in.rest().empty());
    EXPECT_FALSE(in.ok());

    ByteReader wide(data);
    // Nine bytes are there, but they don't fit an int64_t.
    EXPECT_EQ(wide.be_signed(9), 0);
    EXPECT_FALSE(wide.ok());
}

}  // namespace
