// Alarm clocks and the weather, on a clock that stands and with answers that the test writes.
#include <gmock/gmock.h>

#include <utility>

#include "one_life.h"
#include "panel_services/clock.h"
#include "panel_services/weather.h"
#include "runtime/event_bus.h"
#include "runtime/gw_thread_pool.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/mqc_app.h"
#include "test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using TEXTS = std::vector<std::string>;

// The moment is 22:13:20 UTC, and start() sets the zone to 0, so local time reads the same. The
// next minute, 22:14:00, begins 40 seconds later.
constexpr TIME_S TUESDAY_22_13 = 1700000000;  // 2023-11-14

// Jobs wait here until the test runs them, so nothing needs a lock.
std::deque<THREAD_POOL_RUN_CB> jobs, later_jobs;
// Each request takes one answer from the front, so a test must list them in the order in which the
// service will ask.
std::deque<std::string> answers;  // without one, or for "", a request fails
TEXTS requests, events;
MQC_PROTOCOL_CB on_voice;
GW_DP_CBS_S dp_cbs;
// The callback that the weather service hands over for its timer. No timer runs here: the test
// calls it when it wants the delay to be over.
WORKQ_CB weather_due;
uint64_t weather_in_ms = 0;

// A job may queue further jobs while it runs. push_back on a deque leaves the running front
// element in place, and the loop goes on until those are done too, so the front is popped only
// after its call returns.
void run_jobs() {
    for (; !jobs.empty(); jobs.pop_front()) jobs.front()();
}

// Queued work runs first, so what it notes is part of the result. The list is emptied at the same
// time, and the next take() shows only what came later.
TEXTS take(TEXTS& noted) {
    run_jobs();
    return std::exchange(noted, {});
}

// The store is opened and the time set before the clock service starts, because the service can
// list its stored clocks straight after its init.
void start(const TempDir& dir) {
    clock_stop();
    ASSERT_EQ(rcd_db_init(dir.path()), 0);
    uni_time_set(TUESDAY_22_13, true);
    uni_set_time_zone_seconds(0);
    const auto note = [](const TY_CLOCK_EVENT_S& e) {
        // The event's number is the index: 1 gives "add ", 4 gives "sync ". With timerId 5 a ring
        // is noted as "ring 5".
        const char* const names[] = {"", "add ", "del ", "ring ", "sync "};
        events.push_back(names[e.event] + std::to_string(e.data.timerId));
    };
    ASSERT_EQ(rori_iot_clock_init(note), 0);
}

// By default the entry repeats on all seven days and carries the date on which the test clock
// stands. A loops text of seven zeros makes it ring once, on its date.
std::string entry(uint64_t id, const std::string& time, const std::string& loops = "1111111",
                  const std::string& date = "20231114") {
    return R"({"timerId":)" + std::to_string(id) + R"(,"time":")" + time + R"(","loops":")" +
           loops + R"(","date":")" + date + R"(","theme":"Tea"})";
}

// The pageSize of 2 differs from the 15 that the service first asks for, so a test can see that
// the second request takes over the size from the answer.
std::string page(const std::string& entries, int index = 1, int total = 1) {
    return R"({"pageIndex":)" + std::to_string(index) + R"(,"totalPage":)" + std::to_string(total) +
           R"(,"pageSize":2,"totalCount":3,"list":[)" + entries + "]}";
}

// Assigning the answers drops those left from an earlier sync. One sync asks for the clock list
// first, with all its pages, and then for the alert list, so the pages must stand in that order.
void sync_with(std::deque<std::string> pages) {
    answers = std::move(pages);
    ty_publish_event("mqtt.con");
    run_jobs();
}

// The result -6 means that there are no clocks and becomes "none". Otherwise the ids keep the
// order in which the service lists them, each followed by a space.
std::string listed() {
    std::vector<TY_CLOCK_DATA_S> list;
    std::string ids = rori_iot_clock_get_list(list) == -6 ? "none" : "";
    for (const TY_CLOCK_DATA_S& data : list) ids += std::to_string(data.timerId) + ' ';
    return ids;
}

// The data must already be JSON text, as it is pasted in unquoted. The parsed message is freed
// when the call returns.
int voice(const char* type, const std::string& data) {
    const std::string text =
        R"({"data":{"type":)" + json_quoted(type) + R"(,"data":)" + data + "}}";
    return on_voice(JSON_PTR(cJSON_Parse(text.c_str())).get());
}

// The defaults, a timer command for dp 207, are the one pair used here that makes clocks ring.
void minute(DP_CMD_TYPE_E from = DP_CMD_TIMER, uint8_t dp = 207) {
    dp_cbs.obj_cmd_cb({.cmd_tp = from, .dps = {dp_make(dp, PROP_BOOL, 1)}});
}

TEST(Clocks, FollowTheCloudsPagesAndOutlastARestart) {
    const TempDir dir;
    one_life([&] {
        start(dir);
        // Clock 9 has no time and is left out. The rest are listed by time of day across both
        // lists: 06:59, 07:05, 9:30, 10:00. Comparing the times as text would put "9:30" last. The
        // id 5000000000 does not fit in 32 bits.
        sync_with({page(entry(1, "07:05") + ',' + entry(5'000'000'000, "06:59"), 1, 2),
                   page(entry(3, "10:00") + R"(,{"timerId":9})", 2, 2), page(entry(4, "9:30"))});
        EXPECT_THAT(take(requests), ElementsAre(R"(clock.list {"pageSize":15, "pageIndex":1})",
                                                R"(clock.list {"pageSize":2, "pageIndex":2})",
                                                R"(alert.list {"pageSize":15, "pageIndex":1})"));
        EXPECT_THAT(take(events), ElementsAre("sync 0"));
        EXPECT_EQ(listed(), "5000000000 1 4 3 ");

        // Neither of these syncs completes, so no "sync 0" is told: the first has an object where
        // the list should be, and the second promises two pages but gets only one.
        sync_with({R"({"pageIndex":1,"totalPage":1,"pageSize":2,"totalCount":0,"list":{}})"});
        sync_with({page("", 1, 2)});
        EXPECT_THAT(take(events), IsEmpty());
        // The request for page 2 is answered with page 1 again, so the clock list is given up and
        // 1, 3 and 5000000000 stay. The third answer is an empty alert list, and 4 goes: each list
        // is replaced on its own.
        sync_with({page("", 1, 2), page("", 1, 2), page("")});  // its pages never advance
        EXPECT_EQ(listed(), "5000000000 1 3 ");

        sync_with({page(entry(5'000'000'000, "06:59", "0111110")), page(entry(4, "9:30"))});
        // One record is cut-off JSON and the other has a key that is no number. The next start
        // must pass over both and still load the good ones.
        rcd_entry_kv_write("voice_clock", "7", R"({"loops":"x")");
        rcd_entry_kv_write("voice_clock", "x", "{}");
        rcd_db_save_all();
    });
    one_life([&] {
        start(dir);
        std::vector<TY_CLOCK_DATA_S> list;
        EXPECT_EQ(rori_iot_clock_get_list(list), 0);
        // The loops text "0111110" comes back as the number 111110. A clock gets a fixed theme,
        // while an alert keeps the "Tea" from the cloud.
        EXPECT_THAT(list, ElementsAre(TY_CLOCK_DATA_S{5'000'000'000, TY_CLOCK_TYPE_CLOCK, "06:59",
                                                      "20231114", 111110, "闹钟"},
                                      TY_CLOCK_DATA_S{4, TY_CLOCK_TYPE_ALERT, "9:30", "20231114",
                                                      1111111, "Tea"}));

        // The notice only queues a job, and the reset comes before that job runs. An answer lies
        // ready, so the missing "add 8" shows that the reset cancelled the job, not that the
        // request failed.
        answers = {entry(8, "08:00")};
        voice("dataChangeRemind",
              R"({"operation":"add","target":"clock","idList":[],"detailList":[)" +
                  entry(8, "08:00") + "]}");
        reset_tell(GW_RESET_LOCAL_FACTORY);
        EXPECT_THAT(take(events), IsEmpty());
        EXPECT_EQ(listed(), "none");
    });
    // No save follows the reset in the life above, yet the clocks must be gone from the store as
    // well.
    start(dir);
    EXPECT_EQ(listed(), "none");
}

TEST(Clocks, AreAskedForAgainWhenTheCloudHadNoAnswer) {
    const TempDir dir;
    start(dir);
    sync_with({""});
    EXPECT_THAT(take(events), IsEmpty());
    answers = {page(entry(1, "07:05")), page("")};
    // Taking the whole queue out before the call keeps a retry that this job might queue apart
    // from the one being run.
    std::exchange(later_jobs, {}).front()();
    EXPECT_EQ(listed(), "1 ");

    // The failed sync leaves a retry waiting, then a second sync succeeds. The old retry must see
    // that and ask for nothing.
    sync_with({""});
    sync_with({page(""), page("")});
    take(requests);
    std::exchange(later_jobs, {}).front()();
    EXPECT_THAT(take(requests), IsEmpty()) << "another sync has come between";

    // No answers are left, so fetching clock 2 fails. The retry is a whole sync, which is why two
    // pages are supplied instead of the single entry.
    voice("dataChangeRemind", R"({"operation":"add","target":"clock","idList":[],"detailList":[)" +
                                  entry(2, "08:00") + "]}");
    run_jobs();
    answers = {page(entry(2, "08:00")), page("")};
    std::exchange(later_jobs, {}).front()();
    EXPECT_EQ(listed(), "2 ");
}

TEST(Clocks, RingInTheirMinuteAndOnlyByASchedule) {
    const TempDir dir;
    start(dir);
    const std::string once = "0000000";
    // At 22:13 clocks 1 and 3 are due. Clock 2 has the right time but a date one week later, clock
    // 4 is a minute away, and 5 is an alert, which the timer command does not ring.
    sync_with({page(entry(1, "22:13", once) + ',' + entry(2, "22:13", once, "20231121") + ',' +
                    entry(3, "22:13") + ',' + entry(4, "22:14", once)),
               page(entry(5, "22:13", once))});
    take(events);
    minute(DP_CMD_LAN);
    minute(DP_CMD_TIMER, 206);
    EXPECT_THAT(take(events), IsEmpty());
    // Three commands in the same minute give three rings: clock 1 rings once and is then gone from
    // the list, while the repeating clock 3 may ring again.
    for (int i = 0; i < 3; ++i) minute();
    EXPECT_THAT(take(events), ElementsAre("ring 1", "ring 3", "ring 3"));

    // There is no clock 5, so the first task does nothing. The second rings alert 5 and uses it
    // up, and the third finds it gone. All three still return 0.
    for (const char* task : {"clock", "alert", "alert"})
        EXPECT_EQ(voice("playAudio", R"({"taskId":"5","taskType":)" + json_quoted(task) + '}'), 0);
    EXPECT_THAT(take(events), ElementsAre("ring 5"));
    EXPECT_EQ(listed(), "3 2 4 ");

    // Summer time starts at 22:14:00, so local time never shows the minute of clock 4. The command
    // at 22:13 has to ring it, or it would be missed.
    const SUM_ZONE_S summer = {TUESDAY_22_13 + 40, TUESDAY_22_13 + 86400};  // skips 22:14
    uni_set_sum_zone_tbl({&summer, 1});
    minute();
    EXPECT_THAT(take(events), ElementsAre("ring 4"));
}

TEST(Clocks, TakeEveryElementOfANotice) {
    const TempDir dir;
    start(dir);
    const auto change = [](const std::string& members) {
        return voice("dataChangeRemind", '{' + members + '}');
    };
    // Each element is fetched by its own request. The one for 2 fails, yet 3 is still added. Ids
    // may come as text or as numbers.
    answers = {entry(1, "07:00"), "", entry(3, "09:00")};
    EXPECT_EQ(
        change(
            R"("operation":"add","target":"alert","idList":["1","2","3"],"detailList":[)"
            R"({"timerId":"1","time":"07:00"},{"timerId":2,"time":"08:00"},{"timerId":"3","time":"09:00"}])"),
        0);
    EXPECT_THAT(requests, IsEmpty()) << "the broker's thread must not wait";
    EXPECT_THAT(take(events), ElementsAre("add 1", "add 3"));

    // Id 1 is an alert, so deleting a clock with that id removes nothing, though the notice is
    // valid and returns 0. The next three are refused for a wrong idList, an unknown operation and
    // a missing detailList.
    EXPECT_EQ(change(R"("operation":"del","target":"clock","idList":["1"])"), 0);
    EXPECT_EQ(change(R"("operation":"del","target":"alert","idList":7)"), -2);
    EXPECT_EQ(change(R"("operation":"move","target":"alert","idList":["1"])"), -2);
    EXPECT_EQ(change(R"("operation":"add","target":"alert","idList":["1"])"), -2);
    EXPECT_EQ(voice("dataChangeRemind", "7"), -8);
    take(events);
    take(requests);
    EXPECT_EQ(listed(), "1 3 ");

    EXPECT_EQ(rori_iot_clock_del(2), -1);
    // Both calls return 0 because the requests run later. The first request fails and 1 stays in
    // the list; only the confirmed 3 goes.
    answers = {"", "true"};
    EXPECT_EQ(rori_iot_clock_del(1) + rori_iot_clock_del(3), 0);
    EXPECT_THAT(take(requests),
                ElementsAre(R"(alert.del {"timerId":1})", R"(alert.del {"timerId":3})"));
    EXPECT_EQ(listed(), "1 ");
    // A notice from the cloud needs no confirmation, and the unknown id 6 is told as deleted too.
    EXPECT_EQ(change(R"("operation":"del","target":"alert","idList":["1","6"])"), 0);
    EXPECT_THAT(take(events), ElementsAre("del 3", "del 1", "del 6"));
    EXPECT_EQ(listed(), "none");
}

TEST(Weather, IsFetchedAgainAsTheLastAnswerSays) {
    const auto lasting = [](const char* minutes) {
        // Of these four values only the city and the temperature count. An array and an empty text
        // are left out, hence 2 values.
        return std::string(
                   R"({"data":{"c.city":"Here","w.temp":21,"w.aqi":[],"w.so2":""},"expiration":)") +
               minutes + '}';
    };
    // A usable answer sets the next delay, but never below 1 minute. A failure keeps the old
    // values and is retried after 1 minute, until a run of failures leads to 120. A new answer
    // replaces all the values, and the failure after it waits 1 minute again. 2000000 minutes are
    // 120000000000 ms, more than 32 bits hold.
    const struct {
        std::string answer;
        uint64_t next_minutes;
        size_t values;
    } steps[] = {
        {"", 1, 0},
        {lasting("30"), 30, 2},
        {lasting("0"), 1, 2},
        {lasting("2000000"), 2'000'000, 2},
        {R"({"expiration":30})", 1, 2},
        {R"({"data":{}})", 1, 2},
        {lasting("-1"), 1, 2},
        {"", 1, 2},
        {"", 1, 2},
        {"", 120, 2},
        {R"({"data":{"w.temp":-3},"expiration":5})", 5, 1},
        {"", 1, 1},
    };
    clock_stop();
    ASSERT_EQ(rori_weather_init(), 0);
    ty_publish_event("mqtt.con");
    EXPECT_EQ(weather_in_ms, 5u);
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        answers = {step.answer};
        // The clock moves by the delay that was asked for. The delay is set to 0 first, so a step
        // that schedules nothing cannot pass with an old value.
        clock_pass(int64_t(std::exchange(weather_in_ms, 0)));
        weather_due();
        run_jobs();
        EXPECT_EQ(weather_in_ms, step.next_minutes * 60'000);
        std::vector<RORI_WEATHER_DATA_S> values;
        EXPECT_EQ(rori_weather_all_data_get(values), step.values ? 0 : -1);
        EXPECT_EQ(values.size(), step.values);
    }
    RORI_WEATHER_DATA_S data;
    EXPECT_EQ(rori_weather_single_data_get("c.city", data), -1);
    EXPECT_EQ(rori_weather_single_data_get("w.temp", data), 0);
    EXPECT_EQ(data, (RORI_WEATHER_DATA_S{"w.temp", -3}));
    EXPECT_THAT(requests.front(),
                testing::StartsWith(R"(weather.get {"codes":["w.temp","w.humidity",)"));
}

}  // namespace

int iot_httpc_common_post_simple(std::string_view api, std::string_view, std::string_view json,
                                 std::string_view, JSON_PTR* result) {
    // Keeps the last two parts of the name: "x.y.clock.list" becomes "clock.list". With a single
    // dot the inner search gives npos, adding 1 wraps it to 0, and the whole name stays.
    const size_t last_two = api.rfind('.', api.rfind('.') - 1) + 1;
    requests.push_back(std::string(api.substr(last_two)) + ' ' + std::string(json));
    if (answers.empty()) return OPRT_COM_ERROR;
    JSON_PTR answer(cJSON_Parse(answers.front().c_str()));
    answers.pop_front();
    if (!answer) return OPRT_COM_ERROR;
    // The caller may pass no result pointer. On failure the result is left untouched.
    if (result) *result = std::move(answer);
    return 0;
}

int iot_mqc_app_register_cb(uint32_t protocol, MQC_PROTOCOL_CB handler) {
    if (protocol == 501) on_voice = std::move(handler);
    return 0;
}

int rori_gw_user_dp_reg(const GW_DP_CBS_S& cbs) {
    dp_cbs = cbs;
    return 0;
}

int gw_thread_pool_temp_add(const GW_THRD_TEMP_HDL&, THREAD_POOL_RUN_CB callback) {
    jobs.push_back(std::move(callback));
    return 0;
}

int gw_thread_pool_temp_add_delay(const GW_THRD_TEMP_HDL&, THREAD_POOL_RUN_CB callback, uint32_t) {
    // The delay is ignored: the test decides when a retry is due.
    later_jobs.push_back(std::move(callback));
    return 0;
}

int gw_thread_pool_cr_tm_msg_hand(GW_THRD_POOL_HDL, WORKQ_CB callback, TM_MSG_HANDLE&) {
    weather_due = std::move(callback);
    return 0;
}

int tal_workqueue_start_delayed(const DELAYED_WORK_HANDLE&, uint64_t ms, TIMER_TYPE_E) {
    weather_in_ms = ms;
    return 0;
}
