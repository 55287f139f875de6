/*
 * Tests how missing DP values are fetched from the cloud, from the devices and from other
 * gateways, with time, cloud and reliable queue all moved by hand. gw_dp_sync_add and
 * gw_dp_sync_fill note what is missing, pass_s lets time go by until a send job waits in queue,
 * and run_jobs carries it out against cloud.answer. The tests then look at the model, at what was
 * published and at the queries that went out. No request is made before run_jobs, so a test can
 * set the answer after pass_s.
 */
#include "smart_frame/gw_dp_sync.h"

#include <gmock/gmock.h>

#include <future>
#include <set>
#include <sstream>

#include "components/smart_frame/engine_world.h"
#include "runtime/gw_thread_pool.h"
#include "runtime/sw_timer.h"
#include "smart_frame/dp_report.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/reli_http.h"
#include "tests/eventually.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// DP 4 alone is read-only, and the first test relies on that: its value from the cloud is stored
// but not published.
constexpr char SCHEMA[] =
    R"([{"id":1,"mode":"rw","type":"obj","property":{"type":"bool"}},)"
    R"({"id":2,"mode":"rw","type":"obj","property":{"type":"enum","range":["low","high"]}},)"
    R"({"id":3,"mode":"rw","type":"obj","property":{"type":"value","min":0,"max":9}},)"
    R"({"id":4,"mode":"ro","type":"obj","property":{"type":"enum","range":["normal","alarm"]}}])";

struct CLOUD_S {
    std::vector<std::string> requests;
    std::string answer = "[]";  // empty: none comes
    // Runs after the request is recorded and before the answer is parsed, so a test can make the
    // answer fit the request or add new wishes in between.
    std::function<void()> on_request = [] {};
};
CLOUD_S cloud;

// The reliable queue: runs what waits when the test says so.
struct QUEUE_S {
    // Guards jobs, which are added in whatever thread the code under test sends from.
    std::mutex mtx;
    std::vector<RELI_HTTP_SEND_CB> jobs;
};
QUEUE_S queue;

size_t waiting_jobs() {
    const std::lock_guard lock(queue.mtx);
    return queue.jobs.size();
}

std::vector<std::string> run_jobs() {
    std::vector<RELI_HTTP_SEND_CB> jobs;
    {
        const std::lock_guard lock(queue.mtx);
        // Jobs queued while these are sent stay for the next call.
        jobs.swap(queue.jobs);
    }
    for (const auto& send : jobs)
        for (uint32_t attempt = 1; attempt <= 3 && send(attempt) != 0; ++attempt) continue;
    // One text for each attempt, not for each job: a job that fails three times gives three. This
    // counts on a request being made before its send returns.
    return std::exchange(cloud.requests, {});
}

// Posts a message of its own to the thread and waits until it is handled, so that messages posted
// earlier are done as well. The callback refers to locals, hence it is removed only after the
// wait.
void settle(GW_THRD_POOL_HDL thread) {
    std::promise<void> done;
    uint16_t id = 0;
    gw_thread_pool_reg_msgcb(
        thread, [&](MESSAGE_S&) { done.set_value(); }, id);
    gw_thread_pool_post_msg(thread, id);
    done.get_future().wait();
    gw_thread_pool_unreg_msgcb(thread, id);
}

// Second by second, so that what a timer starts can run as well.
void pass_s(int seconds) {
    for (; seconds > 0; --seconds) {
        hand_now_ms += 1000;
        std::promise<void> done;
        TIMER_ID id = 0;
        // This timer marks the end of what was due. It needs one more millisecond, so a round
        // takes 1001 ms and pass_s(3) moves the clock by 3003 ms.
        sys_add_timer([&] { done.set_value(); }, id);
        sys_start_timer(id, 1, TIMER_ONCE);
        ++hand_now_ms;
        tal_sw_timer_get_num();
        done.get_future().wait();
        // Both threads of the pool are emptied before the next second begins, so work started by a
        // timer does not slip into a later round.
        for (int thread = 0; thread < 2; ++thread) {  // the pool hands them out in turn
            GW_THRD_POOL_HDL pool = nullptr;
            gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "test", pool);
            settle(pool);
        }
    }
}

std::string device(int number) {
    return "dev" + std::to_string(number);
}

// The properties are put in as they are, already as JSON and separated by commas. An empty text
// gives "property":[], a device that the cloud knows but has no values for.
std::string answer_for(const std::string& id, const std::string& properties) {
    return R"({"nodeId":")" + id + R"(","property":[)" + properties + "]}";
}

bool is_known(const std::string& id, uint8_t dpid) {
    OBJ_DP_S value;
    return get_dev_dp_value(id, dpid, value) == 0;
}

// Devices are asked in a thread that comes and goes.
std::vector<SF_DP_QUERY_S> wait_queries() {
    // The records are copied and stay in the world, so a second call would see the same ones
    // again.
    std::vector<SF_DP_QUERY_S> queries;
    (void)eventually([&] {  // none: the test sees it
        const std::lock_guard lock(world().mtx);
        queries = world().queries;
        return !queries.empty();
    });
    return queries;
}

}  // namespace

int gw_reli_http_report_data(RELI_HTTP_SEND_CB send, uint32_t max_attempts, size_t) {
    // The same three attempts that run_jobs makes.
    EXPECT_EQ(max_attempts, 3u);
    const std::lock_guard lock(queue.mtx);
    queue.jobs.push_back(std::move(send));
    return 0;
}

int iot_httpc_common_post_simple(std::string_view api, std::string_view, std::string_view json,
                                 std::string_view, JSON_PTR* result) {
    EXPECT_EQ(api, "thing.shadow.properties.get");
    cloud.requests.emplace_back(json);
    cloud.on_request();
    result->reset(cJSON_Parse(cloud.answer.c_str()));
    // An empty answer does not parse, so result stays null and the request counts as failed, which
    // makes run_jobs try again.
    return *result ? 0 : -1;
}

TEST(GwDpSync, TakesOnlyMissingValuesFromTheCloud) {
    world_start(SCHEMA);
    world_add(LAMP, SCHEMA);
    // DP 1 is wanted twice, and four DPs in all, yet the request below names the device just once
    // and no DPs.
    for (const uint8_t dpid : {1, 1, 2, 3, 4}) EXPECT_EQ(gw_dp_sync_add("", LAMP, dpid), 0);
    // "none" is not in the range of DP 2, and DP 3 gets a string instead of a number. Both are
    // dropped without harm to DPs 1 and 4 beside them.
    cloud.answer = "[" +
                   answer_for(LAMP, R"({"dpId":1,"value":true},{"dpId":2,"value":"none"},)"
                                    R"({"dpId":3,"value":"7"},{"dpId":4,"value":"alarm"})") +
                   "]";
    pass_s(3);
    // Asked for while the request is under way: stays for the next one.
    cloud.on_request = [] { gw_dp_sync_add(GATEWAY, "", 3); };
    EXPECT_THAT(run_jobs(), ElementsAre(R"({"nodeIds":"a4c1380000000001"})"));
    EXPECT_TRUE(is_known(LAMP, 1));
    EXPECT_FALSE(is_known(LAMP, 2)) << "no such name";
    EXPECT_FALSE(is_known(LAMP, 3)) << "no number";
    EXPECT_TRUE(is_known(LAMP, 4)) << "but it is told to nobody, since the smoke may have gone";
    EXPECT_THAT(world_take(&WORLD_S::published),
                ElementsAre(R"({"dps":{"1":true},"cid":"a4c1380000000001","type":"query"})"));

    cloud.on_request = [] {};
    // DP 1 is known by now, so the next request does not name the lamp.
    gw_dp_sync_add("", LAMP, 1);
    // The cloud sends a value for the lamp all the same, and it is not published. The entry
    // without a nodeId is the gateway's own.
    cloud.answer = "[" + answer_for(LAMP, R"({"dpId":1,"value":false})") +
                   R"(,{"property":[{"dpId":3,"value":7}]}])";
    pass_s(3);
    EXPECT_THAT(run_jobs(), ElementsAre(R"({"nodeIds":""})")) << "the gateway wants a value too";
    EXPECT_THAT(world_take(&WORLD_S::published), ElementsAre(R"({"dps":{"3":7},"type":"query"})"));
    // Nothing is asked again, not even the lamp's DPs 2 and 3: they had an answer, if a useless
    // one.
    pass_s(60);
    EXPECT_EQ(waiting_jobs(), 0u);
}

TEST(GwDpSync, FillsInASleeperOnceAndTellsNobody) {
    world_start(SCHEMA);
    for (const char* id : {"sleeper", "unknown"}) {
        world_add(id, SCHEMA);
        gw_dp_sync_fill(id);
    }
    int heard = 0;
    ASSERT_EQ(sf_regist_dp_rept_cb({.dp_rept_post_cb = [&](auto...) { return ++heard; }}), 0);
    const OBJ_DP_S on = {.dpid = 1, .type = PROP_BOOL, .value = {.dp_bool = 1}};
    // The device's own report comes before the answer, which holds the opposite value for DP 1.
    // Its publish is thrown away so that the check below sees only what the answer causes.
    dev_report_dp_json_async("sleeper", {&on, 1});
    world_take(&WORLD_S::published);
    cloud.answer = "[" +
                   answer_for("sleeper", R"({"dpId":1,"value":false},{"dpId":2,"value":"high"},)"
                                         R"({"dpId":3,"value":7})") +
                   "]";
    pass_s(3);
    EXPECT_THAT(run_jobs(), ElementsAre(R"({"nodeIds":"sleeper,unknown"})"));
    EXPECT_TRUE(is_known("sleeper", 2) && is_known("sleeper", 3));
    EXPECT_THAT(world_take(&WORLD_S::published), IsEmpty()) << "the cloud has them";
    // The one call is for the device's own report; the values filled in from the cloud do not
    // reach the callback.
    EXPECT_EQ(heard, 1);
    // "unknown" got no answer, but unlike a DP noted with gw_dp_sync_add it leads neither to
    // another request nor to a query.
    pass_s(200);
    EXPECT_EQ(waiting_jobs(), 0u);
    EXPECT_THAT(world().queries, IsEmpty()) << "it sleeps";
}

TEST(GwDpSync, FillsInASleeperWhoseFirstRequestHasFailed) {
    // The lookup of names in the request below needs single digits: with ten devices, "dev1" would
    // also be found in "dev10".
    constexpr int SLEEPERS = 9;  // one more than a request has room for
    world_start(SCHEMA);
    for (int i = 1; i <= SLEEPERS; i++) {
        world_add(device(i), SCHEMA);
        gw_dp_sync_fill(device(i));
    }
    int failures = 1;
    // Fails the first attempt and answers later ones for just the devices they name. The first
    // entry is preceded by "[" and the others by a comma, so two devices give [{..},{..}].
    cloud.on_request = [&] {
        cloud.answer = "";
        if (failures-- > 0) return;
        for (int i = 1; i <= SLEEPERS; i++)
            if (cloud.requests.back().find(device(i)) != std::string::npos)
                cloud.answer += (cloud.answer.empty() ? "[" : ",") +
                                answer_for(device(i), R"({"dpId":3,"value":7})");
        cloud.answer += ']';
    };
    // The ninth device does not fit into the first request, so more than one round is needed.
    for (int i = 0; i < 3; i++) {
        pass_s(60);
        run_jobs();
    }
    for (int i = 1; i <= SLEEPERS; i++) EXPECT_TRUE(is_known(device(i), 3)) << device(i);
}

TEST(GwDpSync, KeepsWhatTheDeviceReportsMeanwhile) {
    world_start(SCHEMA);
    world_add(LAMP, SCHEMA);
    SF_DP_REPT_CBS_S hooks;
    // Lets the device report false just while the cloud's true is on its way out. Only form 1 is
    // answered this way, and the value left out of the record is zero, thus false.
    hooks.dp_rept_pre_cb = [](const SF_DP_REPT_S& report) {
        const OBJ_DP_S off = {.dpid = 1, .type = PROP_BOOL};
        return report.form == 1 ? dev_report_dp_json_async(LAMP, {&off, 1}) : 0;
    };
    ASSERT_EQ(sf_regist_dp_rept_cb(hooks), 0);
    gw_dp_sync_add("", LAMP, 1);
    cloud.answer = "[" + answer_for(LAMP, R"({"dpId":1,"value":true})") + "]";
    pass_s(3);
    EXPECT_THAT(run_jobs(), SizeIs(1));
    // Only the device's report goes out: it lacks the "type":"query" that values from the cloud
    // carry.
    EXPECT_THAT(world_take(&WORLD_S::published),
                ElementsAre(R"({"dps":{"1":false},"cid":"a4c1380000000001"})"));
}

TEST(GwDpSync, AsksTheDeviceThatTheCloudDoesNotKnow) {
    world_start(SCHEMA);
    gw_dp_sync_init();
    for (int i = 0; i < 10; ++i) {
        world_add(device(i), SCHEMA);
        gw_dp_sync_add("", device(i), 1);
    }
    // No such device was added, and neither request below names it.
    gw_dp_sync_add("", "removed", 1);
    // The cloud knows all but the first.
    cloud.answer = "[";
    for (int i = 1; i < 10; ++i)
        cloud.answer += (i > 1 ? "," : "") + answer_for(device(i), R"({"dpId":1,"value":true})");
    cloud.answer += "]";
    // Swaps in a poor answer for the first request: only dev1 is in it, without any values. The
    // full one is kept for the second request.
    const std::string all = std::exchange(cloud.answer, "[" + answer_for(device(1), "") + "]");

    pass_s(3);
    EXPECT_THAT(run_jobs(),
                ElementsAre(R"({"nodeIds":"dev0,dev1,dev2,dev3,dev4,dev5,dev6,dev7"})"));
    pass_s(3);
    cloud.answer = all;
    // dev1 is gone since it had an answer, even an empty one. Eight names fit, so dev7 is left
    // out, but its value in the full answer is taken all the same, as the loop below shows.
    EXPECT_THAT(run_jobs(), ElementsAre(R"({"nodeIds":"dev8,dev9,dev0,dev2,dev3,dev4,dev5,dev6"})"))
        << "those that were not asked for come first";
    for (int i = 2; i < 10; ++i) EXPECT_TRUE(is_known(device(i), 1)) << i;

    // Only dev0 is still open. Four to six requests in 150 seconds mean one about every 25 to 37
    // seconds.
    size_t requests = 0;
    for (int s = 0; s < 150; ++s) {
        if (s == 90) {
            const std::lock_guard lock(world().mtx);
            EXPECT_THAT(world().queries, IsEmpty()) << "too soon after the start";
        }
        pass_s(1);
        const auto sent = run_jobs();
        requests += sent.size();
        for (const std::string& request : sent) EXPECT_EQ(request, R"({"nodeIds":"dev0"})");
    }
    EXPECT_GE(requests, 4u);
    EXPECT_LE(requests, 6u);
    const auto queries = wait_queries();
    // The device gets a single query, however often the cloud was asked about it.
    ASSERT_THAT(queries, SizeIs(1));
    EXPECT_EQ(queries[0].cid, "dev0");
    EXPECT_THAT(queries[0].dpid, ElementsAre(1));
}

TEST(GwDpSync, WaitsWithOneRequestForTheCloud) {
    world_start(SCHEMA);
    world_add(LAMP, SCHEMA);
    // Adds the same DP again every second, to show that repeated wishes do not restart the waiting
    // times.
    const auto keep_asking = [](int seconds) {
        for (int i = 0; i < seconds; ++i) {
            gw_dp_sync_add("", LAMP, 1);
            pass_s(1);
        }
    };
    keep_asking(4);
    EXPECT_EQ(waiting_jobs(), 1u) << "new requests put the first one off";
    // 150 seconds have passed by the end of this, and the job that nobody has run yet still keeps
    // a second one from being queued.
    keep_asking(146);
    EXPECT_EQ(waiting_jobs(), 1u);
    EXPECT_THAT(wait_queries(), SizeIs(1)) << "new requests put the question to the device off";
    cloud.answer = "";
    EXPECT_THAT(run_jobs(), SizeIs(3)) << "tries";
    // After the failed attempts the next request comes between 28 and 31 seconds later.
    pass_s(28);
    EXPECT_EQ(waiting_jobs(), 0u);
    pass_s(3);
    EXPECT_EQ(waiting_jobs(), 1u);

    // A device has room for 32 wanted DPs. The 33rd is refused, but 32 is accepted again because
    // it is already in the list. The ids need not be in the schema.
    for (int dpid = 1; dpid <= 32; ++dpid) EXPECT_EQ(gw_dp_sync_add("", LAMP, uint8_t(dpid)), 0);
    EXPECT_EQ(gw_dp_sync_add("", LAMP, 33), -1);
    EXPECT_EQ(gw_dp_sync_add("", LAMP, 32), 0);
}

TEST(GwDpSync, AsksOtherGatewaysOverTheLan) {
    world_start(SCHEMA);
    struct {
        std::mutex mtx;
        std::vector<std::string> queries;
        std::vector<std::string> answers;
        std::set<std::string> closed = {"gwX"};
        GW_DP_SYNC_ANSWER_CB answer;
    } lan;
    const auto take = [&] {
        const std::lock_guard lock(lan.mtx);
        return std::exchange(lan.queries, {});
    };
    // Collects the answers that are passed on, each with the gateway it came from.
    gw_dp_sync_reg_sta_cond_cb([&](std::string_view gw_id, std::string_view json) {
        lan.answers.push_back(std::string(gw_id) + " " + std::string(json));
    });
    gw_dp_sync_reg_lan_cbs({
        .query =
            [&](std::string_view gw_id, std::string_view dev_id, std::span<const uint8_t> dpids) {
                std::ostringstream text;
                text << gw_id << ' ' << dev_id;
                for (const int dpid : dpids) text << ' ' << dpid;
                const bool quick = dev_id == "quick";
                // The answer is there before the round is over.
                if (quick) lan.answer(gw_id, R"({"cid":"quick","dps":{"4":true}})");
                const std::lock_guard lock(lan.mtx);
                lan.queries.push_back(text.str());
            },
        .reg_answer = [&](GW_DP_SYNC_ANSWER_CB handler) { lan.answer = std::move(handler); },
        .allow =
            [&](std::string_view gw_id) { return int(!lan.closed.contains(std::string(gw_id))); },
    });
    gw_dp_sync_add("gw2", "mute", 1);
    gw_dp_sync_add("gw2", "slow", 1);
    gw_dp_sync_add("gw2", "slow", 2);
    gw_dp_sync_add("gwX", "far", 1);
    gw_dp_sync_add("gw2", "quick", 4);
    pass_s(3);
    // The device added last is asked first, and the two DPs of "slow" share one query. "far" is
    // missing because its gateway is not allowed yet.
    EXPECT_THAT(take(), ElementsAre("gw2 quick 4", "gw2 slow 1 2", "gw2 mute 1"));
    EXPECT_THAT(lan.answers, ElementsAre(R"(gw2 {"cid":"quick","dps":{"4":true}})"));

    gw_dp_sync_add("gw2", "slow", 3);
    // None of these is passed on. The last one is well formed, though, and ends the wait for DPs 1
    // and 2 of "slow": they are not asked for again below.
    for (const char* json : {"", "[", R"({"cid":5,"dps":{}})", R"({"cid":"slow","dps":[1]})",
                             R"({"cid":"slow","dps":{}})"})
        lan.answer("gw2", json);
    EXPECT_THAT(lan.answers, SizeIs(1)) << "an answer without values";
    pass_s(3);
    EXPECT_THAT(take(), ElementsAre("gw2 slow 3")) << "asked for after the query";
    lan.answer("gw2", R"({"cid":"slow","dps":{"3":1}})");

    // "mute" never answers: one query above and four here make the five tries, after which it is
    // given up. The closed gateway uses up no tries in this time.
    std::vector<std::string> later;
    for (int s = 0; s < 300; ++s) {
        pass_s(1);
        for (auto& query : take()) later.push_back(query);
    }
    EXPECT_THAT(later, testing::AllOf(SizeIs(4), testing::Each("gw2 mute 1"))) << "5 tries in all";
    lan.closed.clear();
    pass_s(31);
    EXPECT_THAT(take(), ElementsAre("gwX far 1")) << "kept until it may be asked";
}
