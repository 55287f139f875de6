/*
 * Checks how light scenes are packed for the radio, unpacked again and kept for each device. The
 * packers take hex text or raw bytes and must refuse a scene that doesn't fit, not shorten it. The
 * last test reads the two stores while another thread writes them, as neither may ever show half
 * an entry.
 */
#include "rori_z3/encoders/light_scenes.h"

#include <thread>

#include "rori_z3/groups/remote_groups.h"
#include "tests/components/rori_z3/encoders/encoder_world.h"

namespace {

std::string times(int count, const std::string& text) {
    return count == 0 ? "" : text + times(count - 1, text);
}

// A unit is 13 bytes as text: two times (70, 70), mode 1, hue 360, saturation 1000, value 500 and
// two zeros. Packed it takes 8 bytes.
const std::string COLOUR_UNIT = "464601016803e801f400000000";
const std::string WHITE_UNIT = "0e0d02000000000000006403e8";

TEST(LightScenes, PackToTheirBytesAndBack) {
    const std::string scene = "05" + COLOUR_UNIT + WHITE_UNIT;
    BYTES record;
    ASSERT_EQ(__zip_DimmableLight_SceneStr(scene, record), 0);
    // The low bit of the mode and the ninth bit of the hue sit on top of the two times, so 46 46
    // becomes c6 c6. The high bits of the modes share the second byte: 02 says that the second
    // unit has mode 2 or 3. In d0 are the high bits of 1000 and 500.
    EXPECT_EQ(record, hex_bytes("05 02  c6 c6 68 d0 e8 f4 00 00  0e 0d 00 03 00 00 64 e8"));

    std::string all_modes = "ff", back;
    // Eight units, with each mode in two places, show that the shared mode bits land at the right
    // unit.
    for (const char mode : std::string("01233210"))
        all_modes += std::string("64000") + mode + "010003e8020001000300";
    ASSERT_EQ(__zip_DimmableLight_SceneStr(all_modes, record), 0);
    // 2 bytes in front and 8 for each of the 8 units, the most that fit.
    EXPECT_EQ(record.size(), 66U);
    ASSERT_EQ(rori_z3_light_unit_decode(record, back), 0);
    EXPECT_EQ(back, all_modes);
}

TEST(LightScenes, RefuseWhatIsNoScene) {
    // No unit, a rest after the last unit, an odd digit, nine units or a wrong digit are refused,
    // and so is a number too wide for its bits.
    for (const std::string& text : {
             std::string("05"), "05" + COLOUR_UNIT + "00", "5" + COLOUR_UNIT,
             "05" + times(9, COLOUR_UNIT), "0g" + COLOUR_UNIT,
             std::string("05804601016803e801f400000000"),  // a time of 8 bits
             std::string("05464604016803e801f400000000"),  // mode 4
             std::string("05464601020003e801f400000000"),  // a hue of 10 bits
             std::string("05464601016803e801f400000400"),  // a temperature of 11
         }) {
        BYTES record;
        EXPECT_EQ(__zip_DimmableLight_SceneStr(text, record), -1) << text;
    }
    // Unpacking checks the values too: 361 fits the 9 bits of a hue but is no angle.
    for (const char* record : {"05 00", "05 00 46 46 68 d0 e8 f4 00",
                               "05 00 65 46 68 d0 e8 f4 00 00",     // time 101
                               "05 00 46 c6 69 d0 e8 f4 00 00",     // hue 361
                               "05 00 46 46 68 d0 e9 f4 00 00"}) {  // saturation 1001
        std::string text;
        EXPECT_EQ(rori_z3_light_unit_decode(hex_bytes(record), text), -1) << record;
    }
}

TEST(LightScenes, OfOneColourAreTheirDigits) {
    BYTES record;
    std::string back;
    ASSERT_EQ(SingleColorSceneStr("01020A03E80064", record), 0);
    EXPECT_EQ(record, hex_bytes("01 02 0a 03 e8 00 64"));
    ASSERT_EQ(rori_z3_light_unit_encode(record, back), 0);
    EXPECT_EQ(back, "01020a03e80064");

    // Two bytes and then five for each unit, up to ten units.
    EXPECT_EQ(SingleColorSceneStr("0102" + times(10, "0a03e80064"), record), 0);
    EXPECT_EQ(SingleColorSceneStr("0102" + times(11, "0a03e80064"), record), -1);
    EXPECT_EQ(SingleColorSceneStr("01020a03e8006", record), -1);
    EXPECT_EQ(SingleColorSceneStr("01 2", record), -1);
    // The text without a unit is packed, but the way back refuses it.
    ASSERT_EQ(SingleColorSceneStr("0102", record), 0);
    EXPECT_EQ(rori_z3_light_unit_encode(record, back), -1);
}

TEST(MixLight, IsPackedOnlyWhenWhole) {
    // Each part starts with three bytes. In the first, 01 01 02 becomes 43: the last number in the
    // top three bits, then the count, and the first number in the lowest bit. 1000 and 500 shrink
    // to 100 (64) and 50 (32), and hue 360 to ff.
    const std::string both = "0007 010102 323201 03e8 01f4  010103 646402 0168 03e8 01f4";
    // A part without units is one zero byte, whether or not its third byte is there. Hue 361 and
    // numbers above 1000 are clamped. Sixteen units, or a third number of 0 or 6 with a unit, are
    // refused.
    const struct {
        std::string data;
        const char* packed;  // null: out of bounds
    } cases[] = {
        {both, "0007 43 59 64 32  63 b2 ff 64 32"},
        {"0007 0100 0100", "0007 00 00"},
        {"0007 0100 010003", "0007 00 00"},
        {"0007 0000 000103 646402 0169 ffff 03e9", "0007 00 62 b2 ff 64 64"},
        {"0007 011001" + times(16, "3232010064") + "0000", nullptr},
        {"0007 010100 323201 0000", nullptr},
        {"0007 010106 323201" + times(6, "0064") + "0000", nullptr},
        {"0007 010f05" + times(15, "323201" + times(5, "0064")) + "0000", nullptr},  // 94 bytes
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.data);
        BYTES packed;
        const BYTES wanted = hex_bytes(c.packed ? c.packed : "");
        EXPECT_EQ(zip_MixLight_SceneStr(hex_bytes(c.data), packed, 64),
                  c.packed ? int(wanted.size()) : -22);
        EXPECT_EQ(packed, wanted);
    }
    // Takes one byte off the end each time, down to nothing: no cut may pass for a shorter scene.
    for (BYTES cut = hex_bytes(both), packed; !cut.empty();) {
        cut = BYTES(cut.begin(), cut.end() - 1);
        EXPECT_EQ(zip_MixLight_SceneStr(cut, packed, 64), cut.size() < 4 ? -1 : -22) << cut.size();
    }
}

TEST(KeptForDevices, IsTheLatestAndNeverHalfWritten) {
    BYTES data;
    uint16_t group = 0;
    EXPECT_EQ(ceilinglight_get_mixlight("lamp", data), -6);
    EXPECT_EQ(remote_dimmable_scene_get_gid("remote", group), -6);

    const auto save = [](uint8_t n) {
        // The entry is n bytes of value n, so a mix of two writes would show in its length or its
        // content.
        EXPECT_EQ(rori_z3_ceilinglight_save_mixlight("lamp", BYTES(n, n)), 0);
        EXPECT_EQ(remote_dimmable_scene_save_group("remote", n), 0);
    };
    // Saved before the thread starts, so the reader never meets an empty store.
    save(1);
    std::jthread writer([&] {
        for (uint8_t n = 2; n <= 200; ++n) save(n);
    });
    do {
        // The writer saves the light first and the group second, and here the group is read first.
        // Once it is 200, the light read after it must be the last one too.
        ASSERT_EQ(remote_dimmable_scene_get_gid("remote", group), 0);
        ASSERT_EQ(ceilinglight_get_mixlight("lamp", data), 0);
        ASSERT_EQ(data, BYTES(data[0], data[0]));
        std::this_thread::yield();
    } while (group != 200);
    EXPECT_EQ(data.size(), 200U);
    EXPECT_EQ(ceilinglight_get_mixlight("other", data), -6);
}

}  // namespace
