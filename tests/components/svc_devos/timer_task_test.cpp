#include "svc_devos/timer_task.h"

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <future>
#include <string>
#include <vector>

#include "components/storage/store_test.h"
#include "gw_cntl/gw_cntl.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "runtime/sw_timer.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "smart_frame/dp_command.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tests/test_cloud.h"
#include "tests/test_link.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

std::atomic<int64_t> now_ms = 1'000'000;

// Written between the ticks only.
struct CLOUD_S {
    std::string count;  // the answer; empty: none comes
    std::function<std::string(uint32_t offset)> page;
    std::function<void()> on_request = [] {};
    int requests = 0;
    MQC_PROTOCOL_CB push;
};
CLOUD_S cloud;

std::vector<std::string> commands;

std::vector<std::string> take_commands() {
    return std::exchange(commands, {});
}

int answer(const std::string& text, JSON_PTR& result) {
    result.reset(cJSON_Parse(text.c_str()));
    return result ? 0 : -1;
}

void settle(WORKQ_TYPE_E queue) {
    std::promise<void> done;
    tal_workq_schedule(queue, [&] { done.set_value(); });
    done.get_future().wait();
}

// Lets time pass at once, as when the queue was busy all the time, and the looks
// for due timers end.
void pass_to_look(int seconds) {
    now_ms += seconds * 1000;
    // This timer comes after all that are due now.
    std::promise<void> done;
    TIMER_ID id = 0;
    sys_add_timer([&] { done.set_value(); }, id);
    sys_start_timer(id, 1, TIMER_ONCE);
    ++now_ms;
    tal_sw_timer_get_num();
    done.get_future().wait();
    settle(WORKQ_HIGHPRI);
}

void pass_s(int seconds) {
    pass_to_look(seconds);
    // A sync is followed by another look, and that by a save.
    for (const WORKQ_TYPE_E queue : {WORKQ_SYSTEM, WORKQ_HIGHPRI, WORKQ_SYSTEM}) settle(queue);
}

void pass_ticks(int ticks) {
    for (int i = 0; i < ticks; ++i) pass_s(15);
}

int ticks_to_sync() {
    const int before = cloud.requests;
    int ticks = 0;
    while (cloud.requests == before && ticks < 200) {
        pass_ticks(1);
        ++ticks;
    }
    return ticks;
}

// The next look is at this time.
void look_at(TIME_S posix) {
    uni_time_set(posix - 15, true);
    pass_ticks(1);
}

std::string stored() {
    std::string text;
    wd_common_read("timer_arr", text);
    return text;
}

constexpr TIME_S MONDAY_0730 = 1734910200;  // 2024-12-23 at +08:00
constexpr TIME_S DAY = 86400;

constexpr char WORKDAYS[] = R"({"last_time":0,"hour":7,"min":30,"loop":1,"y":62,"m":0,"d":0,)"
                            R"("dps":"{\"1\":true}","id":"work"})";

class TimerTask : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(ws_db_init(dir_.path()), 0);
        gw_cntl_update([](GW_CNTL_S& gw) {
            gw.is_init = true;
            gw.gw_wsm.stat = GW_STAT_ACTIVE;
            return 0;
        });
        test_link_set(true);
        test_cloud().connected = true;  // the link registry knows better, by "mqtt.con"
        rori_svc_netmgr_linkage_init_all(0);
        uni_set_time_zone("+08:00");
    }

    static void start(const std::string& timers, int count) {
        wd_common_write("timer_arr",
                        with_nul(R"({"lastFetchTime":5,"cnt":)" + std::to_string(count) +
                                 R"(,"arr":[)" + timers + "]}"));
        ASSERT_EQ(rori_svc_timer_task_init(10), 0);
    }

    TempDir dir_;
};

}  // namespace

int64_t plat_now_ms() {
    return now_ms;
}

int http_gw_timer_count_get(uint32_t, JSON_PTR& result) {
    ++cloud.requests;
    cloud.on_request();
    return answer(cloud.count, result);
}

int http_gw_timer_get(uint32_t offset, uint32_t limit, JSON_PTR& result) {
    EXPECT_EQ(limit, 6u);
    return answer(cloud.page(offset), result);
}

int iot_mqc_app_register_cb(uint32_t protocol, MQC_PROTOCOL_CB handler) {
    EXPECT_EQ(protocol, 13u);
    cloud.push = std::move(handler);
    return 0;
}

int send_gw_dev_cmd(DP_CMD_TYPE_E from, JSON_PTR cmd) {
    EXPECT_EQ(from, DP_CMD_TIMER);
    commands.push_back(json_text(cmd));
    return 0;
}

int online_log_runstat_pub(std::string_view) {
    return 0;
}

int log_seq_add_num_flush(std::string_view, uint8_t, uint8_t, int64_t) {
    return 0;
}

TEST_F(TimerTask, RepeatsASaveThatFailed) {
    start(WORKDAYS, 1);
    store_fault_set(1, STORE_FAULT_E::fail);
    rori_svc_timer_task_reset();
    ASSERT_THAT(stored(), HasSubstr("work"));
    pass_ticks(1);
    EXPECT_THAT(stored(), testing::Not(HasSubstr("work")));
}

TEST_F(TimerTask, RunsAtTheLocalTimeOfItsDay) {
    start(
        std::string(WORKDAYS) +
            R"(,{"last_time":0,"hour":7,"min":30,"loop":1,"y":64,"m":0,"d":0,"dps":"{}","id":"sun"})"
            R"(,{"last_time":0,"hour":7,"min":30,"loop":0,"y":2024,"m":12,"d":24,"dps":"{}","id":"eve"})",
        3);
    pass_ticks(1);
    EXPECT_THAT(commands, IsEmpty()) << "ran before the clock was set";

    const SUM_ZONE_S summer = {.start = MONDAY_0730 + 100 * DAY, .end = MONDAY_0730 + 300 * DAY};
    uni_set_sum_zone_tbl({&summer, 1});
    const struct {
        const char* what;
        TIME_S posix;
        std::vector<std::string> ids;
    } cases[] = {
        {"Monday, a minute early", MONDAY_0730 - 1, {}},
        {"Monday", MONDAY_0730 + 5, {"work"}},
        {"Tuesday, the date", MONDAY_0730 + DAY, {"work", "eve"}},
        {"Saturday", MONDAY_0730 + 5 * DAY, {}},
        {"Sunday", MONDAY_0730 + 6 * DAY, {"sun"}},
        {"Monday in summer, 08:30", MONDAY_0730 + 140 * DAY, {}},
        {"Monday in summer, 07:30", MONDAY_0730 + 147 * DAY - 3600, {"work"}},
        {"a year after the date, a Wednesday", MONDAY_0730 + 366 * DAY, {"work"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        look_at(c.posix);
        const auto got = take_commands();
        ASSERT_EQ(got.size(), c.ids.size());
        for (size_t i = 0; i < got.size(); ++i)
            EXPECT_THAT(got[i], HasSubstr("\"id\":\"" + c.ids[i] + "\""));
    }
}

TEST_F(TimerTask, RunsOnceADayAlsoWhenTheClocksChange) {
    start(
        R"({"last_time":0,"hour":2,"min":30,"loop":1,"y":127,"m":0,"d":0,"dps":"{}","id":"half"},)"
        R"({"last_time":0,"hour":3,"min":0,"loop":1,"y":127,"m":0,"d":0,"dps":"{}","id":"three"})",
        2);
    constexpr TIME_S HOUR = 3600;
    constexpr TIME_S SPRING = MONDAY_0730 + 90 * DAY - 5 * HOUR - HOUR / 2;  // 02:00 becomes 03:00
    constexpr TIME_S AUTUMN = SPRING + 200 * DAY;                            // 03:00 becomes 02:00
    const SUM_ZONE_S summer = {.start = SPRING, .end = AUTUMN};
    uni_set_sum_zone_tbl({&summer, 1});
    const struct {
        const char* what;
        TIME_S posix;
        const char* id;
    } cases[] = {
        {"01:59 in spring, for the 02:30 that will be skipped", SPRING - 60, "half"},
        {"03:00", SPRING, "three"},
        {"03:30", SPRING + HOUR / 2, ""},
        {"the first 02:30 in autumn", AUTUMN - HOUR / 2, "half"},
        {"the second 02:00", AUTUMN, ""},
        {"the second 02:30", AUTUMN + HOUR / 2, ""},
        {"03:00", AUTUMN + HOUR, "three"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        look_at(c.posix + 5);
        const auto got = take_commands();
        EXPECT_EQ(got.size(), *c.id ? 1u : 0u);
        EXPECT_THAT(got.empty() ? "" : got[0], HasSubstr(c.id));
    }
}

TEST_F(TimerTask, RunsOnceAndRemembersIt) {
    start(std::string(WORKDAYS) +
              R"(,{"last_time":1734910201,"hour":7,"min":30,"loop":1,"y":127,"m":0,"d":0,)"
              R"("dps":"{\"2\":\"a\\\"b\"}","id":"ran before the restart"})",
          2);
    look_at(MONDAY_0730 + 5);
    pass_ticks(4);
    EXPECT_THAT(take_commands(),
                ElementsAre(R"({"dps":{"1":true},"id":"work","time":1734910205})"));
    EXPECT_EQ(
        stored(),
        with_nul(R"({"lastFetchTime":5,"cnt":2,"arr":[{"last_time":1734910205,"hour":7,"min":30,)"
                 R"("loop":1,"y":62,"m":0,"d":0,"dps":"{\"1\":true}","id":"work"},)"
                 R"({"last_time":1734910201,"hour":7,"min":30,"loop":1,"y":127,"m":0,"d":0,)"
                 R"("dps":"{\"2\":\"a\\\"b\"}","id":"ran before the restart"}]})"));
}

TEST_F(TimerTask, MakesUpForMinutesThatPassedWhileTheQueueWasBusy) {
    start(WORKDAYS, 1);
    look_at(MONDAY_0730 - 10);
    pass_s(90);
    EXPECT_EQ(take_commands().size(), 1u) << "90 s";

    look_at(MONDAY_0730 + DAY - 10);
    pass_s(400);
    EXPECT_THAT(take_commands(), IsEmpty()) << "too late by now";

    look_at(MONDAY_0730 + 2 * DAY - 70);
    look_at(MONDAY_0730 + 2 * DAY + 70);
    EXPECT_THAT(take_commands(), IsEmpty()) << "a corrected clock is no time that passed";

    look_at(MONDAY_0730 + 700 * DAY);
    take_commands();
    look_at(MONDAY_0730 + 3 * DAY);
    EXPECT_EQ(take_commands().size(), 1u) << "the clock was years ahead for a while";
}

TEST_F(TimerTask, RunsOnTimeWhileTheCloudKeepsTheSystemQueueWaiting) {
    start(WORKDAYS, 1);
    look_at(MONDAY_0730 - 10);
    std::promise<void> answered;
    tal_workq_schedule(WORKQ_SYSTEM, [&] { answered.get_future().wait(); });
    pass_to_look(15);
    EXPECT_EQ(take_commands().size(), 1u);
    answered.set_value();
    settle(WORKQ_SYSTEM);
}

TEST_F(TimerTask, RunsANewOneThatIsDueAlready) {
    start("", 0);
    cloud.count = R"({"lastFetchTime":6,"count":1})";
    cloud.page = [](uint32_t) {
        return std::string(R"({"timers":[{"id":"t1","time":"07:30","loops":127,"dps":{"1":1}}]})");
    };
    ty_publish_event("mqtt.con");
    look_at(MONDAY_0730 + 50);
    EXPECT_EQ(take_commands().size(), 1u);
}

TEST_F(TimerTask, TakesTheCloudsSetAsAWhole) {
    start(R"({"last_time":77,"hour":7,"min":30,"loop":1,"y":62,"m":0,"d":0,"dps":"{}","id":"t7"})",
          1);
    const std::string old = stored();
    cloud.count = R"({"lastFetchTime":4000000000,"count":7})";
    const auto first_page = [] {
        return std::string(R"({"timers":[
            {"id":"t1","time":"18:05","loops":0,"date":"20241224","dps":{"2":300}},
            {"id":"short time","time":"7","loops":1,"dps":{}},
            {"id":"short date","time":"07:30","loops":0,"date":"2024","dps":{}},
            {"id":"no dps","time":"07:30","loops":1},
            {"id":"no loops","time":"07:30","dps":{}},
            {"time":"07:30","loops":1,"dps":{}}]})");
    };
    ty_publish_event("mqtt.con");
    for (const char* second_page : {"", R"({"timers":[]})"}) {
        cloud.page = [&](uint32_t offset) { return offset == 0 ? first_page() : second_page; };
        EXPECT_LE(ticks_to_sync(), 40);
        EXPECT_EQ(stored(), old) << "half a set";
    }
    look_at(MONDAY_0730);
    EXPECT_EQ(take_commands().size(), 1u) << "the old set is gone";

    cloud.page = [&](uint32_t offset) {
        if (offset == 0) return first_page();
        return std::string(
            R"({"timers":[{"id":"t7","time":"07:30","loops":127,"dps":{"1":true}}]})");
    };
    EXPECT_EQ(ticks_to_sync(), 39);  // one has passed already
    EXPECT_EQ(stored(),
              with_nul(R"({"lastFetchTime":4000000000,"cnt":2,"arr":[)"
                       R"({"last_time":0,"hour":18,"min":5,"loop":0,"y":2024,"m":12,"d":24,)"
                       R"("dps":"{\"2\":300}","id":"t1"},)"
                       R"({"last_time":1734910200,"hour":7,"min":30,"loop":1,"y":127,"m":0,"d":0,)"
                       R"("dps":"{\"1\":true}","id":"t7"}]})"));
}

TEST_F(TimerTask, AsksTheCloudAtItsPace) {
    start("", 0);
    ty_publish_event("mqtt.con");
    const auto push = [] { cloud.push(nullptr); };
    const struct {
        const char* what;
        const char* answer;
        int ticks;  // to the next sync
        std::function<void()> on_request = [] {};
    } cases[] = {
        {"no change", R"({"lastFetchTime":5,"count":0})", 100},
        {"told of one meanwhile", R"({"lastFetchTime":5,"count":0})", 1, push},
        {"no answer", "", 40},
        {"no time", R"({"count":1})", 40},
        {"no count", R"({"lastFetchTime":6})", 40},
        {"too many", R"({"lastFetchTime":6,"count":31})", 40},
        {"limit", R"({"code":"5001","nextRequestSecond":120})", 8},
        {"limit, too short", R"({"code":"5001","nextRequestSecond":30})", 40},
        {"limit, too long", R"({"code":"5001","nextRequestSecond":601})", 40},
    };
    cloud.count = cases[0].answer;
    EXPECT_EQ(ticks_to_sync(), 1);
    for (size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(cases[i].what);
        // The sync at the end of a wait gives the answer for the next one.
        const bool last = i + 1 == std::size(cases);
        cloud.count = last ? "" : cases[i + 1].answer;
        cloud.on_request = last ? [] {} : cases[i + 1].on_request;
        EXPECT_EQ(ticks_to_sync(), cases[i].ticks);
    }
    push();
    EXPECT_EQ(ticks_to_sync(), 2);
}

TEST_F(TimerTask, ForgetsTheTimersOfAFormerHome) {
    constexpr char EMPTY[] = R"({"lastFetchTime":0,"cnt":0})";
    wd_common_write("timer_arr", "left behind");
    rori_svc_timer_task_reset();
    EXPECT_EQ(stored(), with_nul(EMPTY)) << "before the start";

    start(WORKDAYS, 1);
    cloud.count = R"({"lastFetchTime":6,"count":1})";
    cloud.page = [](uint32_t) {
        rori_svc_timer_task_reset();
        return std::string(R"({"timers":[{"id":"t1","time":"07:30","loops":127,"dps":{}}]})");
    };
    ty_publish_event("mqtt.con");
    look_at(MONDAY_0730 - 60);
    look_at(MONDAY_0730);
    EXPECT_EQ(cloud.requests, 1);
    EXPECT_THAT(commands, IsEmpty());
    EXPECT_EQ(stored(), with_nul(EMPTY)) << "from a sync that began before";
}
