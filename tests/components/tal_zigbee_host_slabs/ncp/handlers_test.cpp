// Frame in, hooks called and the one answer out: the test writes the co-processor's bytes.
#include "tal_zigbee_host_slabs/ncp/handlers.h"

#include <random>

#include "platform/zigbee/green_power.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/ota_server.h"
#include "platform/zigbee/zdo.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/ncp/host_tables.h"
#include "tests/components/tal_zigbee_host_slabs/ncp/ncp_world.h"
#include "tests/mutator.h"
#include "tests/platform/zigbee/scripted_ncp.h"
#include "tests/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::SizeIs;

// In the raw frames below this address is spelt low byte first, as 34 12.
constexpr uint16_t NODE = 0x1234;
constexpr uint8_t BROADCAST = 4;

// The clock stands still from SetUp on, so timeouts and countdowns move only when a test calls
// pass().
class Handlers : public NcpWorld {
protected:
    void SetUp() override {
        ASSERT_TRUE(start_with_network());
        // Optional, so that it can be built here, after the network has started, and not together
        // with the fixture.
        ncp.emplace();
        clock_stop();
        enter(NODE, 1);
    }

    // The address is made from the node id, low byte first: 0x1234 gives 34 12 and six zero bytes.
    // Two endpoints of one node therefore share an EUI64, as on a real device. The free slot is
    // used without a check, so the table must have room. The reference points into the table
    // itself, so a test can go on editing the row.
    static TAL_ZG_DEVICE_TABLE_S& enter(uint16_t node, uint8_t endpoint) {
        const EUI64 eui64 = {uint8_t(node), uint8_t(node >> 8)};
        return *zb_device_first_free() = {endpoint, 0x0100, 0, node, eui64, ZB_DEVICE_JOINED};
    }
    // Returns what the host sent as text, with ';' between frames, and an empty string for
    // silence. Reading also uses the frames up, so a test that caused other traffic first must
    // call unicasts() once to drop it.
    std::string answer(uint16_t cluster, const std::string& frame, uint16_t node = NODE) {
        ncp->message(node, cluster, frame, cluster == ZB_CLUSTER_GREEN_POWER ? ZB_GP_ENDPOINT : 1);
        return ncp->unicasts();
    }
    // Events run once, after the whole step. Something that counts down second by second needs
    // several short calls, not one long one.
    void pass(int64_t ms) {
        clock_pass(ms);
        zb_events_run();
    }

    std::optional<ScriptedNcp> ncp;
};

TEST_F(Handlers, GiveEachFrameOneAnswerAtMost) {
    std::string hooks;
    zb_hooks().pre_command = [&](const auto&) { hooks += "pre"; };
    zb_hooks().read_attributes_response = [&](const auto&) { hooks += " read"; };
    zb_hooks().configure_reporting_response = [&](const auto&) { hooks += " configured"; };
    zb_hooks().identify = [&](uint16_t seconds) {
        hooks += " identify " + std::to_string(seconds);
    };
    // The comma appends the name first and then hands back true.
    host_report_cbs().special_cluster = [&](const auto&) { return hooks += " special", true; };
    // Comes back in the "time" case as 04 03 02 01, low byte first.
    zb_hooks().utc_time = [] { return uint32_t{0x01020304}; };
    pass(1000);
    // Gives the "read" case one attribute that exists, answered with type 20 and value 03, beside
    // attribute 0x0004, which is answered with 86.
    ASSERT_EQ(zb_attribute_write(1, 0x0000, ZB_SIDE_E::server, 0x0000, 0x20, hex("03")), 0);

    // The second byte of a frame, 09, is the sequence number and must come back; with a maker's
    // code (bit 04 of the first byte) two more bytes stand before it. Bit 10 asks for no default
    // response, but that silences success only: "18 09 07" still gets status 80. A default
    // response is 0B, the command, then the status, so 08 09 0A becomes 10 09 0B 0A 00. Cases that
    // name no hooks expect pre_command alone.
    const struct {
        const char* what;
        uint16_t cluster;
        const char *frame, *answer, *hooks = "pre";
    } cases[] = {
        {"report", 0x0006, "08 09 0A 00 00 10 01", "10 09 0B 0A 00"},
        {"report, no receipt", 0xFC77, "18 09 0A 00 00 10 01", ""},
        {"default response", 0x0006, "08 09 0B 01 81", ""},
        {"no header", 0x0006, "0C 02 10 09", "", ""},
        {"read response", 0x0000, "18 09 01 00 00 86", "", "pre read"},
        {"reporting is configured", 0x0006, "18 09 07 00", "", "pre configured"},
        {"... but cut off", 0x0006, "18 09 07", "10 09 0B 07 80"},
        {"unknown global", 0x0006, "10 09 0C 00 00 01", "18 09 0B 0C 82"},
        {"read", 0x0000, "00 09 00 00 00 04 00", "18 09 01 00 00 00 20 03 04 00 86"},
        {"time", 0x000A, "00 09 00 00 00 01 00", "18 09 01 00 00 00 E2 04 03 02 01 01 00 00 18 03"},
        {"write", 0x0000, "00 09 02 10 00 42 01 41 00 00 20 01", "18 09 04 86 10 00 88 00 00"},
        {"write cut off", 0x0003, "00 09 02 00 00 21 05 00 00 00 21 05", "18 09 0B 02 80"},
        {"identify by write", 0x0003, "00 09 02 00 00 21 05 00", "18 09 04 00", "pre identify 5"},
        {"identify", 0x0003, "11 09 00 02 00", "", "pre identify 2"},
        {"identify query", 0x0003, "01 09 01", "19 09 00 02 00"},
        {"a remote's toggle", 0x0006, "01 09 02", "18 09 0B 02 00"},
        {"a maker's toggle", 0x0006, "15 02 10 09 02", "1C 02 10 09 0B 02 83"},
        {"no such server", 0x0101, "11 09 00", "18 09 0B 00 C3"},
        {"a client without commands", 0x0702, "19 09 00", "10 09 0B 00 81"},
        {"groups", 0x0004, "09 09 00 00 01 00", "10 09 0B 00 00"},
        {"data points", 0xEF00, "09 09 02 00", "10 09 0B 02 00"},
        {"data points, no receipt", 0xED00, "19 09 02 00", ""},
        {"special", 0xEB00, "19 09 01", "10 09 0B 01 C3", "pre special"},
        {"a maker's cluster", 0xFC01, "19 09 01", "10 09 0B 01 81"},
        {"... and command", 0xFC01, "19 09 F4", "10 09 0B F4 C3"},
        {"check-in", 0x0020, "09 09 00", "11 09 00 00 00 00"},
        {"enrolment cut off", 0x0500, "19 09 01 15 00", "10 09 0B 01 80"},
        {"firmware unasked", 0x0019, "01 09 01 00 02 10 02 16 01 00 00 00", ""},
    };
    // The order of the cases matters, as they share one host: "identify" sets 2 seconds and the
    // query after it reads those 2 back. "write cut off" must leave no identify in the hooks,
    // which shows that its first, complete record isn't applied either.
    for (const auto& c : cases) {
        hooks.clear();
        EXPECT_EQ(answer(c.cluster, c.frame), c.answer) << c.what;
        EXPECT_EQ(hooks, c.hooks) << c.what;
    }
    // The same cluster answered C3 to a unicast above. A broadcast must not draw an error from
    // every node that lacks the server.
    ncp->message(NODE, 0x0101, "01 09 00", 0xFF, BROADCAST);
    EXPECT_EQ(ncp->unicasts(), "");

    hooks.clear();
    // Two seconds were left: the first step makes it 1, the second 0 and calls the hook, and the
    // third must not call it again.
    for (int i = 0; i < 3; ++i) pass(1000);
    EXPECT_EQ(hooks, " identify 0");

    // A fixed seed, so a failure comes back on the next run.
    std::mt19937 random(1);
    // An image on offer and an open commissioning mode let the noise get further into those two
    // handlers; "firmware unasked" shows that without an offer there is only silence.
    zb_ota_notify({.bytes = {1, 2, 3}}, NODE, 1);
    zb_gp_commissioning_mode(ZB_GP_MODE_ENTER);
    ncp->unicasts();
    for (int i = 0; i < 5000; ++i) {
        constexpr uint16_t CLUSTERS[] = {0x0000, 0x0003, 0x0019, 0x0021, 0x0500};
        std::vector<uint8_t> noise(random() % 40);
        // Three bytes in four stay below 10, where many command ids, statuses and short lengths
        // lie, so more frames get past the first checks than with even noise.
        for (uint8_t& byte : noise) byte = uint8_t(random() % 4 ? random() % 10 : random());
        ASSERT_EQ(answer(CLUSTERS[i % 5], hex_text(noise)).find(';'), std::string::npos);
    }
}

TEST_F(Handlers, SaveTheDeviceTableOnlyWhenItHasChanged) {
    // A second row under the address that SetUp has already entered, so later steps must treat
    // both rows as one device.
    const EUI64 eui64 = enter(NODE, 2).eui64;
    enter(0x0777, 1);
    deviceTableSave();
    answer(0x0006, "18 09 0A 00 00 10 01");
    EXPECT_EQ(zb_device_by_node(NODE, 2)->last_message_ms, uint32_t(plat_now_ms()));
    // Neither the time of the last message nor the join flag is worth a write: the second save
    // must find nothing new, which leaves the count at 1.
    zb_device_by_node(NODE)->join_flag = 1;
    deviceTableSave();
    EXPECT_EQ(table_saves, 1);

    zb_zdo_leave(NODE, 0, 0);
    ncp->unicasts();
    // A device that was told to leave and still talks is told once more. The answer is the leave
    // request, with the node's address low byte first.
    EXPECT_EQ(answer(0x0006, "18 0A 0A 00 00 10 01"), "02 34 12 00 00 00 00 00 00 00") << "again";

    zb_device_set_node_id(eui64, 0x4321);
    // Row 1 is endpoint 2, so the new node id reached both rows, and it was saved without the test
    // asking.
    EXPECT_EQ(saved_devices[1].node_id, 0x4321);
    // Swaps in a saver that fails and keeps the working one, to be put back after the removal.
    const auto save = std::exchange(host_operate_cbs().device_table_save, [](auto) { return -1; });
    zb_device_remove(zb_device_by_node(0x4321)->eui64);
    host_operate_cbs().device_table_save = save;
    pass(60'000);  // makes up for the failed one
    // Both rows of the device are gone and only 0x0777 is left.
    ASSERT_THAT(saved_devices, SizeIs(1));

    // 1200 saved rows fill the table to its last slot; loading must stop there and keep the first
    // row intact.
    saved_devices.resize(1200, saved_devices[0]);
    deviceTableLoad();
    EXPECT_EQ(zb_device_table()[0].node_id, 0x0777);
    EXPECT_EQ(zb_device_first_free(), nullptr);
}

TEST_F(Handlers, KeepZoneIdsUniqueOverARestart) {
    // The answer ends in the enrolment code and the zone id; FF stands for no id.
    const auto enrol = [&](uint16_t node) { return answer(0x0500, "19 09 01 15 00 02 10", node); };
    EXPECT_EQ(enrol(1), "11 09 00 02 FF") << "a stranger";
    for (uint16_t node = 1; node <= 250; ++node) enter(node, 1);
    // Nodes 1, 2 and 3 get the ids 0, 1 and 2. Removing node 1 then frees id 0, so after loading
    // there is a gap below ids still in use.
    for (uint16_t node = 1; node <= 3; ++node) enrol(node);
    zb_ias_remove(zb_device_by_node(1)->eui64);
    // Without node ids the loaded zones can be matched only by EUI64, as when devices have come
    // back under new short addresses.
    for (TAL_ZG_IAS_TABLE_S& zone : saved_zones) zone.node_id = 0;
    iasZoneTableLoad();

    zb_ias_keep_status(zb_device_by_node(3)->eui64, 1, 0x21);
    EXPECT_EQ(saved_zones[1].zone_status, 0x21);
    // Node 3 keeps its id 2, node 4 takes the freed 0, and node 5 gets 3, since 1 and 2 are in
    // use. Counting the rows instead would hand out an id twice.
    EXPECT_EQ(enrol(3), "11 09 00 00 02");
    EXPECT_EQ(enrol(4), "11 09 00 00 00");
    EXPECT_EQ(enrol(5), "11 09 00 00 03");
    for (uint16_t node = 6; node <= 250; ++node) enrol(node);
    EXPECT_EQ(enrol(1), "11 09 00 03 FF") << "full";
}

TEST_F(Handlers, InviteWhoeverServesAZoneThatHasNotEnrolled) {
    for (const uint16_t node : {1, 2, 3}) {
        TAL_ZG_DEVICE_TABLE_S& entry = enter(node, 1);
        entry.clusters[0] = ZB_CLUSTER_IAS_ZONE;
        // Clusters before this index are served and those from it on are client ones: 1 makes the
        // zone cluster a server, 0 a client.
        entry.client_start = node < 3;  // the third one only listens to zones
    }
    answer(0x0500, "19 09 01 15 00 02 10", 1);
    iasZoneTableLoad();
    pass(10'000);
    const std::string address = hex_text(zb_network().eui64);
    // The whole text must match, so exactly one invitation went out: node 1 has enrolled and node
    // 3 serves no zone, which leaves node 2. It writes the host's own address to attribute 0x0010;
    // the dots stand for the sequence number.
    EXPECT_THAT(ncp->unicasts(), testing::MatchesRegex("00 .. 02 10 00 F0 " + address));
}

TEST_F(Handlers, ServeTheImageToOneDevice) {
    // Block offsets and end statuses share one list, so their order is checked too.
    std::vector<uint32_t> told;
    zb_hooks().ota_block_sent = [&](uint16_t, uint32_t offset) { told.push_back(offset); };
    zb_hooks().ota_end = [&](uint16_t, const auto&, uint8_t status) { told.push_back(status); };
    zb_ota_notify({.id = {0x1002, 7, 9}, .bytes = std::vector<uint8_t>(100, 0xAB)}, NODE, 1);
    EXPECT_EQ(ncp->unicasts(), "19 01 00 02 01 02 10 07 00");

    // The same maker and type with versions 9 and 8: a device on 8 is offered the image, one on 9
    // is told 98.
    const std::string id = " 02 10 07 00 09 00 00 00", old = " 02 10 07 00 08 00 00 00";
    const std::pair<std::string, std::string> cases[] = {
        {"01 00" + old, "19 09 02 00" + id + " 64 00 00 00"},
        {"01 00" + id, "19 09 02 98"},
        {"01 00 02 10 08 00 08 00 00 00", "19 09 02 98"},
        {"03 00" + id + " 01 00 00 00 02", "19 09 05 00" + id + " 01 00 00 00 02 AB AB"},
        {"03 00" + id + " 63 00 00 00 FF", "19 09 05 00" + id + " 63 00 00 00 01 AB"},
        {"03 00" + id + " 64 00 00 00 FF", "19 09 05 95"},
        {"03 00" + old + " 00 00 00 00 FF", "19 09 05 95"},
        {"03 00" + id + " 00 00 00 00", "18 09 0B 03 80"},
        {"04 00" + id + " 00 00 00 00 30 00 01 00 01", "18 09 0B 04 81"},
        {"0A", "18 09 0B 0A 81"},
        {"06 96" + id, "18 09 0B 06 00"},
        {"06 00" + id, "19 09 07" + id + " 00 00 00 00 00 00 00 00"},
    };
    // The stranger asks first each time, and must neither get an answer nor change what NODE gets
    // next.
    for (const auto& [request, response] : cases) {
        EXPECT_EQ(answer(0x0019, "01 09" + request, 0x0777), "") << "a stranger";
        EXPECT_EQ(answer(0x0019, "01 09" + request), response) << request;
    }
    // Only the two blocks that were sent, at 1 and 0x63, and the two end requests, 0x96 and 0.
    // Refused requests and the stranger's leave no trace.
    EXPECT_THAT(told, ElementsAre(1, 0x63, 0x96, 0));
    // Three header bytes, status, 8 of image id, 4 of offset and a length make 17. The device
    // allows FF bytes, but a block stops at 48.
    EXPECT_THAT(hex(answer(0x0019, "01 09 03 00" + id + " 00 00 00 00 FF")), SizeIs(17 + 48));
}

TEST_F(Handlers, HandOverOnlySoundPairings) {
    std::string slot;
    host_report_cbs().gpd_join = [&](const auto&, uint8_t, const auto&) { slot += "join"; };
    host_report_cbs().gpd_leave = [&](const auto&) { slot += "leave"; };
    ncp->answers[0xC9] = "01";
    const std::string sink = " 01 02 03 04 05 06 07 08 00 00 02", id = " 04 03 02 01";
    // The first three bytes of a pairing are its options, low byte first. In 68, bit 08 adds a
    // sink; bit 10 would remove the device, so 78 asks for both and 60 for neither. The lowest
    // three bits are the application: 6A is 2, with an IEEE address and endpoint in place of the
    // source id. In the second byte, 02 is security level 1 and 28 is key type 5.
    const struct {
        const char* what;
        std::string pairing;
        const char *slot, *answer = "";
    } cases[] = {
        {"add", "68 00 00" + id + sink, "join"},
        {"add by IEEE address", "6A 00 00" + id + id + " 01" + sink, "join"},
        {"any source id", "68 00 00 FF FF FF FF" + sink, "join"},
        {"remove", "10 00 00" + id, "leave"},
        {"neither", "60 00 00" + id + sink, ""},
        {"both", "78 00 00" + id + sink, ""},
        {"application 1", "69 00 00" + id + sink, ""},
        {"reserved source id", "68 00 00 FA FF FF FF" + sink, ""},
        {"no IEEE address", "6A 00 00 00 00 00 00 00 00 00 00 01" + sink, ""},
        {"security level 1", "68 02 00" + id + sink, ""},
        {"key type 5", "68 28 00" + id + sink, ""},
        {"without its key", "68 80 00" + id + sink, "", "10 09 0B 01 80"},
        {"mode 0", "08 00 00" + id + sink, "join", "10 09 0B 01 85"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(answer(0x0021, "19 09 01" + c.pairing), c.answer) << c.what;
        // Reads and empties the slot in one go, so a call from one case can't pass for the next
        // one's.
        EXPECT_EQ(std::exchange(slot, {}), c.slot) << c.what;
    }
    // The same pairing that joined above now fails only because of this reply, and the sender is
    // told 89.
    ncp->answers[0xC9] = "00";
    EXPECT_EQ(answer(0x0021, "19 09 01" + cases[0].pairing), "10 09 0B 01 89") << "table full";

    // Wraps a commissioning command, E0, as a proxy would pass it on. The payload starts with its
    // own length: 02 for two bytes, 13 for three bytes and a 16-byte key.
    const auto through_proxy = [&](const std::string& payload) {
        slot.clear();
        answer(0x0021, "11 09 04 00 00" + id + " 01 00 00 00 E0" + payload);
        return slot;
    };
    EXPECT_EQ(through_proxy("02 02 00"), "") << "not in the mode";
    zb_gp_commissioning_mode(ZB_GP_MODE_ENTER);
    EXPECT_EQ(through_proxy("17 02 80 62" + id + id + id + id + id), "") << "an encrypted key";
    EXPECT_EQ(through_proxy("13 02 80 22" + id + id + id + id), "join");
    // The mode has run out by itself by now; nothing here closes it.
    pass(180'000);
    EXPECT_EQ(through_proxy("02 02 00"), "") << "too late";
}

TEST_F(Handlers, ResetTheRadioForItsOwnFailuresOnly) {
    int failures = 0, ends = 0;
    host_report_cbs().send_fail_power = [&](uint16_t node) { failures += node == NODE; };
    zb_hooks().message_sent = [&](const auto&) { ++ends; };
    // Reports the same message as sent with this status, the given number of times, and tells
    // whether a reset is due afterwards.
    const auto end_with = [&](const std::string& status, int times) {
        while (times-- > 0)
            ncp->callback(0x3F,
                          hex("00 34 12 04 01 06 00 01 01 40 10 00 00 05 01" + status + "00"));
        return zb_hooks().reset_pending();
    };
    // Each run must return false for the next to be made, so all four happen: 5 successes, 10
    // failures that don't count against the radio, and 3 that do.
    EXPECT_FALSE(end_with("00", 5) || end_with("66", 5) || end_with("42", 5) || end_with("18", 3));
    // Lets the three earlier failures grow too old. Otherwise the next three would make six, and
    // the fourth in a short time is what calls for the reset.
    clock_pass(61'000);
    EXPECT_FALSE(end_with("18", 3));
    EXPECT_TRUE(end_with("18", 1));
    // Of 22 reports 5 were successes, so every failure is told, whatever its status and whether or
    // not it leads to a reset.
    EXPECT_EQ(failures, 17);
    EXPECT_EQ(ends, 22);
}

TEST_F(Handlers, SurviveSpoiltInput) {
    const std::string eui = " 34 12 00 00 00 00 00 00", image = " 02 10 07 00 09 00 00 00";
    // Sound parameters to start from: a slightly damaged one gets deeper into a parser than pure
    // noise.
    const std::pair<uint8_t, std::string> callbacks[] = {
        {0x45, "00 04 01 06 00 01 01 40 00 00 00 21 FF D8 34 12 FF FF 07 18 09 0A 00 00 10 01"},
        {0x3F, "00 34 12 04 01 06 00 01 01 40 10 00 00 05 01 66 02 11 05"},
        {0x24, "34 12" + eui + " 01 00 00 00"},
        {0x59, "34 12" + eui + " FF D8 02 0B 00 0A 00"},
        {0x9B, eui + " 34"},
        {0x54, "02 01 02"},
        {0x8E, "FF D8 02 01 02"},
        {0x1B, "0F 21 43" + eui + " 00 02 00 FF D8"},
        {0xC5,
         "00 C8 01 00 04 03 02 01 00 00 00 00 00 00 00 00 00 05 00 00 00 E0 00 00 00 00 00 "
         "02 02 00"},
    };
    const struct {
        uint16_t cluster;
        std::string frame;
        uint8_t endpoint = 1;
    } messages[] = {
        {0x0000, "00 09 00 00 00 04 00"},
        {0x0000, "18 09 01 04 00 00 42 01 41 00 00 86"},
        {0x0003, "00 09 02 00 00 21 05 00"},
        {0x0019, "01 09 01 00 02 10 07 00 08 00 00 00"},
        {0x0019, "01 09 03 00" + image + " 01 00 00 00 02"},
        {0x0020, "09 09 00"},
        {0x0500, "19 09 01 15 00 02 10"},
        {0x0500, "19 09 00 21 00 00 02 00 00"},
        {0x0021, "19 09 01 68 00 00 04 03 02 01" + eui + " 00 00 02", ZB_GP_ENDPOINT},
        {0x0021, "11 09 04 00 00 04 03 02 01 01 00 00 00 E0 13 02 80 22" + eui + eui,
         ZB_GP_ENDPOINT},
        {0x0013, "09 34 12" + eui + " 8E", 0},
        {0x8000, "03 00" + eui + " 34 12", 0},
        {0x8004, "03 00 34 12 0C 01 04 01 00 01 01 01 06 00 01 19 00", 0},
        {0x8005, "03 00 34 12 02 01 02", 0},
    };
    ncp->answers[0xC9] = "01";
    zb_ota_notify({.id = {0x1002, 7, 9}, .bytes = std::vector<uint8_t>(100)}, NODE, 1);
    zb_gp_commissioning_mode(ZB_GP_MODE_ENTER);
    fuzz([&](Mutator& mutate) {
        if (mutate.one_in(2)) {
            const auto& [id, parameters] = mutate.pick(callbacks);
            // One callback in eight goes out under a random id, so that parameters also reach a
            // parser meant for others.
            ncp->callback(mutate.one_in(8) ? uint8_t(mutate.below(256)) : id,
                          mutate.bytes(hex(parameters)));
        } else {
            const auto& [cluster, frame, endpoint] = mutate.pick(messages);
            ncp->message(NODE, cluster, hex_text(mutate.bytes(hex(frame))), endpoint);
        }
        // Runs what the input has set off, so work put off for later also has to cope with the
        // state it left behind.
        pass(1);
        return !ncp->got(0x34).empty();
    });
}

}  // namespace
