/*
 * Checks how a device's maker and model names are turned into a ready join record, and how that
 * record is laid out in bytes. Two tables of name pairs go through dev_z3_table_identify: the
 * first must fill in ability words and product id, the second must be refused. The record is then
 * written out by hand at fixed offsets and compared with the encoder and the decoder. Ids in text
 * form are parsed last.
 */
#include "tal_zigbee_host_slabs/join/identify.h"

#include <gmock/gmock.h>

#include "runtime/bytes.h"

namespace {

// Fields that are not set here keep their defaults, so a nonzero uddd after a call was put there
// by the identification.
TY_Z3_DEV_IF_S named(const char* maker, const char* model, uint8_t power = Z3_POWER_MAINS) {
    TY_Z3_DEV_IF_S dev;
    dev.manuName = maker;
    dev.modeId = model;
    dev.power_source = power;
    dev.attrFlags = 0x3F;
    return dev;
}

TEST(Identify, KnowsEachMakerByItsOwnRule) {
    // The pid is the part behind the maker's prefix, or a fixed one for names such as RUDE-RUV.
    // Power 3 turns 0x02600101 into 0x03600101 for the same thermometer, yet the single-wire
    // switch keeps 0x02 at the top with power 3.
    const struct {
        const char *maker, *model;
        uint8_t power;
        uint32_t uddd, uddd2;
        const char* pid;
        bool oem = false;
    } cases[] = {
        {"_TZ30_homelamp00000001", "TS0001", 1, 0x02600200, 0, "homelamp00000001"},
        {"_TZ18_hometemp00000001", "TS0201", 3, 0x03600101, 0, "hometemp00000001"},
        {"_TZ18_hometemp00000001", "TS0201", 1, 0x02600101, 0, "hometemp00000001"},
        {"_TZ00_singlewire", "TS0011", 3, 0x02400200, 0, "singlewire"},
        {"_TZ04_oemproduct", "TS0602", 1, 0x02400800, 0, "oemproduct", true},
        {"_TZFFFF1_allabilities", "HY0012", 1, 0xCEF00420, 0x3F000000, "allabilities"},
        {"_TZ00062_somebits", "TS0001", 1, 0x02400200, 0x0C000000, "somebits"},
        {"RUDERUV-abcdefgh", "RH9011", 1, 0x0240058B, 0, "abcdefgh"},
        {"RUDERUV-CvX0ntfj", "any", 1, 0x02400805, 0, "CvX0ntfj"},
        {"_TYZB01_abcdefgh", "TS0203", 3, 0x03600001, 0, "abcdefgh"},
        {"_TYZB02_abcdefgh", "TS0001", 1, 0x02600200, 0, "abcdefgh", true},
        {"_TYZB01_9hajatac", "TS0001", 1, 0x02400200, 0, "9hajatac"},
        {"RUDE-RUV", "RH3070", 1, 0x02000004, 0, "JELAJzADrvGaHZmy"},
        {"REXENSE", "RH3022xx", 3, 0x01000003, 0, "dosYD6a4mngzoTmn"},
        {"SEC", "0005d0e11", 1, 0x00000003, 0, "IEIL0fTTah89etYI"},
        {"_TYST11_abcdefgh", "abcdefgh", 1, 0x0A100000, 0, "abcdefgh"},
        {"_TYSTa0_abcdefgh", "TY0A01", 3, 0x17900900, 0, "abcdefgh"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.maker);
        TY_Z3_DEV_IF_S dev = named(c.maker, c.model, c.power);
        // A refusal ends the whole test, since the fields compared below would mean nothing.
        ASSERT_TRUE(dev_z3_table_identify(dev));
        EXPECT_TRUE(dev.isFastJoin);
        EXPECT_EQ(dev.uddd, c.uddd) << std::hex << dev.uddd;
        EXPECT_EQ(dev.uddd2, c.uddd2) << std::hex << dev.uddd2;
        EXPECT_EQ(dev.pid, c.pid);
        EXPECT_EQ(dev.isOem, c.oem);
    }
}

TEST(Identify, LeavesOtherNamesToTheDeviceLayer) {
    // Most pairs are one step from an accepted one: an unknown or empty model, a letter in the
    // prefix, a product id that is too short. The RUDERUV id has 17 characters, one more than the
    // 16 that the record has room for.
    const std::pair<const char*, const char*> cases[] = {
        {"Home Lights", "TS0001"},
        {"_TZ30_homelamp00000001", "TS9999"},
        {"_TZ30_homelamp00000001", ""},
        {"_TZa0_homelamp00000001", "TS0001"},
        {"_TZ30_short", "TS0001"},
        {"_TYZB01_", "TS0001"},
        {"_TYST", "TS0602"},
        {"RUDERUV-abcdefghijklmnopq", "TS0001"},
        {"_TYST11_abcdefgh", "TS0001"},
        {"RUDE-RUV", "TS0001"},
        {"REXENSE", ""},
    };
    for (const auto& [maker, model] : cases) {
        TY_Z3_DEV_IF_S dev = named(maker, model);
        EXPECT_FALSE(dev_z3_table_identify(dev)) << maker << ' ' << model;
        EXPECT_EQ(dev.uddd, 0U);
    }
}

TEST(JoinRecord, HasEachFieldAtItsPlace) {
    TY_Z3_DEV_IF_S dev = named("maker", "model", 3);
    dev.nodeEuiStr = "0123456789abcdef";
    // Index 19 is the last of 20, so a wrong array length shows. With 20 rows of 20 two-byte ids,
    // clusters[19][19] lies 399 * 2 = 798 bytes in: 156 + 798 = 954.
    dev.profileId[19] = 0x0104, dev.devid[19] = 0x0302, dev.ucEnd[19] = 7, dev.ucEndNum = 20;
    dev.clusters[19][19] = 0xFC81, dev.sdMask = 0xFFFE, dev.dev_status = 6;
    dev.cSpcFlag = dev.basicDone = dev.ucIsTypeVaild = dev.readOneByOne = true;
    dev.isFastJoin = dev.isOem = true;
    dev.zclver = 8, dev.appVer = 0x45, dev.ucType = 9, dev.stepTime = 0x11223344, dev.retryCnt = 5;
    dev.nodeId = 0xABCD, dev.cRejoinFlag = 4, dev.bindMsgState = 2, dev.bindMsgTicks = 300;
    dev.uddd = 0x82600200, dev.uddd2 = 0x3F000001, dev.pid = "homelamp00000001";
    dev.sw_ver = "1.0.5", dev.resetFactoryFlag = 10, dev.abilityBits[7] = 0x81;

    // Starts as zeros, so gaps and the unused ends of texts must be encoded as zero too.
    std::vector<uint8_t> expected(1132);
    const auto put = [&](size_t at, std::span<const uint8_t> bytes) {
        std::ranges::copy(bytes, &expected[at]);
    };
    const std::pair<size_t, const char*> texts[] = {
        {0, "0123456789abcdef"},    {969, "maker"},  {1002, "model"},
        {1084, "homelamp00000001"}, {1101, "1.0.5"},
    };
    for (const auto& [at, text] : texts) put(at, bytes_of(text));
    // Offset, size and value, lowest byte first. Some entries cover neighbouring one-byte fields:
    // 0x080101 at 964 stands for the bytes 01, 01 and 08.
    const std::array<uint32_t, 3> numbers[] = {
        {72, 2, 0x0104},       {112, 2, 0x0302},      {133, 1, 7},           {155, 1, 20},
        {954, 2, 0xFC81},      {956, 2, 0xFFFE},      {960, 4, 6},           {964, 3, 0x080101},
        {968, 1, 0x45},        {1052, 3, 0x010903},   {1056, 4, 0x11223344}, {1060, 1, 5},
        {1062, 2, 0xABCD},     {1064, 4, 0x0104013F}, {1068, 4, 2},          {1072, 4, 300},
        {1076, 4, 0x82600200}, {1080, 4, 0x3F000001}, {1112, 1, 10},         {1116, 4, 1},
        {1127, 1, 0x81},
    };
    for (const auto& [at, size, value] : numbers) put(at, ByteWriter().le(value, size).view());

    EXPECT_EQ(z3_dev_if_encode(dev), expected);
    EXPECT_EQ(z3_dev_if_decode(expected), dev);
    // One byte short of the full 1132.
    EXPECT_FALSE(z3_dev_if_decode(std::span(expected).first(1131)));
    // Offset 155 is the endpoint count, and 21 is more than the arrays hold.
    expected[155] = 21;
    EXPECT_FALSE(z3_dev_if_decode(expected));
}

TEST(JoinRecord, TakesOnlySixteenDigitsForAnId) {
    // The text has the highest byte first and EUI64 the lowest, hence the reversed order.
    EXPECT_EQ(z3_eui64_parse("0123456789ABCDef"),
              (EUI64{0xEF, 0xCD, 0xAB, 0x89, 0x67, 0x45, 0x23, 0x01}));
    for (const char* text : {"", "0123456789abcde", "0123456789abcdef0", "0123456789abcdeg"})
        EXPECT_FALSE(z3_eui64_parse(text)) << text;
}

}  // namespace
