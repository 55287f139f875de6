// The cloud's commands, the rule worker's calls, and both at once.
#include <atomic>
#include <future>
#include <thread>

#include "components/home_security/security_world.h"
#include "eventually.h"
#include "home_security/security_turn.h"
#include "runtime/gw_thread_pool.h"
#include "test_clock.h"
#include "test_handlers.h"
#include "tests/mutator.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

HOME_SECURITY_ALARM_INFO_S info() {
    HOME_SECURITY_ALARM_INFO_S now;
    EXPECT_EQ(rori_iot_home_secruity_get_alarm_info(now), 0);
    return now;
}

// Then what the cluster has told before is done.
void wait_for_queue() {
    wait_behind([](auto work) { (void)security_post(std::move(work)); });
}

// A thread like that of the rules.
class Worker final {
public:
    Worker() {
        EXPECT_EQ(gw_thread_pool_get_self({8192, 3, "rules"}, pool), 0);
        const auto run = [](MESSAGE_S& m) { std::any_cast<std::function<void()>>(m.data)(); };
        EXPECT_EQ(gw_thread_pool_reg_msgcb(pool, run, message_), 0);
    }
    std::future<void> post(const std::function<void()>& work) {
        const auto task = std::make_shared<std::packaged_task<void()>>(work);
        const std::function<void()> run = [task] { (*task)(); };
        EXPECT_EQ(gw_thread_pool_post_msg(pool, message_, run), 0);
        return task->get_future();
    }

private:
    GW_THRD_POOL_HDL pool = nullptr;
    uint16_t message_ = 0;
};

}  // namespace

TEST_F(Security, AcknowledgesEveryCommandAndRefusesTheMalformed) {
    const std::string long_mode(32, 'm');
    const struct {
        std::string members;
        int ret;
    } cases[] = {
        {R"("typo":1)", -9},
        {R"("type":1)", -4},
        {R"("type":"DANCE")", -4},
        {R"("type":"ERR_DEFINE_UPD")", 0},
        {R"("type":"MODE","value":1)", -9},
        {R"("type":"MODE","value":"")", -2},
        {R"("type":"MODE","value":")" + long_mode + '"', -2},
        {R"("type":"IGNORE_DEVICE_QUERY")", -9},
        {R"("type":"CANCEL_ALARM","uid":5)", -2},
        {R"("type":"ENTER_ALARM","isSync":"1","info":"x")", -1},
        {R"("type":"DELAY_TIMES","delayTimes":[])", -9},
        {R"("type":"DELAY_TIMES","delayTimes":{})", -2},
        {R"("type":"DELAY_TIMES","delayTimes":{"01":{"enable":1}})", -2},
        {R"("type":"DELAY_TIMES","delayTimes":{"1":{"enable":-1}})", -2},
        {R"("type":"DELAY_TIMES","delayTimes":{"1":{"enable":1},"2":{"enable":"1"}})", -2},
        {R"("type":"DELAY_TIMES","delayTimes":{"1":{"enable":1},"2":{"enable":1},"3":{"enable":1}})",
         -2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.members);
        EXPECT_EQ(command(R"({"tid":"t\"",)" + c.members + '}'), c.ret);
        EXPECT_THAT(take_notes(""),
                    ElementsAre(R"(702 {"devId":"gw1","type":"TID","tid":"t\"","ret":0})"));
    }
    EXPECT_EQ(command(R"({"type":"MODE","value":"1","tid":1})"), -9);
    EXPECT_THAT(take_notes(""), IsEmpty());
    EXPECT_EQ(stored("home_secu") + stored("delay_time_list"), "");
}

TEST_F(Security, NeverHoldsUpTheCloudsOtherCommandsOrTheCluster) {
    std::promise<void> rules_are_free;
    world.rules = [free = rules_are_free.get_future().share()](auto, TEXTS&) {
        free.wait();
        return 0;
    };
    const auto send = [](const std::string& mode) {
        const std::string text = R"({"data":{"type":"MODE","tid":"t","value":")" + mode + "\"}}";
        return test_handlers().protocols.at(701)(JSON_PTR(cJSON_Parse(text.c_str())).get());
    };
    auto sent = std::async([&] {
        return send("1") + world.cluster.mode({"2", "d17000000000001"}) + send("0");
    });
    EXPECT_EQ(sent.wait_for(std::chrono::minutes(1)), std::future_status::ready);
    rules_are_free.set_value();
    EXPECT_EQ(sent.get(), 0);
    EXPECT_TRUE(eventually([] { return stored("home_secu").find(R"("0")") != std::string::npos; }));
}

TEST_F(Security, IgnoresAllWhileArmingAndThenThoseThatWereOpen) {
    ASSERT_EQ(command(R"({"type":"IGNORE_DEVICE_QUERY","tid":"t","value":"2"})"), 0);
    EXPECT_THAT(take_notes("702").back(),
                HasSubstr(R"("IGNORE_DEVICE","value":["door2"], "tid":"t")"));

    ASSERT_EQ(command(R"({"type":"MODE","tid":"t","value":"1","uid":"u"})"), 0);
    EXPECT_THAT(take_notes("702").back(), HasSubstr(R"("countdown":60)"));
    EXPECT_TRUE(home_security_is_ignore_device("window") && info().alarm_flag);
    ASSERT_TRUE(clock_pass_until([] { return !info().alarm_flag; }, 5000));
    EXPECT_TRUE(home_security_is_ignore_device("DOOR1"));
    EXPECT_FALSE(home_security_is_ignore_device("door") || home_security_is_ignore_device("door2"));

    world.rules = [](auto, TEXTS&) { return -1; };
    ASSERT_EQ(rori_iot_home_security_set("2", "door", R"({"2":0})"), 0);
    EXPECT_FALSE(home_security_is_ignore_device("door1") ||
                 home_security_is_ignore_device("door2"));
    EXPECT_EQ(stored("ignore_list"), "");
}

TEST_F(Security, SharesOnlyWhatTheOthersHaveNotTold) {
    ASSERT_EQ(world.cluster.mode({"1", "d17000000000001", 100}) + world.cluster.alarm({1}), 0);
    wait_for_queue();
    EXPECT_THAT(take_notes("702"), Contains(HasSubstr(R"("countdown":100)")));
    EXPECT_EQ(info().alarm_mode + std::to_string(info().alarm_status), "11");
    ASSERT_EQ(world.cluster.mode({"0", "d17000000000002"}), 0);
    wait_for_queue();
    EXPECT_EQ(info().alarm_status, 0);
    EXPECT_THAT(take_notes("share"), IsEmpty());

    ASSERT_EQ(command(R"({"type":"ENTER_ALARM","tid":"t","isSync":"1","info":[]})") + set_mode("0"),
              0);
    EXPECT_THAT(take_notes("share"), ElementsAre("share alarm 1", "share alarm 0", "share mode 0"));
}

TEST_F(Security, ADisarmEndsTheTimeToDisarmAndTellsTheRules) {
    home_security_set_alarm_end_cb(
        [] { note("end " + std::to_string(home_security_alarms_ended())); });
    ASSERT_EQ(rori_iot_home_security_set("1", "", R"({"1":0})"), 0);
    ASSERT_EQ(home_security_alarm_delay_start(5000, "1"), 0);
    EXPECT_EQ(home_security_alarm_delay_start(5000, "1"), -1) << "one at a time";
    clock_pass(1000);
    EXPECT_EQ(home_security_alarm_delay_left_ms(), 4000);
    ASSERT_EQ(set_mode("0"), 0);
    EXPECT_THAT(take_notes("end"), ElementsAre("end 1"));
    EXPECT_EQ(home_security_alarm_delay_start(5000, "1"), -1) << "the rule has seen the old mode";
    ASSERT_EQ(command(R"({"type":"CANCEL_ALARM","uid":"u","tid":"t"})"), 0);
    EXPECT_THAT(take_notes("end"), ElementsAre("end 2")) << "a rule may sound without an alarm";

    ASSERT_EQ(set_mode("1") + home_security_alarm_delay_start(5000, "1"), 0);
    ASSERT_EQ(world.cluster.alarm({0}), 0);
    wait_for_queue();
    EXPECT_EQ(home_security_get_alarm_delay_status(), ALARM_DELAY_IDLE);
    EXPECT_THAT(take_notes("end"), ElementsAre("end 3"));
}

TEST_F(Security, TheCloudAndTheRulesChangeTheModeAtOnce) {
    static Worker worker;
    static thread_local bool is_worker = false;
    worker.post([] { is_worker = true; }).wait();
    world.rules = [](auto, TEXTS&) {
        if (!is_worker) worker.post(home_security_get_mode).wait();
        return 0;
    };
    std::atomic<bool> done = false;
    std::thread watcher([&] {
        for (; !done; std::this_thread::yield()) {
            const HOME_SECURITY_ALARM_INFO_S now = info();
            ASSERT_EQ(now.alarm_flag, now.alarm_mode != "0") << "armed without the delay";
        }
    });
    for (int round = 0; round < 20; ++round) {
        const char* mode = round % 2 ? "0" : "2";
        const auto rule = worker.post([=] { EXPECT_EQ(rori_iot_home_security_set(mode, "d"), 0); });
        EXPECT_EQ(set_mode("1") + set_mode("0"), 0);
        rule.wait();
        EXPECT_THAT(stored("home_secu"), HasSubstr(R"("secu_mode":")" + info().alarm_mode));
    }
    done = true;
    watcher.join();
}

TEST_F(Security, SurvivesSpoiltInput) {
    const char* commands[] = {
        R"("MODE","value":"1","uid":"u","sid":"c1","enableTime":1700000000)",
        R"("MODE","value":"0")",
        R"("DELAY_TIMES","delayTimes":{"1":{"enable":5,"timestamp":1700000000000}})",
        R"("IGNORE_DEVICE_QUERY","value":"2")",
        R"("STATE_QUERY")",
        R"("ENTER_ALARM","uid":"u","sid":"c2","info":[1],"enterTime":1700000003,"isSync":"1")",
        R"("CANCEL_ALARM","uid":"u")"};
    const int numbers[] = {INT32_MIN, -1, 0, 3, 1700000000, INT32_MAX};
    const auto is_done = [&](Mutator& mutate) {
        if (mutate.one_in(4))
            (void)world.cluster.mode({mutate.one_in(2) ? "1" : mutate.text("1"), mutate.text("c3"),
                                      mutate.pick(numbers), TIME_S(mutate.pick(numbers))});
        if (mutate.one_in(4))
            (void)world.cluster.alarm({int(mutate.below(2)), mutate.pick(numbers)});
        const int ret = command(
            mutate.json(std::string(R"({"tid":"t","type":)") + mutate.pick(commands) + '}'));
        clock_pass(1000);
        take_notes("");
        return ret == 0;
    };
    fuzz(is_done, 100);
}
