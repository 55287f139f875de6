// What each kind of device gets for a DP.
#include "rori_z3/encoders/light_scenes.h"
#include "tests/components/rori_z3/encoders/encoder_world.h"

namespace {

// Hue 180, saturation 1000 and brightness 500, each as four hex digits.
const std::string COLOUR = "00b403e801f4";
// Scene 5 with one unit: times 70 and 70, mode 1, hue 360, saturation 1000 and value 500.
const std::string SCENE = "05464601016803e801f400000000";

// The same DP means different things by kind: DP 8 is a countdown on 0x200201 but a brightness on
// 0x200212. DP 104 of 0x282 is reversed, so 1 switches off.
TEST(Encoders, OnOffLights) {
    // A write is the attribute, its type and the value, low byte first: 01502009 sets 0x5001, an
    // 8-bit number, to 9. A countdown of 60 fills both times of command 42 as 3c00. DP 31 counts
    // in tenths, so 30 becomes 300 (2c01). On 0x2000211, 43201 only reads the timer back, while
    // 43202 is sent as c2a8. An empty text sends nothing and is no error.
    expect_all({
        {0x201, {flag(2, 1)}, "2 0006 01"},
        {0x201, {flag(1, 0)}, "1 0006 00"},
        {0x201, {num(1, 2)}, "1 0006 02"},
        {0x280, {num(102, 500)}, "1 0008 00 800000"},
        {0x280, {num(101, 9)}, "1 0006 write 01502009"},
        {0x280, {flag(101, 1)}, "", -4},
        {0x281, {flag(101, 1)}, "1 0006 01"},
        {0x282, {flag(104, 1)}, "1 0006 00"},
        {0x200201, {num(8, 60)}, "2 0006 42 003c003c00"},
        {0x200201, {flag(13, 1)}, "255 0006 01"},
        {0x200201, {str(19, "AQ")}, "1 e000 fb 4151"},
        {0x200201, {str(19, "")}, ""},
        {0x200201, {pick(34, 2)}, "6 e001 write 10d03002"},
        {0x200201, {pick(42, 1)}, "3 e001 write 20d03001"},
        {0x200211, {pick(42, 1)}, "1 e001 write 50d03001"},
        {0x200212, {num(8, 1000)}, "2 0008 00 fe0100"},
        {0x200212, {num(31, 30)}, "1 0008 write 1000212c01"},
        {0x200212, {pick(4, 1)}, "", -1, "Don't support dpid:4."},
        {0x200230, {flag(1, 1), num(2, 30), flag(3, 1)}, "1 0006 01; 1 0006 write 0150201e"},
        {0x2000211, {num(8, 43201)}, "2 0006 read 01400240"},
        {0x2000211, {num(8, 43202)}, "2 0006 42 00c2a8c2a8"},
    });
}

// 0xD00 takes any number but 0 as on, so 2 gives 01, where 0x201 passes the 2 through as a toggle.
TEST(Encoders, PlugsAndSwitches) {
    // DP 30 of 0x200420 and DP 108 of 0x3A8 are written reversed: 1 gives 00 and 0 gives 01. DP 66
    // has no payload; its value picks command e8 or e9. 0xD00 puts the DP number before the value
    // and sends the high byte first: DP 10 as one byte, 0a2c, and DP 11 as four, 0b00000102 for
    // 258.
    expect_all({
        {0x32A, {flag(3, 1)}, "3 0006 01"},
        {0x200420, {num(12, 3600)}, "4 0006 42 00100e100e"},
        {0x200420, {flag(30, 1)}, "1 0006 write 03801000"},
        {0x200420, {num(45, 7)}, "1 e001 e4 07"},
        {0x200420, {flag(66, 1), flag(66, 0)}, "1 e001 e8; 1 e001 e9"},
        {0x3A8, {flag(108, 0)}, "1 0006 write 03801001"},
        {0xD00, {num(1, 2)}, "1 0006 01"},
        {0xD00, {num(10, 44), num(11, 258)}, "1 e001 fe 0a2c; 1 e001 fe 0b00000102"},
        {0xD00, {flag(2, 1)}, "", -1, "Don't support dpid:2."},
    });
}

// Some kinds get scaled numbers and others the number itself. Brightness 500 is 80 on 0x200B05, 7f
// on 0x200B71, which ends at 254, and f401 on 0x200B06.
TEST(Encoders, Lights) {
    // COLOUR becomes two frames on 0xB00, level first, and one on 0x200B05 with the brightness as
    // its last byte: hue 180 is 7f, saturation 1000 is fe. 0x200B06 gets b400e803f401 unscaled. DP
    // 8 sends its characters as they are ('3' is 33), but DP 103 reads its text as hex digits. For
    // 86400 seconds 0x200B05 only reads the timer, while 0x200B06 sends four bytes, 80510100.
    // 0x200B8D skips DP 14 and goes on to DP 6.
    expect_all({
        {0xB00, {num(4, 500)}, "1 0300 0a 80000000"},
        {0xB00, {str(5, COLOUR)}, "2 0008 00 800000; 2 0300 06 7ffe0000"},
        {0x200B05, {pick(2, 1), num(3, 1000)}, "1 0300 f0 01; 1 0008 00 ff0000"},
        {0x200B05, {str(5, COLOUR)}, "1 0300 06 7ffe000080"},
        {0x200B05, {str(6, SCENE)}, "1 0300 f1 0500c6c668d0e8f40000"},
        {0x200B05, {num(7, 43200)}, "1 0006 42 00c0a8c0a8"},
        {0x200B05, {num(7, 86400)}, "1 0006 read 01400240"},
        {0x200B05, {str(8, std::string(21, '3'))}, "1 0300 f2 " + std::string(42, '3')},
        {0x200B05, {num(48, 0x010203)}, "1 0300 fd 010203"},
        {0x200B05, {str(103, "01020a03e80064")}, "1 0300 f3 01020a03e80064"},
        {0x200B06, {num(3, 500), num(4, 1000)}, "1 0008 f0 f401; 1 0300 e0 e803"},
        {0x200B06, {str(5, COLOUR)}, "1 0300 e1 b400e803f401"},
        {0x200B06, {num(7, 86400)}, "1 0006 f0 80510100"},
        {0x200B0C, {num(3, 500), num(71, 2)}, "1 0008 f0 f401; 1 e003 13 02"},
        {0xB10, {flag(1, 1)}, "64 0006 01; 64 0006 read 0000"},
        {0xB10, {num(3, 200)}, "64 0008 00 c80000; 64 0008 read 0000"},
        {0xB10, {num(4, 500)}, "65 0300 0a 80000000; 64 0008 read 0000"},
        {0x200B71, {num(2, 500), num(5, 1000)}, "1 0008 00 7f0100; 1 0008 write 030020fe"},
        {0x200B71, {num(6, 86400)}, "1 0006 42 0080510100"},
        {0x200B0B, {num(53, 300)}, "1 e003 f5 2c01"},
        {0x200B0B, {str(6, SCENE)}, "", -1, "Don't support dpid:6."},
        {0x200B07, {flag(53, 1), str(5, COLOUR)}, "1 0300 e4 01; 1 0300 e1 b400e803f401"},
        {0x200B07, {num(53, 1)}, "", -1, "dp type err"},
        {0x200B80, {flag(7, 1), num(8, 500)}, "2 0006 01; 2 0008 04 800000"},
        {0x200B8E, {num(2, 500), num(11, 800)}, "1 0008 f0 f401; 2 0008 write 04fc212003"},
        {0x200B8E, {pick(14, 2)}, "1 0006 write 02803002"},
        {0x200B8D, {pick(14, 2), num(6, 60)}, "1 0006 f0 3c000000", 0, "ucTyType:8d"},
    });
}

// Attribute 0x001c is the system mode, and the same DP value ends as a different mode by kind: DP
// 4 with 2 is 08 on 0x61F but 07 on 0x614.
TEST(Encoders, Climate) {
    // Temperatures go out in hundredths: 22 becomes 2200 (9808) on 0x621, while 0x623 already gets
    // 2200. 0x622 writes the cooling setpoint 0x0011 where 0x621 writes the heating one, 0x0012.
    // DPs 104 and 105 of 0x621 share one byte: 3 gives f3 and 2 gives 2f, with f in the half that
    // isn't meant. Mode 9 on 0x620 is logged as out of range and still sent. An unknown kind such
    // as 0x603 is skipped with result 0.
    expect_all({
        {0x505, {flag(1, 1)}, "1 0201 write 1c003004; 1 0006 01"},
        {0x505, {flag(1, 0)}, "1 0201 write 1c003000; 1 0006 00"},
        {0x51C, {flag(1, 1)}, "1 0201 write 1c00300a; 1 0006 01"},
        {0x20051C, {flag(1, 1)}, "1 0201 write 1c003004; 1 0006 01"},
        {0x58B, {flag(1, 1), num(2, 21)}, "1 0006 01; 1 0201 write 1200293408"},
        {0x58B, {pick(4, 1)}, "", -1},
        {0x20058B, {pick(4, 1)}, "1 0201 write 00903001"},

        {0x60F, {flag(1, 1), pick(4, 9)}, "1 0201 write 1c00300a; 1 0201 write 1c003007"},
        {0x69C, {pick(4, 2), flag(1, 1)}, "1 0201 write 1c003008; 1 0006 01"},
        {0x605, {flag(1, 1), pick(4, 2)}, "1 0202 write 00003004; 1 0202 write 00003003"},
        {0x603, {flag(1, 1)}, "", 0, "Don't support uddd: 0x603."},
        {0x20068F, {pick(57, 2), pick(57, 3)}, "1 0202 write 00003003; 1 0202 write 00003005"},
        {0x20068F, {flag(32, 1), flag(36, 0)}, "1 0202 write 00901001"},
        {0x61F, {pick(4, 2)}, "1 0201 write 1c003008"},
        {0x614, {pick(4, 2)}, "1 0201 write 1c003007"},

        {0x621, {num(16, 22), num(7, 1)}, "1 0201 write 1200299808"},
        {0x621, {pick(104, 3), pick(105, 2)}, "1 0201 write 039020f3; 1 0201 write 0390202f"},
        {0x621, {pick(105, 0x20), pick(105, 0)}, "1 0201 write 0390202f; 1 0201 write 0390200f"},
        {0x621, {flag(39, 1)}, "1 0000 01"},
        {0x621, {flag(39, 0)}, ""},
        {0x622, {flag(39, 0), num(16, 22)}, "1 0201 write 1100299808"},
        {0x622, {pick(132, 1)}, "1 0202 write 06903001"},
        {0x623, {num(2, 2200), pick(119, 1)}, "1 0201 write 1200299808; 1 0201 write 02903001"},
        {0x624, {pick(102, 1), flag(39, 1)}, "1 0000 write 02801001", 0, "ucType 0x0024."},
        {0x625, {num(102, 1)}, "1 0202 write 0e902001"},
        {0x626, {flag(119, 1)}, "1 0201 write 0a901001"},
        {0x620,
         {pick(4, 2), pick(4, 9)},
         "1 0201 write 1c003008; 1 0201 write 1c003009",
         0,
         "Thermostat mode not in range:9"},
        {0x620, {pick(107, 0), num(130, 2)}, "1 0202 write 009030ff; 1 0006 00"},
    });
    world.service_result = -77;
    // 0x600 is handed to the temperature service, whose result comes back unchanged and without a
    // frame.
    EXPECT_EQ(send(0x600, {flag(1, 1)}), (SENT_S{"", -77}));
}

// Commands 00, 01 and 02 open, close and stop. 0x700 passes its value through, but 0x200703 has
// stop as 1 and close as 2, so these two swap.
TEST(Encoders, CoveringsAndShades) {
    // On 0x200703 an unknown value such as -1 closes, while 0x700 refuses a 3. A position of 55
    // percent is sent as it is (37), and 101 is refused. DP 11 counts in tenths: 30 gives 300.
    // 0x1011 moves by level instead: fe opens, 02 closes, and 50 percent becomes 80.
    expect_all({
        {0x700, {pick(101, 2), flag(102, 1)}, "1 0102 02; 1 0102 write 17001800"},
        {0x700, {flag(102, 0), flag(103, 1)}, "1 0102 write 17001801; 1 0102 write 17001801"},
        {0x700, {pick(101, 3)}, "", -1, "the value 3 is not be between 0 and 2!"},
        {0x701, {num(101, 55), pick(102, 1)}, "1 0102 05 37; 1 0102 01"},
        {0x702, {num(101, 101)}, "", -1},
        {0x703, {pick(101, 0)}, "", -4, "Don't support the type 0x3."},
        {0x200703, {pick(4, 0), pick(4, 1), pick(1, 2)}, "2 0102 00; 2 0102 02; 1 0102 01"},
        {0x200703, {pick(1, 3), pick(1, -1)}, "1 0102 03; 1 0102 01"},
        {0x200703, {num(5, 40), num(11, 30)}, "2 0102 05 28; 2 0102 write 03f0212c01"},
        {0x200704, {pick(1, 5), pick(16, 1)}, "1 0102 f0; 1 e001 write 01e03001"},

        {0x1011, {pick(1, 0), pick(103, 1)}, "1 0008 04 fe0000; 2 0008 03"},
        {0x1011, {pick(1, 2), num(104, 50)}, "1 0008 04 020000; 2 0008 04 800000"},
        {0x1011, {pick(105, 1)}, "2 0100 write 11003000"},
        {0x1011, {pick(105, 2)}, "", -1},
        {0x1000, {pick(1, 0)}, ""},
    });
}

// The type of a value counts as much as its DP: 0x00 takes DP 6 as an enum and skips numbers, and
// 0x01 does the reverse.
TEST(Encoders, SensorsSirensAndPlainLocks) {
    // DP 22 of 0x101 is multiplied by ten, so -5 goes out as -50 in four bytes (ceffffff), but DP
    // 18 stays -5 in two (fbff). DP 16 of 0x02 sends for 1 and is silent for 0. On the plain lock
    // only 1 opens; a 2 closes like a 0. 0xF07 ignores an unknown alarm value with result 0 but
    // refuses a wrong type with -4.
    expect_all({
        {0x00, {pick(6, 2), pick(10, 1)}, "1 0500 write 13002002; 1 0500 write 01f02001"},
        {0x00, {num(10, 1), pick(11, 1)}, "", 0, "No matching ucTyType:0"},
        {0x01, {pick(6, 2), flag(2, 1)}, "", 0, "No matching ucTyType:1"},
        {0x01, {num(6, 2), flag(16, 1)}, "1 0500 write 13002002; 1 e002 write 05d01001"},
        {0x01, {num(17, 1)}, "", -1},
        {0x02, {flag(16, 0), flag(16, 1)}, "1 0502 01 00"},
        {0x09, {num(26, 258)}, "1 e002 00 0102"},
        {0x0A, {flag(16, 1), flag(16, 0)}, "1 0502 01 00; 1 e002 write 05e02000"},
        {0x0B, {str(11, "a1B2c")}, "1 e000 f8 a1b200"},
        {0x0B, {flag(104, 1)}, "1 0003 00 ffff"},
        {0x101, {num(22, -5), num(8, 1)}, "1 e002 write 13d02bceffffff"},
        {0x101, {num(18, -5)}, "1 e002 write 17d021fbff"},
        {0x103, {pick(102, 2), flag(104, 1)}, "1 fc81 01 02; 1 fc81 write 0af0210080"},
        {0x1100, {flag(101, 0)}, "1 0003 00 0000"},
        {0x1100, {flag(102, 0)}, "", -4},
        {0x1300, {flag(9, 1), num(9, 500)}, "1 0400 write 01f021f401"},

        {0xF07, {pick(5, 2), flag(13, 1)}, "1 0502 write 0200201e; 1 0502 00 2000000000"},
        {0xF07, {pick(101, 7)}, ""},
        {0xF07, {num(101, 1)}, "", -4},
        {0xF07, {num(17, 1)}, "", -4, "the dp don't support the value type 1!"},
        {0xF91, {pick(5, 2), pick(1, 2)}, "1 0502 write 02002032; 1 0502 00 3000000000"},
        {0xF91, {num(7, 59)}, "", -1, "the value 59 is not be between 60 and 3600!"},
        {0xF91, {str(24, COLOUR)}, "1 0300 e1 b400e803f401"},

        {0x902, {flag(101, 1), flag(101, 0), num(101, 2)}, "1 0101 01; 1 0101 00; 1 0101 00"},
        {0x902, {flag(102, 1)}, "", -1, "Dp id is invalid, dpid = 102."},
        {0x903, {flag(101, 1)}, ""},
    });
}

// On 0x200A08 and 0x200862 the value of DP 101 picks the endpoint that gets command fe, not a
// state to set.
TEST(Encoders, ScenePanels) {
    // The value 2 of DP 101 on 0x200A08 means endpoint 3, and 1 on 0x200862 means endpoint 5. DP
    // 18 writes the same attribute on two kinds, but at endpoint 1 on 0x2008A3 and at 7 on
    // 0x200886.
    expect_all({
        {0x801, {pick(1, 1)}, "", -1, "the dp id don't support the cmd"},
        {0x200A08, {pick(5, 2), pick(101, 2)}, "5 0006 01; 3 0006 fe"},
        {0x2008A3, {flag(20, 0), pick(37, 1)}, "2 0006 00; 1 0006 write 05803001"},
        {0x2008A3, {flag(5, 1)}, "", -4, "the dp id don't support, dpid:5."},
        {0x2008A3, {pick(18, 1)}, "1 0006 write 01803001"},
        {0x200886, {pick(18, 1)}, "7 0006 write 01803001"},
        {0x200861, {flag(37, 1)}, "1 0006 write 01803001"},
        {0x200862, {flag(3, 1), pick(101, 1), num(27, 2)}, "6 0006 01; 5 0006 fe; 1 0006 00"},
        {0x200862, {flag(102, 1)}, "", -1},
        {0x200863, {pick(101, 0), pick(101, 3)}, "6 0006 fe; 5 0006 fe"},
        {0x200864, {pick(4, 0), pick(3, 1)}, "2 0008 04 fe0000; 1 0100 write 11003000"},
        {0x200864, {pick(104, 1)}, "4 0006 fe"},
        {0x200864, {pick(2, 1)}, "", -4},
        {0x200895, {pick(20, 1), num(31, 5)}, "3 e001 write 20d03001; 2 0006 42 0005000500"},
        {0x200895, {pick(17, 1)}, "", -1},
    });
}

// Where a row holds two values of one DP, the first is the last that fits and the second is one
// step too far, so one frame goes out before the -1.
TEST(Encoders, RefuseWhatDoesNotFitAndClampWhatIsScaled) {
    // Limits apply after scaling: 327 degrees are 32700 hundredths (bc7f), but 328 would pass
    // 32767, the end of 16 signed bits. 214748364 times ten just fits 32 bits. Brightness and
    // colour are clamped instead: 1002 gives ff, -1 gives 00, and hue 361 gives fe. A text of hex
    // digits may have 256 of them, for 128 bytes.
    expect_all({
        {0x200420, {num(29, 2)}, "", -1, "the value 2 is not be between 0 and 1!"},
        {0x200420, {pick(27, 255), pick(27, 256)}, "1 0006 write 028030ff", -1},
        {0x200420, {num(45, 0), num(45, -1)}, "1 e001 e4 00", -1},
        {0x200420, {num(9, 65535), num(9, 65536)}, "1 0006 42 00ffffffff", -1},
        {0x20068F, {num(2, 327), num(2, 328)}, "1 0201 write 120029bc7f", -1},
        {0x20068F, {num(2, -327), num(2, -328)}, "1 0201 write 1200294480", -1},
        {0x101, {num(22, 214748364), num(22, 214748365)}, "1 e002 write 13d02bf8ffff7f", -1},
        {0x200B05, {num(48, 0xFFFFFF), num(48, 0x1000000)}, "1 0300 fd ffffff", -1},
        {0x200B06, {num(7, INT32_MAX), num(7, -1)}, "1 0006 f0 ffffff7f", -1},
        {0x200230, {num(1, 256)}, "", -1},
        {0x2008A3, {pick(101, 254)}, "", -1},  // would reach every endpoint
        {0x1100, {num(101, 65536)}, "", -1},

        {0x200B05, {num(3, 1002), num(3, -1)}, "1 0008 00 ff0000; 1 0008 00 000000"},
        {0x200B05, {str(5, "0169ffff03e9")}, "1 0300 06 fefe0000ff"},

        {0x201, {str(1, "on")}, "", -4, "the dp don't support the value type 2!"},
        {0x200B05, {dp_make(3, PROP_STRUCT, 0)}, "", -4},
        {0x200B05, {dp_make(3, DP_PROP_TP_E(200), 0)}, "", -4},
        {0x200B05, {num(5, 1)}, "", -1, "dp type err"},
        {0x200B05, {str(5, "00b403e801fx")}, "", -1, "control_data  len error.len:12."},
        {0x200B05, {str(6, SCENE + "0")}, "", -1, "__zip_DimmableLight_SceneStr error."},
        {0x200B05, {str(8, std::string(20, '1'))}, "", -1},
        {0x0B, {str(11, "0x")}, "", -1},
        {0x0B, {str(11, std::string(256, '0'))}, "1 e000 f8 " + std::string(256, '0')},
        {0x0B, {str(11, std::string(257, '0'))}, "", -1},
        {0x200420, {str(43, std::string(129, 'a'))}, "", -1, "data is too long, 129"},
    });
}

TEST(Encoders, PassRawDpsOn) {
    // The bytes pass through unchanged behind a cluster and command that depend on the kind: DP 51
    // is e003 f1 on 0x200B0B and 0300 e2 on 0x200B07. 128 bytes are the most. A DP that the kind
    // has no raw form for gives -1.
    const struct {
        uint32_t uddd;
        uint8_t dpid;
        BYTES data;
        SENT_S sent;
    } cases[] = {
        {0x200420, 46, {1, 2, 3}, {"1 e001 e5 010203"}},
        {0x200212, 209, {1}, {"", -1}},  // it has no endpoint for it
        {0x200201, 210, BYTES(128), {"1 e000 f7 " + std::string(256, '0')}},
        {0x200201, 210, BYTES(129), {"", -1}},
        {0x200201, 1, {1}, {"", -1}},
        {0x201, 1, {1}, {"", -1}},
        {0x20068F, 2, {1}, {"", -1}},
        {0x201202, 6, {1}, {"", -1}},
        {0xD00, 16, {1}, {"1 e001 fd 01"}},
        {0x200B05, 104, {1}, {"1 0300 f4 01"}},
        {0x200B0C, 72, {1}, {"1 e003 14 01"}},
        {0x200B0C, 37, {1}, {"1 e003 12 01"}},
        {0x200B0B, 51, {1}, {"1 e003 f1 01"}},
        {0x200B07, 51, {1}, {"1 0300 e2 01"}},
        {0x200B07, 61, {1}, {"", -1}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(send_raw(c.uddd, c.dpid, c.data), c.sent) << int{c.dpid} << " of " << c.uddd;
}

TEST(Encoders, KeepTheMixLightThatWasSound) {
    const BYTES data = hex_bytes("0007 010102 323201 03e8 01f4 0000");
    BYTES kept;
    // The lamp gets the packed form; 03e8 and 01f4 have become 64 and 32.
    EXPECT_EQ(send_raw(0x200B07, 36, data), SENT_S{"1 0300 e3 00074359643200"});
    // This one breaks off inside its unit, so it is neither sent nor kept. Its first bytes differ,
    // which would show if it had replaced the other.
    EXPECT_EQ(send_raw(0x200B07, 36, hex_bytes("0008 010102 323201 03e8")), (SENT_S{"", -1}));
    ASSERT_EQ(ceilinglight_get_mixlight(DEVICE, kept), 0);
    // What is kept is the data as it came, not the packed bytes.
    EXPECT_EQ(kept, data);
}

}  // namespace
