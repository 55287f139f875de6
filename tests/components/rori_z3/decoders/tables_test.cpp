// From a frame to its DPs: a case for each conversion and each function of a row.
#include "components/rori_z3/decoders/decoder_world.h"
#include "rori_z3/encoders/light_scenes.h"
#include "rori_z3/groups/remote_groups.h"
#include "rori_z3/needs/locks.h"
#include "runtime/uni_time.h"

namespace {

using testing::ElementsAre;

// Feeds frames as text to the decoders and compares the DPs that reach the engine. Each row of a
// table is a `CASE_S`: the `uddd` of the device, the frame, the expected reports and, where given,
// the text logged. `expect_all` hears the rows in order for one device and then feeds cut payloads
// too, so a decoder must also bear short input. Some decoders remember values between frames,
// which makes the order of rows matter. What a row cannot express, such as a product key, a schema
// or a second device, is set by hand around the tables.
constexpr TIME_S NOW = 1700000000;  // 2023-11-14 22:13:20

TEST_F(Decoders, Batteries) {
    // One row puts the current time into its text, so the clock has to stand still at `NOW`.
    uni_time_set(NOW, true);
    // Attribute 0x0021 counts in halves of a percent, rounded down: c8 is 200 and gives 100, c7 is
    // 199 and gives 99. The DP depends on the type and on `STD`: 0x0011 reports DP 2 with it and
    // 103 without. Attribute 0x0020, and the same bytes sent as a command, give nothing.
    expect_all({
        {STD | 0x0011, "1 0001 report 2100 20 c8", "2=100"},
        {0x0011, "1 0001 report 2100 20 c7", "103=99"},
        {STD | 0x0104, "1 0001 report 2100 20 02", "3=1"},
        {STD | 0x0704, "1 0001 report 2100 20 02", "13=1"},
        {STD | 0x0703, "1 0001 report 2100 20 02", "", "window covering ucTyType:0x3"},
        {STD | 0x0D15, "1 0001 report 2100 20 02", "101=1"},
        {STD | 0x0D21, "1 0001 report 2100 20 02", "7=1"},
        {STD | 0x0D01, "1 0001 report 2100 20 02", "10=1"},
        {0x0200, "1 0001 report 2100 20 02", "", "usTyDevId:0x2"},
        {STD | 0x0900, "1 0001 report 2100 20 3e", "101=31"},
        {0x0902, "1 0001 report 2100 20 3c", "10=30 105='2023-11-14 22:13:20 011'"},
        {STD | 0x0101, "1 0001 report 2000 20 1e", ""},
        {STD | 0x0101, "1 0001 21 c8", ""},
    });
}

// The same reading is scaled by type. 0xfdda is -550 and gives -55, 0xff83 is -125 and gives -12,
// cut towards zero, while other types pass 2150 on as it is.
TEST_F(Decoders, Sensors) {
    // Light levels are logarithmic: 0x61a8 is 25000, and 10 to the power of 2.5 is about 316; 0
    // stays 0. Type 9 sends its floats high byte first, so 42480000 is 50, but 0x1101 sends them
    // low byte first, so 00004041 is 12. A float that is no number, or too large once scaled, is
    // dropped. Attribute 0xd017 is declared unsigned but read as signed, so fffe gives -2.
    expect_all({
        {STD, "1 0400 report 0000 21 0000", "6=0"},
        {STD, "1 0400 report 0000 21 1127", "6=10"},
        {STD | 10, "1 0400 report 0000 21 a861", "20=316"},
        {STD | 0x0101, "1 0400 report 0000 21 576b", "16=560"},
        {0, "1 0400 report 0000 21 1127", "", "Don't support type.0."},
        {0, "1 0402 report 0000 29 83ff", "7=-12"},
        {16, "1 0b05 report 1d01 28 c4", "102=-600"},
        {9, "1 042a report 0000 39 42480000", "20=50"},
        {9, "1 042b report 0000 39 3e800000", "22=250"},
        {9, "1 042a report 0000 39 7fc00000", ""},
        {9, "1 042b report 0000 39 7f7fffff", ""},
        {9, "1 e002 report 01b0 21 0700  02b0 30 01  03b0 21 0900", "1=e1 26=7 21=9"},
        {11, "1 e000 report 02d0 41 02 0aff", "11='0AFF'"},
        {11, "1 0006 report 0240 21 0900  0140 21 0500", "10=9"},
        {10,
         "1 e002 report 00e03001 01e02001 02e02002 03e02003 04e02004 05e02005 06e02006 07e02007"
         " 08e02008 09e01001 0ae0200a 0be0200b 0ce01000",
         "11=e1 12=1 13=2 14=3 15=4 16=5 17=6 18=7 21=8 24=b1 19=10 4=11 27=b0"},
        {3, "1 e002 report 00d0 30 01", "", "No matching ucTyType:3"},
        {0, "1 0300 report 0000 20 01", "", "Don't support cluster id: 0x300"},

        {0x0101, "1 0402 report 0000 29 6608", "103=2150"},
        {STD | 0x0101, "1 0402 report 0000 29 dafd  0010 21 0000", "1=-55 9=b1"},
        {STD | 0x0103, "1 0402 report 0000 29 6608", "8=2150"},
        {STD | 0x0120, "1 0405 report 0000 21 9411", "2=4500"},
        {STD | 0x0101, "1 e002 report 17d0 21 feff  13d0 2b ceffffff", "18=-2 22=-5"},
        {STD | 0x0101, "1 fc81 report 0af0 21 0080", "104=b1"},
        {STD | 0x0101, "2 0006 fd 02", "32=e2"},

        {0x0A00, "1 0406 report 0000 18 01", "101=e1"},
        {STD | 0x0A00, "1 0406 report 0000 18 01", "", "OCCUPANCY_SENSING_CLUSTER_ID std"},
        {0x1101, "1 042a report 0000 39 00004041  0400 23 0c000000  0800 39 0000807f",
         "33=12 102=12"},
        {STD | 0x1300, "1 0402 report 0000 29 c9ff", "6=-5"},
        {STD | 0x1100, "1 0402 report 0000 29 c9ff", ""},
    });
    // Must follow the table, since the key stays with the device. It turns the 2150 that this
    // frame gave there into 21.
    world_.devices[DEVICE].pk = "vtA4pDd6PLUZzXgZ";
    EXPECT_EQ(hear(0x0101, "1 0402 report 0000 29 6608"), "103=21");
}

// Most of these are zone status commands, where one word of bits can fill several DPs. Some types
// send each DP in a report of its own, which is why a row may hold " | ".
TEST_F(Decoders, ZonesAndSirens) {
    // The status comes low byte first. 0500 sets bits 0 and 2, which for `STD | 1` become 1=b1 and
    // 4=b1. For 0x13 the same bit 0 gives 1=e0, so there the enum's 0 means that the bit is set.
    // In the siren rows an unsupported warning type 7 does not stop the next attribute. A colour
    // of three words, b400 e803 f401, becomes hex text with the high byte first: 00b4, 03e8, 01f4.
    expect_all({
        {STD | 1, "1 0500 00 0500 00 01 0000", "1=b1 4=b1"},
        {STD | 1, "1 0500 00 01", "", "attr lenth error."},
        {STD | 0, "1 0500 00 0100", "1=e0 | 5=b0"},
        {STD | 2, "1 0500 00 4400", "1=e1 | 4=b1 | 11=m1"},
        {STD | 6, "1 0500 00 411c", "1=e2 5=b0"},
        {STD | 6, "1 0500 answer 0200 00 19 0114  1300 00 20 05  fefe 86",
         "sync 1=e3 5=b0 | sync 6=5"},
        {STD | 6, "1 0500 00 4100", "1=e4 5=b0"},
        {STD | 6, "1 0500 00 0008", "1=e0 5=b0"},
        {STD | 8, "1 0500 00 0200", "23=b1"},
        {STD | 7, "1 0500 00 0000", "1=e1"},
        {1, "1 0500 00 0200", "101=b1 104=b0"},
        {0x13, "1 0500 00 0500", "1=e0 5=b1"},
        {0x12, "1 0500 00 0500", ""},
        {11, "1 0500 00 0400 06", "1=e1 12=b1"},
        {11, "1 0500 00 0600 02", "1=e0"},
        {8, "1 e002 07 03", "22=e3"},
        {1, "1 0500 01 1500 0000", "", "don't handle???"},
        {0x1100, "1 0500 00 0400", "5=b1"},

        {0x0F01, "1 0502 report 0000 21 b400  0100 20 1f  0200 20 0a", "18=180 7=180 17=e2 5=e1"},
        {0x0F01, "1 0502 report 00f0 30 00", "1=e3"},
        {0x0F01, "1 0502 report 00f0 30 07  00e0 10 01", "16=b1", "Unsupport warning type 7"},
        {0x0F00, "1 0502 report 00e0 10 01", ""},
        {0x0F91, "1 0502 report 0200 20 14  0600 20 00", "5=e1 26=e3"},
        {0x0F91, "1 0300 report 00e1 41 06 b400 e803 f401", "24='00b403e801f4'"},
        {0x0F01, "1 0500 00 0500", "13=b1 20=b1"},
        {0x0F00, "1 0500 answer 0200 00 19 0500  fefe 86", "sync 13=b1 20=b1"},
        {0x0F91, "1 0500 00 0500", "1=e0 | 1=e0 20=b1"},
    });
}

// The endpoint picks the DP for most of these types. Where a frame carries both countdown
// attributes, the type decides which one counts: 0x0210 on endpoint 2 gives the 30 of 0x4002, but
// `STD | 0x0200` gives the 0 of 0x4001.
TEST_F(Decoders, Switches) {
    // Attribute 0xd040 wraps a whole DP: after the length comes its id, then its value with the
    // high byte first. 05 0b 00000102 is DP 11 with 258, while a value of only three bytes is
    // dropped. The text 410042 ends at its zero byte and gives 'A'. Levels are held between 10 and
    // 1000, so 00 gives 10 and ff gives 1000.
    expect_all({
        {0x0201, "2 0006 report 0000 10 01", "2=b1"},
        {0x0201, "1 0008 report 0000 20 01", ""},
        {0x0D01, "1 0702 report 0000 25 010000000000", ""},
        {0x0281, "1 0008 report 0000 20 ff", "102=1000"},
        {0x0283, "2 0006 report 0000 10 01", "106=e1"},
        {0x0210, "2 0006 report 0140 21 0000  0240 21 1e00  0180 30 01", "8=30"},
        {0x0210, "1 0006 report 0140 21 0000", "7=0"},
        {STD | 0x0200, "1 0006 report 0140 21 0000  0240 21 1e00", "7=0"},
        {STD | 0x0200, "1 0006 report 0240 21 1e00", "7=30"},
        {STD | 0x0212, "3 0006 report 0000 10 01  0140 21 0500", "8=b1 18=5"},
        {STD | 0x0212, "1 0006 report 0000 10 01", "1=b1"},
        {STD | 0x0212, "2 0008 report 0000 20 00  0200 20 7f  0300 20 ff", "8=10 9=500 11=1000"},
        {STD | 0x0200, "1 e000 report 01d0 41 01 aa  03d0 42 03 410042  02d0 41 01 bb  04d0 20 07",
         "210=#AA | 209=#BB | 39=#00 | 19='A'"},
        {STD | 0x0200, "1 e001 report 40d0 41 02 04 03", "4=m3"},
        {STD | 0x0200, "1 e001 report 40d0 41 05 0b 00000102", "11=258"},
        {STD | 0x0200, "1 e001 report 40d0 41 04 0b 000001", ""},
        {STD | 0x0200, "1 e001 report 40d0 41 03 1c 0102", "28=#0102"},
        {STD | 0x0200, "3 0006 fd 01", "37=e1"},
        {0x0D14, "3 0006 fd 02", "9=e0"},
        {0x0D14, "2 0006 fd 80", ""},
        {0x0D04, "3 0006 fd 02", "3=e2"},
        {0x0D04, "3 0006 fd", ""},
    });
}

// The factor depends on the type: 0x08fd is 2301, which 0x0328 reports as 23010 and 0x03A8 as it
// is. A voltage of ffff counts as no reading and is left out, while the other attributes of the
// frame still go out.
TEST_F(Decoders, Plugs) {
    // The energy counter has 48 bits and the DP 32. 0x0ccccccc is 214748364, and ten times that is
    // the last multiple of ten that still fits. The next row is 2^32 + 1 and must be dropped; cut
    // to its low 32 bits it would pass for a plausible 10.
    expect_all({
        {STD | 0x0328, "1 0b04 answer 0805 00 21 f401  0b05 00 29 fbff  0505 00 21 ffff  fefe 86",
         "sync 18=500 19=-50"},
        {0x0328, "1 0b04 report 0505 21 fd08", "6=23010"},
        {0x0309, "1 0b04 report 0505 21 fd08", "104=23010"},
        {0x03A8, "1 0b04 report 0505 21 fd08", "104=2301"},
        {STD | 0x0328, "1 0702 report 0000 25 cccccc0c0000", "17=2147483640"},
        {STD | 0x0328, "1 0702 report 0000 25 010000000100", ""},
        {STD | 0x0328, "1 0006 report 0380 20 01", "30=b0 26=m1"},
        {STD | 0x0328, "1 0006 report 0380 20 00", "30=b1"},
        {STD | 0x0429, "2 0006 report 0140 21 0000  0240 21 1e00", "10=0"},
        {0x03A8, "2 0006 report 0140 21 0000  0240 21 1e00", "11=30"},
        {STD | 0x0328, "1 e001 e4 01", "45=b1"},
        {STD | 0x0328, "1 e001 e4", ""},
        {STD | 0x0328, "1 e001 e6 0102", "48=#0102"},
        {STD | 0x0328, "1 e001 e1 00 80615465", ""},
    });
}

// Colour temperature runs the other way round than the DP: 100 already gives the upper end, 1000,
// and 512 gives the lower end, 0.
TEST_F(Decoders, LightLink) {
    // Keep the rows in order. A colour report holds no brightness, so the decoder adds the last
    // one it knows: first 0000, and after the level 80 gave 502, 01f6. Hue 7f becomes 00b4, which
    // is 180, and saturation fe becomes 03e8, which is 1000. A hue without its saturation makes no
    // colour.
    expect_all({
        {ZLL | 0x100, "1 0300 report 0700 21 9900", "4=985"},
        {ZLL | 0x100, "1 0300 report 0700 21 7201", "4=260"},
        {ZLL | 0x100, "1 0300 report 0700 21 6400", "4=1000"},
        {ZLL | 0x100, "1 0300 report 0700 21 0002", "4=0"},
        {ZLL | 0x100, "1 0300 report 0700 21 0000  0000 20 ff  0100 20 ff", "5='016803e80000'"},
        {ZLL | 0x100, "1 0008 answer 0000 00 20 80  fefe 86", "3=502"},
        {ZLL | 0x100, "1 0300 report 0000 20 7f  0100 20 fe  0700 21 fa00",
         "4=500 5='00b403e801f6'"},
        {ZLL | 0x100, "1 0300 report 0000 20 7f", "", "get colour_s 0x0001 failed."},
        {ZLL | 0x100, "1 0300 answer 0000 86  0100 86  fefe 86", "2=e0"},
        {ZLL | 0x200, "1 0300 answer 0000 86  0100 86", ""},
        {ZLL | 0x480, "2 0006 report 0000 10 01", "2=b1"},
        {ZLL | 0x480, "5 0006 report 0000 10 01", "1=b1"},
        {ZLL | 0x580, "2 0006 report 0000 10 01", "1=b1"},
        {ZLL | 0x582, "3 0006 report 0000 10 01", "3=b1"},
        {ZLL | 0x500, "12 0006 report 0000 10 01", "2=b1"},
    });
}

TEST_F(Decoders, Lamps) {
    // Has to come before the table: the rows with attribute 0xf010 answer for this saved setting.
    // 0701 matches its 7 and so reports 000709, whereas 0801 names another id and reports nothing.
    rori_z3_ceilinglight_save_mixlight(DEVICE, std::vector<uint8_t>{0, 7, 9});
    // A block with a wrong length is skipped without losing what follows. Attribute 0xf102 needs
    // 12 bytes; with 11 it gives nothing, but the 34=b1 after it still arrives. In the same way a
    // scene that cannot be unpacked leaves 2=e2 in place. The words inside the block come low byte
    // first, while 010203 of attribute 0xf013 is read high byte first as 66051.
    expect_all({
        {0x0B80, "2 0008 report 0000 20 ff", "8=1000"},
        {0x0B90, "2 0008 report 0000 20 ff", "105=1000"},
        {0x0B80, "1 0008 report 00fc 21 80ff", "5=502 3=1000"},
        {0x0B80, "1 0008 report 00fc 20 80", ""},
        {0x0B80, "3 0008 report 00f0 21 2c01  0000 20 ff", "2=300"},
        {0x0B71, "1 0008 report 0000 20 01  0300 20 fe", "2=10 5=1000"},
        {0x0B05, "1 0006 report 0140 21 0000  0240 21 3c00", "7=60"},
        {0x0B06, "1 0008 report 0000 20 ff", "", "get WHITE_BRIGHT failed."},
        {0x0B09, "1 0008 report 0000 20 ff", "", "Don't support dev type: 0x9"},
        {0x0B09, "1 0300 report 00f0 20 01", "", "Don't support dev type: 0x9"},
        {0x0B00, "2 0008 report 0000 20 ff", ""},
        {0x0B00, "2 0300 report 0000 20 7f  0100 20 fe", "5='00b403e803e8'"},
        {0x0B00, "1 0300 report 0700 21 8000", "4=502"},
        {0x0B00, "3 0008 report 0000 20 01", "2=e1"},
        {0x0C05, "1 0300 report 01f0 20 ff  0000 20 00  0100 20 fe", "5='000003e803e8'"},
        {0x0C05, "1 0300 report 0000 20 00  0100 20 fe", ""},
        {0x0B05, "1 0300 report 02f0 41 07 01 7f fe 80 ff 0000", "2=e1 5='00b403e801f6' 3=1000"},
        {0x0B06, "1 0300 report 02f1 41 0c 01 02 b400 e803 f401 2c01 6400",
         "1=b1 2=e2 5='00b403e801f4' 3=300 4=100"},
        {0x0B06, "1 0300 report 02f1 41 0b 01 02 b400 e803 f401 2c01 64  0df0 10 01", "34=b1"},
        {0x0B06, "1 0300 report 00f0 30 02  07f0 41 01 aa  12f0 41 01 bb  13f0 41 03 010203",
         "31=#AA | 52=#BB | 2=e2 48=66051"},
        {0x0B06, "1 0300 report 03f0 41 0a 0500 c6c668d0e8f40000  00f0 30 02",
         "6='05464601016803e801f400000000' | 2=e2"},
        {0x0B06, "1 0300 report 03f0 41 02 0500  00f0 30 02", "2=e2", "Light Scene unzip error."},
        {0x0B06, "1 0300 report 04f0 41 07 0102 0304050607", "103='01020304050607'"},
        {0x0B06, "1 0300 report 10f0 41 02 0701", "36=#000709 | 2=e2"},
        {0x0B06, "1 0300 report 10f0 41 02 0801", "", "does not match: 7, 8"},
        {0x0B06, "1 0300 report 10f0 41 02 0700", "", "Parsing error"},
        {0x0B06, "1 0406 report 0000 18 01  1000 21 0100", "52=e0 102=e1"},
        {0x0B05, "1 0406 report 0000 18 03", "101=b1"},
        {0x0B06, "1 0406 report 08f0 41 0c 01 00 02 03 2c01 01 5802 100e 01",
         "51=e1 52=e1 53=e2 54=e3 55=300 56=b1 58=600 59=3600 61=b1"},
        {0x0B0B, "1 e003 report 00f0 21 1900  12f0 41 01 aa", "52=#AA", "attribute ID 0xF000"},
        {0x0B05, "3 0006 fd 02", "33=e2"},
        {0x0B80, "3 0006 fd 02", "", "private up cmd"},
    });
    // The raw DPs go out one by one and the value comes last, although it stood between them in
    // the frame. 0x0019 is 25 and is reported as 250.
    EXPECT_EQ(hear(0x0B0C, "1 e003 report 12f0 41 01 aa  00f0 21 1900  13f0 41 01 bb"),
              "37=#AA | 38=#BB | 40=250");
    EXPECT_THAT(calls(), ElementsAre()) << "they pass the hooks by";
    // The same attribute from 0x0B0B goes to DP 52 and does call the hook.
    hear(0x0B0B, "1 e003 report 12f0 41 01 aa");
    EXPECT_THAT(calls(), ElementsAre("hook 52"));
}

// The colour frames carry no brightness, so the last word of each colour shows what was
// remembered: 03e8 for the level ff, 01f6 for 80. If the store were shared between devices, the
// second lamp's value would show up in both.
TEST_F(Decoders, EachLampKeepsItsOwnBrightness) {
    const std::string other = "a001000000000002";
    hear(ZLL, "1 0008 report 0000 20 ff");
    hear(0x0B00, "2 0008 report 0000 20 80", other);
    EXPECT_EQ(hear(ZLL, "1 0300 report 0000 20 00  0100 20 00"), "5='0000000003e8'");
    EXPECT_EQ(hear(0x0B00, "2 0300 report 0000 20 00  0100 20 00", other), "5='0000000001f6'");
}

// Several attributes can feed one DP, and the type decides which of them is used: 0x068F takes its
// set temperature from 0x0012 and passes over the 0x0011 in the same frame.
TEST_F(Decoders, Climate) {
    // Whole degrees are cut towards zero: 0xfdda is -550 and gives -5, where `STD | 0x061C`
    // reports tenths, -55. A mode that is not supported is logged, but the temperature after it is
    // still reported.
    expect_all({
        {0x068F, "1 0201 report 0000 29 dafd  1100 29 280a  1200 29 6608", "3=-5 2=21"},
        {STD | 0x061C, "1 0201 report 0000 29 dafd  1100 29 280a", "3=-55 2=26"},
        {0x068F, "1 0201 report 1c00 30 01  0000 29 d007", "3=20", "don't support the value"},
        {0x068F, "1 0201 report 1c00 30 07", "4=e3"},
        {0x068F, "1 0201 report 1c00 30 0a", "1=b1"},
        {0x068F, "1 0202 report 0000 30 04", "1=b1"},
        {0x0685, "1 0202 report 0000 30 02", "4=e1"},
        {0x068F, "1 0202 report 0000 30 03", "5=e2"},
        {0x068F, "1 0202 report 0000 30 05", ""},
        {STD | 0x068F, "1 0202 report 0000 30 05  0090 20 00", "57=e3 36=b1"},
        {STD | 0x068F, "1 0202 report 0000 30 06  0190 20 02", "33=b1", "dp_data value err."},
        {STD | 0x068F, "1 0201 report 0390 30 ff", "58=e6"},
        {STD | 0x068F, "1 0000 report 0080 20 07", "13=m1"},

        {0x051C, "1 0201 report 0000 29 6608  1c00 30 04", "3=215 1=b1"},
        {0x058B, "1 0201 report 0000 29 6608", "3=21"},
        {0x051C, "1 0000 report 0080 20 04", "12=m2"},
        {0x058B, "1 0000 report 0080 20 04", "12=m0"},
        {STD | 0x058B, "1 0000 report 0080 20 07", "13=m1"},
        {STD | 0x058B, "1 0201 report 1100 29 6608", "", "no data report!"},
    });
    // Both frames go in and one call comes out: 0x0605 hands its raw payload on, 0x0600 does not.
    hear(0x0600, "1 0fa0 raw 0102");
    hear(0x0605, "1 0fa0 raw 0304");
    EXPECT_THAT(calls(), ElementsAre("thermostat 0102"));
}

// Mode numbers are mapped per type and not passed through: 07 is e3 for 0x061F but e2 for 0x061C,
// so a row of one type cannot be reused for another.
TEST_F(Decoders, QandorClimate) {
    // One byte may fill several DPs. For 0x0623 the value 05 has bits 0 and 2 set, which gives
    // 106=b1, 124=b0 and 129=b1. Within one type the scale can differ as well: 0xff38 is -200 and
    // gives 3=-20, but 0xffce is reported unscaled as 120=-50.
    expect_all({
        {0x061F, "1 0000 report 0080 20 00", "12=m2"},
        {0x061C, "1 0000 report 0080 20 02", "12=m2"},
        {0x061C, "1 0000 report 0080 20 05", "12=m0"},
        {0x061F, "1 0201 report 1c00 30 07", "4=e3"},
        {0x061C, "1 0201 report 1c00 30 07  1200 29 6b08", "4=e2 2=21"},

        {0x0620, "1 0201 report 0000 29 38ff  1200 29 ceff  1c00 30 08", "3=-20 4=e2 120=-50"},
        {0x0620, "1 0201 report 1c00 30 01", "", "mode not in range:1"},
        {0x0620, "1 0201 report 1c00 30 09", "4=e9"},
        {0x0620, "1 0202 report 0000 30 05  0090 30 ff  0390 30 00  0490 30 02",
         "103=e3 107=e0 126=e1"},
        {0x0620, "1 0202 report 0000 30 00", "103=e0"},
        {0x0620, "1 0006 default 0100", "130=b1"},

        {0x0621, "1 0201 report 0390 20 2f  1c00 30 ff", "104=255 105=2"},
        {0x0622, "1 0201 report 0c90 20 f3  0390 20 0e", "112=2 113=3 108=3 109=0 107=1"},
        {0x0621, "1 0008 report 0000 20 01", "", "CLUSTER ID 0x0008"},
        {0x0621, "1 0006 default 0100", "", "get attr list error."},
        {0x0624, "1 0201 report 0000 29 6608  1200 29 d007", "3=2150 2=2000"},
        {0x0623, "1 0201 report 1200 29 d007", "", "ucType 0x0023"},
        {0x0623, "1 0000 report 0080 18 05  0180 30 ff", "106=b1 124=b0 129=b1 101=e22"},
        {0x0625, "1 0000 report 0180 30 00  0780 18 02", "110=b1"},
    });
}

// A position is a percentage, and 0x65, which is 101, is refused. 0x0700 knows only certain
// positions as an enum, so 50 gives e2 and 30 is refused, though 0x0702 reports that same 30 as a
// value.
TEST_F(Decoders, Coverings) {
    // Scales go both ways here: 0x0131 is 305 and gives 30, while 0x1b58 is 7000 and gives 70000.
    // Types 0x1010 and 0x1000 are driven by the level cluster instead, and there an endpoint
    // without a covering gives nothing.
    expect_all({
        {0x0700, "1 0102 report 0800 20 32  1700 18 02", "101=e2 102=b1"},
        {0x0700, "1 0102 report 0800 20 1e", "", "do not support the value"},
        {0x0702, "1 0102 report 0800 20 1e  1700 18 03", "101=30 103=b1"},
        {0x0701, "1 0102 report 0800 20 65", "", "position error.coverPos = 101"},
        {STD | 0x0700, "2 0102 report 0800 20 00", "4=e2"},
        {STD | 0x0703, "2 0102 report 0800 20 64  03f0 21 3101", "5=100 11=30"},
        {STD | 0x0702, "1 0102 report 0800 20 32  00f0 30 01", "1=e1", "ucTyType = 0x2"},
        {STD | 0x0704, "1 0102 report 03f0 21 581b", "10=70000"},
        {0x1010, "2 0008 report 0000 20 7f", "103=e1 104=50"},
        {0x1010, "1 0008 report 0000 20 00", "1=e1 2=0"},
        {0x1010, "4 0008 report 0000 20 7f", ""},
        {0x1000, "1 0008 report 0000 20 7f", ""},
    });
}

TEST_F(Decoders, Locks) {
    // The frames of the time-stamped rows hold no time of their own; their texts take it from this
    // clock.
    uni_time_set(NOW, true);
    // The user id is two bytes, low byte first, and is padded to five digits in the text: 0700
    // gives 00007 and ffff gives 65535. With only one byte of it the event is dropped. Lock states
    // 00 and ff say neither locked nor open and report nothing. Events 05 and 10 are alarms, which
    // go to DP 105 with a code of three digits.
    expect_all({
        {0x0900, "1 0101 report 0000 30 02", "106=b1"},
        {0x0900, "1 0101 report 0000 30 00", ""},
        {0x0900, "1 0101 report 0000 30 ff", ""},
        {0x0901, "1 0101 report 0000 30 02", ""},
        {0x0901, "1 0101 report 0000 30 01", "106=b0"},
        {0x0902, "1 0101 report 0000 30 02", "101=b1"},
        {0x0902, "1 0101 20 01 02 0700 00 00000000", "101=b1 41=7"},
        {0x0902, "1 0101 20 05 0e 0700", "101=b1"},
        {0x0902, "1 0101 20 01 02 07", ""},
        {0x0902, "1 0101 20 02 0a ffff", "101=b0"},
        {0x0901, "1 0101 20 03 09 ffff", "104='2023-11-14 22:13:20 03 65535' 106=b1"},
        {0x0900, "1 0101 20 00 02 0700", "104='2023-11-14 22:13:20 00 00007'"},
        {0x0900, "1 0101 20 00 05 0700", "105='2023-11-14 22:13:20 004'"},
        {0x0900, "1 0101 20 00 10 0700", "105='2023-11-14 22:13:20 007'"},
        {0x0900, "1 0101 20 00 03 0700", "", "Don't support event code: 0x3"},
        {0x0902, "1 0009 00 04 0101", "9=e4"},
        {0x0900, "1 0009 00 04 0101", ""},
        {0x0901, "1 0101 raw", "", "bufLen:0 error"},

        // No digit of the PIN "7777" is taken for another field.
        {0x0902, "1 0101 20 00 01 0700 04 37373737 09000000", "101=b0", "ucPin:4 uiZigbeeTime:9 "},
        {0x0900, "1 0101 21 00 01 0700 04 37373737 02 03 00000000 00", "9=e6",
         "ucUserType:2 ucUserSataus:3"},
    });
}

TEST_F(Decoders, DecryptedAnswersOfLocks) {
    // Each answer holds the DP, its type and its bytes, which are read high byte first: {1, 2} is
    // 258, and {255, 255, 255, 251} is -5. DP 122 is sent as a bool although its answer calls it a
    // value. Text ends at the first zero byte. More than four bytes for an enum, no bytes at all,
    // a struct and DP 0 are all dropped.
    const struct {
        REX_LOCK_ANSWER_S answer;
        const char* reports;
    } cases[] = {
        {{0, 106, PROP_BOOL, {1}}, "106=b1"},
        {{0, 122, PROP_VALUE, {1, 0}}, "122=b1"},
        {{0, 10, PROP_VALUE, {1, 2}}, "10=258"},
        {{0, 10, PROP_VALUE, {255, 255, 255, 251}}, "10=-5"},
        {{0, 10, PROP_ENUM, {0, 0, 0, 0, 1}}, ""},
        {{0, 10, PROP_STR, {'o', 'k', 0, 'x'}}, "10='ok'"},
        {{0, 10, PROP_STRUCT, {1}}, ""},
        {{0, 10, PROP_BOOL, {}}, ""},
        {{0, 0, PROP_BOOL, {1}}, ""},
        {{1, 139, PROP_BOOL, {1}}, ""},
    };
    for (const auto& c : cases) {
        // The encrypted bytes stay the same in each round; only what the decryption gives back
        // changes.
        world_.decrypted = c.answer;
        EXPECT_EQ(hear(0x0901, "1 0101 raw 07 aabb"), c.reports);
        // The leading 07 is not part of what gets decrypted.
        EXPECT_THAT(calls(), ElementsAre("decrypt AABB"));
    }
    // The last answer is still set, but this type must not reach the decryption at all.
    hear(0x0900, "1 0101 raw 07 aabb");
    EXPECT_THAT(calls(), ElementsAre());
}

TEST_F(Decoders, Remotes) {
    // Padded with zeros to 96 hex digits, which are 48 bytes. It needs a name, since the row keeps
    // only a pointer to its text.
    const std::string table = "14='1a2b" + std::string(92, '0') + "'";
    expect_all({
        {0x1202, "1 0006 fd 0a00 03", "52=e2"},
        {0x1202, "1 0006 fd 0b00 00", "", "key id error"},
        {0x1201, "3 0008 fd 01", "3=e1"},
        {0x1204, "3 0006 fd 01", "4=e1"},
        {0x1201, "1 0006 fc 01", "12=e1"},
        {0x1204, "1 0006 fc 01", ""},
        {0x1201, "2 0006 default 0100", "2=b1"},
        {0x1201, "2 0006 report 0000 10 01  0480 30 01", "11=e1"},
        {0x1201, "1 e001 report 11d0 41 02 1a2b", table.c_str()},
    });
    // The frame 0a00 03 has left its group, 0x000a, behind. The one with group 11 had a bad key id
    // and must not have replaced it.
    uint16_t group = 0;
    EXPECT_EQ(remote_dimmable_scene_get_gid(DEVICE, group), 0);
    EXPECT_EQ(group, 10);

    for (const uint32_t infrared : {0x1400, 0x1401}) {
        hear(infrared, "1 e004 report 0000 21 0701");
        hear(infrared, "1 e004 05 aa");
        hear(infrared, "1 e004 04 aabb");
    }
    hear(0x1202, "1 e002 report 11d0 20 00");
    hear(0x1202, "1 e002 report 11d0 20 01");
    // Calls may be noted from another thread, so they are read only once the posted work is done.
    settle();
    // Each frame was sent by both infrared types, yet each call appears once, so only one of the
    // two types is served. The command 05 leaves no call.
    EXPECT_THAT(calls(), ElementsAre("infrared 2 7", "learned AABB", "relations"));
}

// Panels mix scene keys with plain switches, and the endpoint tells them apart: for 0x0863,
// endpoint 5 gives the enum 2=e1 and endpoint 2 the bool 25=b1.
TEST_F(Decoders, ScenePanels) {
    // Attributes of one frame can depend on each other: 0x0001 together with 0x0000 gives 17=#01,
    // but alone it gives 15=#00. A level of fe is the full 100 percent. An arm mode is reported
    // along with the end of the alarm, as in 40=e1 and 23=b0, and an unknown mode reports neither.
    expect_all({
        {0x0886, "8 0006 report 0000 10 01", "20=b1"},
        {0x08A3, "3 0006 report 0000 10 01", "3=e1"},
        {0x0805, "1 0006 report 0140 21 0000  0240 21 2c01  0180 30 01", "25=300 18=e1"},
        {0x0863, "5 0006 report 0000 10 01", "2=e1"},
        {0x0863, "2 0006 report 0000 10 01", "25=b1"},
        {0x0862, "6 0006 report 0000 10 01", "3=e1"},
        {0x0862, "2 0008 report 0000 20 fe", "4=e1 5=100"},
        {0x0864, "1 0100 report 1100 30 00", "3=e1"},
        {0x0864, "2 0100 report 1100 30 01", "6=e0"},
        {0x0864, "1 fc56 report 0500 20 1e", "1=e60"},
        {0x0895, "1 e000 report 04d0 20 05", "17=#00"},
        {0x0805, "1 e000 report 0100 20 01  0000 20 00", "17=#01"},
        {0x0805, "1 e000 report 0100 20 01", "15=#00"},

        {0x0866, "3 0006 fd 02", "12=e2"},
        {0x0863, "5 0006 fe", "101=e1"},
        {0x0863, "6 0006 fb", "102=e0"},
        {0x0862, "3 0006 fe", ""},
        {0x0864, "4 0006 fb", "105=e1"},
        {0x0805, "3 0006 fc", "101=e2"},
        {0x0805, "3 0006 01", "", "Don't support command: 0x1"},
        {0x0805, "2 0008 05 00", "4=e5"},
        {0x0A00, "1 0501 00 00", "40=e1 | 23=b0"},
        {0x0A00, "1 0501 00 03", "40=e2"},
        {0x0A00, "1 0501 00 02", "", "Don't support mode: 0x2"},
        {0x0A00, "1 0501 02", "23=b1"},
        {0x0A80, "1 0501 00 01", "28=e0"},
        {0x0866, "1 0501 02", "21=e0"},
    });
    // The schema decides here: the same "off" gives e0 where the enum has a second name, and
    // nothing where "scene" is its only one.
    give_schema({{2, R"(["scene","other"])"}, {3, R"(["scene"])"}});
    EXPECT_EQ(hear(0x0805, "2 0006 report 0000 10 00"), "2=e0");
    EXPECT_EQ(hear(0x0805, "3 0006 report 0000 10 00"), "");
}

TEST_F(Decoders, BindingResults) {
    // The first byte is the status, followed by the group, here 0x03e9 or 1001, and the scene.
    // Status 00 is reported as 00 and 89 as 01. The bit 0x100000 silences 0x0D01 but not 0x0805.
    // An answer without even a status is dropped.
    expect_all({
        {0x0D01, "1 0005 00 00 e903 03", "102=#00"},
        {ZLL, "1 0005 00 89 e903 03", "102=#01"},
        {0x100D01, "1 0005 00 00 e903 03", ""},
        {0x48200D01, "1 0005 00 00 e903 03", ""},
        {0x100805, "1 0005 00 00 e903 03", "102=#00"},
        {0x0830, "1 0005 00 00 e903 03", "105=#00"},
        {STD | 0x0A00, "1 0005 00 01", "17=#01"},
        {STD | 0x0864, "1 0005 00 00 e903 03", "103=#00"},
        {0x0805, "1 0005 04 00 e903 03", "", "sce_syn_flag is 0."},
        {0x0D01, "1 0004 00 00 e903", "", "grp_syn_flag is 0."},
        {0x0D01, "1 0005 00", ""},
    });
    TY_APS_FRAME_S read = frame_of("1 0005 00 0000");
    // As a global command, id 0 is a request to read attributes. It must not pass for the scene
    // answer that has the same id and cluster.
    read.cmdType = Z3_CMD_GLOBAL;
    EXPECT_EQ(hear(0x0D01, read), "");

    // A row has no place for `uddd2`, so it is set by hand, and it stays set for the checks below.
    world_.devices[DEVICE].uddd2 = 1 << 27;
    EXPECT_EQ(hear(STD | 0x0D01, "1 e000 report 0100 20 01"), "15=#00");

    // In this mode 0x0805 keeps quiet about its binding, while 0x0D01 still reports it.
    world_.engr_mode = 1;
    EXPECT_EQ(hear(0x0805, "1 0005 00 00 e903 03"), "");
    EXPECT_EQ(hear(0x0D01, "1 0005 00 00 e903 03"), "102=#00");
}

}  // namespace
