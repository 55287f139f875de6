// The radio as the serial line sees it: link, commands, bootloader.
#include <gmock/gmock.h>

#include <random>

#include "runtime/bytes.h"
#include "runtime/types.h"
#include "small_host.h"
#include "tools/radio/link.h"

using testing::Contains;
using testing::ElementsAre;
using testing::Pair;

namespace {

// The one-byte replies to a block of the firmware upload: taken, send it again, and upload given
// up.
constexpr uint8_t ACK = 0x06, NAK = 0x15, CAN = 0x18;

// The link alone. Frames are written as "D21r": type, own number, next expected, repeated.
class RadioLinkAlone : public testing::Test {
protected:
    // With the clock stopped, time moves only by what a test passes to after(). The RST is needed
    // because the link answers no data before it.
    void SetUp() override {
        clock_stop();
        give({.type = ASH_TYPE_E::rst});
    }

    // Feeds the frame byte by byte, counts the data frames that the link accepts as new, and
    // returns what it writes in reply with no time gone by. Spoiling flips one bit after encoding,
    // so the checksum no longer fits.
    std::string give(const ASH_FRAME_S& frame, bool spoilt = false) {
        RADIO_BYTES bytes;
        ash_frame_encode(frame, bytes);
        if (spoilt) bytes[1] ^= 0x40;
        for (const uint8_t byte : bytes) taken_ += link_.take(byte) == RadioLink::GOT_E::data;
        return after(0, 0);
    }
    std::string data(uint8_t number, bool repeated = false, bool spoilt = false) {
        return give({.number = number, .repeated = repeated, .data = {1, 2, 3}}, spoilt);
    }
    // Runs the link at a moment given on two clocks and writes down the frames it sends. The line
    // is emptied on the way, so each call sees only what is new.
    std::string after(int64_t ms, int64_t real_ms) {
        link_.finish(RADIO_INSTANT_S::now().plus(ms, real_ms));
        std::string frames;
        for (const uint8_t byte : std::exchange(line_, {})) {
            if (decoder_.take(byte) != ASH_READ_E::frame) continue;
            const ASH_FRAME_S& frame = decoder_.frame();
            frames += frames.empty() ? "" : " ";
            // The letters follow the order of ASH_TYPE_E, with K for the answer to a reset and E
            // for an error. The comparison with nak below leans on that order too: data, ACK and
            // NAK are the types that carry a next expected number.
            frames += "DANRKE"[int(frame.type)];
            if (frame.type == ASH_TYPE_E::data) frames += char('0' + frame.number);
            if (frame.type <= ASH_TYPE_E::nak) frames += char('0' + frame.ack);
            if (frame.repeated) frames += 'r';
        }
        return frames;
    }

    // The link writes into this buffer, so it has to be declared, and thereby built, before the
    // link.
    RADIO_BYTES line_;
    RadioLink link_{line_};
    AshDecoder decoder_;
    int taken_ = 0;
};

class RadioFlashing : public Radio {
protected:
    // The empty lines bring up the menu, and "1" chooses the upload. The radio may ask for blocks
    // with 'C' only after that choice, hence the look for an early one.
    void begin_upload() {
        write(bytes_of("\n\n"));
        EXPECT_EQ(read_to("BL >").find('C'), std::string::npos);
        write(bytes_of("1"));
        read_to("C");
    }
    uint8_t send_block(size_t index, bool spoilt = false) {
        // The last piece of the image may be shorter than 128 bytes; the rest of its block stays
        // 0xFF.
        RADIO_BYTES data(128, 0xFF);
        std::ranges::copy(bytes_of(image_.substr(128 * index, 128)), data.begin());
        // Blocks count from 1 and the number is a single byte, so it wraps: index 254 goes out as
        // 255 and index 255 as 0. The complement sent after it guards the number, which the CRC
        // does not cover.
        const auto number = uint8_t(index + 1);
        ByteWriter block;
        write(block.u8(1).u8(number).u8(~number).bytes(data).be16(zb_crc16(data, spoilt)).view());
        return read(1)[0];
    }
    // Every block must be taken. The byte 04 then ends the upload, and the answer to it is the
    // verdict on the whole image.
    uint8_t send_all() {
        for (size_t i = 0; 128 * i < image_.size(); i++) EXPECT_EQ(send_block(i), ACK) << i;
        write(bin("04"));
        return read(1)[0];
    }
    // The line break brings the menu once more and "2" starts the firmware. The prompt read here
    // belongs to the line break and does not mean that starting failed.
    void run() {
        write(bytes_of("\n2"));
        read_to("BL >");
    }

    std::string image_ = StandInRadio::firmware(0x100B, 300 * 128 + 44).substr(62);
};

}  // namespace

TEST_F(Radio, SpeaksThePublishedBytes) {
    write(bin("00 42 21 A8 53 DD 4F 7E"));  // before RST: no answer
    write(bin("1A C0 38 BC 7E"));
    EXPECT_EQ(hex(read(6)), hex("C1 02 0B 0A 52 7E"));
    // The same frame as above, now after the reset and one byte at a time, since a serial line may
    // split it anywhere.
    for (const uint8_t byte : bin("00 42 21 A8 53 DD 4F 7E")) write({&byte, 1});
    EXPECT_EQ(hex(read(11)), hex("01 42 A1 A8 53 28 45 D7 CF 00 7E"));
    // The first frame again, marked as repeated. It is acknowledged with 81 and not carried out a
    // second time.
    write(bin("08 42 21 A8 53 DF 62 7E"));
    EXPECT_EQ(hex(read(4)), hex("81 60 59 7E"));
    // 7D escapes the byte after it: 31 with bit 20 flipped is 11, which means frame 1, expecting 1
    // next.
    write(bin("7D 31 43 21 57 54 32 E0 40 7E"));
    EXPECT_EQ(hex(read_frame().data), hex("01 80 FF 00 18 00"));
    write(
        bin("22 40 21 57 54 1E 15 86 4B 90 4B 23 AA 54 93 09 8C 4E 27 AB EC CD 76 8E FC 9A 35 7E"));
    EXPECT_EQ(hex(read_frame().data), hex("02 80 FF 00 34 91 00"));
    EXPECT_EQ(hex(radio_.state().commands.back().parameters),
              hex("00 34 12 04 01 06 00 01 01 40 10 00 00 00 01 03 11 05 01"));
}

TEST_F(RadioLinkAlone, TakesEachFrameOnceAndInOrder) {
    EXPECT_EQ(data(0), "A1");
    EXPECT_EQ(data(0, true), "A1");
    EXPECT_EQ(data(1, false, true), "N1");
    // The data of frame 2 is dropped although it is undamaged, so the sender has to bring it again
    // after frame 1.
    EXPECT_EQ(data(2), "");  // one NAK until the order is restored
    EXPECT_EQ(data(1, true), "A2");
    EXPECT_EQ(data(3), "N2");
    // Eight good frames go once round the 3-bit numbers: after 7 the link expects 0. With frames 0
    // and 1 from above that makes 10 taken; the repeated, spoilt and early ones do not count.
    for (uint8_t n = 2; n < 10; n++) EXPECT_EQ(data(n & 7), "A" + std::to_string((n + 1) & 7));
    EXPECT_EQ(taken_, 10);
}

TEST_F(RadioLinkAlone, RepeatsItsWindowAndGivesUpAtTheFourthTimeOut) {
    while (link_.has_room()) link_.send({1, 2, 3});
    // Five frames fill the window. The NAK below names 3 as the next expected, which confirms 0 to
    // 2 and calls for 3 and 4 alone.
    EXPECT_EQ(after(0, 0), "D00 D10 D20 D30 D40");
    EXPECT_EQ(give({.type = ASH_TYPE_E::nak, .ack = 3}), "D30r D40r");
    // A time-out needs both clocks to agree. Here the second has run a minute but the first only
    // 399 ms.
    EXPECT_EQ(after(399, 60000), "");
    EXPECT_EQ(after(60000, -60000), "");  // a fast clock alone is no time-out
    for (int i = 0; i < 3; i++) EXPECT_EQ(after(3200, 60000), "D30r D40r");
    EXPECT_EQ(after(3200, 60000), "E");
    // After giving up, the link answers everything with its error until an RST comes. The numbers
    // then begin at 0 again.
    EXPECT_EQ(data(0), "E");
    EXPECT_EQ(give({.type = ASH_TYPE_E::rst}), "K");
    EXPECT_EQ(data(0), "A1");
}

TEST_F(Radio, AnswersInTheHeaderOfItsProtocol) {
    const struct {
        uint8_t protocol;
        const char *version, *agreed, *command, *response;
    } cases[] = {
        {4, "01 00 00 04", "01 80 00 04 01 50 65", "02 00 13", "02 80 13 00 0100 0710"},
        {8, "01 00 01 0000 08", "01 80 01 0000 08 01 50 65", "02 00 01 1300",
         "02 80 01 1300 00 0100 0710"},
    };
    for (const auto& c : cases) {
        start({.firmware = 0x1007, .protocol = c.protocol, .stack_type = 1});
        reset();
        // Asking for version 7, which neither radio speaks, makes it name its own in the fourth
        // byte. Nothing is agreed by that, so the next command is still refused.
        EXPECT_EQ(bin(exchange("00 00 00 07"))[3], c.protocol);
        // The command id takes one byte in the old header and two in the new one, hence the
        // optional 00.
        EXPECT_THAT(exchange(c.command), testing::ContainsRegex("58(00)?30$"));
        EXPECT_EQ(exchange(c.version), hex(c.agreed));
        EXPECT_EQ(exchange(c.command), hex(c.response));
    }
}

TEST_F(Radio, AnswersCommands) {
    reset();
    EXPECT_EQ(command(0x18), "invalid 30");
    connect();
    // The rows are one session and their order counts. Command 0x52 for 04 returns the 1000 that
    // 0x53 has just set, and 0x89 fails with 01 until 0x83 has been called. Numbers are
    // little-endian, so 1000 is 16.
    const struct {
        uint8_t id;
        const char *parameters, *response;
    } cases[] = {
        {0x13, "", "00 0100 0A10"},
        {0x17, "0000", "93"},
        {0x22, "3C", "93"},
        {0x1E, "0102030405060708 3412 0D 0F 0000000000000000", "A8"},
        {0x52, "03", "00 6400"},
        {0x53, "04 1000", "00"},
        {0x52, "04", "00 1000"},
        {0x2C, "10", "6C 0000000000000000000000000000"},
        {0xAB, "23 04 00100000", "00"},
        {0xAA, "23", "00 04 00100000"},
        {0x47, "03 0301B0", "00 03 030100"},
        {0xAA, "15", "00 01 B0"},
        {0x89, "03 010203", "01"},
        {0x83, "01", "00"},
        {0x8A, "1B", "8A"},
        {0x8A, "14", "00"},
        {0x8B, "", "14"},
        {0x89, "03 010203", "00"},
        {0x84, "", "00"},
        {0x1A, "01 00881002 04", "00"},
        {0x1A, "00 00881002 04", "00"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(command(c.id, c.parameters), hex(c.response)) << int(c.id);
    EXPECT_EQ(callbacks(0x8E), hexes({"FF D8 03 010203"}));
    EXPECT_EQ(callbacks(0x1B).size(), 1u);
    EXPECT_EQ(callbacks(0x48), hexes({"0B BC", "0F B0", "14 A1", "19 B0"}));
    EXPECT_EQ(callbacks(0x1C), hexes({"19 00", "19 00"}));
    // An unknown command gives 31, and one whose parameters are too short gives 36.
    EXPECT_EQ(command(0xFE), "invalid 31");
    EXPECT_EQ(command(0x53, "04"), "invalid 36");

    form();
    EXPECT_EQ(callbacks(0x19), hexes({"90"}));
    EXPECT_EQ(command(0x28), hex("00 01 0102030405060708 3412 0D 0F 00 0000 00 00800000"));
    EXPECT_EQ(command(0x6A, "03"), "00030003" + HEX(NETWORK_KEY) + "00100000" + HEX(26, '0'));
    // With the network up this setting is fixed and the attempt returns 38, while 36 can still
    // change. The configuration below therefore keeps 16 and gains 60.
    EXPECT_EQ(command(0x53, "04 2000"), "38");
    EXPECT_EQ(command(0x53, "36 3C00"), "00");
    EXPECT_THAT(radio_.state().configuration, ElementsAre(Pair(0x04, 16), Pair(0x36, 60)));
    EXPECT_EQ(command(0x20), "00");
    EXPECT_EQ(callbacks(0x19), hexes({"91"}));
    EXPECT_EQ(command(0x17, "0000"), "93");
}

TEST_F(Radio, KeepsOnlyTheNetworkOverAReset) {
    begin();
    command(0x53, "36 3C00");
    const HEX old_eui = command(0x26);
    EXPECT_EQ(command(0x47, "0A 0208 1122334455667788"), hex("00 03 020100"));
    // The new address is stored but not used until the radio has restarted.
    EXPECT_EQ(command(0x26), old_eui);

    ASSERT_EQ(radio_.fault(R"({"reset":true})"), 0);
    EXPECT_EQ(read_frame().type, ASH_TYPE_E::rstack);
    connect();
    EXPECT_EQ(command(0x26), "1122334455667788");
    EXPECT_EQ(command(0x18), "00");
    EXPECT_EQ(command(0x17, "0000"), "00");
    const RADIO_STATE_S state = radio_.state();
    // After a reset the network comes back only when 0x17 asks for it. Joining is closed again,
    // and the settings and temporary keys are gone.
    EXPECT_TRUE(state.up && !state.open);
    EXPECT_TRUE(state.configuration.empty() && state.transient_keys.empty());
    EXPECT_EQ(state.network.pan_id, 0x1234);
    EXPECT_EQ(state.resets, 3);

    ASSERT_EQ(radio_.fault(R"({"new_chip":true})"), 0);
    connect();
    EXPECT_EQ(command(0x17, "0000"), "93");
    // A new chip has neither the first address nor the one written later.
    EXPECT_THAT(HEXES({old_eui, "1122334455667788"}), testing::Not(Contains(command(0x26))));
}

TEST_F(Radio, MisbehavesAsItIsTold) {
    begin();
    join("light");
    // A request with one bad key must be refused as a whole. Had the second one frozen the radio
    // before it stumbled over "fial", the rest of the test would get no answers.
    for (const char* bad : {"[]", R"({"freeze":true,"fial":1})", R"({"lose":"1"})",
                            R"({"refuse":{"id":52,"status":1,"cuont":1}})"})
        EXPECT_EQ(radio_.fault(bad), OPRT_INVALID_PARM) << bad;
    EXPECT_EQ(radio_.fault(R"({"device":"nobody","silent":true})"), OPRT_NOT_FOUND);

    // The numbers in a fault are decimal: id 52 is command 0x34, and status 161 is the A1 expected
    // twice before sending works again.
    radio_.fault(R"({"refuse":{"id":52,"status":161,"count":2}})");
    for (const char* status : {"A1", "A1", "00"})
        EXPECT_EQ(unicast("light1", 0x0003, "11 01 00 0000"), status);
    radio_.fault(R"({"device":"light1","twice":true})");
    EXPECT_EQ(ask("light1", 0x0006, "11 01 01").size(), 2u);
    radio_.fault(R"({"device":"light1","silent":true})");
    EXPECT_EQ(ask("light1", 0x0006, "11 01 00").size(), 0u);

    // A frozen radio lives on behind its line.
    const int resets = radio_.state().resets;
    radio_.fault(R"({"freeze":true})");
    // The RST waits unread while a device joins behind the frozen line. The count of resets stays,
    // and the answer comes once the line thaws.
    write_frame({.type = ASH_TYPE_E::rst});
    EXPECT_TRUE(radio_.wait_joined(radio_.pair("light")));
    EXPECT_EQ(radio_.state().resets, resets);
    radio_.fault(R"({"freeze":false})");
    EXPECT_EQ(read_frame().type, ASH_TYPE_E::rstack);
}

TEST_F(Radio, SurvivesAnyCommandAndAnyFrame) {
    begin();
    for (const RADIO_DEVICE_S& row : radio_catalogue())
        if (row.green_power.source_id == 0) join(row);
    // The fixed seed gives the same sequence on each run, so a failure can be repeated.
    std::minstd_rand random(7);
    const auto noise = [&](size_t most) {
        RADIO_BYTES bytes(random() % most);
        // Two bytes in three are below 8. Small values often pass for real commands, types and
        // lengths, so the noise gets further than the first check.
        for (uint8_t& byte : bytes) byte = uint8_t(random() % 3 ? random() % 8 : random());
        return hex(bytes);
    };
    constexpr uint16_t CLUSTERS[] = {0, 3, 4, 5, 6, 8, 0x19, 0x21, 0x31, 0x0300, 0x0500, 0xEF00};
    for (int i = 0; i < 3000; i++)
        unicast("a00" + std::to_string(1 + random() % 7), CLUSTERS[random() % std::size(CLUSTERS)],
                (i % 2 ? "01" : "") + noise(20), random() % 8 != 0);
    // id is an int because a byte could never reach 256 and the loop would not end. 0x8F is left
    // out because it starts the bootloader, which answers no commands.
    for (int id = 1; id < 256; id++)
        for (int i = 0; i < 4 && id != 0x06 && id != 0x58 && id != 0x8F; i++)
            command(uint8_t(id), noise(60));
    connect();
}

TEST_F(RadioFlashing, TakesNewFirmware) {
    connect();
    EXPECT_EQ(command(0x8F, "01"), "00");
    begin_upload();
    // As long as no block comes, the request is repeated; a second is enough for the next one.
    clock_pass(1000);
    EXPECT_EQ(read(1)[0], 'C');
    EXPECT_EQ(send_block(0, true), NAK);
    // A block that was refused has changed nothing. The old firmware is given up only when the
    // first good block is taken, after which the version reads 0.
    EXPECT_EQ(radio_.state().firmware, 0x100A);
    radio_.fault(R"({"nak":2})");
    for (const uint8_t answer : {NAK, NAK, ACK}) EXPECT_EQ(send_block(0), answer);
    EXPECT_EQ(radio_.state().firmware, 0);
    EXPECT_EQ(send_all(), ACK);  // with the first block repeated
    EXPECT_EQ(radio_.state().blocks, 301);
    run();
    connect();
    EXPECT_EQ(command(0x13), hex("00 0100 0B10"));
}

TEST_F(RadioFlashing, StaysInTheBootloaderUntilAWholeImageHasCome) {
    connect();
    command(0x8F, "01");
    begin_upload();
    EXPECT_EQ(send_block(0), ACK);
    // The third block straight after the first: a gap cannot be mended by sending again, so the
    // upload is cancelled.
    EXPECT_EQ(send_block(2), CAN);
    start();
    EXPECT_TRUE(radio_.state().in_bootloader);

    begin_upload();
    // The changed byte is covered by a correct block CRC, so each block is taken. Only the check
    // of the whole image at the end finds it.
    image_[500] ^= 1;
    EXPECT_EQ(send_all(), CAN);
    image_[500] ^= 1;
    run();
    // The second prompt shows that the choice to run led back to the menu.
    read_to("BL >");  // there is nothing to run

    begin_upload();
    EXPECT_EQ(send_block(0), ACK);
    // The frame lands in the middle of an upload where a block was expected. The bootloader must
    // still find its way back to the menu and take an image from the first block.
    write_frame({.type = ASH_TYPE_E::rst});  // a host that has started anew
    begin_upload();
    EXPECT_EQ(send_all(), ACK);
    run();
    connect();
}
