#include "svc_devos/rori_devos_reset.h"

#include <gmock/gmock.h>

#include <future>

#include "components/storage/store_test.h"
#include "components/svc_devos/devos_world.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"

using ::testing::ElementsAreArray;

namespace {

constexpr const char* CLOUD = "api rori.device.reset";
std::string reset_body;

void bind_to_home(const std::string& folder) {
    boot(folder);
    world.cloud = [](const std::string&, const std::string& body) {
        reset_body = body;
        return ANSWER_S{activation_answer("1")};
    };
    bind("AYabcdefghprod");
    settle();
    ASSERT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
    (void)take_notes();
}

struct CASE_S {
    const char* what;
    int (*leave)(const GW_RESET_REQ_S&);
    GW_RESET_REQ_S request;
    bool online;
    int type;
    int stat;
    std::vector<std::string> cloud;  // what is done about it
};

TEST(Reset, LeavesTheHomeInEachWay) {
    const std::vector<std::string> told = {CLOUD};
    const std::vector<std::string> left = {"mqtt quit", "lan closed"};
    const CASE_S cases[] = {
        {"factory, online", gw_unregister, {0, 0}, true, 0, 0, told},
        {"factory, offline", gw_unregister, {0, 0}, false, 0, 0, {}},
        {"factory, lazy", gw_unregister, {0, 1}, true, 0, 0, left},
        {"factory by the cloud", gw_unregister, {1, 0}, true, 3, 0, {}},
        {"unactive, online", gw_unactive, {0, 0}, true, 2, 1, told},
        {"unactive, lazy", gw_unactive, {0, 1}, true, 2, 1, left},
        {"unactive by the cloud", gw_unactive, {1, 0}, true, 1, 1, {}},
        {"unactive by the installer", gw_unactive, {2, 0}, false, 1, 1, {}},
    };
    for (const CASE_S& c : cases) {
        SCOPED_TRACE(c.what);
        const TempDir dir;
        one_life([&] {
            bind_to_home(dir.path());
            test_cloud().connected = c.online;
            ASSERT_EQ(c.leave(c.request), 0);
            settle();
            const std::string type = std::to_string(c.type);
            std::vector<std::string> expected = {"status 0"};
            expected.insert(expected.end(), c.cloud.begin(), c.cloud.end());
            for (const char* what : {"links reset ", "timers reset", "event dev.reset ",
                                     "event dev.reset.gw ", "reset_cb "})
                expected.push_back(std::string(what) + (strstr(what, "timers") ? "" : type));
            EXPECT_THAT(take_notes(), ElementsAreArray(expected));
            if (c.cloud == told) {
                EXPECT_EQ(reset_body,
                          c.stat ? R"({"resetFactory":false})" : R"({"resetFactory":true})");
            }

            GW_WSM wsm;
            EXPECT_EQ(wd_gw_wsm_read(wsm), 0);
            EXPECT_EQ(wsm.stat, c.stat);
            EXPECT_EQ(wsm.token, c.request.lazy ? "abcdefgh" : "");
            std::string schema;
            EXPECT_EQ(wd_common_read("schema1", schema) == 0, c.stat == 1);
            std::string region;
            EXPECT_EQ(get_last_reset_region(region) == 0, c.type == 0);
            EXPECT_EQ(region, c.type == 0 ? "AY" : "");
        });
        one_life([&] {
            boot(dir.path());
            EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_UNACTIVE);
            EXPECT_EQ(count_notes("event dev.reset 4"), 0);
            GW_AI keys;
            EXPECT_EQ(wd_gw_actv_if_read(keys), 0);
            EXPECT_EQ(keys.lckey.empty(), c.stat == 0) << "none outlives a factory reset";
        });
    }
}

// The cloud's command and its answer to a request that is under way may both
// tell that the gateway has left. The first reset ends the program.
TEST(Reset, OfTwoRequestsTheOneThatClearsMoreCounts) {
    using LEAVE = int (*)(const GW_RESET_REQ_S&);
    for (const auto& [first, second] : {std::pair<LEAVE, LEAVE>(gw_unregister, gw_unactive),
                                        std::pair<LEAVE, LEAVE>(gw_unactive, gw_unregister)}) {
        const TempDir dir;
        one_life([&] {
            bind_to_home(dir.path());
            std::promise<void> asked, answer;
            ASSERT_EQ(tal_workq_schedule(WORKQ_SYSTEM,
                                         [&] {
                                             asked.set_value();
                                             answer.get_future().wait();
                                         }),
                      0);
            asked.get_future().wait();  // resets go before what has not begun
            ASSERT_EQ(first({.remote = 1}), 0);
            ASSERT_EQ(second({.remote = 1}), 0);
            answer.set_value();
            settle();
            EXPECT_EQ(count_notes("reset_cb 3"), 1);
            EXPECT_EQ(count_notes("reset_cb 1"), 0);
        });
    }
}

// Then only the store knows which home it leaves.
TEST(Reset, WorksBeforeTheDeviceOsHasStarted) {
    const TempDir dir;
    one_life([&] { bind_to_home(dir.path()); });
    one_life([&] {
        power_on(dir.path());
        ASSERT_EQ(gw_unregister({}), 0);
        settle();
        EXPECT_EQ(count_notes("reset_cb 0"), 1);
        std::string region;
        EXPECT_EQ(get_last_reset_region(region), 0);
        EXPECT_EQ(region, "AY");
    });
}

// What the power cuts off after the activation is cleared and before everybody
// has heard of it, the next start makes good.
TEST(Reset, IsToldAtTheNextStartWhenThePowerFailsBefore) {
    for (const auto& [type, told] : {std::pair(GW_RESET_LOCAL_FACTORY, "event dev.reset.gw 4"),
                                     std::pair(GW_RESET_REMOTE_UNACTIVE, "event dev.reset.gw 6")}) {
        const TempDir dir;
        one_life([&] {
            bind_to_home(dir.path());
            ASSERT_EQ(gw_reset(type, 0), 0);
        });
        for (const int times : {1, 0}) {
            one_life([&] {
                boot(dir.path());
                settle();
                EXPECT_EQ(count_notes(told), times);
            });
        }
    }
    const TempDir dir;
    one_life([&] {
        bind_to_home(dir.path());
        const auto is_marked = [] {
            std::string mark;
            return wd_common_read(GW_PROD_CHG_KEY, mark) == 0;
        };
        bool was_marked = false;  // when the last one hears of it
        ASSERT_EQ(reset_listen("last", [&](GW_RESET_TYPE_E) { was_marked = is_marked(); }), 0);
        ASSERT_EQ(gw_unregister({}), 0);
        settle();
        EXPECT_TRUE(was_marked);
        EXPECT_FALSE(is_marked());
    });
}

TEST(Reset, GoesOnWhenTheStoreTakesNothing) {
    const TempDir dir;
    one_life([&] {
        bind_to_home(dir.path());
        std::filesystem::remove_all(dir.path());
        ASSERT_EQ(gw_unactive({1, 0}), 0);
        settle();
        EXPECT_EQ(count_notes("reset_cb 1"), 1);
        EXPECT_EQ(get_gw_active_stat(), GW_STAT_UNACTIVE);
    });
}

}  // namespace
