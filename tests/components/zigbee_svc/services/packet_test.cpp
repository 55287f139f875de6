// Block transfer in both directions.
#include <fstream>

#include "components/zigbee_svc/services/service_world.h"
#include "rori_z3/needs/block_transfer.h"
#include "rori_z3/network/host_receiver.h"
#include "tests/eventually.h"
#include "tests/mutator.h"
#include "zigbee_svc/devices/packet_transfers.h"

// Tests drive a PacketTransfers with hand-written device frames and compare what goes out, taken
// with sent(), with what the callbacks noted, taken with calls(). This stub stands in for the hook
// that reports a message and notes it as hex, while note_progress notes each percentage, or -1 on
// failure, so both directions of transfer end up in one list. Taking a list empties it, so a test
// can check one step or round at a time. Time is simulated: timeouts run only when the clock is
// moved and the transfers are ticked.
int delay_queue_msg_report(TY_APS_FRAME_S frame) {
    note(hex(frame.clusterId, 2) + hex(frame.cmdType, 1) + hex(frame.cmdId, 1) + hex(frame.data));
    return 0;
}

namespace {

using testing::SizeIs;

int note_progress(std::string_view, uint16_t, int progress) {
    note(std::to_string(progress));
    return 0;
}

class Packets : public Services {
protected:
    void gets(uint8_t cmd, const std::string& payload) {
        transfers_.receive({.eui64 = {1}, .cmdId = cmd, .data = bin(payload)});
    }
    // Ticks once per simulated second, so a wait that spans several retries lets each fall due in
    // turn; a single long jump would give them one tick between them.
    void wait_s(int seconds) {
        for (int i = 0; i < seconds; ++i) {
            clock_pass(1000);
            transfers_.tick();
        }
    }
    // The key matches the sender and id that gets() and the payloads use. At 120 bytes the data
    // outgrows a 50-byte block and needs several requests.
    void send(size_t size = 120) {
        transfers_.send({.key = {{1}, 7},
                         .head = {0, 0xEF00, 1, 2},
                         .data = BYTES(size, 1),
                         .progress = note_progress});
    }

    PacketTransfers transfers_;
};

// Numbers are little-endian: id 7, length 0x78 = 120, then cluster 0xEF00. The byte put in front
// is the command in a sent frame, but the status in an answer to the notify.
constexpr char NOTIFY[] = "0700 78000000 00000000 00EF 01 02 0000";

TEST_F(Packets, AreServedAsTheyAreAskedFor) {
    send();
    // The device asks for 0x3A = 58 bytes and gets 50 (0x32). The closing byte is the sum of the
    // data, here 50 ones, so 0x32 again. The request also stands in for the lost answer: the
    // notify is not repeated in the next 20 seconds.
    gets(PACKET_CMD_BLOCK_REQ, "0700 00000000 3A");  // the answer to the notify is lost
    wait_s(20);
    gets(PACKET_CMD_BLOCK_REQ, "0700 32000000 02");
    gets(PACKET_CMD_NOTIFY_RSP, std::string("01") + NOTIFY);
    gets(PACKET_CMD_BLOCK_REQ, "0700 64000000 0A");
    gets(PACKET_CMD_BLOCK_REQ, "0700 64000000");
    // A repeated result is answered again, since the first answer may be lost, but 100 is noted
    // only once.
    for (int twice = 0; twice < 2; ++twice) gets(PACKET_CMD_RESULT, "00 0700 0000");
    EXPECT_EQ(sent(), hexes({std::string("00") + NOTIFY,
                             "03 00 0700 00000000 32" + hex(BYTES(50, 1)) + "32",
                             "03 00 0700 32000000 02 0101 02",
                             "03 00 0700 64000000 14" + hex(BYTES(20, 1)) + "14", "05 0700 0000",
                             "05 0700 0000"}));
    // Progress is the requested offset over the length, rounded down: 50/120 gives 41 and 100/120
    // gives 83. Only the result brings 100.
    EXPECT_THAT(calls(), ElementsAre("0", "41", "83", "100"));
    EXPECT_TRUE(transfers_.is_idle());
}

TEST_F(Packets, FailOnceWhateverEndsThem) {
    const std::string accepted = std::string("00") + NOTIFY;
    const struct {
        const char* what;
        std::function<void()> happens;
        size_t frames;
    } cases[] = {
        {"no answer", [&] { wait_s(9); }, 3},
        {"refused", [&] { gets(PACKET_CMD_NOTIFY_RSP, std::string("02") + NOTIFY); }, 1},
        {"silence", [&] { gets(PACKET_CMD_NOTIFY_RSP, accepted), wait_s(180); }, 1},
        {"beyond the end", [&] { gets(PACKET_CMD_BLOCK_REQ, "0700 78000000 3A"); }, 2},
        {"a bad result", [&] { gets(PACKET_CMD_RESULT, "01 0700 0000"); }, 2},
        {"cancelled",
         [&] {
             transfers_.cancel({{1}, 7});
         },
         1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        send();
        c.happens();
        EXPECT_THAT(sent(), SizeIs(c.frames));
        EXPECT_THAT(calls(), ElementsAre("-1"));
        EXPECT_TRUE(transfers_.is_idle());
    }
}

// The device's four frames in turn, with one of them doubled or lost at first.
TEST_F(Packets, ComeInOnceWhateverIsLostOrDoubled) {
    const std::pair<uint8_t, const char*> steps[] = {
        {PACKET_CMD_NOTIFY, "0900 03000000 00000000 00EF 01 02 0000"},
        {PACKET_CMD_BLOCK_RSP, "00 0900 00000000 02 0102 03"},
        {PACKET_CMD_BLOCK_RSP, "00 0900 02000000 01 FF FF"},
        {PACKET_CMD_RESULT_RSP, "0900 0000"},
    };
    const TEXTS asked = hexes({"02 0900 00000000 3A", "02 0900 02000000 3A", "04 00 0900 0000"});
    // Even rounds double frame odd / 2; odd ones hold a frame back for 3 seconds, so the previous
    // request must be repeated once. Round 5, for example, delays step 2. Round 1 has no earlier
    // request to repeat and runs plainly.
    for (size_t odd = 0; odd < 2 * std::size(steps); ++odd) {
        SCOPED_TRACE(odd);
        for (size_t step = 0; const auto& [cmd, payload] : steps) {
            if (odd == 2 * step) gets(cmd, payload);
            if (odd == 2 * step + 1 && step > 0) {
                wait_s(3);
                EXPECT_THAT(sent(), ElementsAre(asked[step - 1]));
            }
            gets(cmd, payload);
            // Steps 0 to 2 each draw exactly one request or result, even when the frame came
            // twice. The last step must draw none; min keeps its index within the three texts.
            EXPECT_EQ(std::ranges::count(sent(), asked[std::min<size_t>(step, 2)]), step < 3);
            ++step;
        }
        EXPECT_THAT(calls(), ElementsAre("EF0002020102FF"));
        EXPECT_TRUE(transfers_.is_idle());
    }
    // Without the closing answer the message is still reported, once.
    for (const auto& [cmd, payload] : std::span(steps).first(3)) gets(cmd, payload);
    wait_s(9);  // the result is given up
    EXPECT_THAT(calls(), SizeIs(1));
}

TEST_F(Packets, UnsoundOnesAreRefusedAndForgotten) {
    const std::string rest = "00000000 00EF 01 02 0000";
    // Lengths of 0 and, read little-endian, 0x10000 = 65536 are both refused.
    for (const char* total : {"00000000", "00000100"}) {
        gets(PACKET_CMD_NOTIFY, std::string("0900") + total + rest);
        EXPECT_EQ(sent(), hexes({std::string("01 02 0900") + total + rest}));
    }
    // In order: a wrong sum, an empty block, a failure status, an unknown id, more data than the 3
    // bytes announced, an offset not asked for, and a cut-off frame. The last three get no answer.
    const std::pair<const char*, TEXTS> blocks[] = {
        {"00 0900 00000000 01 05 06", {"04 01 0900 0000"}},
        {"00 0900 00000000 00 00", {"04 01 0900 0000"}},
        {"01 0900", {"04 01 0900 0000"}},
        {"00 0A00 00000000 01 05 05", {"04 02 0A00 0000"}},
        {"00 0900 00000000 04 01010101 04", {}},
        {"00 0900 01000000 01 05 05", {}},
        {"00 09", {}},
    };
    for (const auto& [block, answer] : blocks) {
        gets(PACKET_CMD_NOTIFY, "0900 03000000" + rest);
        sent();
        gets(PACKET_CMD_BLOCK_RSP, block);
        EXPECT_EQ(sent(), hexes(answer)) << block;
        // A block that was ignored or had another id leaves the transfer waiting, so it has to
        // lapse by itself before the next case reuses id 9.
        wait_s(60);
        EXPECT_TRUE(transfers_.is_idle());
    }
    gets(PACKET_CMD_NOTIFY, "0900 03000000" + rest);
    gets(PACKET_CMD_RESULT_RSP, "0900 0000");
    EXPECT_TRUE(transfers_.is_idle());
    EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(Packets, TheirThreadTakesFilesAndKeepsTheTime) {
    ASSERT_EQ(rori_z3_packet_init(), 0);
    const TY_APS_FRAME_S to = {.eui64 = *z3_eui64_parse(DEV)};
    const std::string path = dir_.path() + "/codes";
    // Each poll empties the list, so this holds only if a single poll finds exactly one -1.
    const auto fails = [&] {
        return clock_pass_until([&] { return calls() == TEXTS{"-1"}; }, 1000);
    };
    EXPECT_EQ(rori_svc_packet_send(to, {.data = BYTES(2049)}, nullptr, {}), -1);
    EXPECT_EQ(rori_svc_packet_send(to, {.data = BYTES(1)}, nullptr, note_progress), -2);
    // The file does not exist yet: the call still succeeds, and the failure arrives later through
    // the progress callback with nothing sent.
    ASSERT_EQ(rori_svc_packet_send(to, {.path = path}, nullptr, note_progress), 0);
    EXPECT_TRUE(fails());
    EXPECT_THAT(sent(), IsEmpty());

    // The temporary stream closes at the end of the statement, so the text is on disk before the
    // send.
    std::ofstream(path) << "codes";
    ASSERT_EQ(rori_svc_packet_send(to, {.path = path}, nullptr, note_progress), 0);
    EXPECT_TRUE(fails());
    EXPECT_THAT(sent(), SizeIs(3));

    uint16_t id = 0;
    ASSERT_EQ(rori_svc_packet_send(to, {.path = path}, &id, note_progress), 0);
    ASSERT_EQ(rori_svc_packet_cancel(DEV, id), 0);
    // The clock is not moved here, so the cancel itself must bring the -1.
    EXPECT_TRUE(eventually([&] { return calls() == TEXTS{"-1"}; }));
}

TEST_F(Packets, SurviveSpoiltInput) {
    const std::pair<uint8_t, std::string> steps[] = {
        {PACKET_CMD_NOTIFY, "0900 03000000 00000000 00EF 01 02 0000"},
        {PACKET_CMD_BLOCK_RSP, "00 0900 00000000 02 0102 03"},
        {PACKET_CMD_BLOCK_RSP, "00 0900 02000000 01 FF FF"},
        {PACKET_CMD_RESULT_RSP, "0900 0000"},
        {PACKET_CMD_NOTIFY_RSP, std::string("00") + NOTIFY},
        {PACKET_CMD_BLOCK_REQ, "0700 64000000 0A"},
        {PACKET_CMD_RESULT, "00 0700 0000"},
    };
    fuzz(
        [&](Mutator& mutate) {
            send();
            for (const auto& [cmd, payload] : steps)
                gets(cmd, mutate.one_in(3) ? hex(mutate.bytes(bin(payload))) : payload);
            // However the frames were spoilt, both transfers must end within ten simulated
            // minutes.
            for (int minute = 0; minute < 10 && !transfers_.is_idle(); ++minute) {
                clock_pass(60'000);
                transfers_.tick();
            }
            EXPECT_TRUE(transfers_.is_idle());
            sent();
            // Unspoilt frames note at least two calls, the incoming report and the final 100.
            // Taking both lists also leaves them empty for the next run.
            return calls().size() > 1;
        },
        20);
}

}  // namespace
