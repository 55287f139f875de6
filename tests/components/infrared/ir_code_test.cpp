#include "infrared/ir_code.h"

#include <gmock/gmock.h>

#include "infrared/fastlz.h"
#include "runtime/uni_codec.h"
#include "tests/mutator.h"

namespace {

constexpr char HEAD[] = "020ED800000000000500140014003C00961130";

IR_TIMINGS decode(std::string_view head, std::string_view key_code) {
    uint8_t count = 0;
    uint16_t feq = 0;
    return rori_ir_code_decode(head, key_code, count, feq);
}

TEST(IrCode, DecodesToMicroseconds) {
    TY_IR_TIMECODE_S code;
    ASSERT_EQ(rori_ir_lib2timecode(HEAD, "12%$0003A0@^", code), 0);
    EXPECT_EQ(code, (TY_IR_TIMECODE_S{
                        {3947, 1578, 526, 1578, 526, 526, 526, 1578, 526, 65000}, 18, 38000, 300}));
    EXPECT_EQ(rori_ir_code_to_us(21, 0), 65000);
}

TEST(IrCode, TakesOddTextsAndNoneThatIsCut) {
    const struct {
        std::string head, key;
        IR_TIMINGS timings;
    } cases[] = {
        {HEAD, "01000180FF@0002c0", {20, 60, 20, 20, 60, 20, 60}},  // bits beyond the count
        {HEAD, "01~a&", {0, 0, 0}},
        {"010ED8000000000002001E000A", "01000280", {30, 30, 30, 10}},
        {"030ED8000000000001001E", "01000180@", {0, 0, 30}},
        {HEAD, "01" + std::string(1023, '@'), IR_TIMINGS(1023, 20)},
        {HEAD, "01" + std::string(1024, '@'), {}},
        {HEAD, "010200" + std::string(128, '0'), {}},
        {HEAD, "0", {}},
        {HEAD, "01@000", {}},
        {HEAD, "01@0008A", {}},
        {std::string(HEAD, sizeof HEAD - 2), "01@", {}},
    };
    for (const auto& c : cases) EXPECT_EQ(decode(c.head, c.key), c.timings) << c.key;
}

TEST(IrCode, EncodesWhatItDecodes) {
    std::string text;
    for (const std::string key : {"01%$0003A0@^", "12000CA5F0%0008FF"}) {
        const auto count = uint8_t(std::stoi(key.substr(0, 2), nullptr, 16));
        ASSERT_EQ(rori_ir_code_encode(count, decode(HEAD, key), HEAD, text, key.size()), 1);
        EXPECT_EQ(text, key);
        EXPECT_EQ(rori_ir_code_encode(count, decode(HEAD, key), HEAD, text, key.size() - 1), 0);
    }
    EXPECT_EQ(rori_ir_code_encode(1, IR_TIMINGS{20, 21}, HEAD, text, 100), 0);
}

TEST(Fastlz, UnpacksWholeBlocksOnly) {
    const std::vector<uint8_t> block = ir_code_learned_bytes("BaAP0Af0AeADAQHcBYADATB1");
    EXPECT_EQ(
        ir_code_timings_of(fastlz_decompress(block, 2048).value()),
        (IR_TIMINGS{4000, 2000, 500, 500, 500, 500, 500, 500, 500, 1500, 500, 1500, 500, 30000}));
    for (size_t size = 0; size < block.size(); size++) {
        const bool ends_an_instruction = size == 7 || size == 10 || size == 13 || size == 15;
        EXPECT_EQ(fastlz_decompress({block.data(), size}, 2048).has_value(), ends_an_instruction)
            << size;
    }

    const auto size_of = [](const std::string& hex, size_t max_bytes = 2048) {
        const auto out = fastlz_decompress(uni_ascs_to_hex(hex), max_bytes);
        return out ? int(out->size()) : -1;
    };
    EXPECT_EQ(size_of("4055"), -1);
    EXPECT_EQ(size_of("00552000"), 4);
    EXPECT_EQ(size_of("00552001"), -1);
    std::string many = "0055";
    for (int i = 0; i < 7; i++) many += "E0FF00";
    EXPECT_EQ(size_of(many + "E7BE38"), 2048);
    EXPECT_EQ(size_of(many + "E7BE39"), -1);
    EXPECT_EQ(size_of(many + "E0BF00"), -1);

    EXPECT_EQ(size_of("2055E0FF0500"), 1 + 7 + 255 + 5 + 2) << "level 2: the length goes on";
    EXPECT_EQ(size_of("0055E0FF0500"), -1);
    std::string far = "2055E0";  // 9190 bytes
    for (int i = 0; i < 36; i++) far += "FF";
    far += "00003FFF";  // from 8192 bytes back and more
    EXPECT_EQ(size_of(far + "03E6", 10'000), 9193);
    EXPECT_EQ(size_of(far + "03E7", 10'000), -1);
    EXPECT_EQ(size_of(far + "03", 10'000), -1);
}

TEST(IrCode, SurvivesSpoiltInput) {
    const std::vector<uint8_t> block = ir_code_learned_bytes("BaAP0Af0AeADAQHcBYADATB1");
    fuzz([&](Mutator& mutate) {
        const auto unpacked = fastlz_decompress(mutate.bytes(block), IR_LEARNED_MAX_BYTES);
        EXPECT_LE(unpacked ? ir_code_timings_of(*unpacked).size() : 0, IR_TIMINGS_MAX);

        const std::string head = mutate.one_in(2) ? mutate.text(HEAD) : HEAD;
        std::string key = mutate.text("12000CA5F0%$0003A0@^");
        TY_IR_TIMECODE_S code;
        (void)rori_ir_lib2timecode(head, key, code);
        EXPECT_LT(code.timings.size(), IR_TIMINGS_MAX);
        (void)rori_ir_code_encode(1, decode(HEAD, key), head, key, mutate.below(64));
        return !code.timings.empty();
    });
}

}  // namespace
