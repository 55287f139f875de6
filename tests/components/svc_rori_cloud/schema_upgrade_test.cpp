// The schema loops, with a clock that the test sets and a cloud that it plays.
#include "svc_rori_cloud/schema_upgrade.h"
#include "smart_frame/sf_init.h"
#include "tests/eventually.h"

#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"
#include "tests/test_cloud.h"

namespace {

constexpr int64_t STEP_MS = 10'000;
constexpr int64_t HOUR_MS = 3'600'000;
constexpr const char* SCHEMA = R"([{"id":1,"mode":"rw","type":"raw"}])";

std::atomic<const char*> newest = "{}";  // what the cloud answers

struct CALLS_S {
    std::mutex mtx;
    std::condition_variable changed;
    std::deque<std::string> names;
};
CALLS_S& calls() {
    static auto* all = new CALLS_S;
    return *all;
}
void note(std::string name) {
    const std::lock_guard lock(calls().mtx);
    calls().names.push_back(std::move(name));
    calls().changed.notify_all();
}
std::string next_call(int timeout_ms = 60'000) {
    CALLS_S& all = calls();
    std::unique_lock lock(all.mtx);
    if (!all.changed.wait_for(lock, std::chrono::milliseconds(timeout_ms),
                              [&] { return !all.names.empty(); }))
        return "";
    std::string name = all.names.front();
    all.names.pop_front();
    return name;
}

void settle_queue() {
    wait_behind([](WORKQ_CB work) { return tal_workq_schedule(WORKQ_SYSTEM, work); });
}

std::string call_after(int64_t ms) {
    settle_queue();  // the step before has set its timer
    clock_pass(ms);
    settle_queue();
    return next_call(0);
}
std::string next_step() {
    std::string name;
    for (int i = 0; i < 200 && name.empty(); i++) name = call_after(STEP_MS);
    return name;
}

class SchemaUpgrade : public testing::Test {
protected:
    void SetUp() override {
        clock_stop();
        test_cloud().connected = true;
        test_cloud().usual_answer = [](const std::string& api,
                                       const std::string& body) -> ANSWER_S {
            const JSON_PTR asked(cJSON_Parse(body.c_str()));
            const std::string node = json_string(asked.get(), "nodeId");
            note(api + (node.empty() ? "" : ' ' + node));
            return {newest.load()};
        };
        ASSERT_EQ(ws_db_init(dir_.path()), 0);
        ASSERT_EQ(wd_gw_schema_write("s1", SCHEMA), 0);
        ASSERT_EQ(gw_cntl_update([](GW_CNTL_S& gw) {
                      gw.ext_stat = GW_EXT_NORMAL;
                      gw.gw_if.id = "gw1";
                      gw.gw_if.s_id = "s1";
                      return 0;
                  }),
                  0);
        ASSERT_EQ(rori_svc_netmgr_linkage_init_all(1), 0);
        ASSERT_EQ(ty_subscribe_event("schema.update", "test",
                                     [](void*) {
                                         note("event");
                                         return 0;
                                     }),
                  0);
    }

    const TempDir dir_;
};

TEST_F(SchemaUpgrade, RunsUpdatesThenGetsWhileOnline) {
    std::atomic<int> updates = 0;
    const auto update = [&] {
        note("update");
        return ++updates < 2 ? SCHEMA_UPGRADE_AGAIN : SCHEMA_UPGRADE_NEXT;
    };
    const auto get = [](bool& got_new) {
        note("get");
        got_new = true;
        return SCHEMA_UPGRADE_NEXT;
    };
    ASSERT_EQ(ty_schema_upgrade_register(update, get), 0);
    EXPECT_EQ(ty_schema_upgrade_register(update, get), -1);
    EXPECT_EQ(call_after(STEP_MS), "");  // offline

    ASSERT_EQ(ty_publish_event("mqtt.con"), 0);
    EXPECT_EQ(next_step(), "update");
    EXPECT_EQ(next_step(), "update");
    EXPECT_EQ(next_step(), "rori.device.schema.newest.get gw1");
    EXPECT_EQ(next_step(), "get");
    EXPECT_EQ(next_call(), "event");

    // Then twice a day at most, or when the cloud asks.
    EXPECT_EQ(call_after(11 * HOUR_MS), "");
    EXPECT_EQ(call_after(13 * HOUR_MS), "rori.device.schema.newest.get gw1");
    EXPECT_EQ(next_step(), "get");
    EXPECT_EQ(next_call(), "event");
    std::string asked;
    ASSERT_EQ(ty_subscribe_event("schema.ug.cid", "test",
                                 [&](void* id) {
                                     asked = static_cast<const char*>(id);
                                     return 0;
                                 }),
              0);
    ASSERT_EQ(rori_svc_schema_upgrade_start("sub1"), 0);
    EXPECT_EQ(asked, "sub1");
    EXPECT_EQ(next_step(), "rori.device.schema.newest.get gw1");
}

TEST_F(SchemaUpgrade, KeepsTheGatewaysOwnSchema) {
    ASSERT_EQ(sf_init(), 0);  // the engine judges each schema
    ASSERT_EQ(ty_publish_event("mqtt.con"), 0);
    const std::string get = "rori.device.schema.newest.get gw1";
    const std::string update = "rori.device.schema.version.update";
    std::string stored;

    // The one of the activation has no version yet. That makes it no new one.
    newest =
        R"({"schemaId":"s1","version":"v1","schema":"[{ \"id\":1, \"mode\":\"rw\", \"type\":\"raw\"}]"})";
    ASSERT_EQ(rori_svc_schema_upgrade_start(""), 0);
    EXPECT_EQ(next_step(), get);
    EXPECT_EQ(next_call(), update);
    EXPECT_EQ(next_call(100), "");

    ASSERT_EQ(rori_svc_schema_upgrade_start(""), 0);
    EXPECT_EQ(next_step(), get);
    EXPECT_EQ(next_call(100), "");  // known by now

    for (const char* bad :
         {R"({"schemaId":"s1","version":"v2","schema":"cut [{"})",
          R"({"schemaId":"s1","version":"v2","schema":)"
          R"("[{\"id\":1,\"mode\":\"rw\",\"property\":{\"type\":\"date\"}}]"})"}) {
        newest = bad;
        ASSERT_EQ(rori_svc_schema_upgrade_start(""), 0);
        EXPECT_EQ(next_step(), get);
        EXPECT_EQ(next_call(100), "");
        EXPECT_EQ(wd_gw_schema_read("s1", stored), 0);
        EXPECT_EQ(stored, SCHEMA);
    }

    newest =
        R"({"schemaId":"s2","version":"v1","schema":"[{\"id\":2,\"mode\":\"ro\",\"type\":\"raw\"}]"})";
    ASSERT_EQ(rori_svc_schema_upgrade_start(""), 0);
    EXPECT_EQ(next_step(), get);
    EXPECT_EQ(next_call(), update);
    EXPECT_EQ(next_call(), "event");
    EXPECT_EQ(wd_gw_schema_read("s2", stored), 0);
    EXPECT_EQ(stored, R"([{"id":2,"mode":"ro","type":"raw"}])");
    EXPECT_EQ(get_gw_cntl()->gw_if.s_id, "s2");
}

}  // namespace
