// Random numbers, codecs, texts, files and AES.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdlib>

#include "runtime/aes128.h"
#include "runtime/number_text.h"
#include "runtime/tal_file.h"
#include "runtime/tal_os.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "tests/temp_dir.h"

namespace {

using testing::ElementsAre;
using BYTES = std::vector<uint8_t>;

TEST(Random, NeverRepeatsAndStaysInRange) {
    std::array<uint8_t, 16> a{}, b{};
    uni_random_bytes(a);
    uni_random_bytes(b);
    // Two draws of 16 bytes are equal by chance once in 2^128, so a match means that the generator
    // repeats itself.
    EXPECT_NE(a, b);
    for (int i = 0; i < 2'000; ++i) {
        // A range of 0 is accepted and still gives a number, below 255.
        EXPECT_LT(uni_random_range(0), 255u);
        EXPECT_LT(uni_random_range_get(3), 3u);
    }
    const std::string text = uni_random_string(300);
    EXPECT_EQ(text.size(), 300u);
    EXPECT_EQ(text.find_first_not_of("0123456789abcdef"), text.npos);
}

// A key drawn right after the start must not be that of every other device.
TEST(Random, DiffersBetweenProcessesOfOneState) {
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    std::array<uint8_t, 16> mine{}, theirs{};
    // The fork copies the generator's state, and the next line then draws in both processes.
    // Without something that tells the processes apart, both would get the same bytes.
    const pid_t child = ::fork();
    uni_random_bytes(mine);
    // _exit ends the child at once, so it neither runs the remaining tests nor flushes output
    // buffers copied from the parent.
    if (child == 0) ::_exit(::write(ends[1], mine.data(), mine.size()) != 16);
    ASSERT_EQ(::read(ends[0], theirs.data(), theirs.size()), 16);
    EXPECT_EQ(::waitpid(child, nullptr, 0), child);
    EXPECT_NE(mine, theirs);
    ::close(ends[0]);
    ::close(ends[1]);
}

TEST(Codec, GivesKnownAnswers) {
    EXPECT_EQ(uni_crc32({}), 0u);
    EXPECT_EQ(uni_crc32(bytes_of("123456789")), 0xCBF43926u);
    // Feeding the text in pieces, with an empty one in between, must give the same sum as feeding
    // it at once.
    uint32_t crc = crc32_update(crc32_init_value(), bytes_of("1234"));
    crc = crc32_update(crc32_update(crc, {}), bytes_of("56789"));
    EXPECT_EQ(crc32_final(crc), 0xCBF43926u);

    EXPECT_EQ(uni_hex_to_ascs(uni_md5_digest(bytes_of("abc"))), "900150983CD24FB0D6963F7D28E17F72");
    EXPECT_EQ(uni_hex_to_ascs(BYTES{0x0A, 0xFF}), "0AFF");
    EXPECT_THAT(uni_ascs_to_hex("0aFf"), ElementsAre(0x0A, 0xFF));
    // A last digit without a partner is dropped.
    EXPECT_THAT(uni_ascs_to_hex("abc"), ElementsAre(0xAB));
    // A character that is no hex digit counts as 0, so "x1" becomes 0x01 and is not refused.
    EXPECT_THAT(uni_ascs_to_hex("x1"), ElementsAre(0x01));
}

TEST(Codec, TakesOnlyValidBase64) {
    const struct {
        const char* text;
        int ret;
        const char* bytes;
    } cases[] = {
        {"", 0, ""},           {"YQ==", 0, "a"},        {"YWI=", 0, "ab"},
        {"YWJj", 0, "abc"},    {"YWJjZA==", 0, "abcd"}, {"YWJ", -2, "old"},
        {"YWJjZA", -2, "old"}, {"YW*j", -2, "old"},     {"Y===", -2, "old"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // The output starts with "old" to show that a refused text leaves it untouched. Refused
        // are lengths that are no multiple of four, foreign characters and too much padding.
        BYTES out{'o', 'l', 'd'};
        EXPECT_EQ(uni_base64_decode(c.text, out), c.ret);
        EXPECT_EQ(text_of(out), c.bytes);
        // Encoding the result must give the input text again, or "b2xk", which is "old", after a
        // refusal.
        EXPECT_EQ(uni_base64_encode(out), c.ret == 0 ? c.text : "b2xk");
    }
    EXPECT_EQ(uni_base64_encode(BYTES{0x0A, 0xFF}), "Cv8=");
}

TEST(Text, ChecksVersions) {
    // A version is one to three groups of digits with single dots between them. Its size is
    // limited as well: 12345678 passes and 100000000 does not.
    for (const char* good : {"1", "1.0", "1.0.12", "12345678", "12.34.5678"})
        EXPECT_TRUE(uni_is_valid_version(good)) << good;
    for (const char* bad : {"", ".", "1..2", ".1", "1.2.", "1.2.3.4", "100000000", "1.0.1234567",
                            "1.a", "1.0 ", "-1"})
        EXPECT_FALSE(uni_is_valid_version(bad)) << bad;
}

TEST(Text, ComparesAndFinds) {
    EXPECT_EQ(uni_strncasecmp("HeLLo", "hello", 5), 0);
    // The result is the difference of the first unequal characters in lower case, here 'c' and
    // 'a', which gives 2.
    EXPECT_EQ(uni_strncasecmp("abC", "aBa", 3), 'c' - 'a');
    EXPECT_EQ(uni_strncasecmp("key=1", "KEY", 3), 0);
    EXPECT_LT(uni_strncasecmp("ke", "key", 3), 0);
    // These two differ by 32, just like the two cases of a letter, but they are no letters and
    // must stay different.
    EXPECT_EQ(uni_strncasecmp("[", "{", 1), '[' - '{');
    EXPECT_EQ(uni_strcmp("a", "b"), -1);
    // Bytes compare as unsigned, so 0xC3 comes after 'b' even where char is signed.
    EXPECT_EQ(uni_strcmp("\xC3", "b"), 1);

    EXPECT_EQ(uni_find_last_char("a/b/c", 0, '/'), 3);
    // The number says how many characters to leave out at the end: without the last two, "a/b"
    // remains and its slash is at 1. Leaving out all five gives -1, and a character that does not
    // occur gives -2.
    EXPECT_EQ(uni_find_last_char("a/b/c", 2, '/'), 1);
    EXPECT_EQ(uni_find_last_char("a/b/c", 5, '/'), -1);
    EXPECT_EQ(uni_find_last_char("abc", 0, '/'), -2);

    const std::string whole(1000, 'x');
    // The result has 1003 characters and must not be cut.
    EXPECT_EQ(uni_format("%s-%02X", whole.c_str(), 10), whole + "-0A");

    char* copy = mm_strdup("text");
    EXPECT_STREQ(copy, "text");
    // The copy belongs to the caller, who releases it with tal_free.
    tal_free(copy);
    EXPECT_EQ(mm_strdup(nullptr), nullptr);
}

// --- AES

const AES128_KEY KEY = bytes_of("0123456789abcdef").first<16>();

TEST(Aes, GivesKnownAnswers) {
    BYTES iv(16);
    for (uint8_t i = 0; i < 16; ++i) iv[i] = i;
    const BYTES iv_before = iv;
    const auto iv_span = AES128_IV(iv);
    const auto text = bytes_of("0123456789ABCDEF");
    // The text fills one block exactly, so padding adds a second one, and 32 bytes make 64 hex
    // digits.
    const std::string ecb = "F2D11F0627A8D83B5191F4F9590923D0377222E061A924C591CD9C27EA163ED4";
    const std::string cbc = "D2ACA9C33DFA5A6D2AD00CD9E789A7DE11F2BE8DFEF5E17D1FEE7CB9516AEB87";

    BYTES out;
    ASSERT_EQ(aes128_ecb_encode(bytes_of("hello"), out, KEY), 0);
    EXPECT_EQ(uni_hex_to_ascs(out), "674C7EF38E78CABD9CEC9C125823A639");
    ASSERT_EQ(aes128_ecb_encode(text, out, KEY), 0);
    EXPECT_EQ(uni_hex_to_ascs(out), ecb);
    // Input and output are the same vector, so decoding must work in place. The padding stays in
    // the output, which is why the real length is asked for separately and just 16 bytes are
    // compared.
    ASSERT_EQ(aes128_ecb_decode(out, out, KEY), 0);
    EXPECT_EQ(aes_get_actual_length(out), 16);
    EXPECT_EQ(text_of(out).substr(0, 16), text_of(text));

    for (int round = 0; round < 2; ++round) {  // the same IV serves again
        ASSERT_EQ(aes128_cbc_encode(text, KEY, iv_span, out), 0);
        EXPECT_EQ(uni_hex_to_ascs(out), cbc);
        ASSERT_EQ(aes128_cbc_decode(out, KEY, iv_span, out), 0);
        EXPECT_EQ(text_of(out).substr(0, 16), text_of(text));
    }
    // The caller's IV must not be used as working memory, or the second round would have started
    // from another value.
    EXPECT_EQ(iv, iv_before);
}

TEST(Aes, PadsToWholeBlocksAndRefusesOthers) {
    // Padding adds 1 to 16 bytes: 15 grows to 16, but 16 grows to 32, since a full block gets a
    // whole block of padding.
    for (const auto& [size, padded] : {std::pair{1, 16}, {15, 16}, {16, 32}, {17, 32}}) {
        BYTES out;
        ASSERT_EQ(aes128_ecb_encode(BYTES(size, 'x'), out, KEY), 0);
        EXPECT_EQ(int(out.size()), padded);
    }
    // The single byte shows at the end that none of the refused calls changed the output.
    BYTES out{1};
    EXPECT_EQ(aes128_ecb_decode(BYTES(20), out, KEY), -2);
    EXPECT_EQ(aes128_cbc_decode({}, KEY, KEY, out), -2);
    EXPECT_EQ(aes128_ecb_encode({}, out, KEY), -2);
    EXPECT_EQ(aes128_cbc_encode_raw(BYTES(32), KEY, KEY, out), -2);  // no room
    EXPECT_EQ(out, BYTES{1});
}

// The last byte tells how many bytes to take off: 32 - 16 = 16 and 16 - 1 = 15. An empty size or
// one that is no multiple of 16 gives -1, a last byte above 16 gives -2, and padding that leaves
// nothing gives -3. A last byte of 0 means no padding, so the full size is returned. The other
// bytes stay 0 here, so they are evidently not compared with the last one.
TEST(Aes, FindsTheEndOfThePadding) {
    const struct {
        int size;
        uint8_t last;
        int length;
    } cases[] = {{0, 0, -1},   {20, 1, -1}, {32, 17, -2}, {16, 16, -3},
                 {32, 16, 16}, {16, 1, 15}, {16, 0, 16}};
    for (const auto& c : cases) {
        BYTES data(c.size);
        if (c.size) data.back() = c.last;
        EXPECT_EQ(aes_get_actual_length(data), c.length) << c.size << " " << int{c.last};
    }
}

// --- Files

class Files : public testing::Test {
protected:
    // The framework builds a new fixture for each test, so each one gets its own directory object.
    const TempDir dir;
};

TEST_F(Files, MakeFolders) {
    EXPECT_EQ(uni_fs_mkdir(dir.path()), 0);  // exists
    // Plain mkdir makes one level and fails because "a" is missing; mkdir_all makes the parents
    // too.
    EXPECT_NE(uni_fs_mkdir(dir / "a/b"), 0);
    EXPECT_EQ(uni_fs_mkdir_all(dir / "a/b"), 0);
    EXPECT_TRUE(uni_fs_is_exist(dir / "a/b"));
    EXPECT_EQ(uni_fs_mkdir(dir / "a/b/c"), 0);
    bool exists = true;
    // A missing path is an answer and not an error: the call returns 0 and sets the flag, which
    // starts as true, to false.
    EXPECT_EQ(rori_hal_fs_is_exist(dir / "none", exists), 0);
    EXPECT_FALSE(exists);
}

TEST_F(Files, WriteSeekAndRead) {
    const std::string path = dir / "f";
    EXPECT_EQ(uf_get_size(path), -1);
    FILE* file = uf_open(path, "w+");
    ASSERT_NE(file, nullptr);
    // The descriptor must be closed on exec, so that programs started by this process do not
    // inherit it.
    EXPECT_TRUE(::fcntl(uf_fileno(file), F_GETFD) & FD_CLOEXEC);
    EXPECT_EQ(uf_write(file, bytes_of("hello\n")), 6);
    // One formatted write is limited to 255 characters, and the rest of the 300 is dropped.
    EXPECT_EQ(uf_printf(file, "%s", std::string(300, 'x').c_str()), 255);
    EXPECT_EQ(uf_flush(file), 0);
    EXPECT_EQ(uf_sync(file), 0);
    // The size is looked up by path, so the buffered 6 + 255 bytes must have been flushed first.
    EXPECT_EQ(uf_file_size(path), 261);
    EXPECT_EQ(uf_seek(file, 0, SEEK_SET), 0);
    char line[16];
    EXPECT_STREQ(uf_gets(file, line), "hello\n");
    uint8_t rest[300];
    EXPECT_EQ(uf_file_read(file, rest), 255);
    // The read asked for 300 bytes and met the end after 255, which sets the end-of-file mark.
    EXPECT_TRUE(uf_eof(file));
    EXPECT_EQ(uf_close(file), 0);
    EXPECT_EQ(uf_delete(path), 0);
    EXPECT_FALSE(uf_is_exist(path));
}

TEST(NumberText, IsTheWholeTextAndFitsItsType) {
    EXPECT_EQ(number_of_text<uint8_t>("255"), 255);
    EXPECT_EQ(number_of_text<int8_t>("-128"), -128);
    EXPECT_EQ(number_of_text<uint16_t>("00fF", 16), 255);
    // The whole text has to be digits that fit the type, so signs, spaces, a prefix and 256 are
    // refused. A refused text leaves the field at 7.
    for (const char* text : {"", "256", "-1", "+1", " 1", "1 ", "1.0", "0x1"}) {
        uint8_t field = 7;
        EXPECT_FALSE(number_take(text, field)) << text;
        EXPECT_EQ(field, 7) << text;
    }
}

}  // namespace
