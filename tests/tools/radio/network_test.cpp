// The air: joining, sleepers, routes, limits, and what is kept.
#include <gmock/gmock.h>

#include "eventually.h"
#include "small_host.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// The 05 is a sequence number that comes back in the answer, which lets a test tell this read from
// another.
constexpr char READ_VERSION[] = "10 05 00 0100";

}  // namespace

TEST_F(Radio, AdmitsADeviceWithItsKeyWhileTheNetworkIsOpen) {
    // The command goes first, so that whatever is due in the radio has run before the state is
    // read.
    const auto joined = [&](const char* device) {
        command(0x18);
        return radio_.state(device)->joined;
    };
    RADIO_DEVICE_S coded = *radio_kind("plug");
    // The row is a copy, so the code belongs to this plug alone. The plug stays out under the key
    // that `open` sets and waits for one set for its own address.
    coded.install_code = bin("000102030405060708090A0B0C0D0E0FE913");
    EXPECT_EQ(radio_.pair("light"), "a001000000000001");
    radio_.pair(coded);
    connect();
    form();
    command(0x22, "3C");
    EXPECT_FALSE(joined("light1"));
    open();
    EXPECT_EQ(callbacks(0x24), hexes({node("light1") + "0100000000 0001A0 01 00 0000"}));
    EXPECT_EQ(heard(), hexes({"0013 00 01" + node("light1") + eui("light1") + "8E"}));
    EXPECT_THAT(callbacks(0x9B), IsEmpty());
    clock_pass(1000);
    EXPECT_EQ(callbacks(0x9B), hexes({eui("light1") + "34"}));

    EXPECT_FALSE(joined("plug1"));
    // 51 is 0x33, which the 0x9B callback must then carry for the plug, where the light had 34.
    radio_.fault(R"({"device":"plug1","key_status":51})");
    command(0xAF, eui("plug1") + "9051F28FC8E2F6BE7C0B77A2F16FD7CB");
    clock_pass(1000);
    EXPECT_EQ(callbacks(0x9B), hexes({eui("plug1") + "33"}));

    // `open` gave 0xFE, or 254 seconds: 1 + 1 + 253 makes 255, so the door comes too late. Another
    // 50 makes 305, and then a permit without a fresh key lets nobody in.
    clock_pass(253000);
    radio_.pair("door");
    EXPECT_FALSE(joined("door1"));
    clock_pass(50000);  // and the key's time is over too
    command(0x22, "3C");
    EXPECT_FALSE(joined("door1"));
    open();
    EXPECT_TRUE(joined("door1"));
}

TEST_F(Radio, LetsDevicesRejoinAndLeave) {
    begin();
    join("light");
    join("plug");
    command(0x22, "00");
    callbacks(0x24);
    const HEX old_node = node("light1");
    radio_.rejoin("light1", true);
    EXPECT_NE(node("light1"), old_node);
    EXPECT_EQ(callbacks(0x24), hexes({node("light1") + eui("light1") + "00 00 0000"}));
    heard();

    EXPECT_EQ(ask("light1", 0x0034, "07" + eui("light1") + "00", 0), hexes({"8034 00 07 00"}));
    // This frame names light1, so plug1 must ignore it; the next one, with plug1's own address,
    // makes it leave.
    ask("plug1", 0x0000, "11 01 E1" + eui("light1") + "00");
    EXPECT_TRUE(radio_.state("plug1")->joined);
    ask("plug1", 0x0000, "11 01 E1" + eui("plug1") + "00");
    EXPECT_EQ(callbacks(0x24), hexes({node("light1") + eui("light1") + "02 00 0000",
                                      node("plug1") + eui("plug1") + "02 00 0000"}));
    // Told to rejoin while the network is closed, the light keeps looking and gets in after
    // `open`. The plug is told nothing and stays out.
    radio_.rejoin("light1");
    open();
    EXPECT_TRUE(radio_.wait_joined("light1"));
    EXPECT_FALSE(radio_.state("plug1")->joined);
}

TEST_F(Radio, NeverGivesTheNodeIdOfADeviceThatLeft) {
    begin();
    join("light");
    radio_.leave("light1");
    // The light's node id must stay taken over a restart too, not just while the radio runs.
    radio_.stop();
    start();
    connect();
    EXPECT_EQ(command(0x17, "0000"), "00");
    open();
    join("plug");
    EXPECT_NE(node("plug1"), node("light1"));
}

TEST_F(Radio, KeepsFramesForASleeper) {
    begin();
    // 3075 is 0x7530 with the low byte first, 30000 ms: the time after which a frame for a silent
    // sleeper fails, as the 29999 + 1 at the end shows.
    command(0x53, "12 3075");
    join("door");
    clock_pass(59000);
    EXPECT_THAT(ask("door1", 0x0000, READ_VERSION), SizeIs(1));
    clock_pass(5000);
    // By now the door sleeps longer, so this read waits in the radio until the door wakes, 7000 ms
    // later.
    EXPECT_THAT(ask("door1", 0x0000, READ_VERSION), IsEmpty());
    // A broadcast is not kept for the sleeper: this read has the sequence number 06, and just the
    // 05 of the unicast is answered.
    EXPECT_EQ(command(0x36, "FFFF 0401 0000 01 FF 0000 0000 00 1E 01 05 1006000100").substr(0, 2),
              "00");
    clock_pass(6999);
    EXPECT_THAT(heard(), IsEmpty());
    clock_pass(1);
    EXPECT_EQ(heard(), hexes({"0000 01 18 05 01 0100 00 20 45"}));

    // Drops the statuses of the earlier sends, so that the last check sees only the one to the
    // dead door.
    send_statuses();
    radio_.power("door1", false);
    unicast("door1", 0x0000, READ_VERSION);
    clock_pass(29999);
    EXPECT_THAT(send_statuses(), IsEmpty());
    clock_pass(1);
    EXPECT_EQ(send_statuses(), hexes({"42"}));
}

TEST_F(Radio, HasRoomForSoManySends) {
    begin();
    join("light");
    // Two digits make a byte, so this payload has 83 bytes and is refused at once.
    EXPECT_EQ(unicast("light1", 0x0006, HEX(2 * 83, '0')), "74");
    // Without power the light confirms nothing, so each send holds its place until it fails after
    // 4800 ms. The 101st finds no place.
    radio_.power("light1", false);
    for (int i = 0; i < 100; i++) ASSERT_EQ(unicast("light1", 0x0006, "11 01 01"), "00");
    EXPECT_EQ(unicast("light1", 0x0006, "11 01 01"), "72");
    clock_pass(4799);
    EXPECT_THAT(send_statuses(), IsEmpty());
    clock_pass(1);
    EXPECT_EQ(send_statuses(), HEXES(100, "66"));
    EXPECT_EQ(unicast("light1", 0x0006, "11 01 01"), "00");

    const auto broadcast = [&] {
        return command(0x36, "FFFC 0000 3600 00 00 0000 0000 00 1E 01 03 013C01").substr(0, 2);
    };
    // Broadcasts have a limit of their own: nine fit, and the tenth is refused until 9000 ms have
    // passed.
    for (int i = 0; i < 9; i++) ASSERT_EQ(broadcast(), "00");
    EXPECT_EQ(broadcast(), "A1");
    clock_pass(9000);
    EXPECT_EQ(broadcast(), "00");
}

TEST_F(Radio, ShowsAWrongRestore) {
    begin();
    join("light");
    // These reads raise the frame counter that the light has seen, so that a restart from 1 lies
    // behind it.
    for (int i = 0; i < 3; i++) ask("light1", 0x0000, READ_VERSION);
    const struct {
        // Counters have the low byte first: 00100000 is 4096, ahead of the light's last, and
        // 01000000 is 1.
        const char *what, *key, *counter;
        // Whether the host hears the light, and whether the light answers the host. They serve
        // below as the sizes 0 and 1.
        bool heard, hears;
        uint8_t channel = 15;
    } cases[] = {
        {"another key", WELL_KNOWN_KEY, "00100000", false, false},
        {"another channel", NETWORK_KEY, "00100000", false, false, 26},
        {"an old counter", NETWORK_KEY, "01000000", true, false},
        {"right", NETWORK_KEY, "00100000", true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The light stays as it was while the radio forms the network again with the same ids, so
        // that just key, channel and counter can differ.
        radio_.fault(R"({"forget":true})");
        connect();
        command(0xAB, HEX("23 04") + c.counter);
        form(c.key, c.channel);
        clock_pass(1000);
        callbacks(0x24);
        radio_.press("light1");
        EXPECT_THAT(heard(), SizeIs(c.heard));
        EXPECT_THAT(ask("light1", 0x0000, READ_VERSION), SizeIs(c.hears));
    }

    // The light loses the radio here and finds it again within a second, without being told to.
    EXPECT_EQ(command(0x9A, "14"), "00");
    EXPECT_FALSE(radio_.state("light1")->heard);
    clock_pass(1000);
    EXPECT_EQ(callbacks(0x24), hexes({node("light1") + eui("light1") + "00 00 0000"}));
    EXPECT_TRUE(radio_.state("light1")->heard);
}

TEST_F(Radio, HoldsTwoHundredDevicesOverARestart) {
    connect();
    form();
    // 200 is 28 rounds of 7 and 4 more, so just the first four kinds reach a 29th device.
    const auto kinds = radio_catalogue().first(7);  // so that the last light is the 29th
    for (size_t i = 0; i < 200; i++) radio_.pair(kinds[i % kinds.size()]);
    open();
    EXPECT_THAT(callbacks(0x24), SizeIs(200));
    heard();
    EXPECT_EQ(command(0x7A), "10");
    EXPECT_EQ(command(0x79, "00"), "00" + node("light1") + "FF010103" + eui("light1"));

    // The last light hangs on a neighbour, and says so once.
    radio_.press("light29");
    radio_.press("light29");
    EXPECT_THAT(callbacks(0x59),
                ElementsAre(testing::StartsWith(node("light29") + eui("light29") + "FFD801")));
    // After this request even a direct neighbour tells its route, with 00 relays where light29 had
    // 01.
    command(0x41, "F9FF 1E");
    radio_.press("light1");
    EXPECT_EQ(callbacks(0x59), hexes({node("light1") + eui("light1") + "FF D8 00"}));
    heard();
    const auto neighbours = [&](const char* request) {
        EXPECT_THAT(ask("light1", 0x0031, request, 0), SizeIs(0));
        clock_pass(300);
        return bin(heard().at(0));
    };
    const RADIO_BYTES page = neighbours("01 0A");
    // Of twelve neighbours (0C), those from index ten (0A) on are two. The eight bytes are
    // cluster, endpoint and the five that open the answer.
    EXPECT_EQ(hex(std::span(page).first(8)), hex("8031 00 01 00 0C 0A 02"));
    EXPECT_THAT(neighbours("01 00"), SizeIs(8 + 3 * 22));

    // These give the restart something to keep: a binding to the host, a report every 0x00AA = 170
    // seconds, a group and a value under `RADIO_DP_CLUSTER`.
    ask("colour1", 0x0021, "01" + eui("colour1") + "01 0600 03" + command(0x26) + "01", 0);
    ask("colour1", 0x0006, "10 02 06 00 0000 10 0000 AA00");
    ask("colour1", 0x0004, "11 03 00 204E 00");
    ask("module1", 0xEF00, "11 04 00 09 02 0004 0000012C");
    EXPECT_TRUE(eventually([&] { return file_text(dir_ / "7/radio.json").size() > 10000; }));
    const RADIO_STATE_S before = radio_.state();

    start();
    connect();
    EXPECT_EQ(command(0x17, "0000"), "00");
    const RADIO_STATE_S after = radio_.state();
    ASSERT_THAT(after.devices, SizeIs(200));
    EXPECT_THAT(after.devices, Each(testing::Field(&RADIO_DEVICE_STATE_S::heard, true)));
    // An id holds the device's order number in decimal digits at both ends, here that of the
    // 200th.
    EXPECT_EQ(after.devices[199].id, "a200000000000200");
    EXPECT_EQ(after.devices[199].node_id, before.devices[199].node_id);
    EXPECT_EQ(after.eui, before.eui);
    EXPECT_EQ(after.network.frame_counter, before.network.frame_counter);
    EXPECT_THAT(radio_.state("colour1")->groups, SizeIs(1));
    EXPECT_EQ(radio_.get("light1", {0x0006, 0x0000}), bin("01"));
    EXPECT_EQ(radio_.get("module1", {RADIO_DP_CLUSTER, 9}), bin("0000012C"));
    // The report set up before the restart falls due after its 170 seconds.
    clock_pass(170000);
    EXPECT_EQ(heard(), hexes({"0006 01 18 01 0A 0000 10 00"}));
}

TEST_F(Radio, PlaysAGreenPowerSwitch) {
    begin();
    const std::string id = radio_.pair({.green_power = {0x01020304, bin("10 70")}});
    EXPECT_EQ(id, "0000000001020304");
    const HEX address = "00 0403020100000000 00";
    // The counter stands in two places: as a sequence number, and as the low byte of a 32-bit
    // frame counter.
    const auto frame = [&](HEX counter, HEX command, HEX rest) {
        return hex("00 FF" + counter + address + "00000000" + counter + "000000" + command +
                   "00000000" + rest);
    };
    EXPECT_EQ(callbacks(0xC5), HEXES{frame("01", "E0", "FF 04 0200 1070")});
    EXPECT_FALSE(radio_.state(id)->joined);
    EXPECT_EQ(command(0xC9, "68000000" + address + HEX(72, '0')), "01");
    EXPECT_TRUE(radio_.wait_joined(id));
    radio_.press(id);
    radio_.press(id);
    radio_.leave(id);
    EXPECT_EQ(callbacks(0xC5), HEXES({frame("02", "20", "00 00"), frame("03", "21", "00 00"),
                                      frame("04", "E1", "00 00")}));
    // The switch has left, yet the radio still has its entry; the 0xC9 that begins with 10 removes
    // it.
    EXPECT_EQ(command(0xC8, "00"), "0001");
    command(0xC9, "10000000" + address + HEX(72, '0'));
    EXPECT_EQ(command(0xC8, "00"), "00FF");
}
