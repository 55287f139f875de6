#include "svc_devos/rori_svc_devos_activate.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "components/storage/store_test.h"
#include "components/svc_devos/devos_world.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/cloud_api.h"

using ::testing::Contains;

namespace {

constexpr const char* ACTIVE = "api rori.device.active";

GW_WSM stored_wsm() {
    GW_WSM wsm;
    EXPECT_EQ(wd_gw_wsm_read(wsm), 0);
    return wsm;
}

struct CASE_S {
    const char* what;
    const char* token;
    int code;  // of the request
    std::string answer;
    int requests;
    const char* result;
    int ext_stat;
};

std::string without(const char* member) {
    const JSON_PTR json(cJSON_Parse(activation_answer("1").c_str()));
    cJSON_DeleteItemFromObject(json.get(), member);
    return json_text(json);
}

TEST(Activation, TellsHowItEnded) {
    const std::string good = activation_answer("1");
    std::string long_id = good;
    long_id.replace(long_id.find("id1"), 3, "an_id_of_more_than_25_characters");
    std::string own_record = good;
    own_record.replace(own_record.find("schema1"), 7, "gw_bi");
    std::string short_key = good;
    short_key.replace(short_key.find(local_key("1")), 16, "short");
    const CASE_S cases[] = {
        {"bound", "AYabcdefghprod", 0, good, 1, "result 1", 2},
        {"no environment", "AYabcdefgh", 0, good, 1, "result 1", 2},
        {"short token", "AYabcdefg", 0, good, 0, "result 4", 2},
        {"no token", "", 0, good, 0, "result 4", 2},
        {"cloud away", "AYabcdefgh", -1, "", 3, "result 3", 2},
        {"bound to another", "AYabcdefgh", OPRT_API_ALREADY_BIND, "", 1, "result 4", 6},
        {"no answer", "AYabcdefgh", 0, "null", 1, "result 4", 2},
        {"no key", "AYabcdefgh", 0, without("secKey"), 1, "result 4", 2},
        {"short local key", "AYabcdefgh", 0, short_key, 1, "result 4", 2},
        {"no schema", "AYabcdefgh", 0, without("schema"), 1, "result 4", 2},
        {"no time zone", "AYabcdefgh", 0, without("stdTimeZone"), 1, "result 1", 2},
        {"long id", "AYabcdefgh", 0, long_id, 1, "result 4", 2},
        {"schema over the identity", "AYabcdefgh", 0, own_record, 1, "result 4", 2},
    };
    for (const CASE_S& c : cases) {
        SCOPED_TRACE(c.what);
        const TempDir dir;
        one_life([&] {
            boot(dir.path());
            (void)take_notes();
            world.cloud = [&](auto, auto) { return ANSWER_S{c.answer, c.code}; };
            bind(c.token, 3);
            for (int second = 0; second < 6; ++second) {
                settle();
                fire_timers();
            }
            EXPECT_EQ(count_notes(ACTIVE), c.requests);
            EXPECT_EQ(count_notes(c.result), 1);
            const bool bound = std::string(c.result) == "result 1";
            EXPECT_EQ(rori_svc_devos_get_state(),
                      bound ? DEVOS_STATE_ACTIVE : DEVOS_STATE_UNACTIVE);
            EXPECT_EQ(count_notes("event dev.run"), bound);
            EXPECT_EQ(stored_wsm().stat, bound ? 2 : 0);
            EXPECT_EQ(get_gw_cntl()->ext_stat, c.ext_stat);
            GW_BI identity;
            EXPECT_EQ(wd_gw_base_if_read(identity), 0);
            EXPECT_EQ(identity.uuid, "uuid1");
            if (bound) return;

            // The next one has all chances.
            (void)take_notes();
            world.cloud = [&](auto, auto) { return ANSWER_S{good}; };
            bind("AYabcdefghprod");
            settle();
            EXPECT_EQ(count_notes("result 1"), 1);
            EXPECT_EQ(get_gw_cntl()->ext_stat, 2);
        });
    }
}

TEST(Activation, WaitsForANetworkAsLongAsItTakes) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        world.link_up = false;
        world.cloud = [](auto, auto) { return ANSWER_S{activation_answer("1")}; };
        bind("AYabcdefghprod", 1);
        for (int second = 0; second < 20; ++second) {
            settle();
            EXPECT_THAT(fire_timers(), Contains(1000));
        }
        settle();
        world.link_up = true;
        fire_timers();
        settle();
        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
    });
}

// Whatever fills the queue of ordinary work for a while, nobody else would start
// the activation again.
TEST(Activation, OutlivesAFullQueue) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        bind("AYabcdefghprod");  // the cloud is away
        settle();
        world.cloud = [](auto, auto) { return ANSWER_S{activation_answer("1")}; };
        std::promise<void> go_on;
        ASSERT_EQ(tal_workq_schedule(WORKQ_SYSTEM, [&] { go_on.get_future().wait(); }), 0);
        while (tal_workqueue_schedule(tal_workq_get_handle(WORKQ_SYSTEM), [] {}) == 0) continue;
        EXPECT_THAT(fire_timers(), Contains(1000));
        go_on.set_value();
        while (tal_workq_get_num(WORKQ_SYSTEM) > 0) std::this_thread::yield();
        fire_timers();
        settle();
        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
    });
}

// While a member of a home renews its activation, it listens to requests. None
// of them may take it out of that home, or keep it from coming back.
TEST(Activation, StaysInTheHomeWhoeverAsks) {
    const TempDir dir;
    const auto cloud = [](const std::string& api, const std::string& body) {
        if (api == "rori.device.token.create") return ANSWER_S{R"({"token":"own"})"};
        EXPECT_EQ(body.find("stranger"), std::string::npos);
        return ANSWER_S{activation_answer("1")};
    };
    one_life([&] {
        boot(dir.path());
        world.cloud = cloud;
        bind("AYabcdefghprod");
        settle();
    });
    one_life([&] {
        DEVOS_INIT_PARAM_S firmware = this_firmware();
        firmware.product_key = "product2";
        firmware.sw_ver = "1.0.1";
        boot(dir.path(), firmware);  // the cloud is away
        ASSERT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVATING);
        bind("ZZstrangerest");
        LINK_ACTIVATE_S request;
        request.type = 1;
        request.data = std::make_shared<const std::string>(activation_answer("9"));
        (void)rori_svc_netmgr_linkage_activate(nullptr, request);
        settle();
        request.stage = LINK_ACTIVATE_STOP;
        (void)rori_svc_netmgr_linkage_activate(nullptr, request);
        settle();
        EXPECT_EQ(get_gw_cntl()->gw_wsm.region, "AY");
        EXPECT_EQ(get_gw_dev_id(), "id1");

        world.cloud = cloud;
        fire_timers();
        settle();
        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
        EXPECT_EQ(get_gw_cntl()->gw_if.pk, "product2");
    });
}

// Two phones bind at the same time, or one does it twice. The first request is
// under way when the second comes: its answer belongs to a token that no longer
// counts.
TEST(Activation, StoresOneAnswerWhenTwoRequestsMeet) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        (void)take_notes();
        std::promise<void> asked;
        std::promise<void> answer;
        std::atomic<int> requests = 0;
        world.cloud = [&](const std::string&, const std::string& body) {
            const int nth = ++requests;
            if (nth == 1) {
                asked.set_value();
                answer.get_future().wait();
            }
            EXPECT_NE(body.find(nth == 1 ? "token111" : "token222"), std::string::npos);
            return ANSWER_S{activation_answer(std::to_string(nth))};
        };
        bind("AYtoken111prod");
        asked.get_future().wait();
        bind("AYtoken222prod");
        std::promise<void> started;  // requests start on this queue
        ASSERT_EQ(tal_workq_schedule(WORKQ_HIGHPRI, [&] { started.set_value(); }), 0);
        started.get_future().wait();
        answer.set_value();
        settle();

        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
        EXPECT_EQ(get_gw_dev_id(), "id2");
        EXPECT_EQ(stored_wsm().token, "token222");
        for (const char* once : {"event activate.post", "event dev.run", "mqtt start", "result 1"})
            EXPECT_EQ(count_notes(once), 1) << once;

        bind("AYtoken333prod");  // too late
        settle();
        EXPECT_EQ(requests, 2);
        EXPECT_EQ(count_notes("event dev.run"), 1);
    });
}

// Phones, links and the cloud know nothing of each other.
TEST(Activation, SucceedsOnceWhoeverCallsWhen) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        std::atomic<int> requests = 0;
        world.cloud = [&](auto, auto) {
            const int nth = ++requests;
            return nth % 8 ? ANSWER_S{.ret = -1} : ANSWER_S{activation_answer(std::to_string(nth))};
        };
        std::vector<std::thread> callers;
        for (const char* token : {"AYtoken111prod", "AYtoken222prod", "short", "stop"})
            callers.emplace_back([token] {
                for (int i = 0; i < 200; ++i) {
                    LINK_ACTIVATE_S request;
                    const bool stop = std::string(token) == "stop";
                    if (stop) request.stage = LINK_ACTIVATE_STOP;
                    request.data = std::make_shared<const std::string>(token);
                    (void)rori_svc_netmgr_linkage_activate(nullptr, request);
                    if (stop) (void)devos_activate_in_progress();
                    fire_timers();
                }
            });
        for (std::thread& caller : callers) caller.join();
        bind("AYtoken333prod");
        for (int second = 0; second < 10; ++second) {
            settle();
            fire_timers();
        }
        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
        EXPECT_EQ(devos_activate_in_progress(), 0);
        const std::string name = get_gw_dev_id().substr(2);
        EXPECT_EQ(get_gw_cntl()->gw_ai.key, "sec" + name);
        for (const char* once : {"event activate.post", "event dev.run", "mqtt start", "result 1"})
            EXPECT_EQ(count_notes(once), 1) << once;
    });
}

TEST(Activation, EndsWithAReset) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        bind("AYabcdefghprod");  // the cloud is away
        settle();
        ASSERT_EQ(devos_activate_in_progress(), 1);
        ASSERT_EQ(gw_unactive({.remote = 0, .lazy = 1}), 0);
        settle();
        (void)take_notes();
        fire_timers();
        settle();
        EXPECT_EQ(count_notes(ACTIVE), 0);
    });
}

TEST(Activation, ObeysAResetThatTheGatewayMissed) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        set_gw_active_stat(GW_STAT_UNACTIVE);
        (void)take_notes();
        std::string answer = activation_answer("1");
        answer.insert(1, R"("resetFactory":true,)");
        const std::string whole = std::exchange(answer, R"({"resetFactory":true})");
        world.cloud = [&](auto, auto) { return ANSWER_S{answer}; };
        bind("AYabcdefghprod");
        settle();
        EXPECT_EQ(count_notes("result 4"), 1);
        EXPECT_EQ(count_notes("reset_cb 4"), 0) << "the answer is no good";

        answer = whole;
        bind("AYabcdefghprod");
        settle();
        EXPECT_EQ(count_notes("event dev.reset.gw 5"), 1);
        EXPECT_EQ(count_notes("reset_cb 4"), 1);
        EXPECT_EQ(count_notes("result 1"), 1);
    });
}

// The whole activation data comes at once; a second request completes it.
TEST(Activation, TakesWholeDataAndCompletesItLater) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        world.cloud = [](auto, auto) { return ANSWER_S{}; };
        LINK_ACTIVATE_S request;
        request.type = 1;
        (void)rori_svc_netmgr_linkage_activate(nullptr, request);
        settle();
        EXPECT_EQ(count_notes("result 4"), 1) << "there is nothing to complete";
        EXPECT_EQ(get_gw_active_stat(), GW_STAT_FACTORY);

        request.data = std::make_shared<const std::string>(activation_answer("1"));
        (void)rori_svc_netmgr_linkage_activate(nullptr, request);
        settle();
        EXPECT_EQ(stored_wsm().stat, GW_STAT_META);
        EXPECT_EQ(count_notes("status 4"), 1);
        EXPECT_NE(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);

        request.data = nullptr;
        (void)rori_svc_netmgr_linkage_activate(nullptr, request);
        settle();
        EXPECT_EQ(count_notes("api rori.device.dm.wifi.enable"), 1);
        EXPECT_EQ(stored_wsm().stat, GW_STAT_ACTIVE);
        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
        EXPECT_EQ(count_notes("event dev.run"), 1);
    });
}

}  // namespace
