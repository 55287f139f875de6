/*
 * Checks how devices are found to be silent and how changes of their state are told. The sweep has
 * no thread here: sweep_for calls HbSweep::step, answers for the devices and lets the clock pass
 * for as long as the step wants. Whatever goes out, to callbacks, the cloud or phones, ends up as
 * notes, and take_notes hands them over, so each check sees only what came since the last one.
 * Most tests call start_heartbeat before they change any state.
 */
#include "components/subdev/subdev_world.h"
#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "storage/gw_kv_db.h"
#include "storage/rcd_db.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/heartbeat/hb_state.h"
#include "subdev/heartbeat/hb_sweep.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr char QUERY[] = "subdev_online_stat_query";

// As after the first 30 s.
void start_heartbeat(uint32_t min_interval_ms = 1000) {
    const auto tell = [](std::string_view id, bool online) {
        note((online ? "came " : "went ") + std::string(id));
    };
    ASSERT_EQ(rori_iot_subdev_hb_init([](std::string_view) {}, min_interval_ms), 0);
    ASSERT_EQ(rori_iot_reg_online_notify_cb(1, tell), 0);
    // The flag belongs to the shared heartbeat state, so it is set under that state's lock.
    const std::lock_guard lock(hb_state().mtx);
    hb_state().started = true;
}

void add_watched(const std::string& id, bool low_power = false) {
    add_device(id);
    ASSERT_EQ(rori_iot_set_dev_hb_cfg(id, 120, 0, low_power), 0);
}

// Plays the thread; the seconds, from now, at which `silent` was asked. All others answer.
std::vector<int64_t> sweep_for(HbSweep& sweep, int64_t ms, const std::string& silent = "") {
    std::vector<int64_t> asked_s;
    for (const int64_t begin_ms = plat_now_ms(); plat_now_ms() < begin_ms + ms;) {
        const HB_STEP_S step = sweep.step(plat_now_ms());
        // A step with nobody to ask gives an empty id. Without the second condition it would count
        // as a question whenever no silent device is named.
        if (step.ask == silent && !silent.empty())
            asked_s.push_back((plat_now_ms() - begin_ms) / 1000);
        else if (!step.ask.empty())
            (void)rori_iot_fresh_dev_hb(step.ask);
        pass(step.wait_ms, 2500);
    }
    return asked_s;
}

bool is_online(const std::string& id) {
    bool online = false;
    EXPECT_EQ(gw_subdev_is_online(id, online), 0);
    return online;
}

std::string stored_offline() {
    // Stays in place when no list is stored, which tells that case from a stored text.
    std::string text = "none";
    (void)gw_kv_db_common_read("lp_off_dev", text);
    return text;
}

}  // namespace

TEST_F(Subdev, ThePaceGoesByTheDevicesThatAreAsked) {
    add_device("unwatched");
    // Before the heartbeat is started even a good setting is refused; afterwards the period is
    // checked, and 59 s is too short.
    EXPECT_EQ(rori_iot_set_dev_hb_cfg("unwatched", 60, 0, false), OPRT_COM_ERROR);
    start_heartbeat(1500);
    EXPECT_EQ(rori_iot_set_dev_hb_cfg("unwatched", 59, 0, false), OPRT_INVALID_PARM);
    add_watched("battery", true);
    // Neither a low-power device nor one without a heartbeat setting is ever asked.
    EXPECT_EQ(HbSweep().step(plat_now_ms() + 1).ask, "");

    int count = 0;
    // Only the asked devices count for the pace, not "battery" or "unwatched". With ten of them
    // the wait is down to 1500 ms, the minimum given to start_heartbeat above.
    for (const auto& [devices, pace_ms] : {std::pair(1, 5000), {3, 2500}, {10, 1500}}) {
        while (count < devices) add_watched("d" + std::to_string(++count));
        const HB_STEP_S step = HbSweep().step(plat_now_ms() + 1);
        // A sweep begins with the device that was added last.
        EXPECT_EQ(step.ask, "d" + std::to_string(count));
        EXPECT_EQ(step.wait_ms, pace_ms);
    }
    HbSweep sweep;
    ASSERT_EQ(sweep.step(plat_now_ms() + 1).ask, "d10");
    pass(100);
    // d9 is next in turn but has just been heard, so its step asks nobody.
    ASSERT_EQ(rori_iot_fresh_dev_hb("d9"), 0);
    EXPECT_EQ(sweep.step(plat_now_ms()).ask, "") << "heard during this sweep";
    // A pause doesn't use up a turn: d8 is still the next one afterwards.
    ASSERT_EQ(rori_iot_subdev_set_hb_stat(true), 0);
    EXPECT_EQ(sweep.step(plat_now_ms()).ask, "");
    ASSERT_EQ(rori_iot_subdev_set_hb_stat(false), 0);
    EXPECT_EQ(sweep.step(plat_now_ms()).ask, "d8");
}

TEST_F(Subdev, ASilentDeviceGoesOfflineAndIsAskedEverMoreRarely) {
    start_heartbeat();
    add_watched("d1");
    HbSweep sweep;
    sweep_for(sweep, 60'000);
    // Two questions without an answer are not enough, so nothing has been told yet. Five more
    // seconds of silence are.
    EXPECT_THAT(sweep_for(sweep, 10'000, "d1"), ElementsAre(0, 5));
    EXPECT_THAT(take_notes(), IsEmpty());
    sweep_for(sweep, 5000, "d1");
    EXPECT_THAT(take_notes(), ElementsAre("went d1", R"(mq 25 {"online":[],"offline":["d1"]})"));

    const auto asked_s = sweep_for(sweep, 3400'000, "d1");
    ASSERT_EQ(asked_s.size(), 10U);
    // The least and the most seconds between two questions; a question can come late because it
    // waits for a sweep. The upper limits add up to 3305 s, so ten questions fit into the 3400 s.
    // The lower ones add up to 2475 s, and another pause of 1800 s would end at 4275 s, so there
    // is no eleventh.
    const std::pair<int, int> pauses[] = {{5, 5},     {5, 5},     {5, 85},    {60, 95},    {60, 95},
                                          {180, 215}, {180, 215}, {180, 215}, {1800, 2375}};
    for (size_t i = 0; i < std::size(pauses); ++i) {
        EXPECT_GE(asked_s[i + 1] - asked_s[i], pauses[i].first) << i;
        EXPECT_LE(asked_s[i + 1] - asked_s[i], pauses[i].second) << i;
    }

    EXPECT_EQ(rori_iot_dev_online_stat_update("d1", 2, false), OPRT_INVALID_PARM);
    EXPECT_EQ(rori_iot_dev_online_stat_update("d1", 1, false), 0);
    pass(5000);
    EXPECT_THAT(take_notes(), ElementsAre("came d1", R"(mq 25 {"online":["d1"],"offline":[]})"))
        << "its old questions don't count against it";
}

TEST(SubdevHeartbeat, ALowPowerDeviceStaysOfflineOverARestart) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        start_heartbeat();
        for (const char* id : {"quiet", "speaks"}) add_watched(id, true);
        HbSweep sweep;
        // Just short of the 120 s that add_watched sets, so both are still online.
        sweep_for(sweep, 115'000);
        EXPECT_TRUE(is_online("quiet"));
        EXPECT_EQ(rori_iot_fresh_dev_hb("speaks"), 0);
        // Makes about 155 s of silence for "quiet" but only 40 s for "speaks".
        sweep_for(sweep, 40'000);
        EXPECT_THAT(take_notes("went"), ElementsAre("went quiet"));
        // Six characters: the five letters and the zero that ends each stored id.
        EXPECT_EQ(stored_offline(), std::string("quiet", 6));
        EXPECT_EQ(rcd_db_save_all(), 0);
    });
    one_life([&] {
        boot(dir.path());
        // start_heartbeat would set the started flag itself; here hb_first_states has to bring up
        // the first states.
        ASSERT_EQ(rori_iot_subdev_hb_init([](std::string_view) {}, 1000), 0);
        hb_first_states();
        pass(2000);
        EXPECT_THAT(take_notes(),
                    ElementsAre(R"(mq 25 {"online":["speaks"],"offline":["quiet"]})"));
        EXPECT_TRUE(is_online("quiet")) << "all read so at first";

        // With the device its entry in the stored list must go as well, if only after a while.
        EXPECT_EQ(gw_subdev_unbind("quiet"), 0);
        pass(20'000, 5000);
        EXPECT_EQ(stored_offline(), "none");
    });
}

TEST_F(Subdev, SixteenDevicesTakeTwoReportsThoughOneChatters) {
    start_heartbeat();
    // This device is still being bound. It isn't among the bound ones, and its signs of life must
    // not show up in a report.
    ASSERT_EQ(ask_bind("joining"), 0);
    for (int i = 0; i < 16; ++i) add_device("d" + std::to_string(i));
    for (const std::string& id : ids_of(SUBDEV_BOUND))
        (void)gw_subdev_online_stat_update(id, false, false);
    // For 2 s d0 is said to be online every 100 ms, then for 2 s offline. That must neither hold
    // back the others nor cause a report each time.
    for (int i = 0; i < 40; ++i) {
        pass(100);
        (void)rori_iot_fresh_dev_hb("joining");
        (void)gw_subdev_online_stat_update("d0", false, i < 20);
    }
    const TEXTS reports = take_notes("mq");
    ASSERT_EQ(reports.size(), 2U);
    // No other word of the report contains a d, so this counts the ids.
    EXPECT_EQ(std::ranges::count(reports[0], 'd'), 15);
    EXPECT_EQ(reports[1], R"(mq 25 {"online":[],"offline":["d0"]})");
}

TEST_F(Subdev, ChangesAreToldHereWhileTheCloudIsAway) {
    start_heartbeat();
    for (const char* id : {"d1", "d2"}) add_device(id);
    (void)ty_subscribe_event(SUBDEV_EVT_ONLINE, "test", [](void* data) {
        // The comma drops what note returns and gives the 0 that the event bus expects from a
        // handler.
        return note("event " + json_text(hb_lists_json(*static_cast<SUBDEV_ONLINE_S*>(data)))), 0;
    });
    MQC_DONE_CB in_flight;
    // Keeps the callback without calling it, so the report is neither delivered nor failed for
    // now.
    world.broker = [&](MQC_DONE_CB done) { in_flight = done; };
    (void)gw_subdev_online_stat_update("d1", false, false);
    pass(2000);
    // The event, the callback's "went d1" and the report to the cloud.
    EXPECT_EQ(take_notes().size(), 3U);

    (void)gw_subdev_online_stat_update("d2", false, false);
    pass(3000);
    // While one report is under way no second one is sent, but listeners in the gateway hear of d2
    // at once.
    EXPECT_THAT(take_notes(), ElementsAre(R"(event {"online":[],"offline":["d2"]})", "went d2"));

    world.net = NET_OFFLINE;
    // The report on d1 has failed, so its news has to be kept for later.
    in_flight(OPRT_COM_ERROR);
    (void)rori_iot_fresh_dev_hb("d2");
    pass(30'000, 1000);
    EXPECT_THAT(take_notes(), ElementsAre(HasSubstr("event"), "came d2"));

    world.broker = nullptr;
    world.net = NET_CLOUD;
    pass(20'000, 1000);
    // One report makes up for all that was missed: d1 from the failed one, and d2 with its latest
    // state only.
    EXPECT_THAT(take_notes(), ElementsAre(R"(mq 25 {"online":["d2"],"offline":["d1"]})"));

    bool refuses = true;
    world.broker = [&](const MQC_DONE_CB& done) {
        // exchange gives true the first time and false from then on, so just the first report is
        // refused and the same one must follow again.
        done(std::exchange(refuses, false) ? OPRT_COM_ERROR : 0);
    };
    (void)rori_iot_fresh_dev_hb("d1");
    pass(20'000, 1000);
    constexpr char REPORT[] = R"(mq 25 {"online":["d1"],"offline":[]})";
    EXPECT_THAT(take_notes("mq"), ElementsAre(REPORT, REPORT));
}

TEST_F(Subdev, PhonesLearnWhoIsOnline) {
    start_heartbeat();
    for (int i = 0; i < 17; ++i) add_device("d" + std::to_string(i));
    ASSERT_EQ(subdev_hb_ol_set_online("d0", false), 0);
    const auto report = [](const std::string& lists) {
        return R"(lan {"reqType":"subdev_online_stat_report","data":)" + lists + '}';
    };
    EXPECT_EQ(deliver_lan_request(QUERY, ""), OPRT_BAD_JSON);
    // One entry of the wrong type spoils the whole query, while an unknown id in the next one is
    // just left out.
    EXPECT_EQ(deliver_lan_request(QUERY, R"({"cids":["d1",2]})"), OPRT_BAD_JSON);
    EXPECT_EQ(deliver_lan_request(QUERY, R"({"cids":["d1","nobody","d0"]})"), 0);
    EXPECT_THAT(take_notes(), ElementsAre(report(R"({"online":["d1"],"offline":["d0"]})")));

    // An empty list asks for all devices. The 17 don't fit into one report: the first starts from
    // d16, and d1 and d0 are left for the second.
    EXPECT_EQ(deliver_lan_request(QUERY, R"({"cids":[]})"), 0);
    pass(2000, 250);
    EXPECT_THAT(take_notes(),
                ElementsAre(HasSubstr("d16"), report(R"({"online":["d1"],"offline":["d0"]})")));
    pass(50'000, 1000);
    EXPECT_THAT(take_notes(), IsEmpty()) << "with the cloud they hear of changes from there";
    // Without the cloud the phones must be told from here, again in two reports for 17 devices.
    world.net = NET_LINK_UP;
    pass(60'000, 1000);
    EXPECT_EQ(take_notes().size(), 2U);
}

TEST_F(Subdev, TheCloudForcesDevicesOnlineOrOffline) {
    ASSERT_EQ(rori_gw_subdev_hb_cfg_start([](std::string_view) {}, {}, 3000, 2, 28800), 0);
    start_heartbeat();
    add_device("zigbee");
    add_device("bt", "s1", [](DEV_IF_S& dev) { dev.tp = DEV_TYPE_BT; });
    const auto force = [](const std::string& data) {
        // The time after the request lets the collected changes go out as a report.
        EXPECT_EQ(deliver_request(R"({"reqType":"subdev_on_off","data":)" + data + '}'), 0);
        pass(5000, 500);
        return take_notes("mq");
    };
    // "all" brings only bt into the report. The offline list beside it has no effect; zigbee goes
    // offline with the next request.
    EXPECT_THAT(force(R"({"online":["all"],"offline":["zigbee"]})"),
                ElementsAre(R"(mq 25 {"online":["bt"],"offline":[]})"));
    // A list that is plain text is ignored, and so are a number and an unknown id within a list.
    // What remains still counts.
    EXPECT_THAT(force(R"({"online":"bt","offline":[1,"nobody","zigbee"]})"),
                ElementsAre(R"(mq 25 {"online":[],"offline":["zigbee"]})"));
    EXPECT_THAT(force("7"), IsEmpty());
    // The number fits no integer type, yet the request must get through without an error.
    EXPECT_EQ(deliver_request(R"({"reqType":"subdevHbQueryParm","data":{"hb_debug_log":1e99}})"),
              0);
}
