// EZ provisioning on a hand clock: the hopping, the lock, and the finish.
#include <future>

#include "runtime/bytes.h"
#include "svc_bt/ble_commands.h"
#include "svc_bt/ble_link.h"
#include "svc_bt/tkl_ble.h"
#include "temp_dir.h"
#include "tests/mutator.h"
#include "tools/phone/phone_ez.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/modes/netcfg_module.h"
#include "wifi_world.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr int HOP_MS = 110;
constexpr WIFI_MAC ROUTER = {2, 0, 0, 0, 0, 11};
constexpr WIFI_MAC STRANGER = {2, 9, 9, 9, 9, 9};

std::vector<BT_DATA_CB> ble_handlers;

class Ez : public testing::Test {
protected:
    void start(std::vector<WIFI_AP_S> scan = {{6, -50, {0x68, 0x57, 0x2D, 0, 0, 1}, "gateway"},
                                              {1, -50, {2, 0, 0, 0, 0, 1}, "a"},
                                              {6, -50, {2, 0, 0, 0, 0, 6}, "b"},
                                              {11, -50, ROUTER, "home"}}) {
        world.scan = std::move(scan);
        open_store(dir_.path());
        boot(0, WIFI_START_EZ);
    }
    static std::vector<int> hops(int count) {
        world.tunings.clear();
        pass(count * HOP_MS, HOP_MS);
        return take(world.tunings);
    }
    // Each frame twice, as by a radio that hears no acknowledgement, once it is locked.
    void send(size_t frames, const char* token = TOKEN, const WIFI_MAC& from = PHONE_MAC) {
        const auto round = ez_broadcast_round(HOME.ssid, HOME.passwd, token);
        for (size_t i = 0; i < frames; i++) {
            const auto frame = ez_frame({.from = from,
                                         .bssid = ROUTER,
                                         .sequence = ++sequence_,
                                         .length = round[i % round.size()] + 74u});
            hear(frame);
            if (i > 4) hear(frame);
        }
    }

    TempDir dir_;
    uint16_t sequence_ = 4090;
};

TEST_F(Ez, HopsOverTheRoutersChannelsAndSendsThemFilterFrames) {
    start();
    EXPECT_THAT(hops(4), ElementsAre(1, 11, 6, 1));
    ASSERT_EQ(world.sent.size(), 3u);  // none to the other gateway
    EXPECT_EQ(text_of(world.sent[1]), std::string("\xB0\0\x3A\1"
                                                  "\2\0\0\0\0\x0B"
                                                  "\2\0\0\1\xB3\4"
                                                  "\2\0\0\0\0\x0B"
                                                  "\0\0\0\0\1\0\0\0\xDD\6filter",
                                                  38));
    hops(29);
    EXPECT_EQ(world.sent.size(), 3u);
    hops(3);  // the twelfth visits
    EXPECT_EQ(world.sent.size(), 6u);
}

TEST_F(Ez, HopsOverAllChannelsAfterAUselessScan) {
    start({{15, -50, ROUTER, "a"}, {3, -50, {}, "b"}});
    EXPECT_THAT(hops(14), ElementsAre(2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 1));
}

TEST_F(Ez, LocksOnTheRoutersChannelAndFinishesOnce) {
    start();
    hear(ez_frame({.from = STRANGER, .sequence = uint16_t(sequence_ + 1000), .length = 900}));
    send(4);
    EXPECT_THAT(world.tunings, ElementsAre(11));
    EXPECT_THAT(hops(3), IsEmpty());
    send(200, "AYstrangerpro", STRANGER);
    send(200);

    EXPECT_THAT(world.tokens, ElementsAre(TOKEN));
    EXPECT_THAT(world.connects, ElementsAre("home"));
    EXPECT_FALSE(world.sniffer);
    EXPECT_EQ(wsm_now().nc_tp, NC_BY_EZ);
    EXPECT_EQ(wifi_configured_network(), HOME);
    EXPECT_EQ(stored_wsm().ssid, "");  // that is the activation's
    EXPECT_EQ(on_wifi([] { return ap_nw_cfg_proc({{"b", "c"}, TOKEN}, NETCFG_AP); }), -2);
    EXPECT_EQ(wifi_configured_network(), HOME);
}

TEST_F(Ez, GivesUpOnAFailedTuningOrAUselessTokenAndServesTheNextPhone) {
    start();
    world.can_tune = false;
    send(4);
    world.can_tune = true;
    pass(29'000);
    EXPECT_THAT(hops(2), IsEmpty());
    pass(1000);
    EXPECT_EQ(hops(2).size(), 2u);

    send(200, "short", STRANGER);
    EXPECT_THAT(world.tokens, IsEmpty());
    pass(30'000);
    send(200);
    EXPECT_THAT(world.tokens, ElementsAre(TOKEN));
}

TEST_F(Ez, LearnsAChannelFromABeaconAndSurvivesCutFrames) {
    start({});
    ByteWriter beacon;
    beacon.u8(0x80).fill(15).bytes(ROUTER).fill(14).text({"\0\1h\1\1\x82\3\1\x09", 9});
    const auto summary = ByteWriter().u8(0xFF).fill(10).u8(6).u8(1).take();
    for (const auto& whole : {beacon.take(), summary, ez_frame({.length = 30}),
                              ez_frame({.to = {1, 0, 0x5E, 0xFF, 0xFF, 0xFF}, .length = 30})})
        for (size_t size = 0; size <= whole.size(); size++)
            hear({whole.begin(), whole.begin() + size});
    send(4);
    EXPECT_THAT(world.tunings, ElementsAre(9));
}

TEST_F(Ez, SurvivesSpoiltInput) {
    start();
    ByteWriter beacon;
    beacon.u8(0x80).fill(15).bytes(ROUTER).fill(14).text({"\0\1h\1\1\x82\3\1\x09", 9});
    const std::vector<uint8_t> frames[] = {
        beacon.take(), ByteWriter().u8(0xFF).fill(10).u8(6).u8(1).take(), ez_frame({.length = 75}),
        ez_frame({.to = {1, 0, 0x5E, 0x40, 0x04, 0x00}, .length = 30})};
    const auto round = ez_broadcast_round(HOME.ssid, HOME.passwd, TOKEN);
    const auto locks_on = [&](Mutator& mutate) {
        pass(31'000, 31'000);  // it gives up the phone before
        world.sent.clear();
        world.tunings.clear();
        for (size_t i = 0; i < 8; i++) {
            const auto frame =
                ez_frame({.bssid = ROUTER, .sequence = ++sequence_, .length = round[i] + 74u});
            hear(mutate.one_in(4) ? mutate.bytes(frame) : frame);
            if (mutate.one_in(2)) hear(mutate.bytes(mutate.pick(frames)));
        }
        return !world.tunings.empty();
    };
    fuzz(locks_on, 30);
}

TEST_F(Ez, BluetoothCommandsBesideItSurviveSpoiltInput) {
    start();
    ASSERT_EQ(bt_netcfg_start() | bt_dp_init(), 0);
    const std::string network = R"({"ssid":"home","pwd":"secret12",)";
    const std::pair<uint16_t, std::string> commands[] = {
        {BLE_CMD_DEVICE_INFO, "\x01\x14"},
        {BLE_CMD_PAIR, std::string(16, '\0') + "abcdef"},
        {BLE_CMD_NET_CONFIG, network + R"("token":)" + json_quoted(TOKEN) + '}'},
        {BLE_CMD_NET_CONFIG, network + R"("token":"abcdefgh","region":"AY","env":"pro"})"},
        {BLE_CMD_NET_CONFIG, R"({"linkage":1,"token":)" + json_quoted(TOKEN) + '}'},
        {BLE_CMD_TIME, "1900000000500\x03\x20"},
        {BLE_CMD_PASS_THROUGH, "text"},
    };
    fuzz([&](Mutator& mutate) {
        const auto& [cmd, sound] = mutate.pick(commands);
        const std::string data = mutate.json(sound);
        const BLE_COMMAND_S command = {1, cmd, {data.begin(), data.end()}};
        const auto done = std::make_shared<std::promise<void>>();
        ble_queue().post([&command, done] {
            (void)rori_ble_cmd_dispatch(command);  // there is no phone to answer to
            for (const BT_DATA_CB on_data : ble_handlers) on_data(command);
            done->set_value();
        });
        done->get_future().wait();
        pass(1000);
        return !take(world.connects).empty();
    });
}

}  // namespace

int rori_bt_sdk_handler_register(BT_DATA_CB on_data) {
    ble_handlers.push_back(on_data);
    return 0;
}
