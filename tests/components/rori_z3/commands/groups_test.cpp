// Groups and scenes, from the booking to the device's answer.
#include <atomic>
#include <future>

#include "components/rori_z3/commands/command_world.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_cmd.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/groups/frames.h"
#include "rori_z3/groups/membership.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_reliable.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_events.h"
#include "tests/eventually.h"

namespace {

using testing::ElementsAre;

constexpr uint16_t GROUPS = 4, SCENES = 5;

// Plays the devices through on_frame, so the answer is there as soon as a frame is sent and an
// operation has nothing to wait for. A test that needs silence clears on_frame and runs the
// operation through in_time().
class Groups : public Commands {
protected:
    // Every device answers at once, with `status_`.
    Groups() {
        world_.on_frame = [this](const TY_APS_FRAME_S& frame) { answer(frame); };
    }

    void answer(const TY_APS_FRAME_S& frame) {
        if (frame.clusterId != GROUPS && frame.clusterId != SCENES) return;
        // An answer repeats the ids of the request behind the status: two bytes of group id, and
        // for scenes one more for the scene. Removing group 1001 (0x03E9) is thus answered with
        // 00E903. The frame must be at least that long, or first() has no defined result.
        const auto ids = std::span(frame.data).first(frame.clusterId == GROUPS ? 2 : 3);
        device_says(zb_eui64_text(frame.eui64), frame.clusterId, frame.cmdId,
                    status_ + uni_hex_to_ascs(ids));
    }

    // Lets the time pass that it waits for.
    static int in_time(const std::function<int()>& operation) {
        // The operation blocks on the test clock, which stands still by itself. It therefore runs
        // on a second thread while this one moves the clock until the result is ready.
        std::future<int> result = std::async(std::launch::async, operation);
        EXPECT_TRUE(clock_pass_until([&] { return is_ready(result); }, 1000));
        return result.get();
    }

    static bool is_ready(const std::future<int>& result) {
        return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }

    // Notes the endpoints that the next group or scene operation on the device is meant for.
    // Without a booking, adding to a group or storing a plain device's scene gives -6.
    static void book(std::vector<uint8_t> endpoints, const char* dev_id = DEV) {
        EXPECT_EQ(__update_sce_list(dev_id, endpoints), 0);
    }

    std::string status_ = "00";
};

TEST_F(Groups, TheStatusOfTheAnswerIsTheOutcome) {
    const Z3_PANEL_SCENE_S button = {1, "1001", "3", "x"};
    // The statuses are those of the Zigbee Cluster Library. "Duplicate" (8A) counts as success for
    // joining a group and "not found" (8B) for leaving one, because the wanted state is reached.
    // "No space" (89) gives 1 when adding, an invalid value (87) gives 3 for a scene, and the rest
    // give 5.
    const struct {
        const char* status;
        int group_add, group_del, scene_add, scene_del, panel;
    } cases[] = {
        {"00", 0, 0, 0, 0, 0}, {"8A", 0, 5, 5, 5, 5}, {"8B", 5, 0, 5, 0, 5},
        {"89", 1, 5, 1, 5, 5}, {"87", 5, 5, 3, 5, 5}, {"85", 5, 5, 5, 5, 5},
    };
    add(DEV, THREE_GANGS);
    for (const auto& c : cases) {
        SCOPED_TRACE(status_ = c.status);
        book({1});
        EXPECT_EQ(gw_adapter_grp_add(DEV, "1001"), c.group_add);
        // A booking outlives a successful join, since storing the scene comes next and needs it. A
        // failed join drops it, which is why it is booked again below. Storing the scene uses it
        // up whatever the outcome.
        EXPECT_EQ(__get_sce_dev_ep(DEV).has_value(), c.group_add == 0);
        EXPECT_EQ(gw_adapter_grp_del(DEV, "1001"), c.group_del);
        book({2});
        EXPECT_EQ(gw_adapter_sce_add(DEV, "1001", "3"), c.scene_add);
        EXPECT_FALSE(__get_sce_dev_ep(DEV));
        EXPECT_EQ(gw_adapter_sce_del(DEV, "1001", "3"), c.scene_del);
        EXPECT_EQ(gw_adapter_sce_panel_set(DEV, {&button, 1}), c.panel);
        // "decoder" marks an answer that no operation was waiting for and that went on to the
        // general decoder.
        EXPECT_THAT(out(), testing::Not(testing::Contains("decoder")));
    }
}

TEST_F(Groups, OnlyItsOwnAnswerEndsAWait) {
    add(DEV, THREE_GANGS);
    add(OTHER, THREE_GANGS);
    // Each answer is wrong in one respect: the device, the group (1002), the scene, the command,
    // the cluster, or a missing scene id. With the late one below, that makes the seven that reach
    // the decoder.
    world_.on_frame = [](const TY_APS_FRAME_S&) {
        device_says(OTHER, SCENES, 2, "00 E903 03");
        device_says(DEV, SCENES, 2, "00 EA03 03");
        device_says(DEV, SCENES, 2, "00 E903 04");
        device_says(DEV, SCENES, 4, "00 E903 03");
        device_says(DEV, GROUPS, 2, "00 E903 03");
        device_says(DEV, SCENES, 2, "00 E903");
    };
    const int64_t begun_ms = plat_now_ms();
    // 2 means that no answer came in time, and the wait lasts at least 4 seconds.
    EXPECT_EQ(in_time([] { return gw_adapter_sce_del(DEV, "1001", "3"); }), 2);
    EXPECT_GE(plat_now_ms() - begun_ms, 4000);
    device_says(DEV, SCENES, 2, "00 E903 03");  // too late
    EXPECT_EQ(std::ranges::count(out(), "decoder"), 7);

    world_.sends_fail = true;
    // A frame that could not be sent is not waited for, so this call needs no in_time().
    EXPECT_EQ(gw_adapter_sce_del(DEV, "1001", "3"), -1);
}

TEST_F(Groups, ByIndexEachGangJoinsItsOwn) {
    add(DEV, THREE_GANGS);
    // The base group is 20000, or 0x4E20, and the gangs add their index: 204E, 214E and 224E with
    // the low byte first. The 0100 behind it is a group name of one zero byte.
    EXPECT_EQ(gw_adapter_grp_add_by_index(DEV, "20000"), 0);
    EXPECT_EQ(out(),
              (TEXTS{"0004:00 ep1 204E0100", "0004:00 ep2 214E0100", "0004:00 ep3 224E0100"}));
    EXPECT_EQ(gw_adapter_grp_del_by_index(DEV, "20000"), 0);
    EXPECT_EQ(out(),
              (TEXTS{"0004:03 ep1 204E", "0004:03 ep2 214E", "0004:03 ep3 224E", "ungroup 20000"}));

    // With more than one gang, the operation stops at the first that refuses or stays silent.
    // "ungroup 20000" is then missing too, as it follows only when the last gang has left.
    status_ = "89";
    EXPECT_EQ(gw_adapter_grp_add_by_index(DEV, "20000"), 1);
    world_.on_frame = nullptr;
    EXPECT_EQ(in_time([] { return gw_adapter_grp_del_by_index(DEV, "20000"); }), 2);
    EXPECT_EQ(out(), (TEXTS{"0004:00 ep1 204E0100", "0004:03 ep1 204E"}))
        << "the first failure ends it";
}

TEST_F(Groups, DevicesWithoutAMapJoinTheBaseOrNothing) {
    add(DEV, 0x2FF, UDDD2_BCAST_GRP_DEL);
    // Four devices, one frame. The flag lets a device without a map join the base group on
    // endpoint 1; a remote is fine without joining; the same kind without the flag gives -1, and a
    // device that was not added gives 2.
    EXPECT_EQ(gw_adapter_grp_add_by_index(DEV, "20000"), 0);
    add(DEV, 0x1202);  // a remote with groups of its own
    EXPECT_EQ(gw_adapter_grp_add_by_index(DEV, "20000"), 0);
    add(DEV, 0x2FF);
    EXPECT_EQ(gw_adapter_grp_add_by_index(DEV, "20000"), -1);
    EXPECT_EQ(gw_adapter_grp_add_by_index(OTHER, "20000"), 2);
    EXPECT_EQ(out(), TEXTS{"0004:00 ep1 204E0100"});
}

TEST_F(Groups, EveryDeviceIsToldToLeave) {
    const auto leaves = [](uint32_t uddd) {
        add(DEV, uddd);
        EXPECT_EQ(gw_adapter_grp_del(DEV, "1001"), 0);
        return out();
    };
    // Leaving needs neither a booking nor a map. One frame to endpoint 255 does for most kinds
    // here, while the Light Link lamp and 0x380 are addressed by their own endpoints.
    EXPECT_EQ(leaves(THREE_GANGS), TEXTS{"0004:03 ep255 E903"});
    EXPECT_EQ(leaves(ZLL_LAMP), TEXTS{"0004:03 ep1 E903"});
    EXPECT_EQ(leaves(0x380), (TEXTS{"0004:03 ep1 E903", "0004:03 ep2 E903"}));
    EXPECT_EQ(leaves(0x2FF), TEXTS{"0004:03 ep255 E903"});
}

TEST_F(Groups, AKnownDeviceThatIsPairedAgainIsPutBack) {
    add(DEV, 0x2FF, UDDD2_BCAST_GRP_DEL);
    ASSERT_EQ(rori_z3_sce_init(), 0);
    ASSERT_EQ(group_scene_serve_init(dir_.path()), 0);
    for (const char* group : {"20000", "7"}) ASSERT_EQ(group_add_store(group, false, DEV), 0);
    TEXTS heard;
    const auto hears = [&](size_t frames) {
        return clock_pass_until(
            [&] {
                // out() empties itself, so what it returns is gathered in `heard` across the
                // polls, and the frames are counted there.
                return std::ranges::move(out(), std::back_inserter(heard)), heard.size() >= frames;
            },
            1000);
    };

    // A cancelled restore must send nothing. Its frames would otherwise turn up in `heard` below,
    // which is compared as a whole.
    subdev_event_publish(SUBDEV_EVT_REBIND, DEV);
    rori_z3_grp_restore_cancel(DEV);  // by the cloud's answer
    rori_z3_grp_restore(DEV);
    // The counter is atomic because the frames leave from the thread of the command queue. The
    // first frame gets no answer, so the first join is repeated before the second group has its
    // turn.
    std::atomic<int> frames = 0;
    world_.on_frame = [&](const TY_APS_FRAME_S& frame) {
        if (++frames > 1) answer(frame);  // it is switched off once more
    };
    subdev_event_publish(SUBDEV_EVT_REBIND, DEV);
    rori_z3_grp_restore(DEV);
    ASSERT_TRUE(hears(3));
    const TEXTS joins = {"0004:00 ep1 204E0100", "0004:00 ep1 07000100"};
    EXPECT_EQ(heard, (TEXTS{joins[0], joins[0], joins[1]})) << "others wait meanwhile";
    wait_behind([](auto work) { return group_scene_cmd_queue(work); });  // it uses `frames`

    heard.clear();
    // The note that a device still has to be put back is kept in storage. A new start finds it and
    // sends both joins, and it must be gone afterwards, or each start would repeat them.
    rori_z3_grp_note_owing(DEV);
    ASSERT_EQ(rori_z3_sce_init(), 0);  // after a power cut, in which the bind was forgotten
    ASSERT_TRUE(hears(2));
    EXPECT_EQ(heard, joins);
    wait_behind([](auto work) { return group_scene_cmd_queue(work); });
    std::string owing;
    EXPECT_EQ(wd_common_read("z3-grp-owing", owing), OPRT_NOT_FOUND) << owing;
}

TEST_F(Groups, BadIdsAndChildrenGetNoFrame) {
    const std::vector<Z3_PANEL_SCENE_S> buttons = {{1, "1", "1", ""}, {2, "1", "256", ""}};
    add(DEV, THREE_GANGS);
    add(CHILD, BRIDGE_CHILD);
    // Both are booked, so that a refusal comes from the bad id or the child and not from a missing
    // booking.
    book({1});
    book({1}, CHILD);
    EXPECT_EQ(gw_adapter_grp_add(DEV, "one"), -2);
    EXPECT_EQ(gw_adapter_grp_del(DEV, "65536"), -2);
    // The base itself fits in 16 bits, but the third gang would need 65534 + 2 = 65536.
    EXPECT_EQ(gw_adapter_grp_add_by_index(DEV, "65534"), -2);
    EXPECT_EQ(gw_adapter_sce_add(DEV, "1", "256"), -2);
    EXPECT_EQ(rori_z3_scene_del_all("FFFFFFFFFFFFFFFF", "1", ""), -2);
    // The first button is valid and still gets no frame: the whole list is checked before anything
    // is sent.
    EXPECT_EQ(gw_adapter_sce_panel_set(DEV, buttons), -2);
    EXPECT_EQ(gw_adapter_grp_del("", "1"), -2) << "it would go to all";
    EXPECT_EQ(gw_adapter_grp_add(CHILD, "1"), -4);
    EXPECT_EQ(gw_adapter_sce_add(CHILD, "1", "1"), -4);
    EXPECT_EQ(out(), TEXTS{});
}

TEST_F(Groups, OperationsTakeTurns) {
    add(DEV, THREE_GANGS);
    add(OTHER, THREE_GANGS);
    const auto often = [](const char* dev_id) {
        int failures = 0;
        for (int i = 0; i < 100; ++i) failures += gw_adapter_sce_del(dev_id, "1", "1") != 0;
        return failures;
    };
    // Both threads delete the same scene on different devices. If two operations overlapped, an
    // answer could meet the wrong wait and count as a failure. The short sleep gives the other
    // thread the chance to get in between.
    world_.on_frame = [this](const TY_APS_FRAME_S& frame) {
        std::this_thread::sleep_for(std::chrono::microseconds(100));  // room for the other one
        answer(frame);
    };
    std::future<int> other = std::async(std::launch::async, often, OTHER);
    EXPECT_EQ(often(DEV) + other.get(), 0);
}

using Scenes = Groups;

TEST_F(Scenes, AreStoredAsTheDeviceWantsThem) {
    const OBJ_DP_S standard = dp_make(101, PROP_ENUM, 2);
    const std::string store = "0005:04 ep1 E90303";
    // Group 1001, scene 3, a transition time of 0 and an empty name. The DPs of a module follow as
    // id, type, two bytes of length and the value, high byte first: DP 2 with -5 is 02 02 0004
    // FFFFFFFB.
    const std::string add_scene = "0005:00 ep1 E90303000000";
    const struct {
        const char* what;
        uint32_t uddd;
        DPS dps;
        std::vector<uint8_t> booked;  // by the encoder
        TEXTS out;
        // Sizes at the edge: 6 bytes of head, 4 of record and 119 of text make 129, one too many.
        // For a standard device the record of 4 + 257 = 261 bytes would read as 5 in its one-byte
        // length, so it is refused.
        int ret = 0;
    } cases[] = {
        {"module", MODULE, {on(1), number(2, -5)}, {}, {add_scene + "010100010102020004FFFFFFFB"}},
        {"the later value, and no struct",
         MODULE,
         {on(1), on(2), dp_make(3, PROP_STRUCT, 0), on(1, 0)},
         {},
         {add_scene + "02010001010101000100"}},
        {"standard",
         STD_RELIABLE,
         {standard},
         {2},
         {add_scene + "00EF056504000102", "0005:04 ep2 E90303"}},
        {"standard without copies", STD_RELIABLE, {on(1)}, {1}, {store}},
        {"private panel", 0x800 | UDDD_TY_PRO, {on(1)}, {1}, {store}},
        {"plain", 0x200, {on(1)}, {2, 1, 2}, {"0005:04 ep2 E90303", store}},
        {"nothing booked", 0x200, {on(1)}, {}, {}, -6},
        {"129 bytes", MODULE, {dp_make_text(5, std::string(119, 'a'))}, {}, {}, -2},
        {"a length that wraps",
         STD_RELIABLE,
         {dp_make_text(101, std::string(257, 'a'))},
         {},
         {},
         -2},
        {"lock", LOCK, {on(1)}, {}, {}, -4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        add(DEV, c.uddd);
        ASSERT_EQ(command(c.dps, DTT_SCT_SCENE), 0);
        // Repeated endpoints are stored once, in the order of their first mention: {2, 1, 2} gives
        // 2 and then 1.
        book(c.booked);
        // Drops the frames that the command itself has sent, so that just those of the scene are
        // compared.
        out();
        EXPECT_EQ(gw_adapter_sce_add(DEV, "1001", "3"), c.ret);
        EXPECT_EQ(out(), c.out);
    }

    add(DEV, MODULE);
    // Raw DPs come as commands of their own and are gathered with the others. In the scene the
    // objects stand first, then the raw ones with the newest in front.
    raw_command(8, {0xAA}, DTT_SCT_SCENE);
    raw_command(9, {0xBB}, DTT_SCT_SCENE);
    command({on(1)}, DTT_SCT_SCENE);
    EXPECT_EQ(gw_adapter_sce_add(DEV, "1001", "3"), 0);
    EXPECT_EQ(out().back(), add_scene + "010100010109000001BB08000001AA");
}

TEST_F(Scenes, RunBehindTheCommandsBeforeThemAndHoldUpNobody) {
    world_.on_frame = nullptr;
    std::promise<void> air;
    // The promise blocks the command queue. The call returns 0 at once and its frame leaves when
    // the queue moves on. In spite of the function's name, that frame is Scenes command 05, which
    // recalls scene 3 of group 5.
    sf_subdev_cmd_schedule([&] { air.get_future().wait(); });
    EXPECT_EQ(rori_z3_scene_del_all("FFFFFFFFFFFFFFFF", "5", "3"), 0);
    EXPECT_EQ(out(), TEXTS{});
    air.set_value();
    EXPECT_EQ(sf_subdev_cmd_flush(), 0);
    EXPECT_EQ(out(), TEXTS{"0005:05 all 050003"});
}

TEST_F(Scenes, AreMadeWithoutOpeningADoor) {
    add(DEV, LOCK);
    // A scene is prepared by sending its DPs as ordinary commands, which would act at once on a
    // lock. Here the command is accepted and nothing is sent.
    EXPECT_EQ(command({on(1)}, DTT_SCT_SCENE), 0);
    EXPECT_EQ(out(), TEXTS{});
}

TEST_F(Scenes, WhatWasNotSentIsNoScene) {
    add(DEV, STD_RELIABLE);
    world_.sends_fail = true;
    EXPECT_EQ(command({on(101)}, DTT_SCT_SCENE), -1);
    // The failed command has booked nothing, so there is no endpoint to join with.
    EXPECT_EQ(gw_adapter_grp_add(DEV, "1001"), -6);
}

TEST_F(Scenes, WaitForTheCommandsBeforeThem) {
    add(DEV, MODULE);
    std::promise<void> air;
    sf_subdev_cmd_schedule([&] { air.get_future().wait(); });
    // Ten values for DP 4 pile up behind the blocked command. The scene has to hold the last of
    // them, 10 or 0x0A, so storing may not begin before the queue is through.
    for (int value = 1; value <= 10; ++value) {
        const std::string json = std::string(R"({"ctype":3,"cid":")") + DEV + R"(","dps":{"4":)" +
                                 std::to_string(value) + "}}";
        send_gw_dev_cmd(DP_CMD_MQ, JSON_PTR(cJSON_Parse(json.c_str())));
    }
    std::future<int> stored = std::async(std::launch::async, gw_adapter_sce_add, DEV, "1001", "3");
    EXPECT_EQ(stored.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    air.set_value();
    EXPECT_EQ(stored.get(), 0);
    EXPECT_EQ(out().back(), "0005:00 ep1 E90303000000040200040000000A");
}

TEST_F(Scenes, BookingsEndAfter30SecondsButNotDuringAnOperation) {
    add(DEV, THREE_GANGS);
    book({1, 2, 3, 4, 5, 6, 7, 8, 9});
    clock_pass(29'999);
    // Nine endpoints were booked and eight are kept.
    EXPECT_EQ(__get_sce_dev_ep(DEV).value().endpoints.size(), 8U);
    clock_pass(1);
    EXPECT_EQ(gw_adapter_grp_add(DEV, "1001"), -6);

    book({1, 2});
    clock_pass(29'000);
    // 29 seconds have passed and the answer takes 3 more, so the booking would run out in the
    // middle of the operation. The operation keeps it, and afterwards a new term of 30 seconds
    // begins.
    world_.on_frame = [this](const TY_APS_FRAME_S& frame) {
        clock_pass(3000);
        answer(frame);
    };
    EXPECT_EQ(gw_adapter_grp_add(DEV, "1001"), 0);
    clock_pass(29'999);
    EXPECT_TRUE(__get_sce_dev_ep(DEV));
    clock_pass(1);
    book({3});
    EXPECT_THAT(__get_sce_dev_ep(DEV).value().endpoints, ElementsAre(3))
        << "the others were abandoned";
}

TEST_F(Scenes, AreStoredOnceMoreWhenASlowDeviceIsThere) {
    ASSERT_EQ(group_scene_serve_init(dir_.path()), 0);
    const auto tells = [](int32_t value) {
        const OBJ_DP_S dp = number(4, value);
        EXPECT_EQ(rori_z3_dev_report_obj_dp(DEV, {&dp, 1}, NONE_QUERY_TYPE), 0);
    };
    const struct {
        const char* what;
        // The target is 100. Reaching 99 counts as arrived and the scene is stored 1 second later;
        // standing at 50 takes 15 seconds, and silence 60. A newer command or leaving the group
        // calls the second store off.
        std::function<void()> then;
        int again_s;  // 90: never
    } cases[] = {
        {"it arrives, but for a little", [&] { tells(50), tells(99); }, 1},
        {"it is stopped on its way", [&] { tells(50); }, 15},
        {"it tells nothing", [] {}, 60},
        {"it is told something else", [&] { dp_reliable_supersede(DEV, DP_SET()), tells(100); },
         90},
        {"it leaves the scene", [&] { group_scene_del_store("1001", false, DEV), tells(100); }, 90},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        add(DEV, 0x200);
        tells(0);
        book({1});
        ASSERT_EQ(command({number(4, 100)}, DTT_SCT_SCENE), 0);
        clock_pass(500);
        out();
        EXPECT_EQ(gw_adapter_sce_add(DEV, "1001", "3"), 0);
        group_scene_query_list_reset(DEV, 4);
        // The scene must be on record as the device's own. The last row removes it from there to
        // call the second store off.
        ASSERT_EQ(scene_add_store("1001", "3", DEV), 0);
        const auto stores = [] { return std::ranges::count(out(), "0005:04 ep1 E90303"); };
        EXPECT_EQ(stores(), 1);

        clock_pass(100);
        c.then();
        int passed_s = 0;
        // The count goes up before the clock moves, so a store after the first second gives 1.
        // Where none comes, the loop ends with 90.
        while (stores() == 0 && ++passed_s < 90) {
            clock_pass(1000);
            wait_behind([](auto work) { return group_scene_cmd_queue(work); });
        }
        EXPECT_EQ(passed_s, c.again_s);
    }
}

TEST_F(Scenes, HoldWhereACurtainWasSentAndNotHowFarItHadCome) {
    ASSERT_EQ(group_scene_serve_init(dir_.path()), 0);
    const char* schema = R"([{"id":2,"mode":"rw","trigger":"direct",
                              "property":{"type":"value","min":0,"max":100,"scale":0,"step":1}}])";
    const std::string store = "0005:04 ep1 E90303", view = "0005:01 ep1 E90303",
                      add_scene = "0005:00 ep1 E90303";
    const struct {
        const char* what;
        // Cluster ids have the low byte first: 06000101 is On/Off with one byte 01, and 02010119
        // is the Window Covering with 0x19 = 25, where the curtain was when the scene was stored.
        // The repaired scene has 0x64 = 100 there and keeps the transition, the name and the other
        // set. In the last row the set claims 5 bytes that do not follow.
        std::string held;  // behind the ids: transition, name, sets
        TEXTS out;
        int stores_later;  // when a hand has stopped the curtain
    } cases[] = {
        {"half way",
         "0500 0141 06000101 02010119",
         {store, view, add_scene + "050001410600010102010164"},
         0},
        {"no position", "0000 00 06000101", {store, view}, 1},
        {"a set that is cut off", "0000 00 020105", {store, view}, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        add(DEV, 0x704 | UDDD_STD_DP, 0, schema);
        ASSERT_EQ(command({number(2, 100)}, DTT_SCT_SCENE), 0);
        const auto tells = [](int32_t value) {
            const OBJ_DP_S position = number(2, value);
            EXPECT_EQ(rori_z3_dev_report_obj_dp(DEV, {&position, 1}, NONE_QUERY_TYPE), 0);
        };
        tells(25);
        std::string held = c.held;
        // Plays a device that remembers its scene: an add replaces what lies behind the ids, and a
        // view returns it behind a status of 00.
        world_.on_frame = [&](const TY_APS_FRAME_S& frame) {
            if (frame.cmdId == SCENES_ADD) held = uni_hex_to_ascs(std::span(frame.data).subspan(3));
            if (frame.cmdId == SCENES_VIEW)
                device_says(DEV, SCENES, SCENES_VIEW, "00E90303" + held);
            else
                answer(frame);
        };
        out();
        EXPECT_EQ(gw_adapter_sce_add(DEV, "1001", "3"), 0);
        EXPECT_EQ(out(), c.out);

        group_scene_query_list_reset(DEV, 4);
        ASSERT_EQ(scene_add_store("1001", "3", DEV), 0);
        clock_pass(100);
        // The curtain is stopped at 40 and 20 seconds pass, more than the 15 after which a stopped
        // device is stored again. Once the scene holds the target, such a store would spoil it and
        // must not come; where the repair was impossible, it remains the way out.
        tells(40);
        for (int second = 0; second < 20; ++second) {
            clock_pass(1000);
            wait_behind([](auto work) { return group_scene_cmd_queue(work); });
        }
        EXPECT_EQ(std::ranges::count(out(), store), c.stores_later);
    }
}

TEST_F(Scenes, APanelLearnsItsButtons) {
    const std::vector<Z3_PANEL_SCENE_S> buttons = {{2, "1001", "3", "ab"}, {4, "5", "6", ""}};
    EXPECT_EQ(gw_adapter_sce_panel_set(DEV, buttons), -1);
    add(DEV, 0x803);
    // On this panel each button has its own endpoint. The kind 0x813 below takes them on endpoint
    // 1 with the button number at the end, and the refused first button ends the list.
    EXPECT_EQ(gw_adapter_sce_panel_set(DEV, buttons), 0);
    EXPECT_EQ(out(), (TEXTS{"0005:00 ep2 E903030000026162", "0005:00 ep4 050006000000"}));
    add(DEV, 0x813);
    status_ = "01";
    EXPECT_EQ(gw_adapter_sce_panel_set(DEV, buttons), 5);
    EXPECT_EQ(out(), TEXTS{"0005:00 ep1 E9030300000261620200"});
}

TEST_F(Groups, TheOtherCommandsHaveTheirBytes) {
    const uint16_t groups[] = {1, 0x0203};
    // The playing device has to go: the scene membership request carries two bytes, and answer()
    // takes three from a scene frame.
    world_.on_frame = nullptr;
    // Asking for membership sends the number of groups and then their ids; adding while
    // identifying uses the first group alone.
    __gw_adapter_grp_send(DEV, GROUPS_MEMBERSHIP, groups, {}, 1);
    __gw_adapter_grp_send("", GROUPS_ADD_IF_IDENTIFYING, groups, "a", 1);
    __gw_adapter_sce_send(DEV, SCENES_MEMBERSHIP, 1, 2, 0, {}, {}, 1);
    __gw_adapter_sce_send(DEV, SCENES_ENHANCED_ADD, 1, 2, 0x0304, {}, {}, 1);
    EXPECT_EQ(__gw_adapter_grp_send(DEV, GROUPS_ADD_IF_IDENTIFYING, groups, {}, 1), -1);
    EXPECT_EQ(__gw_adapter_grp_send(DEV, 6, groups, {}, 1), -4);
    EXPECT_EQ(__gw_adapter_sce_send(DEV, 7, 1, 2, 0, {}, {}, 1), -4);
    EXPECT_EQ(out(), (TEXTS{"0004:02 ep1 0201000302", "0004:05 all 01000161", "0005:06 ep1 0100",
                            "0005:40 ep1 010002040300"}));
}

TEST_F(Groups, TheSecondFamilyOfLightsJoinsAFurtherGroup) {
    const std::map<char, uint32_t> families = {
        {'A', 0x200B05}, {'B', 0x200B07}, {'Z', ZLL_LAMP}, {'-', 0x200B0B}};
    const struct {
        std::string order;
        // One digit per light, the index of its group. The first family to come takes the base and
        // the second the next index, whichever letter it is: BAB gives 010. Light Link lamps have
        // 9, and a light without a family joins the base.
        std::string last_index;  // that each of them joins
        TEXTS flags;
    } cases[] = {
        {"ABAB", "0101", {"LGT_TYA", "LGT_TYA-LGT_TYB"}},
        {"BAB", "010", {"LGT_TYB", "LGT_TYB-LGT_TYA"}},
        {"ZB-AZ", "90019", {"LGT_LL", "LGT_TYB", "LGT_TYB-LGT_TYA"}},
    };
    ASSERT_EQ(rori_z3_sce_init(), 0);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.order);
        world_.group_flags.clear();
        std::string joined;
        for (const char family : c.order) {
            add(DEV, families.at(family));
            ASSERT_EQ(gw_adapter_grp_add_by_index(DEV, "20000"), 0);
            // Tells that the light is now a member. The family is noted here, and the index of the
            // next light depends on the families noted so far.
            world_.on_group_member("20000", DEV);
            // A light may join more than one group, so it is the last frame that shows the index.
            joined += std::to_string(world_.last_frame.groupId - 20000);
        }
        EXPECT_EQ(joined, c.last_index);
        EXPECT_EQ(world_.group_flags[20000], c.flags);
    }
}

}  // namespace
