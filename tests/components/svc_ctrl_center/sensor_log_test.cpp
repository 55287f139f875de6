// The sensor log over the real mirror, with the test as the cloud.
#include "svc_ctrl_center/api/sensor_log.h"

#include <gmock/gmock.h>

#include "components/svc_ctrl_center/small_mirror.h"
#include "eventually.h"
#include "one_life.h"
#include "runtime/event_bus.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/cloud_api.h"
#include "test_cloud.h"

namespace {

using testing::ElementsAre;

constexpr char CODE[] = "doorcontact_state";
constexpr char RULES_API[] = "rori.device.screen.device.type.config";
constexpr char HISTORY_API[] = "rori.device.screen.dp.history.list.batch";

// The pool has them while a sync runs, else the test.
std::string rule =
    R"([{"deviceType":2,"categoryList":["dj"]},{"deviceType":1,"categoryList":["mcs",7]}])";
std::function<std::string()> history = [] { return "[]"; };
std::atomic<int> rebuilds = 0;

ANSWER_S answer(const std::string& result) {
    return {result, result.empty() ? OPRT_API_REFUSED : OPRT_OK};
}

void start(const std::string& dir) {
    mirror_start(dir);
    test_cloud().answers = {{RULES_API, [](auto) { return answer(rule); }},
                            {HISTORY_API, [](auto) { return answer(history()); }}};
    ASSERT_EQ(rori_cc_sensor_init(), 0);
    ty_subscribe_event(TY_EVENT_SENSOR_HISTORY_LOG, "test", [](void*) { return ++rebuilds, 0; });
    mirror_product("door", "mcs", {{1, CODE, "Boolean", "ro"}, {2, "battery", "Integer", "ro"}});
    mirror_device("door1", "door");
}

void run_sync() {
    const int before = rebuilds;
    take_requests(HISTORY_API);
    for (TY_CTRL_SYNC_E stage : {TY_CTRL_SYNC_START, TY_CTRL_SYNC_FINISH})
        rori_ctrl_publish(TY_EVENT_CC_SYNC, &stage);
    ASSERT_TRUE(eventually([&] { return rebuilds > before; }));
}

struct REPORT_S {
    bool open;
    uint32_t time;
    uint8_t action = 0;
};

void report(const REPORT_S& r) {
    const TY_CTRL_DP_EVENT_S event = {"door1", {{CODE, PROP_BOOL, r.open}}, r.time, r.action};
    rori_ctrl_publish(TY_EVENT_CC_DP, &event);
}

std::string record(const char* value, int64_t ms, const char* id = "door1") {
    return R"({"devId":")" + std::string(id) + R"(","dpid":1,"timeStamp":)" + std::to_string(ms) +
           R"(,"value":")" + value + "\"}";
}

void answer_with(const std::vector<std::string>& records) {
    history = [records] { return R"([7,{"dps":[)" + uni_join(records, ',') + "]}]"; };
}

// Such as "open@20 shut@10".
std::string log_of(const char* id = "door1") {
    std::vector<RORI_CTRL_DP_LOG_S> log;
    if (const int ret = rori_ctrl_get_dp_log(id, CODE, log)) return std::to_string(ret);
    std::vector<std::string> texts;
    for (const RORI_CTRL_DP_LOG_S& one : log)
        texts.push_back((std::get<bool>(one.value) ? "open@" : "shut@") +
                        std::to_string(one.timestamp));
    return uni_join(texts, ' ');
}

class SensorLog : public testing::Test {
protected:
    void SetUp() override { start(dir_.path()); }
    TempDir dir_;
};

TEST_F(SensorLog, KeepsTheTwoNewestReports) {
    report({true, 5});
    run_sync();
    EXPECT_EQ(log_of(), "-6");
    const struct {
        const char* what;
        REPORT_S report;
        const char* log;
    } steps[] = {
        {"the first", {true, 10}, "open@10"},
        {"by the other road", {true, 10}, "open@10"},
        {"a query's answer", {true, 11, 1}, "open@10"},
        {"in the same second", {false, 10}, "shut@10 open@10"},
        {"and a third", {true, 10}, "open@10 shut@10"},
        {"older than both", {false, 9}, "open@10 shut@10"},
        {"newer", {false, 30}, "shut@30 open@10"},
        {"late", {true, 20}, "shut@30 open@20"},
    };
    for (const auto& step : steps) {
        report(step.report);
        EXPECT_EQ(log_of(), step.log) << step.what;
    }
    uni_time_init();
    uni_time_set(1700000000, true);
    report({true, 0});
    EXPECT_THAT(log_of(), testing::MatchesRegex("open@1700000... shut@30"));
}

TEST_F(SensorLog, KnowsTheCloudsCopyOfAFiring) {
    run_sync();
    uni_time_init();
    uni_time_set(1700000030, true);
    report({true, 1700000010});
    report({false, 0});
    report({false, 1700000029});
    EXPECT_EQ(log_of(), "shut@1700000029 open@1700000010");
    report({false, 1700000031});
    EXPECT_EQ(log_of(), "shut@1700000031 shut@1700000029") << "its copy has come before";

    // The copies of two firings come when both are over.
    uni_time_set(1700000100, true);
    report({true, 0});
    report({false, 0});
    report({true, 1700000098});
    report({false, 1700000099});
    EXPECT_EQ(log_of(), "shut@1700000099 open@1700000098");

    history = [] {
        report({true, 0});
        return R"([{"dps":[)" + record("true", 1700000099000) + "," +
               record("false", 1700000099000) + "]}]";
    };
    run_sync();
    EXPECT_EQ(log_of(), "open@1700000099 shut@1700000099");
}

TEST_F(SensorLog, TakesTheCloudsHistoryButKeepsWhatCameMeanwhile) {
    answer_with({record("true", 1700000000923), R"({"dpid":2,"timeStamp":1,"value":"true"})",
                 R"({"dpid":1,"timeStamp":"9","value":"true"})", record("true", 1LL << 50),
                 R"({"dpid":1,"timeStamp":1800000000000,"value":true})",
                 record("false", 1700000000123)});
    run_sync();
    EXPECT_THAT(take_requests(HISTORY_API),
                ElementsAre(R"({"queryDpHistoryParam":"[{\"devId\":\"door1\",\"dpId\":\"1\",)"
                            R"(\"limit\": 2, \"sortType\": \"DESC\"}]"})"));
    EXPECT_EQ(log_of(), "open@1700000000 shut@1700000000");

    history = [] { return ""; };
    run_sync();
    EXPECT_EQ(take_requests(HISTORY_API).size(), 2u);
    EXPECT_EQ(log_of(), "open@1700000000 shut@1700000000");

    report({true, 1700000050});
    history = [] {
        report({false, 30});
        report({false, 1700000060});
        return R"([{"dps":[)" + record("true", 20000) + "," + record("false", 10000) + "]}]";
    };
    run_sync();
    EXPECT_EQ(log_of(), "shut@1700000060 open@20");
}

TEST_F(SensorLog, AsksInBatchesAndFollowsTheHomesDevices) {
    mirror_lamp_product();
    mirror_device("lamp1", "lamp");
    for (int i = 2; i <= 120; ++i) mirror_device("door" + std::to_string(i), "door");
    answer_with({record("true", 10000)});
    run_sync();
    std::vector<long> sizes;
    for (const std::string& body : take_requests(HISTORY_API))
        sizes.push_back(std::ranges::count(body, '{') - 1);
    EXPECT_THAT(sizes, ElementsAre(50, 50, 20));

    ASSERT_EQ(ctrl_dev_erase("door1"), 0);
    run_sync();
    EXPECT_EQ(log_of(), "-6");

    std::promise<void> published;
    history = [&] {
        published.get_future().wait();  // the publisher doesn't wait for the cloud
        return R"([{"dps":[)" + record("false", 20000, "new") + "]}]";
    };
    mirror_device("new", "door");
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_ADD, "new");
    published.set_value();
    EXPECT_TRUE(eventually([] { return log_of("new") == "shut@20"; }));
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_DEL, "new");
    EXPECT_EQ(log_of("new"), "-6");
}

TEST(SensorCategories, OutlastBadAnswersAndARestartButNoReset) {
    const TempDir dir;
    const auto live = [&](bool is_known, const std::function<void()>& work) {
        one_life([&] {
            start(dir.path());
            EXPECT_EQ(rori_cc_sensor_category_check("mcs"), is_known);
            work();
            EXPECT_EQ(rori_cc_sensor_category_check("dj"), 0);
            EXPECT_EQ(rcd_db_save_all(), 0);
        });
    };
    live(false, [] {
        run_sync();
        for (const char* bad : {"", "{}", R"([{"deviceType":1,"categoryList":"dj"}])"}) {
            rule = bad;
            run_sync();
            EXPECT_EQ(rori_cc_sensor_category_check("mcs"), 1);
        }
    });
    live(true, [] {
        run_sync();
        report({true, 10});
        reset_tell(GW_RESET_DATA_FACTORY);
        EXPECT_EQ(log_of(), "-6");
    });
    live(false, [] {});
}

}  // namespace
