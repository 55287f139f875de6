/*
 * Checks the serial framing in both directions, then the host's end of the link above it. Whole
 * frames are compared with fixed bytes, and lines with rubbish in them must still yield the sound
 * frame behind it. The link is driven by scripts of short words: each word is turned into bytes or
 * an action, and what the link then puts on the line is decoded back into words. Time is an
 * argument and stays at 0, so time-outs happen where a script says so. The last test feeds one
 * long-lived link with spoilt lines.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <sstream>

#include "platform/zigbee/ash_link.h"
#include "tests/mutator.h"
#include "tests/platform/zigbee/hex.h"

namespace {

using enum ASH_TYPE_E;

// The sound frames of a line; `errors` counts the others.
std::vector<ASH_FRAME_S> decode(std::span<const uint8_t> line, int& errors) {
    // One decoder reads the whole line, so what a broken frame leaves behind in it can affect the
    // next one. `errors` is added to and not cleared; the caller sets it to 0.
    AshDecoder decoder;
    std::vector<ASH_FRAME_S> frames;
    for (const uint8_t byte : line) {
        const ASH_READ_E read = decoder.take(byte);
        if (read == ASH_READ_E::frame) frames.push_back(decoder.frame());
        errors += read == ASH_READ_E::bad || read == ASH_READ_E::too_long;
    }
    return frames;
}

// Each case is checked both ways: the frame must encode to exactly these bytes, and these bytes
// must decode to an equal frame without an error.
TEST(AshFrame, HasTheseBytesOnTheLine) {
    const struct {
        ASH_FRAME_S frame;
        const char* line;
    } cases[] = {
        {{rst}, "1A C0 38 BC 7E"},
        {{.type = rstack, .data = {0x02, 0x0B}}, "C1 02 0B 0A 52 7E"},
        {{.type = error, .data = {0x02, 0x51}}, "C2 02 51 A8 BD 7E"},
        {{.type = ack, .ack = 1}, "81 60 59 7E"},
        {{.type = nak, .ack = 6}, "A6 34 DC 7E"},
        {{data, 0, 0, false, hex("00 00 00 07")}, "00 42 21 A8 53 DD 4F 7E"},
        {{data, 0, 0, true, hex("00 00 00 07")}, "08 42 21 A8 53 DF 62 7E"},
        {{data, 0, 1, false, hex("00 80 00 07 02 50 65")}, "01 42 A1 A8 53 28 45 D7 CF 00 7E"},
        {{data, 1, 1, false, hex("01 00 FF 00 18")}, "7D 31 43 21 57 54 32 E0 40 7E"},
        {{data, 3, 3, false,
          hex("02 90 FF 00 45 00 04 01 06 00 01 01 40 00 00 00 21 FF D8 34 12 FF FF 07 18 09 0A 00 "
              "00 10 01")},
         "33 40 B1 57 54 6F 15 B6 58 92 4A 24 AB 15 92 49 9C 6F D8 73 D9 DC 98 74 FA DE 6A 83 FC "
         "7D 5E 2F A6 F0 53 7E"},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> line;
        ash_frame_encode(c.frame, line);
        EXPECT_EQ(hex_text(line), c.line);
        int errors = 0;
        EXPECT_EQ(decode(hex(c.line), errors), std::vector{c.frame}) << c.line;
        EXPECT_EQ(errors, 0);
    }

    // The CRC by itself, over the bytes 0 to 127 and from a start value of 0, so that a fault in
    // it shows apart from the framing.
    std::vector<uint8_t> block(128);
    std::iota(block.begin(), block.end(), 0);
    EXPECT_EQ(zb_crc16(block, 0), 0xE80A);
}

// Every line ends in the same sound ACK, 81 60 59 7E, and nothing else may come out. `errors`
// tells rubbish that is skipped silently, such as a cancelled frame, from a frame that counts as
// broken.
TEST(AshFrame, FindsTheSoundFrameAfterRubbish) {
    const struct {
        const char* what;
        std::string line;
        int errors;
    } cases[] = {
        {"idle and flow control", "FF FF 7E 7E 81 11 60 13 59 7E", 0},
        {"cancelled", "05 06 07 1A 81 60 59 7E", 0},
        {"wrong CRC", "81 60 58 7E 81 60 59 7E", 1},
        {"spoilt", "81 60 18 59 7E 81 60 59 7E", 1},
        {"too short", "81 7E 81 60 59 7E", 1},
        {"too long", std::string(2000, '5') + "7E 81 60 59 7E", 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        int errors = 0;
        EXPECT_EQ(decode(hex(c.line), errors), (std::vector<ASH_FRAME_S>{{.type = ack, .ack = 1}}));
        EXPECT_EQ(errors, c.errors);
    }
}

// Frames in words: D01 is DATA 0 that expects 1, R01 the same repeated, A1 an
// ACK, N1 a NAK, K an RSTACK, E an ERROR, X a broken frame. We do: s send, t time out.
class Dialogue final {
public:
    // Public, so that a test can still ask the link for its wait after a script.
    AshLink link;

    // What the host puts on the line; ^ for each frame that it hands upwards.
    std::string run(const std::string& script) {
        // Whatever the reset itself sends is thrown away, so the transcript starts with the answer
        // to the first word.
        link.reset(0);
        link.take_output();
        std::istringstream words(script);
        for (std::string word; words >> word;) step(word);
        if (link.state() != AshLink::STATE_E::connected) said_ += " down";
        // Each entry begins with a blank and the first one is cut off here. An empty transcript is
        // returned as it is, since substr(1) of it would throw.
        return said_.empty() ? said_ : said_.substr(1);
    }

private:
    // The length of the word picks the frame: three characters are DATA, two an ACK or NAK, one an
    // RSTACK or ERROR. R12 becomes DATA 1 that expects 2, marked as repeated. For X the encoded
    // frame is dropped in favour of fixed bytes with a wrong CRC.
    static std::vector<uint8_t> line_of(const std::string& word) {
        const auto digit = [&](size_t at) { return uint8_t(word[at] - '0'); };
        ASH_FRAME_S frame{.type = word == "K" ? rstack : error, .data = {2, 0x0B}};
        if (word.size() == 2) frame = {.type = word[0] == 'A' ? ack : nak, .ack = digit(1)};
        if (word.size() == 3) frame = {data, digit(1), digit(2), word[0] == 'R', {1, 2, 3}};
        std::vector<uint8_t> line;
        ash_frame_encode(frame, line);
        return word == "X" ? hex("12 34 56 7E") : line;
    }

    // One word in, then everything that the link has sent because of it. The ^ is noted before the
    // output is decoded, so it stands before the ACK of the same frame.
    void step(const std::string& word) {
        if (word == "s") {
            if (!link.send(hex("01 02 03"), 0)) said_ += " refused";
        } else if (word == "t") {
            link.time_out(0);
        } else {
            for (const uint8_t byte : line_of(word)) link.take(byte, 0);
            if (link.take_frame()) said_ += " ^";
        }
        int errors = 0;
        for (const ASH_FRAME_S& frame : decode(link.take_output(), errors)) {
            said_ += frame.type == ack   ? " A"
                     : frame.type == nak ? " N"
                     : frame.repeated    ? " R"
                                         : " D";
            // DATA shows its own number and then the one it expects: D10 is frame 1 that expects
            // 0. ACK and NAK have just the second number.
            if (frame.type == data) said_ += std::to_string(frame.number);
            said_ += std::to_string(frame.ack);
        }
    }

    std::string said_;
};

// In "its frame is lost", D10 comes while 0 is expected and gives N0. D20 is wrong too but gets no
// second NAK. R00 and R10 then fit and give ^ A1 and ^ A2, and D30 skips 2, which gives N2.
TEST(AshLink, KeepsOrderOrGoesDown) {
    const struct {
        const char *what, *script, *said;
    } cases[] = {
        {"command and response", "K s D01 s D12", "D00 ^ A1 D11 ^ A2"},
        {"one frame at a time", "K s s A1 s", "D00 refused D10"},
        {"our frame is lost", "K s t D01", "D00 R00 ^ A1"},
        {"our frame is refused", "K s N0 A1 t", "D00 R00"},
        {"our ACK is lost", "K D00 R00 D10", "^ A1 A1 ^ A2"},
        {"its frame is lost", "K D10 D20 R00 R10 D30", "N0 ^ A1 ^ A2 N2"},
        {"a bad frame before a good one", "K X X D00", "N0 ^ A1"},
        {"a frame out of order still acknowledges", "K s D11 t", "D00 N0"},
        {"numbers wrap", "K D00 D10 D20 D30 D40 D50 D60 D70 D00",
         "^ A1 ^ A2 ^ A3 ^ A4 ^ A5 ^ A6 ^ A7 ^ A0 ^ A1"},
        {"old bytes before the RSTACK", "D35 X E N2 K s", "D00"},
        {"the RSTACK of an earlier attempt", "K s K D01", "D00 ^ A1"},
        {"no RSTACK", "t K", "down"},
        {"three time-outs twice", "K s t t t A1 s t t t", "D00 R00 R00 R00 D10 R10 R10 R10"},
        {"four time-outs", "K s t t t t s", "D00 R00 R00 R00 refused down"},
        {"it restarts", "K D00 K D00", "^ A1 down"},
        {"it fails", "K E", "down"},
    };
    for (const auto& c : cases) EXPECT_EQ(Dialogue().run(c.script), c.said) << c.what;
}

// The clock stands still, so each ACK seems to come at once and shortens the wait: 1600 becomes
// 1400, seven eighths of it. A time-out doubles it to 2800; the next would give 5600 but is held
// at 3200.
TEST(AshLink, LearnsItsTimeOut) {
    const auto after = [](const std::string& script) {
        Dialogue dialogue;
        dialogue.run(script);
        // Each script must end with a frame that is still unacknowledged, or there would be no
        // wait to read.
        return dialogue.link.wait()->timeout_ms;
    };
    EXPECT_EQ(after("K s"), 1600);
    EXPECT_EQ(after("K s A1 s"), 1400);
    EXPECT_EQ(after("K s A1 s t"), 2800);
    EXPECT_EQ(after("K s A1 s t t"), 3200);
    std::string quick = "K s";
    // Nineteen quick ACKs, with numbers that wrap after 7, would bring the wait far below 400,
    // which is the lower limit.
    for (int i = 1; i < 20; ++i) quick += " A" + std::to_string(i % 8) + " s";
    EXPECT_EQ(after(quick), 400);
}

TEST(AshLink, SurvivesSpoiltInput) {
    AshLink link;
    fuzz([&](Mutator& mutate) {
        std::vector<uint8_t> line;
        for (int i = 0; i < 4; ++i) {
            ASH_FRAME_S frame = {ASH_TYPE_E(mutate.one_in(3) ? mutate.below(6) : 0),
                                 uint8_t(mutate.below(8)), uint8_t(mutate.below(8)),
                                 mutate.one_in(4)};
            if (frame.type == data || mutate.one_in(2))
                frame.data = mutate.bytes(hex("02 0B 00 07"));
            ash_frame_encode(frame, line);
        }
        // About half of the lines stay well-formed, so odd but valid frames reach the link as well
        // as broken bytes.
        if (mutate.one_in(2)) line = mutate.bytes(line);

        if (link.state() != AshLink::STATE_E::connected) {
            link.reset(0);
            // Spoilt input may bring the link down. The 1A cancels what is left of an unfinished
            // frame, so that the RSTACK behind it is read.
            for (const uint8_t byte : hex("1A C1 02 0B 0A 52 7E")) link.take(byte, 0);
        }
        link.send(hex("01 02 03"), 0);
        if (link.wait() && mutate.one_in(8)) link.time_out(0);
        bool has_frame = false;
        for (const uint8_t byte : line) {
            link.take(byte, 0);
            const auto frame = link.take_frame();
            EXPECT_TRUE(!frame || (frame->size() >= ASH_DATA_MIN && frame->size() <= ASH_DATA_MAX));
            has_frame |= frame.has_value();
        }
        // Whatever came in, what the host sends has to be sound.
        int errors = 0;
        decode(link.take_output(), errors);
        EXPECT_EQ(errors, 0) << "in what the host sends";
        return has_frame;
    });
}

}  // namespace
