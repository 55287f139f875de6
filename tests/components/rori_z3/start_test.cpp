/*
 * Brings the layer up with different stores, hosts and radios, and checks whether it forms a
 * network, asks for the old one or restores it, and what it records. The later tests let the
 * started layer run and check which devices it asks, what it restores for them and how its
 * periodic work is timed. Time moves only when a test passes it, so a list of calls belongs to a
 * known stretch of time. Reading calls() or sent() also empties it, and some reads are there just
 * for that.
 */
#include "rori_z3/network/start.h"

#include <future>

#include "components/rori_z3/layer_world.h"
#include "gw_cntl/gw_cntl.h"
#include "rori_z3/command/window.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/frames/online.h"
#include "rori_z3/host_link.h"
#include "rori_z3/join/rounds.h"
#include "rori_z3/network_state.h"
#include "runtime/event_bus.h"
#include "scene_linkage/rule/rule.h"
#include "scene_linkage/run/dp_detect.h"
#include "storage/rcd_db.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/files/table_files.h"
#include "tests/test_clock.h"
#include "zigbee_svc/device_layer.h"
#include "zigbee_svc/locks/lock_timers.h"
#include "zigbee_svc/locks/password_sync.h"

namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

const TAL_ZG_NWK_INFO_S NETWORK = {.nodeEuiStr = "00124b0000000001",
                                   .panId = 0x1234,
                                   .nwk_key = {0xAB, 1},
                                   .channel = 15,
                                   .ver = "1.0.10",
                                   .netStatus = 3};
// How NETWORK is recorded: the PAN id in decimal (0x1234 = 4660), the key as 32 hex digits.
// NETWORK names no extended PAN id, so the radio's own address stands in its place.
constexpr char SAVED[] =
    R"(save {"Channel":"15","PanId":"4660","ExtPanId":"00124b0000000001",)"
    R"("NetworkKey":"ab010000000000000000000000000000","CooAddress":"00124b0000000001"})";

class LayerStart : public Layer {
protected:
    // The host answers during the send.
    void answer_with(const TAL_ZG_NWK_INFO_S& net) {
        // Answers both forming (type 1) and asking (type 3). The network is captured by value,
        // since the handler runs long after this call has returned. A later call replaces the
        // answer.
        world_.on_send = [net](const TY_Z3_MSG_S& msg) {
            if (msg.type == 1 || msg.type == 3) host_says(host_msg(FROM_HOST_E::network_info, net));
        };
    }
};

TEST_F(LayerStart, ASilentHostIsReportedOnceAndWelcomeLater) {
    open_stores();
    world_.open_failures = 2;
    ASSERT_EQ(rori_z3_init(), 0);
    pass_s(6);
    EXPECT_THAT(sent(), IsEmpty());
    pass_s(49);
    // The two failed openings are over within the first 6 s; from then on the host is asked for
    // its version once a second. Silence is no error yet after 55 s in all.
    EXPECT_THAT(sent(), testing::AllOf(SizeIs(49), Each("6:0")));
    EXPECT_THAT(calls(), IsEmpty());
    pass_s(30);
    EXPECT_THAT(calls(), ElementsAre("error 2"));

    // Until the host has answered, requests fail at once and nothing is queued for it. A late
    // version message is enough to open the way, even after the error was reported.
    EXPECT_EQ(rori_z3_send_zcl({}), -1);
    EXPECT_EQ(rori_z3_PermitJoin(0, true, 60), -1);
    EXPECT_THAT(sent(), IsEmpty());

    host(FROM_HOST_E::ncp_version, Z3_NCP_VER_S{"1.0.10"});
    EXPECT_THAT(calls(), ElementsAre("connected"));
    EXPECT_EQ(rori_z3_send_zcl({}), 0);
}

TEST_F(LayerStart, FormsOnlyWhereNoDeviceCanBeLost) {
    EXPECT_FALSE(rori_z3_NetDataInit()) << "the store can't be opened";
    open_stores();
    const struct {
        const char* what;
        int key;
        std::function<void()> prepare;
        bool forms;
    } cases[] = {
        {"new", -6, [] {}, true},
        {"empty home", 0, [] {}, true},
        {"key unreadable", -1, [] {}, false},
        {"a lamp", 0, [&] { add(LAMP_ID, LAMP_UDDD); }, false},
        {"a lamp, key lost", -6, [&] { add(LAMP_ID, LAMP_UDDD); }, false},
        {"only another radio's device", -6, [&] { add(LAMP_ID, 0, 0, 1); }, true},
        {"a damaged record", -6, [] { rcd_entry_kv_write(SUBDEV_DB_DEVICES, LAMP_ID, "{"); },
         false},
        {"a user device", -6, [&] { world_.user_devices = {OTHER_ID}; }, false},
        {"a restore", -6, [&] { world_.is_restoring = true; }, false},
        {"the installer's network", -6, [] { rori_iot_ext_engr_dev_flag_create(true); }, false},
        {"this mode's marker", -6, [] { rori_iot_ext_normal_dev_flag_create(true); }, true},
    };
    // Forming gives the radio a new network, and devices of the old one would be lost. So each
    // doubt speaks against it: a key that can't be read (-1) differs from one that isn't there
    // (-6), and a record that can't be parsed counts as a device.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // world_ is a reference, so this sets the one shared world back to its defaults. It has to
        // come before prepare(), which may change the world again.
        world_ = {};
        world_.key_read_result = c.key;
        c.prepare();
        EXPECT_EQ(rori_z3_NetDataInit(), c.forms);
        // The stores outlive a case, so its device, its records and the installer's marker are
        // taken away here; otherwise the next case would find them.
        subdev_core_del_node(LAMP_ID);
        subdev_sto_clear();
        rori_iot_ext_engr_dev_flag_create(false);
    }
}

TEST_F(LayerStart, AnUnreadableKeyIsRebuiltFromTheHostsFile) {
    open_stores();
    host_paths_set({dir_.path(), dir_.path(), dir_.path(), dir_.path()});
    world_.key_read_result = -1;
    // Neither readable key nor host file: nothing is formed and nothing recorded.
    EXPECT_FALSE(rori_z3_NetDataInit());
    EXPECT_THAT(calls(), IsEmpty());

    TAL_ZG_NWK_DATA_S file = {.pan_id = 1,
                              .radio_channel = 15,
                              .eui64 = eui(NETWORK.nodeEuiStr),
                              .network_key = NETWORK.nwk_key};
    ASSERT_EQ(rori_gw_host_nwk_info_save_cb(file), 0);
    // The file is saved a second time with another PAN id, and the record must show this one, 4660
    // and not 1. Even with the network rebuilt, the answer stays false, as there is nothing to
    // form.
    file.pan_id = NETWORK.panId;
    ASSERT_EQ(rori_gw_host_nwk_info_save_cb(file), 0);
    EXPECT_FALSE(rori_z3_NetDataInit());
    EXPECT_THAT(calls(), ElementsAre(SAVED));
}

TEST_F(LayerStart, AFactoryResetForgetsTheNetworkButNotTheOtherModes) {
    connect();
    host_paths_set({dir_.path(), dir_.path(), dir_.path(), dir_.path()});
    ASSERT_EQ(rori_gw_host_nwk_info_save_cb({.network_key = NETWORK.nwk_key}), 0);
    const std::string log = dir_ / "zigbee_nwk_recovery_info.txt";
    put_file(log, "Network Key now: AB 01\n");
    gw_base_engr_mode_enter();
    rori_iot_ext_normal_dev_flag_create(true);
    // The installer's mode is on and the normal mode's marker exists, so the host's file still
    // belongs to another mode and is kept. The call succeeds all the same. With the marker gone,
    // the next one deletes the file and the recovery log.
    EXPECT_EQ(rori_z3_network_forget(), 0);
    TAL_ZG_NWK_DATA_S file;
    EXPECT_EQ(host_network_file_read(file), 0);
    rori_iot_ext_normal_dev_flag_create(false);
    EXPECT_EQ(rori_z3_network_forget(), 0);
    EXPECT_NE(host_network_file_read(file), 0);
    EXPECT_FALSE(std::filesystem::exists(log));
    // The radio still reports the old network after the reset. Recording it now would bring back
    // what was just forgotten.
    host(FROM_HOST_E::network_info, NETWORK);
    EXPECT_THAT(calls(), Not(Contains(SAVED))) << "the radio has it until the next start";
}

TEST_F(LayerStart, AQuickAnswerEndsTheFormingAndAFullDiskStopsNothing) {
    connect();
    answer_with(NETWORK);
    // The record can't be written, yet the start goes on to its end. The answer comes before the
    // send has returned, so the layer must be ready for it by then; a missed answer would show as
    // a second forming.
    world_.key_write_result = -1;
    EXPECT_EQ(rori_z3_network_init(), 0);
    settle();
    EXPECT_THAT(sent(), ElementsAre("1:1"));
    EXPECT_THAT(calls(), ElementsAre(SAVED));
    EXPECT_EQ(rori_z3_get_globals().eTyZ3status, TY_Z3_INIT_END);
}

TEST_F(LayerStart, FormsAgainUntilTheNetworkIsUp) {
    connect();
    // Answers every message, whatever its type. Only the answer to the first forming says that the
    // network isn't up (status 1); all others give status 3.
    world_.on_send = [formings = 0](const TY_Z3_MSG_S& msg) mutable {
        TAL_ZG_NWK_INFO_S net = NETWORK;
        if (msg.type == 1 && ++formings == 1) net.netStatus = 1;
        host_says(host_msg(FROM_HOST_E::network_info, net));
    };
    // rori_z3_network_init() waits between its tries, and the clock stands still unless the test
    // moves it. So it runs in a thread of its own while this one passes the time.
    auto started = std::async(std::launch::async, rori_z3_network_init);
    EXPECT_TRUE(clock_pass_until(
        [&] { return started.wait_for(std::chrono::seconds(0)) == std::future_status::ready; },
        1000));
    EXPECT_GE(sent().size(), 2U);
}

TEST_F(LayerStart, AnOldNetworkIsOnlyAskedForAndALostAddressRecovered) {
    connect();
    add(LAMP_ID, LAMP_UDDD);
    TAL_ZG_NWK_INFO_S net = NETWORK;
    net.nodeEuiStr = "0000000000000000";
    answer_with(net);
    EXPECT_EQ(rori_z3_ncp_ver_set("1.0.8", "1.0.9"), -1);
    EXPECT_EQ(rori_z3_ncp_ver_set("1.1", "1.0.9"), -1);
    // The parts are compared as numbers: as text, "1.0.10" would come before "1.0.9". "1.1" is
    // refused, though its second part is higher.
    EXPECT_EQ(rori_z3_ncp_ver_set("1.0.10", "1.0.9"), 0);
    EXPECT_EQ(rori_z3_network_init(), 0);
    // Only the accepted version is passed on (19). With a device in the store the network is asked
    // for (3) and not formed (1), and the node address of zeros brings the request to recover it
    // (1a).
    EXPECT_THAT(sent(), ElementsAre("19:0", "3:0", "1a:0"));
}

TEST_F(LayerStart, TheRecordFollowsANetworkThatIsUp) {
    // Static, because the subscriber captures nothing.
    static std::atomic<int> changes;
    ASSERT_EQ(ty_subscribe_event(EVENT_Z3_NETWORK_STO, "test", [](void*) { return ++changes, 0; }),
              0);
    connect();
    add(LAMP_ID, LAMP_UDDD);
    world_.key_read_result = 0;
    answer_with({.netStatus = 0});
    EXPECT_EQ(rori_z3_network_init(), 0);
    settle();
    EXPECT_THAT(calls(), IsEmpty()) << "the radio has lost it";

    answer_with(NETWORK);
    // Both pieces of news concern the same network. The first has it recorded and the event
    // raised; the second finds nothing new, so there is one of each.
    for (const FROM_HOST_E news : {FROM_HOST_E::stack_up, FROM_HOST_E::network_saved}) host(news);
    EXPECT_THAT(calls(), Contains(SAVED).Times(1));
    EXPECT_EQ(changes, 1);
}

TEST_F(LayerStart, ARadioFromAnotherHomeGetsThisOnesNetwork) {
    connect();
    host_paths_set({dir_.path(), dir_.path(), dir_.path(), dir_.path()});
    TAL_ZG_NWK_INFO_S radios = NETWORK;
    radios.extendedPanId = zb_eui64_text({5});
    TAL_ZG_NWK_DATA_S ours = {.pan_id = 1, .extended_pan_id = {5}, .network_key = {7}};
    // Puts our network into the host's file, drops older messages, lets the radio report its own,
    // and gives what the layer sent within 2 s.
    const auto host_tells = [&] {
        EXPECT_EQ(rori_gw_host_nwk_info_save_cb(ours), 0);
        sent();
        host(FROM_HOST_E::network_info, radios);
        pass_s(2);
        return sent();
    };
    EXPECT_THAT(host_tells(), IsEmpty()) << "there is no device yet";
    add(LAMP_ID, LAMP_UDDD);
    EXPECT_THAT(host_tells(), IsEmpty())
        << "the same network has another PAN id, and its key is unread";
    // Now the extended PAN ids differ, 1 against 5, and that is what makes it another network;
    // differing PAN ids and keys were not enough above. The restore (14) is tried once, and the
    // same report again doesn't repeat it.
    ours.extended_pan_id = {1};
    EXPECT_THAT(host_tells(), ElementsAre("14:0"));
    EXPECT_THAT(host_tells(), IsEmpty()) << "the radio refuses";
}

TEST_F(LayerStart, AsksEachDeviceOnceAlsoWithoutTheCloud) {
    constexpr char NAMELESS[] = "a001000000000006";
    start();
    add("a001000000000005", 0x01000101);  // a thermometer, which sleeps
    add("a001000000000004", 0x01000006);  // a sensor that sleeps, and answers
    add("a001000000000003", 0, 0, 1);     // no Zigbee device
    add(NAMELESS, 0);                     // only its translation file knows what it is
    add(OTHER_ID, LAMP_UDDD);
    add(LAMP_ID, LAMP_UDDD);
    ASSERT_EQ(scene_linkage_dp_detect_init(), 0);
    ASSERT_EQ(scene_linkage_dp_add({}, OTHER_ID, 1, LINKAGE_OWN), 0);
    world_.net_stat = 1;
    ASSERT_EQ(rori_z3_dev_layer_start(), 0);
    settle();
    EXPECT_THAT(sent(), ElementsAre("2:0"));
    // The two lamps and the nameless device count as mains-powered, the two sleepers get the long
    // interval, and the device of another radio gets none.
    EXPECT_THAT(calls(),
                ElementsAre("heartbeat 210 mains", "heartbeat 210 mains", "heartbeat 210 mains",
                            "heartbeat 43200 low", "heartbeat 43200 low"));

    pass_s(1);
    EXPECT_THAT(calls(), ElementsAre("query a001000000000002")) << "a rule waits for its presses";
    // The answer frees the turn: the next device is asked after 1 ms instead of at a later second.
    rori_z3_query_init_data_ok(OTHER_ID);
    clock_pass(1);
    settle();
    EXPECT_THAT(calls(), ElementsAre("query a001000000000001"));
    pass_s(2);
    calls();

    // Their fuse is switched on again, and two have missed the question.
    const auto come_back = [&] {
        // OTHER_ID has answered and isn't asked again. LAMP_ID and NAMELESS have not, so hearing
        // from them brings each one more question, but not a third: the second return of all three
        // yields nothing.
        for (const char* id : {LAMP_ID, OTHER_ID, NAMELESS})
            rori_z3_dev_online_fresh_handle({.eui64 = eui(id)}, false);
        clock_pass(1);
        settle();
        TEXTS asked = calls();
        std::erase_if(asked, [](const std::string& call) { return call.starts_with("heard"); });
        return asked;
    };
    EXPECT_THAT(come_back(), ElementsAre("query a001000000000001"));
    pass_s(1);
    EXPECT_THAT(calls(), ElementsAre("script a001000000000006")) << "one after the other";
    EXPECT_THAT(come_back(), IsEmpty());

    pass_s(30);
    TEXTS rest = calls();
    std::erase(rest, "report_ctr");
    // The sleeper that answers is asked last, and the thermometer not at all.
    EXPECT_THAT(rest, ElementsAre("broadcast", "query a001000000000004"));
}

TEST_F(LayerStart, RemembersWhichWindowWasOpen) {
    constexpr uint32_t SLEEPER = 0x01000001;
    constexpr uint16_t CONTACT = 0x0015, MOTION = 0x000D;
    start();
    host_paths_set({dir_.path(), dir_.path(), dir_.path(), dir_.path()});
    std::vector<TAL_ZG_IAS_TABLE_S> zones;
    const auto add_zone = [&](const std::string& id, uint32_t uddd, uint16_t type,
                              uint16_t status) {
        add(id, uddd);
        // The zone's id is its place in the table, as the size is read before the entry is added.
        zones.push_back({.eui64 = eui(id),
                         .zone_type = type,
                         .zone_status = status,
                         .zone_state = 1,
                         .endpoint = 1,
                         .zone_id = uint8_t(zones.size())});
    };
    add_zone("a001000000000001", SLEEPER, CONTACT, 0x21);
    add_zone("a001000000000002", SLEEPER, MOTION, 0x25);  // the movement is over
    add_zone("a001000000000003", SLEEPER, CONTACT, ZB_ZONE_NOT_HEARD);
    add_zone("a001000000000004", 0, CONTACT, 0x21);  // on the mains: it is asked
    ASSERT_EQ(rori_gw_host_iaszone_table_save_cb(zones), 0);
    calls();
    ASSERT_EQ(rori_z3_dev_layer_start(), 0);
    settle();
    TEXTS decoded = calls();
    std::erase_if(decoded, [](const std::string& call) { return !call.starts_with("decode"); });
    // Each is an IAS zone status message: status with its low byte first, extended status, zone
    // id, delay. The open contact keeps 0x21. Motion loses its alarm bit, 0x25 to 0x24, as it is
    // long over. The zone that was never heard and the one on the mains are left out.
    EXPECT_THAT(decoded, ElementsAre("decode 210000000000", "decode 240000010000"));
}

TEST_F(LayerStart, TellsDevicesHowToReportAgainAfterAJoin) {
    start();
    add(LAMP_ID, LAMP_UDDD);
    ASSERT_EQ(rori_z3_dev_layer_start(), 0);
    pass_s(200);
    EXPECT_THAT(calls(), Contains("report_ctr").Times(3));
    rori_z3_report_ctr_note_join();
    pass_s(190);
    EXPECT_THAT(calls(), Not(Contains("report_ctr")));
    // The join starts a new round of three, but only after a rest: it begins between 190 and 250 s
    // later.
    pass_s(60);
    EXPECT_THAT(calls(), Contains("report_ctr").Times(3));
}

TEST_F(LayerStart, LocksAreSyncedHourlyAndSoonerAfterAFailure) {
    start();
    ASSERT_EQ(rori_encrypt_init(), 0);
    rori_z3_encrypt_sync_timer_restart(5);
    world_.net_stat = 1;
    pass_s(5);
    world_.net_stat = 2;
    world_.lock_sync_result = OPRT_ENCRYPT_SYNC_CLOUD;
    pass_s(60);
    // The attempt due at 5 s fell into the time without a cloud and left no call. This one fails,
    // so the next comes within 200 s; after that success there is one in the following hour.
    EXPECT_THAT(calls(), ElementsAre("lock_sync"));
    world_.lock_sync_result = 0;
    pass_s(200);
    EXPECT_THAT(calls(), ElementsAre("lock_sync"));
    clock_pass(3'600'000);
    settle();
    EXPECT_THAT(calls(), ElementsAre("lock_sync"));
}

}  // namespace
