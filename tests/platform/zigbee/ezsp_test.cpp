/*
 * Drives the EZSP commands against a scripted co-processor and checks the bytes sent, the
 * responses accepted and the moment when callbacks reach their hooks. With `mute` set the
 * co-processor gives no answers of its own, and a test puts the incoming frames into `ncp.line`
 * before it issues the command. Callbacks read while a command waits are kept, and the hooks hear
 * of them at the next tick. The last test cuts callbacks short and then sends noise.
 */
#include <random>

#include "platform/zigbee/ezsp_commands.h"
#include "tests/platform/zigbee/scripted_ncp.h"

namespace {

using testing::ElementsAre;

class Ezsp : public testing::Test {
protected:
    Ezsp() {
        // The hook holds a pointer to this fixture, so each test installs its own.
        zb_hooks().error = [this](int status) { errors.push_back(status); };
    }

    ScriptedNcp ncp;
    std::vector<int> errors;
};

// Versions 0 and 4 have a header of three bytes, 7 and 8 one of five, each filled differently. The
// parameter 07 follows. In the response 50 65 is the stack version, low byte first: 0x6550.
TEST_F(Ezsp, SpeaksTheHeaderOfEachVersion) {
    const struct {
        uint8_t version;
        const char *command, *response;
    } cases[] = {
        {0, "00 00 00 07", "00 80 00 07 02 50 65"},
        {4, "00 00 00 07", "00 80 00 07 02 50 65"},
        {7, "00 00 FF 00 00 07", "00 80 FF 00 00 07 02 50 65"},
        {8, "00 00 01 00 00 07", "00 80 01 00 00 07 02 50 65"},
    };
    ncp.mute = true;
    for (const auto& c : cases) {
        // Each case expects 00 as the first byte of its command, so the sequence has to start
        // afresh.
        zb_ezsp_restart();
        zb_ezsp_speak(c.version);
        ncp.line = {hex(c.response)};
        ZB_VERSION_S version;
        EXPECT_EQ(ezspVersion(7, version), ZB_OK) << c.response;
        EXPECT_EQ(ncp.last_frame, c.command);
        EXPECT_EQ(version.stack_version, 0x6550);
    }
}

// A response counts when its sequence, its response bit and its id all fit; the others are passed
// over until one does. Of the failures, just the missing response is also reported as an error of
// the link.
TEST_F(Ezsp, TakesOnlyItsOwnSoundResponse) {
    const struct {
        const char* what;
        std::vector<const char*> frames;
        EmberStatus status;
        bool link_error;
    } cases[] = {
        {"plain", {"00 80 FF 00 49 00 34 12"}, ZB_OK, false},
        {"after a late one", {"FF 80 FF 00 49 00 00 00", "00 80 FF 00 49 00 34 12"}, ZB_OK, false},
        {"after another id", {"00 80 FF 00 52 00 00 00", "00 81 FF 00 49 00 34 12"}, ZB_OK, false},
        {"after our own echo", {"00 00 FF 00 49", "00 80 FF 00 49 00 34 12"}, ZB_OK, false},
        {"refused", {"00 80 FF 00 49 70"}, ZB_INVALID_CALL, false},
        {"short", {"00 80 FF 00 49 00 34"}, ZB_FAILED, false},
        {"invalid command", {"00 80 FF 00 58 30"}, ZB_FAILED, false},
        {"none", {}, ZB_FAILED, true},
    };
    ncp.mute = true;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        zb_ezsp_restart();
        zb_ezsp_speak(ZB_EZSP_VERSION);
        errors.clear();
        for (const char* frame : c.frames) ncp.line.push_back(hex(frame));
        // Stays 7 unless the command succeeds: a failed one must not touch the caller's value.
        uint16_t value = 7;
        EXPECT_EQ(ezspGetRandomNumber(value), c.status);
        EXPECT_EQ(value, c.status == ZB_OK ? 0x1234 : 7);
        EXPECT_EQ(!errors.empty(), c.link_error);
    }
    EXPECT_EQ(ezspNetworkState(), ZB_STATE_UNKNOWN);
}

TEST_F(Ezsp, HoldsCallbacksBackUntilTheTick) {
    std::vector<int> heard;
    zb_hooks().custom_frame = [&](ZB_BYTES payload) {
        // This one is read while the hook's command waits. It must not be delivered in the same
        // tick, or the count below would exceed 1024 and the loop could feed itself for ever.
        ncp.line.push_back(hex("00 90 FF 00 54 01 FF"));  // comes during the hook's own command
        EXPECT_EQ(ezspPermitJoining(0), ZB_OK);
        heard.push_back(payload[0]);
    };
    // One more than the queue holds. The first 1024 are kept in their order, the last is dropped
    // and reported once.
    for (int i = 0; i < 1025; ++i)
        ncp.line.push_back(ByteWriter().bytes(hex("00 90 FF 00 54 01")).u8(uint8_t(i % 7)).take());
    EXPECT_EQ(ezspPermitJoining(0), ZB_OK);
    EXPECT_TRUE(heard.empty());
    EXPECT_THAT(errors, ElementsAre(EZSP_ERROR_QUEUE_FULL));
    // Held callbacks need a deadline, or a loop that sleeps until the next one might leave them
    // lying.
    EXPECT_LT(zb_next_deadline(), INT64_MAX);

    ezspTickStep();
    ASSERT_EQ(heard.size(), 1024u);
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], int(i % 7));
}

// Bit 04 of the second byte says that more callbacks wait: it is set in 84 and 8C, but not in 80.
// So two fetches follow, the first bringing a callback and the second none.
TEST_F(Ezsp, FetchesCallbacksThatAreHeldBack) {
    int heard = 0;
    zb_hooks().custom_frame = [&](ZB_BYTES) { ++heard; };
    ncp.mute = true;
    ncp.line = {hex("00 84 FF 00 22 00")};
    ezspPermitJoining(0);
    for (const char* answer : {"01 8C FF 00 54 00", "02 80 FF 00 07"}) {
        ASSERT_TRUE(ezspCallbackPending());
        ncp.line = {hex(answer)};
        ezspCallback();
    }
    EXPECT_FALSE(ezspCallbackPending());
    ezspTickStep();
    EXPECT_EQ(heard, 1);
    EXPECT_TRUE(errors.empty());
}

TEST_F(Ezsp, DropsCallbacksThatAreCutOff) {
    int calls = 0;
    // Takes any arguments, so the same counter fits hooks of every signature.
    const auto count = [&](const auto&...) { ++calls; };
    ZB_KIT_HOOKS_S& hooks = zb_hooks();
    hooks.incoming_message = count, hooks.send_done = count, hooks.trust_center_join = count;
    hooks.key_establishment = count, hooks.custom_frame = count, hooks.mfglib_rx = count;
    hooks.stack_status = count;
    const std::pair<uint8_t, const char*> whole[] = {
        {0x45, "00 04 01 06 00 01 01 40 00 00 00 21 FF D8 34 12 FF FF 07 18 09 0A 00 00 10 01"},
        {0x3F, "00 34 12 04 01 06 00 01 01 40 10 00 00 05 01 66 02 11 05"},
        {0x24, "34 12 01 02 03 04 05 06 07 08 01 00 00 00"},
        {0x9B, "01 02 03 04 05 06 07 08 34"},
        {0x54, "02 01 02"},
        {0x8E, "FF D8 02 01 02"},
        {0x19, "90"},
        {0xC5,
         "00 C8 01 00 04 03 02 01 00 00 00 00 00 00 00 00 00 05 00 00 00 20 00 00 00 00 00 00"},
    };
    for (const auto& [id, text] : whole) {
        const std::vector<uint8_t> bytes = hex(text);
        calls = 0;
        // Every length short of the whole, from 0 up, must call no hook.
        for (size_t size = 0; size < bytes.size(); ++size) ncp.callback(id, {bytes.data(), size});
        EXPECT_EQ(calls, 0) << text;
        ncp.callback(id, bytes);
        EXPECT_EQ(calls, 1) << text;
    }

    // The seed is fixed, so a failure can be repeated. Two bytes in three are below 8, which makes
    // lengths and counts inside the noise plausible often enough to get past the first checks.
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {  // for the sanitizers
        std::vector<uint8_t> noise(random() % 48);
        for (uint8_t& byte : noise) byte = uint8_t(random() % 3 ? random() % 8 : random());
        ncp.callback(uint8_t(i), noise);
    }
}

}  // namespace
