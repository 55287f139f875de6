#include "svc_devos/rori_devos_mqc.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "components/storage/store_test.h"
#include "components/svc_devos/devos_world.h"
#include "runtime/event_bus.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

void start(const std::string& folder) {
    power_on(folder);
    ASSERT_EQ(gw_cntl_update([](GW_CNTL_S& gw) {
                  gw.is_init = true;
                  gw.gw_wsm.stat = GW_STAT_ACTIVE;
                  return 0;
              }),
              0);
    ASSERT_EQ(rori_devos_mqc_init(), 0);
}

// Keeps "wq_system" busy until `open` is set.
void hold_queue(std::promise<void>& open) {
    std::promise<void> entered;
    ASSERT_EQ(tal_workq_schedule(WORKQ_SYSTEM,
                                 [&] {
                                     entered.set_value();
                                     open.get_future().wait();
                                 }),
              0);
    entered.get_future().wait();
}

TEST(CloudCommands, LeavesTheHome) {
    const struct {
        const char* message;
        const char* reset;
    } cases[] = {
        {R"({"protocol":11,"type":"RESET_FACTORY"})", "reset_cb 3"},
        {R"({"protocol":11,"type":"else"})", "reset_cb 1"},
        {R"({"protocol":11,"data":{}})", "reset_cb 1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        const TempDir dir;
        one_life([&] {
            start(dir.path());
            EXPECT_EQ(deliver(11, c.message), 0);
            settle();
            const auto notes = take_notes();
            EXPECT_THAT(notes, Contains("mqtt quit"));
            EXPECT_THAT(notes, Contains(c.reset));
        });
    }
}

TEST(CloudCommands, StaysReachableWhenItCannotLeave) {
    const TempDir dir;
    one_life([&] {
        start(dir.path());
        std::promise<void> open;
        hold_queue(open);
        while (tal_workq_schedule(WORKQ_SYSTEM, [] {}) == 0) continue;
        EXPECT_EQ(deliver(11, "{}"), -1);
        EXPECT_THAT(take_notes(), IsEmpty());
        open.set_value();
        while (tal_workq_schedule(WORKQ_SYSTEM, [] {}) != 0) std::this_thread::yield();
        settle();
    });
}

TEST(CloudCommands, TakesSummerTime) {
    const auto long_list = [](size_t size) { return "[\"" + std::string(size - 4, 'x') + "\"]"; };
    const std::string fits = long_list(256);
    const struct {
        const char* what;
        std::string message;
        int ret;
        std::string stored;
    } cases[] = {
        {"periods", R"({"data":{"dstIntervals":[[1711846800,1729990800]]}})", 0,
         "[[1711846800,1729990800]]"},
        {"none", R"({"data":{"dstIntervals":[]}})", 0, "[]"},
        {"all that fits", R"({"data":{"dstIntervals":)" + fits + "}}", 0, fits},
        {"too long", R"({"data":{"dstIntervals":)" + long_list(257) + "}}", 0, fits},
        {"no list", R"({"data":{"dstIntervals":7}})", -8, fits},
        {"missing", R"({"data":{}})", -1, fits},
        {"no data", "{}", -1, fits},
    };
    const TempDir dir;
    one_life([&] {
        start(dir.path());
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            EXPECT_EQ(deliver(41, c.message), c.ret);
            GW_AI stored;
            EXPECT_EQ(wd_gw_actv_if_read(stored), 0);
            EXPECT_EQ(stored.s_time_z, c.stored);
            EXPECT_EQ(get_gw_cntl()->gw_ai.s_time_z, c.stored);
        }
    });
}

TEST(CloudCommands, FetchesNewSettingsBehindTheMessage) {
    const TempDir dir;
    one_life([&] {
        start(dir.path());
        std::promise<void> returned;
        std::vector<std::string> bodies;
        world.cloud = [&](const std::string&, const std::string& body) {
            bodies.push_back(body);
            if (bodies.size() > 1) return ANSWER_S{};
            EXPECT_EQ(returned.get_future().wait_for(std::chrono::minutes(1)),
                      std::future_status::ready);
            return ANSWER_S{R"({"rateRule":{"rules":[],"ackId":"r1"}})"};
        };
        EXPECT_EQ(deliver(27, R"({"data":{"cfgType":"RATERULE"}})"), 0);
        returned.set_value();
        settle();
        EXPECT_THAT(bodies, ElementsAre(R"({"type":"[\"rateRule\"]"})", R"({"ackIds":["r1"]})"));

        std::string device;
        ty_subscribe_event("schema.ug.cid", "test", [&](void* cid) {
            device = static_cast<const char*>(cid);
            return 0;
        });
        EXPECT_EQ(deliver(27, R"({"data":{"cfgType":"schema","cid":"sub1"}})"), 0);
        settle();
        EXPECT_EQ(device, "sub1");

        (void)take_notes();
        EXPECT_EQ(deliver(27, R"({"data":{"cfgType":"other"}})"), 0);
        EXPECT_EQ(deliver(27, R"({"data":{"cfgType":7}})"), -1);
        settle();
        EXPECT_THAT(take_notes(), IsEmpty());
    });
}

TEST(CloudCommands, TellsTheSignal) {
    const TempDir dir;
    one_life([&] {
        start(dir.path());
        EXPECT_EQ(deliver_request(R"({"reqType":"sigQry"})"), 0);
        EXPECT_THAT(take_notes(),
                    ElementsAre(R"(answer {"reqType":"sigQry","data":{"signal":0}})"));
    });
}

}  // namespace
