/*
 * Runs the Zigbee kit against a scripted co-processor and a clock that moves when a test moves it.
 * A test calls the kit or injects callbacks, lets time pass so that due events run, and then
 * compares the commands that went out. Reading the commands of one id also empties their list, so
 * each check sees what is new since the last. Install codes and update files are checked by their
 * bytes alone, the files also with spoilt input.
 */
#include "platform/zigbee/install_code.h"
#include "platform/zigbee/joining.h"
#include "platform/zigbee/network_creator.h"
#include "platform/zigbee/ota_file.h"
#include "platform/zigbee/source_routes.h"
#include "platform/zigbee/zdo.h"
#include "tests/mutator.h"
#include "tests/platform/zigbee/scripted_ncp.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::SizeIs;

// Low byte first, in the order in which the address stands in messages.
constexpr EUI64 LAMP = {0xEF, 0xCD, 0xAB, 0x89, 0x67, 0x45, 0x23, 0x01};

class Kit : public testing::Test {
protected:
    Kit() { clock_stop(); }

    // The clock jumps in one step before the events run, so a long wait with several deadlines in
    // it has to be passed in pieces.
    void pass(int64_t ms) {
        clock_pass(ms);
        zb_events_run();
    }

    ScriptedNcp ncp;
};

// The last two bytes, E9 13, are the CRC of the sixteen before them. One wrong bit there gives a
// different status than leaving the CRC out.
TEST_F(Kit, DerivesTheKeyOfAnInstallCode) {
    ZB_KEY key{};
    EXPECT_EQ(emberAfInstallCodeToKey(hex("000102030405060708090A0B0C0D0E0FE914"), key),
              ZB_BAD_CRC);
    EXPECT_EQ(emberAfInstallCodeToKey(hex("000102030405060708090A0B0C0D0E0F"), key), 2);
    EXPECT_EQ(emberAfInstallCodeToKey(hex("000102030405060708090A0B0C0D0E0FE913"), key), ZB_OK);
    EXPECT_EQ(uni_hex_to_ascs(key), "9051F28FC8E2F6BE7C0B77A2F16FD7CB");
}

// The record names two relays, 0x000B and 0x000A. They are sent to the co-processor with command
// 0x5A ahead of the message itself, and the sequence 2A from its answer ends up in `aps`.
TEST_F(Kit, SendsByTheRouteThatItHasLearnt) {
    ncp.answers[0x34] = "00 2A";
    ncp.callback(0x59, hex("34 12 01 02 03 04 05 06 07 08 FF D8 02 0B 00 0A 00"));
    ZB_APS_S aps{.cluster = 6, .source_endpoint = 1, .destination_endpoint = 1, .options = 0x1040};
    EXPECT_EQ(emberAfSendUnicast(0x1234, aps, hex("11 05 01")), ZB_OK);
    EXPECT_THAT(ncp.got(0x5A), ElementsAre("34 12 02 0B 00 0A 00"));
    EXPECT_THAT(ncp.got(0x34),
                ElementsAre("00 34 12 04 01 06 00 01 01 40 10 00 00 00 01 03 11 05 01"));
    EXPECT_EQ(aps.sequence, 0x2A);

    EXPECT_EQ(emberAfSendUnicast(0x000A, aps, std::vector<uint8_t>(82)), ZB_OK);
    EXPECT_THAT(ncp.got(0x5A), IsEmpty()) << "a neighbour";
    EXPECT_EQ(emberAfSendUnicast(0x1234, aps, std::vector<uint8_t>(83)), ZB_MESSAGE_TOO_LONG);
    // The one message is the neighbour's: the one that is too long is refused before it becomes a
    // command.
    EXPECT_THAT(ncp.got(0x34), SizeIs(1));
}

TEST_F(Kit, AsksForNewRoutesWhenOneOverRelaysFails) {
    // Reports a message as sent with this status and gives the number of route requests that this
    // alone has caused.
    const auto requests = [&](const std::string& node, const char* status) {
        ncp.callback(0x3F,
                     hex("00" + node + "04 01 06 00 01 01 40 10 00 00 2A 01" + status + "00"));
        return ncp.got(0x41).size();
    };
    ncp.callback(0x59, hex("34 12 01 02 03 04 05 06 07 08 FF D8 01 0A 00"));
    EXPECT_EQ(requests("34 12", "00"), 0U);
    EXPECT_EQ(requests("0A 00", "66"), 0U) << "a neighbour";
    EXPECT_EQ(requests("34 12", "66"), 1U);
    EXPECT_EQ(requests("34 12", "66"), 0U) << "at most one a minute";
    pass(60'000);
    EXPECT_EQ(requests("34 12", "66"), 1U);
}

// Nodes 1 to 250 fill the table, node 1 because it relays for 2. Node 251 pushes out node 1, and
// the route to 2 breaks although 2 still has its entry.
TEST_F(Kit, ForgetsTheOldestRouteAndThoseOverIt) {
    zb_source_route_record(2, std::array<uint16_t, 1>{1});
    for (uint16_t node = 3; node <= 250; ++node) zb_source_route_record(node, {});
    EXPECT_THAT(zb_source_route(2), ElementsAre(1));
    zb_source_route_record(251, {});
    EXPECT_THAT(zb_source_route(2), IsEmpty());
    EXPECT_EQ(zb_source_route_table_size(), 250);
    ZB_SOURCE_ROUTE_S entry;
    // Entries count from 0, so 249 is the last.
    EXPECT_EQ(zb_source_route_entry(250, entry), ZB_BAD_ARGUMENT);

    // Node 7 stands among its own relays. Following them would never end, so the route counts as
    // none.
    zb_source_route_record(7, std::array<uint16_t, 2>{8, 7});
    EXPECT_THAT(zb_source_route(7), IsEmpty()) << "a circle";
}

TEST_F(Kit, AsksAndRefusesInZdo) {
    zb_zdo_bind(0x1234, {LAMP, 1, 6, {0x88, 0x77, 0x66, 0x55, 0x44, 0x33, 0x22, 0x11}, 1}, 0);
    zb_zdo_simple_desc(0x1234, 2, 0);
    EXPECT_EQ(ncp.unicasts(),
              "01 EF CD AB 89 67 45 23 01 01 06 00 03 88 77 66 55 44 33 22 11 01; 02 34 12 02");

    std::vector<uint16_t> found;
    zb_hooks().address_response = [&](const EUI64&, uint16_t node) { found.push_back(node); };
    // Has the sequence 03 that the request below will use, but comes before it and must not be
    // reported.
    ncp.message(0x1111, 0x8000, "03 00 EF CD AB 89 67 45 23 01 11 11", 0);  // unasked
    EXPECT_EQ(emberAfFindNodeId(LAMP), ZB_OK);
    ncp.message(0x2222, 0x8000, "03 81 EF CD AB 89 67 45 23 01 22 22", 0);
    ncp.message(0x3333, 0x8000, "03 00 EF CD AB 89 67 45 23 01 33 33", 0);
    EXPECT_THAT(found, ElementsAre(0x3333));

    // Of these requests only the last gets an answer, 0B 84: its own sequence and a refusal. The
    // announcement needs none, and the broadcast is not refused.
    ncp.message(0x1234, 0x0013, "09 34 12", 0);
    ncp.message(0x1234, 0x0006, "0A 00 00", 0, 4);
    ncp.message(0x1234, 0x0033, "0B 00", 0);
    // A hook that returns true has taken the message, so the kit sends no refusal for it.
    zb_hooks().pre_zdo = [](const ZB_MESSAGE_S&) { return true; };
    ncp.message(0x1234, 0x0FA0, "0C 00", 0);
    EXPECT_EQ(ncp.unicasts(), "0B 84");
}

// The co-processor is given at most 254 seconds (FE) at a time. Renewals count 240 seconds each,
// so that the windows overlap: 600 - 240 - 240 leaves 120, which is 78.
TEST_F(Kit, KeepsALongWindowOpenUntilItIsClosed) {
    zb_network_open(600);
    for (int minute = 0; minute < 12; ++minute) pass(minute == 0 ? 0 : 60'000);
    EXPECT_THAT(ncp.got(0x22), ElementsAre("FE", "FE", "78"));
    EXPECT_THAT(ncp.got(0x36),
                ElementsAre(EndsWith("FE 01"), EndsWith("FE 01"), EndsWith("78 01")));

    ncp.answers[0x36] = "A1";  // the routers have not heard it
    zb_network_open(600);
    pass(0);
    pass(1000);
    // Closing must also cancel the pending renewal, or the next 300 seconds would show another FE.
    emberAfPermitJoin(0, true);
    pass(300'000);
    EXPECT_THAT(ncp.got(0x22), ElementsAre("FE", "FE", "00"));
}

TEST_F(Kit, FormsOnTheQuietestChannelWithAPanIdOfItsOwn) {
    zb_hooks().pan_id = [] { return uint16_t{0x4321}; };
    zb_hooks().radio_power = [] { return int8_t{13}; };
    zb_hooks().scan_result = [](const auto&) { ADD_FAILURE() << "nobody has asked for this scan"; };
    // Not joined; the scripted answer is otherwise that of a joined node.
    ncp.answers[0x18] = "00";
    EXPECT_EQ(emberAfPluginNetworkCreatorNetworkForm(true, 1, 0, 27), ZB_BAD_ARGUMENT);
    EXPECT_EQ(emberAfPluginNetworkCreatorStart(true), ZB_OK);
    ncp.callback(0x1C, hex("0B 35"));  // a failure
    EXPECT_EQ(emberAfPluginNetworkCreatorStart(true), ZB_INVALID_CALL);
    pass(1000);

    // A neighbour network already has the PAN id 0x4321 that the hook proposes, so another must be
    // chosen.
    ncp.callback(0x1B, hex("0F 21 43 01 02 03 04 05 06 07 08 00 02 00 FF D8"));
    ncp.callback(0x1C, hex("00 00"));
    // Channels 11, 20 and 25 with 5, -90 and -64 as signed bytes. The quietest is 20, the 14
    // behind the power 0D in the command that forms the network.
    for (const char* energy : {"0B 05", "14 A6", "19 C0"}) ncp.callback(0x48, hex(energy));
    ncp.callback(0x1C, hex("00 00"));
    EXPECT_THAT(ncp.got(0x1A),
                ElementsAre("01 00 88 10 02 04", "01 00 88 10 02 04", "00 00 88 10 02 04"));
    const auto formed = ncp.got(0x1E);
    ASSERT_THAT(formed, SizeIs(1));
    EXPECT_NE(formed[0].substr(24, 5), "21 43");
    EXPECT_EQ(formed[0].substr(30, 5), "0D 14");
}

// A reset means that the scan's end will never be heard. It is reported as failed, and a new scan
// may start.
TEST_F(Kit, EndsAScanThatAResetCutsOff) {
    std::vector<int> told;
    zb_hooks().scan_result = [&](const ZB_SCAN_RESULT_S& result) { told.push_back(result.rssi); };
    zb_hooks().scan_done = [&](EmberStatus status) { told.push_back(status); };
    EXPECT_EQ(zb_network_scan(1 << 11), ZB_OK);
    ncp.callback(0x48, hex("0B A6"));
    EXPECT_EQ(zb_framework_start(), ZB_OK);
    EXPECT_THAT(told, ElementsAre(-90, ZB_FAILED));
    EXPECT_EQ(zb_network_scan(1 << 11), ZB_OK);
}

// The real layout is fixed: 60 bytes of header, 6 of tag and length, 4 of data, 70 in all. The
// arguments change just what the fields claim, so a test can make them disagree with the file.
std::string ota_file(uint16_t header_size, uint32_t element_size, int size_error = 0) {
    ByteWriter out;
    out.le32(0x0BEEF11E).le16(0x0100).le16(header_size).le16(0).le16(0x1002).le16(7).le32(9);
    out.fill(34).le32(uint32_t(60 + 6 + 4 + size_error)).fill(4);
    return std::string(text_of(out.le16(0).le32(element_size).le32(0x01020304).view()));
}

TEST_F(Kit, OpensOnlyWholeOtaFiles) {
    const struct {
        const char* what;
        std::string bytes;
    } bad[] = {
        {"empty", ""},
        {"cut off", ota_file(60, 4).substr(0, 69)},
        {"no magic", "x" + ota_file(60, 4).substr(1)},
        {"wrong size", ota_file(60, 4, 1)},
        {"short header", ota_file(55, 4)},
        {"header beyond the end", ota_file(71, 4)},
        {"element beyond the end", ota_file(60, 0xFFFFFFFF)},
        {"bytes behind the element", ota_file(60, 3)},
    };
    TempDir dir;
    EXPECT_FALSE(zb_ota_open(dir / "image"));
    for (const auto& c : bad) {
        put_file(dir / "image", c.bytes);
        EXPECT_FALSE(zb_ota_open(dir / "image")) << c.what;
    }
    put_file(dir / "image", ota_file(60, 4));
    const auto image = zb_ota_open(dir / "image");
    ASSERT_TRUE(image && image->elements.size() == 1);
    EXPECT_EQ(image->id, (ZB_OTA_ID_S{0x1002, 7, 9}));
    // The data begins behind the header and the element's own head: 60 + 6.
    EXPECT_EQ(image->elements[0].offset, 66u);
}

TEST_F(Kit, OtaFilesSurviveSpoiltInput) {
    constexpr size_t SIZE_AT = 52;
    const TempDir dir;
    fuzz([&](Mutator& mutate) {
        std::string bytes = mutate.text(ota_file(60, 4));
        // The size field is set right again after the damage. Otherwise nearly every change of
        // length would fail at that check and the parsing behind it would see little.
        if (bytes.size() > SIZE_AT)
            bytes.replace(SIZE_AT, 4, text_of(ByteWriter().le32(uint32_t(bytes.size())).view()));
        put_file(dir / "image", bytes);
        const auto image = zb_ota_open(dir / "image");
        if (!image) return false;
        // Summed in 64 bits: in 32 a huge size could wrap round and seem to fit.
        for (const ZB_OTA_ELEMENT_S& element : image->elements)
            EXPECT_LE(uint64_t{element.offset} + element.size, image->bytes.size());
        return true;
    });
}

}  // namespace
