#include "smart_frame/dp_report.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "components/smart_frame/engine_world.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/sw_timer.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "smart_frame/dp_rate.h"
#include "smart_frame/dp_reliable.h"
#include "smart_frame/dp_renew.h"
#include "smart_frame/dp_sync.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr char SCHEMA[] = R"([
    {"id":1,"mode":"rw","property":{"type":"bool"}},
    {"id":2,"mode":"rw","property":{"type":"value","min":0,"max":1000}},
    {"id":3,"mode":"rw","property":{"type":"string","maxlen":20}},
    {"id":4,"mode":"rw","property":{"type":"enum","range":["low","\"high\""]}},
    {"id":5,"mode":"rw","property":{"type":"bitmap","maxlen":32}},
    {"id":6,"mode":"ro","trigger":"direct","property":{"type":"value","min":0,"max":9}},
    {"id":7,"mode":"wr","property":{"type":"bool"}},
    {"id":101,"mode":"rw","type":"raw"}])";

OBJ_DP_S on(bool value) {
    return {.dpid = 1, .type = PROP_BOOL, .value = {.dp_bool = value}};
}
OBJ_DP_S number(uint8_t dpid, int value, uint32_t time = 0) {
    return {.dpid = dpid, .type = PROP_VALUE, .value = {.dp_value = value}, .time_stamp = time};
}

int report(const std::vector<OBJ_DP_S>& dps, std::string_view id = LAMP) {
    return dev_report_dp_json_async(id, dps);
}

std::vector<std::string> sent() {
    return world_take(&WORLD_S::published);
}

class DpReport : public ::testing::Test {
protected:
    void SetUp() override {
        world_start(SCHEMA);
        lamp_ = world_add(LAMP, SCHEMA);
    }
    int stat(uint8_t dpid) { return lamp_->find(dpid)->pv_stat; }

    std::shared_ptr<DEV_CNTL_S> lamp_;
};

TEST_F(DpReport, WritesTheseMessages) {
    world().phones = 1;
    const std::vector<OBJ_DP_S> all = {
        on(true),
        number(2, 300),
        {.dpid = 3, .type = PROP_STR, .value = {.dp_str = "He said \"hi\""}},
        {.dpid = 4, .type = PROP_ENUM, .value = {.dp_enum = 1}},
        {.dpid = 5, .type = PROP_BITMAP, .value = {.dp_bitmap = 2147483649}}};
    EXPECT_EQ(report(all), 0);
    EXPECT_EQ(report({on(true)}, "GW01"), 0);
    EXPECT_EQ(dev_report_dp_query_async(LAMP, {all.data(), 1}), 0);
    EXPECT_EQ(dev_report_dp_sync_async("", {all.data(), 2}), 0);
    const std::vector<std::string> messages = {
        R"({"dps":{"1":true,"2":300,"3":"He said \"hi\"","4":"\"high\"","5":-2147483647})"
        R"(,"cid":"a4c1380000000001"})",
        R"({"dps":{"1":true}})", R"({"dps":{"1":true},"cid":"a4c1380000000001","type":"query"})",
        R"({"dps":{"2":300},"type":"sync"})"};
    EXPECT_EQ(sent(), messages);
    EXPECT_EQ(world_take(&WORLD_S::on_lan), messages);
    EXPECT_EQ(sf_pack_local_obj_data(*lamp_),
              R"({"dps":{"1":true,"2":300,"3":"He said \"hi\"","4":"\"high\"","5":2147483649})"
              R"(,"cid":"a4c1380000000001"})");
}

TEST_F(DpReport, GivesOnlyTheCloudTheTimes) {
    world().phones = 1;
    world().on_publish = [](std::string_view, auto done) { std::thread(done, 0).detach(); };
    const std::vector<OBJ_DP_S> dps = {number(2, 120, 1700000000), on(true)};
    EXPECT_EQ(dev_report_dp_stat_sync_extend(LAMP, dps, 5, true), 0);
    EXPECT_THAT(
        sent(),
        ElementsAre(R"({"dps":{"2":120,"1":true},"cid":"a4c1380000000001","t":{"2":1700000000}})"));
    EXPECT_THAT(world_take(&WORLD_S::on_lan),
                ElementsAre(R"({"dps":{"2":120,"1":true},"cid":"a4c1380000000001"})"));
    const uint8_t raw[] = {1, 2, 3, 4, 5};
    EXPECT_EQ(dev_report_dp_raw_sync("", 101, raw, 5, true), 0);
    EXPECT_THAT(sent(), ElementsAre(R"({"dps":{"101":"AQIDBAU="}})"));
    EXPECT_EQ(stat(2), PV_CONFIRMED);
}

TEST_F(DpReport, SendsRawAndWaitingOnesEachTime) {
    world().on_publish = [](std::string_view, auto done) { std::thread(done, 0).detach(); };
    const OBJ_DP_S value = number(2, 7);
    SF_DP_REPT_S raw, waiting;
    raw.type = T_RAW_REPT;
    raw.raw_dpid = 101;
    raw.raw_data = "x";
    waiting.type = T_OBJ_SYNC_REPT;
    waiting.dps = &value;
    waiting.cnt = 1;
    for (const auto& what : {raw, raw, waiting, waiting}) {
        EXPECT_EQ(ty_dp_report(what), 0);
        EXPECT_THAT(sent(), SizeIs(1));
    }
}

TEST_F(DpReport, SendsWhatIsNews) {
    struct CASE_S {
        const char* what;
        DP_PV_STAT_E before;  // with the value 5
        uint8_t dpid;
        int value;
        bool force;
        bool held;
        int cloud, phones, bluetooth;
        bool sent;
        int result;
        DP_PV_STAT_E after;
    };
    const CASE_S cases[] = {
        {"first value", PV_NONE, 2, 5, false, false, 1, 0, 0, true, 0, PV_SENT},
        {"not sent yet", PV_LOCAL, 2, 5, false, false, 1, 0, 0, true, 0, PV_SENT},
        {"on its way", PV_SENT, 2, 5, false, false, 1, 0, 0, false, 0, PV_SENT},
        {"confirmed", PV_CONFIRMED, 2, 5, false, false, 1, 0, 0, false, 0, PV_CONFIRMED},
        {"new value", PV_CONFIRMED, 2, 6, false, false, 1, 0, 0, true, 0, PV_SENT},
        {"forced", PV_CONFIRMED, 2, 5, true, false, 1, 0, 0, true, 0, PV_SENT},
        {"always reported", PV_CONFIRMED, 6, 5, false, false, 1, 0, 0, true, 0, PV_SENT},
        {"out of range", PV_CONFIRMED, 2, 1001, false, false, 1, 0, 0, false, 0, PV_CONFIRMED},
        {"held back", PV_CONFIRMED, 2, 6, false, true, 1, 0, 0, false, 0, PV_LOCAL},
        {"nothing to hold", PV_CONFIRMED, 2, 5, true, true, 1, 0, 0, false, 0, PV_CONFIRMED},
        {"phones only", PV_CONFIRMED, 2, 6, false, false, 0, 1, 0, false, -5890, PV_LOCAL},
        {"bluetooth only", PV_CONFIRMED, 2, 6, false, false, 0, 0, 1, false, 0, PV_LOCAL},
        {"nobody there", PV_CONFIRMED, 2, 6, false, false, 0, 0, 0, false, -3589, PV_LOCAL},
    };
    for (const CASE_S& c : cases) {
        SCOPED_TRACE(c.what);
        DP_CNTL_S& dp = *lamp_->find(c.dpid);
        dp.prop.prop_value.value = 5;
        dp.pv_stat = c.before;
        dp.short_rule = {.period = 60,
                         .limit = c.held ? 0u : 200u,
                         .count = 0,
                         .first_time = uni_time_get_posix()};
        world().cloud_up = c.cloud;
        world().phones = c.phones;
        world().bluetooth = c.bluetooth;
        const OBJ_DP_S value = number(c.dpid, c.value);
        EXPECT_EQ(c.force ? dev_report_dp_query_async(LAMP, {&value, 1}) : report({value}),
                  c.result);
        EXPECT_THAT(sent(), SizeIs(c.sent));
        EXPECT_EQ(stat(c.dpid), c.after);
        EXPECT_EQ(dp.prop.prop_value.value, c.value > 1000 ? 5 : c.value);
    }
}

TEST_F(DpReport, RefusesAsAWholeOrLeavesOut) {
    const OBJ_DP_S bad_type = {.dpid = 2, .type = PROP_BOOL};
    const OBJ_DP_S bad_name = {.dpid = 4, .type = PROP_ENUM, .value = {.dp_enum = 2}};
    const OBJ_DP_S write_only = {.dpid = 7, .type = PROP_BOOL};
    const struct {
        const char* what;
        std::vector<OBJ_DP_S> dps;
        int ret;
        int stat;  // of DP 1
    } cases[] = {
        {"none", {}, -2, PV_NONE},
        {"too many", std::vector<OBJ_DP_S>(257, on(true)), -2, PV_NONE},
        {"another type", {on(true), bad_type}, -3586, PV_NONE},
        {"no such name", {on(true), bad_name}, -3588, PV_NONE},
        {"unknown and write-only ones", {on(true), number(99, 1), write_only}, 0, PV_SENT},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(report(c.dps), c.ret);
        EXPECT_EQ(stat(1), c.stat);
    }
    EXPECT_THAT(sent(), ElementsAre(R"({"dps":{"1":true},"cid":"a4c1380000000001"})"));
    EXPECT_EQ(report({on(true)}, "nobody"), -6);
    world().bound = false;
    EXPECT_EQ(report({on(false)}), -3587);
    EXPECT_EQ(stat(1), PV_LOCAL);
    gw_cntl_update([](GW_CNTL_S& gw) {
        gw.gw_wsm.stat = GW_STAT_UNACTIVE;
        return 0;
    });
    EXPECT_EQ(report({number(2, 1)}), -1);
    EXPECT_EQ(stat(2), PV_NONE);
}

TEST_F(DpReport, KeepsValuesWhosePublishFails) {
    world().publish_ret = -5890;
    EXPECT_EQ(report({on(true)}), 0);
    EXPECT_EQ(stat(1), PV_LOCAL);
    const OBJ_DP_S value = number(2, 7);
    EXPECT_EQ(dev_report_dp_stat_sync_extend(LAMP, {&value, 1}, 60, true), -5890);  // at once
    EXPECT_EQ(stat(2), PV_LOCAL);
    EXPECT_EQ(dev_report_dp_stat_sync_extend(LAMP, {&value, 1}, 60, false), -5890);
    EXPECT_EQ(stat(2), PV_NONE);
}

TEST_F(DpReport, EndsAWaitWithoutAnAnswer) {
    // With the cloud gone, the sync leaves the value alone however far the clock runs.
    world().on_publish = [](auto, auto) { world().cloud_up = 0; };
    const OBJ_DP_S value = number(2, 7);
    auto report = std::async(std::launch::async, [&] {
        return dev_report_dp_stat_sync_extend(LAMP, {&value, 1}, 0, true);
    });
    while (report.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready)
        hand_now_ms += 500;
    EXPECT_NE(report.get(), 0);
    EXPECT_EQ(stat(2), PV_LOCAL);
    world_ack(0);  // too late, but the cloud is the better for it
    EXPECT_EQ(stat(2), PV_LOCAL);
}

TEST_F(DpReport, ConfirmsOnlyTheValueThatWasSent) {
    report({number(2, 1)});
    lamp_->find(2)->short_rule = {.period = 60, .limit = 0, .first_time = uni_time_get_posix()};
    report({number(2, 2)});  // held back
    world_ack(0);
    EXPECT_EQ(stat(2), PV_LOCAL);

    lamp_->find(2)->short_rule = {};
    report({number(2, 3)});
    world_ack(0);
    EXPECT_EQ(stat(2), PV_CONFIRMED);
    report({number(2, 4)});
    world_ack(-1);
    EXPECT_EQ(stat(2), PV_LOCAL);

    report({number(2, 5)});
    report({number(2, 6)});
    const auto ends = std::exchange(world().open, {});
    ASSERT_THAT(ends, SizeIs(2));
    ends[0](0);
    ends[1](-1);
    EXPECT_EQ(stat(2), PV_LOCAL);
}

TEST_F(DpReport, ShowsHooksTheWholeReport) {
    int pre = 0;
    std::string seen;
    SF_DP_REPT_CBS_S hooks;
    hooks.dp_rept_pre_cb = [&](const SF_DP_REPT_S&) { return pre; };
    hooks.dp_rept_post_cb = [&](int result, const SF_DP_REPT_S& what) {
        seen += std::to_string(result) + std::string(what.data);
        return 0;
    };
    hooks.want_data = true;
    ASSERT_EQ(sf_regist_dp_rept_cb(hooks), 0);
    report({on(true)});
    report({on(true), number(2, 1), number(2, 5000)});
    world().cloud_up = 0;
    report({on(false)});
    EXPECT_EQ(seen, R"(0{"1":true}0{"1":true,"2":1}-3589{"1":false})");
    pre = DP_HOOK_HANDLED;
    EXPECT_EQ(report({on(true)}), 0);
    pre = -7;
    EXPECT_EQ(report({on(true)}), -7);
    EXPECT_EQ(lamp_->find(1)->prop.prop_bool.value, 0);
    for (int i = 1; i < 8; ++i) EXPECT_EQ(sf_regist_dp_rept_cb({}), 0);
    EXPECT_EQ(sf_regist_dp_rept_cb({}), -22);
}

TEST_F(DpReport, ShowsHooksAWaitingReportBeforeTheBrokerAnswers) {
    const auto answer = [](int, const SF_DP_REPT_S&) {
        world_ack(-7);
        return 0;
    };
    ASSERT_EQ(sf_regist_dp_rept_cb({.dp_rept_post_cb = answer}), 0);
    const OBJ_DP_S value = number(2, 7);
    EXPECT_EQ(dev_report_dp_stat_sync_extend(LAMP, {&value, 1}, 5, true), -7);
}

TEST_F(DpReport, TakesWhatOthersSayOnlyOfASilentDevice) {
    const auto after = [&](const OBJ_DP_S& value, const DP_REPT_OPT_S& opt) {
        SF_DP_REPT_S said;
        said.dev_id = LAMP;
        said.dps = &value;
        said.cnt = 1;
        EXPECT_EQ(ty_dp_report(said, opt), 0);
        return lamp_->find(1)->prop.prop_bool.value != 0;
    };
    EXPECT_TRUE(after(on(true), {.only_unknown = true}));
    EXPECT_TRUE(after(on(false), {.only_unknown = true}));
    EXPECT_FALSE(after(on(false), {.only_unheard = true})) << "it knows better than the cloud";
    report({on(true)});
    EXPECT_TRUE(after(on(false), {.only_unheard = true}));
}

// --- rate rules

TEST_F(DpReport, HoldsBackByTheRulesOfTheCloud) {
    // The sync would send what is held back in between, so its queue waits for the end.
    std::promise<void> end;
    ASSERT_EQ(tal_workq_schedule(WORKQ_HIGHPRI, [over = end.get_future().share()] { over.wait(); }),
              0);
    const auto configure = [](const char* text) {
        const JSON_PTR json(cJSON_Parse(text));
        return rori_devos_set_rate_rule(json.get());
    };
    // How many of `count` new values of the gateway's DP 2 leave it now.
    const auto burst = [](int count) {
        static int value = 0;
        int messages = 0;
        for (int i = 0; i < count; ++i) {
            report({number(2, ++value % 1000)}, "");
            world_ack(0);
            messages += int(sent().size());
        }
        return messages;
    };
    EXPECT_EQ(burst(210), 200);
    hand_now_ms += 61'000;
    EXPECT_EQ(burst(1), 1);

    EXPECT_EQ(configure(R"({"rateRule":{"ackId":"a1","rules":[
        {"btime":10,"blimit":3,"time":100,"limit":5,"dpIds":["2","x"]},{"time":9,"limit":1}]}})"),
              "a1");
    EXPECT_EQ(burst(9), 3);
    EXPECT_EQ(configure(R"({"timezone":{}})"), "");  // leaves the rules alone
    hand_now_ms += 10'000;
    EXPECT_EQ(burst(9), 2);

    configure(R"({"rateRule":{"rules":[{"time":10,"limit":1,"dpIds":[]}]}})");
    EXPECT_EQ(burst(9), 1);
    EXPECT_EQ(report({on(true)}), 0);  // of any device
    EXPECT_THAT(sent(), IsEmpty());

    gw_cntl_update([](GW_CNTL_S& gw) {
        gw.dev_cntl.reset();
        return 0;
    });
    configure(R"({"rateRule":{"rules":[]}})");  // also without DPs of the gateway
    EXPECT_EQ(report({on(true)}), 0);
    EXPECT_THAT(sent(), SizeIs(1));
}

// --- sync

class DpSync : public DpReport {
protected:
    // A timer that is due after all others tells that they have run.
    static void run_due_timers() {
        std::promise<void> last;
        TIMER_ID timer = 0;
        sys_add_timer([&last] { last.set_value(); }, timer);
        sys_start_timer(timer, 1, TIMER_ONCE);
        ++hand_now_ms;
        tal_sw_timer_get_num();  // wakes the timers
        last.get_future().wait();
        sys_delete_timer(timer);
    }

    // Moves the clock in steps of a second; the cloud answers after `delay_s`.
    static void run(int seconds, int delay_s) {
        std::map<int, std::vector<std::function<void(int)>>> later;
        for (int now = 0; now < seconds; ++now) {
            hand_now_ms += 1000;
            run_due_timers();
            world_settle();
            {
                const std::lock_guard lock(world().mtx);
                for (auto& done : world().open) later[now + delay_s].push_back(std::move(done));
                world().open.clear();
            }
            for (const auto& done : later[now]) done(0);
        }
    }
};

TEST_F(DpSync, BringsEveryValueOnceOverSeveralMessages) {
    std::string schema = "[";
    std::vector<OBJ_DP_S> dps;
    for (int id = 1; id <= 60; ++id) {
        schema += id > 1 ? "," : "";
        schema += R"({"mode":"rw","property":{"type":"value","min":0,"max":99},"id":)";
        schema += std::to_string(id) + "}";
        dps.push_back(number(uint8_t(id), id));
    }
    const auto dev = world_add("many", schema + "]");
    world().cloud_up = 0;
    report(dps, "many");
    EXPECT_THAT(sent(), IsEmpty());

    world().cloud_up = 1;
    sf_start_dp_sync();
    run(20, 5);
    const auto messages = sent();
    EXPECT_GT(messages.size(), 1u);
    std::string all;
    for (const std::string& text : messages) {
        EXPECT_LT(text.size(), 350u);
        EXPECT_NE(text.find(R"(,"cid":"many","type":"sync"})"), text.npos) << text;
        all += text;
    }
    for (const DP_CNTL_S& dp : dev->dps) {
        EXPECT_EQ(dp.pv_stat, PV_CONFIRMED);
        std::string member = "\"" + std::to_string(dp.dp_desc.id) + "\":";
        const size_t first = all.find(member);
        EXPECT_NE(first, all.npos);
        EXPECT_EQ(all.find(member, first + 1), all.npos) << member;
    }
}

TEST_F(DpSync, FollowsAFailedReport) {
    report({on(true)});
    sent();
    world_ack(-1);
    run(5, 1);
    EXPECT_THAT(sent(),
                ElementsAre(R"({"dps":{"1":true},"cid":"a4c1380000000001","type":"sync"})"));
    EXPECT_EQ(stat(1), PV_CONFIRMED);
}

TEST_F(DpSync, SendsTheFirstValuesOfADeviceOnceItIsBound) {
    world().bound = false;
    EXPECT_EQ(report({on(true)}), DP_NOT_BOUND);
    run(5, 1);
    EXPECT_THAT(sent(), IsEmpty());
    world().bound = true;
    run(5, 1);
    EXPECT_THAT(sent(), SizeIs(1));
    EXPECT_EQ(stat(1), PV_CONFIRMED);
}

TEST_F(DpSync, ReportsWhatARuleHasHeldBackOnceItAllowsIt) {
    int heard = 0;
    const auto count = [&](int, const SF_DP_REPT_S&) { return ++heard, 0; };
    ASSERT_EQ(sf_regist_dp_rept_cb({.dp_rept_post_cb = count}), 0);
    run(5, 1);  // the sync after the connect
    lamp_->find(2)->short_rule = {.period = 10, .limit = 1, .first_time = uni_time_get_posix()};
    for (const int value : {1, 2, 3}) {
        report({number(2, value)});
        world_ack(0);
    }
    EXPECT_THAT(sent(), SizeIs(1));
    hand_now_ms += 1000;
    world_command(DP_CMD_MQ, R"({"cid":"a4c1380000000001","dps":{"2":7}})");
    run(7, 1);
    EXPECT_THAT(sent(), IsEmpty());
    run(30, 1);
    EXPECT_THAT(sent(), ElementsAre(R"({"dps":{"2":3},"cid":"a4c1380000000001"})"));
    EXPECT_EQ(heard, 3) << "a rule ran twice";
    EXPECT_LT(lamp_->find(2)->update_ms, lamp_->find(2)->send_ms) << "no answer to the command";
}

TEST_F(DpSync, ANewSchemaTakesOverWhatItAllows) {
    const OBJ_DP_S high = {.dpid = 4, .type = PROP_ENUM, .value = {.dp_enum = 1}};
    report({on(true), number(2, 300), high, number(6, 5)});
    const auto ends = std::exchange(world().open, {});
    world_command(DP_CMD_MQ, R"({"cid":"a4c1380000000001","dps":{"1":false}})");
    sent();

    std::shared_ptr<DEV_CNTL_S> renewed;
    ASSERT_EQ(gw_create_dev_cntl(LAMP, R"([
        {"id":1,"mode":"rw","property":{"type":"bool"}},
        {"id":2,"mode":"rw","property":{"type":"value","min":0,"max":100}},
        {"id":4,"mode":"rw","property":{"type":"enum","range":["\"high\"","low"]}},
        {"id":6,"mode":"ro","property":{"type":"bool"}}])",
                                 renewed),
              0);
    const auto exchange = [&] {
        const std::lock_guard lock(world().mtx);
        world().devices[LAMP] = renewed;
        return 0;
    };
    EXPECT_EQ(dp_renew(LAMP, *renewed, exchange), 0);
    EXPECT_EQ(renewed->find(1)->state, LAST_CMD_E::repeated) << "the command is repeated no more";
    const JSON_PTR deferred(cJSON_Parse(R"({"cid":"a4c1380000000001","dps":{"1":true}})"));
    EXPECT_TRUE(dp_reliable_is_overruled(deferred.get(), hand_now_ms - 1));
    ends.at(0)(0);  // of the message that the old record has sent
    run(3, 1);
    EXPECT_THAT(sent(), ElementsAre(R"({"dps":{"1":true,"4":"\"high\""},"cid":)"
                                    R"("a4c1380000000001","type":"sync"})"));
}

TEST_F(DpSync, IsNotPutOffForeverByNewFailures) {
    SF_SUBDEV_OPS_S ops = *sf_get_subdev_ops();
    ops.is_bind = [](std::string_view id) { return id == LAMP; };
    sf_reg_subdev_ops(ops);
    world_add("chatty", SCHEMA);
    world().cloud_up = 0;
    report({on(true)});
    world().cloud_up = 1;
    for (int second = 0; second < 15; ++second) {
        EXPECT_EQ(report({number(2, second)}, "chatty"), DP_NOT_BOUND);
        run(1, 0);
    }
    EXPECT_EQ(stat(1), PV_CONFIRMED);
}

TEST_F(DpSync, SendsAValueThatCameWhileTheCloudWasComingBack) {
    SF_SUBDEV_OPS_S ops = *sf_get_subdev_ops();
    ops.is_bind = [](std::string_view) { return world().cloud_up = 1; };
    sf_reg_subdev_ops(ops);
    world().cloud_up = 0;
    EXPECT_EQ(report({on(true)}), DP_NO_CHANNEL);
    run(5, 1);
    EXPECT_THAT(sent(), SizeIs(1));
}

// The session with the cloud outlives a cable that is out for a moment.
TEST_F(DpSync, FollowsTheReturnOfTheNetwork) {
    run(5, 1);  // the sync of the first connect
    world().cloud_up = 0;
    EXPECT_EQ(report({on(true)}), DP_NO_CHANNEL);
    world().cloud_up = 1;
    ty_publish_event("link.up");
    run(5, 1);
    EXPECT_THAT(sent(), SizeIs(1));
    EXPECT_EQ(stat(1), PV_CONFIRMED);
}

TEST_F(DpSync, LeavesOutWhatIsOnItsWayThreeTimes) {
    report({on(true)});
    for (int pass = 1; pass <= 4; ++pass) {
        sent();
        sf_start_dp_sync();
        run(3, 100);
        EXPECT_THAT(sent(), SizeIs(pass == 4)) << pass;
    }
}

}  // namespace
