#include "svc_devos/rori_svc_devos.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "components/storage/store_test.h"
#include "components/svc_devos/devos_world.h"
#include "runtime/event_bus.h"
#include "runtime/uni_time.h"
#include "storage/rori_ws_db.h"

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::Not;

namespace {

ANSWER_S cloud_binds(const std::string& api, const std::string&) {
    if (api == "rori.device.token.create") return {R"({"token":"newtoken"})"};
    return {activation_answer("1")};
}

void bind_to_home(const std::string& folder) {
    boot(folder);
    world.cloud = cloud_binds;
    bind("AYabcdefghprod");
    settle();
    ASSERT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
}

GW_DI stored_di() {
    GW_DI di;
    EXPECT_EQ(wd_gw_desc_if_read(di), 0);
    return di;
}

int stored_stat() {
    GW_WSM wsm;
    EXPECT_EQ(wd_gw_wsm_read(wsm), 0);
    return wsm.stat;
}

TEST(DevOs, LivesFromTheFirstStartToTheHome) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        EXPECT_THAT(take_notes(), ElementsAre("timers reset", "event dev.reset 4",
                                              "event dev.reset.gw 4", "status 2", "event dev.init",
                                              "event devos.stat.chg 1", "links opened 7"));
        EXPECT_EQ(stored_di().pk, "product1");

        world.cloud = cloud_binds;
        bind("AYabcdefghprod");
        settle();
        auto notes = take_notes();
        EXPECT_EQ(std::erase(notes, "result 1"), 1u);  // told while the gateway starts to run
        EXPECT_THAT(notes,
                    ElementsAre("api rori.device.active", "status 1", "event activate.post",
                                "event dev.recover.db", "event devos.stat.chg 3", "status 3",
                                "mqtt start", "timers", "upgrade", "daemons", "event dev.run"));
        EXPECT_EQ(uni_get_time_zone_seconds(), 3600);
    });
    one_life([&] {  // the second start needs no cloud
        boot(dir.path());
        auto notes = take_notes();
        EXPECT_EQ(std::erase(notes, "links opened 1"), 1u);
        EXPECT_THAT(
            notes, ElementsAre("event dev.init", "event devos.stat.chg 3", "status 3", "mqtt start",
                               "timers", "upgrade", "daemons", "event dev.run"));
        EXPECT_EQ(get_gw_dev_id(), "id1");
        EXPECT_TRUE(get_gw_dev_cntl());
        std::string wsm;
        EXPECT_EQ(wd_common_read("gw_wsm", wsm), 0);
        EXPECT_EQ(wsm, R"({"nc_tp":0,"ssid":null,"passwd":null,"md":0,"wfb64":1,"stat":2,)"
                       R"("token":"abcdefgh","region":"AY","reg_key":"prod","dns_prio":0,)"
                       R"("is_auto_recover":false,"is_auto_connect":false })");
    });
}

struct ROW_S {
    const char* what;
    std::function<void()> damage;  // to the records of a gateway with a home
    std::function<void(DEVOS_INIT_PARAM_S&)> firmware;
    const char* asked;  // of the cloud at the next start; empty: nothing
    int state;
    int stat;
};

void change_ai(const std::function<void(GW_AI&)>& change) {
    GW_AI ai;
    ASSERT_EQ(wd_gw_actv_if_read(ai), 0);
    change(ai);
    ASSERT_EQ(wd_gw_actv_if_write(ai), 0);
}

// The next start, and what follows once the cloud is back some rounds later.
void expect_return_to_home(const std::string& folder, const DEVOS_INIT_PARAM_S& firmware) {
    one_life([&] {
        boot(folder, firmware);
        for (int second = 0; second < 25; ++second) {
            const auto next = fire_timers();
            settle();
            if (second == 9) {
                EXPECT_THAT(next, ElementsAre(60000)) << "the next round";
            }
        }
        EXPECT_NE(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
        world.cloud = cloud_binds;
        fire_timers();
        settle();
        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
        EXPECT_EQ(count_notes("event dev.run"), 1);
        EXPECT_EQ(stored_di().pk, firmware.product_key);
    });
    one_life([&] {  // from now on without the cloud
        boot(folder, firmware);
        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
        EXPECT_EQ(get_gw_dev_id(), "id1");
        for (const std::string& told : take_notes()) EXPECT_NE(told.substr(0, 3), "api");
    });
}

TEST(DevOs, StoresANewDataVersionOnlyAfterTheOthersHaveFollowed) {
    const TempDir dir;
    one_life([&] {
        bind_to_home(dir.path());
        GW_DI di = stored_di();
        di.cadv = "1.0.2";
        ASSERT_EQ(wd_gw_desc_if_write(di), 0);
    });
    for (const int result : {-1, 0})
        one_life([&] {
            std::string seen;
            (void)ty_subscribe_event("cad.update", "test", [&](void*) {
                seen = stored_di().cadv;
                return result;
            });
            boot(dir.path());
            EXPECT_EQ(seen, "1.0.2");
            EXPECT_EQ(stored_di().cadv, result == 0 ? "1.0.5" : "1.0.2");
        });
}

// With the cloud away at first, so that a home that has to be restored survives
// a restart in between.
TEST(DevOs, KeepsTheHomeWhateverIsLost) {
    constexpr const char* RESTORE = "api rori.device.active.info.get";
    const ROW_S rows[] = {
        {"description missing", [] { wd_common_delete("gw_di"); }, {}, RESTORE, 0, 2},
        {"description unreadable", [] { wd_common_write("gw_di", "{"); }, {}, RESTORE, 0, 2},
        {"description without id", [] { wd_gw_desc_if_write({}); }, {}, RESTORE, 0, 2},
        {"keys missing", [] { wd_common_delete("gw_ai"); }, {}, RESTORE, 0, 2},
        {"keys unreadable", [] { wd_common_write("gw_ai", "["); }, {}, RESTORE, 0, 2},
        {"keys incomplete",
         [] { change_ai([](GW_AI& ai) { ai.lckey.clear(); }); },
         {},
         RESTORE,
         0,
         2},
        {"schema missing", [] { wd_common_delete("schema1"); }, {}, RESTORE, 0, 2},
        {"no time zone",
         [] { change_ai([](GW_AI& ai) { ai.time_z = ai.s_time_z = ""; }); },
         {},
         "",
         3,
         2},
        {"other product", {}, [](auto& fw) { fw.product_key = "product2"; }, "", 1, 0},
        {"other type", {}, [](auto& fw) { fw.tp = 5; }, "", 1, 0},
        {"other product, new version",
         {},
         [](auto& fw) {
             fw.product_key = "product2";
             fw.sw_ver = "1.0.1";
         },
         "api rori.device.token.create",
         2,
         2},
    };
    for (const ROW_S& row : rows) {
        SCOPED_TRACE(row.what);
        const TempDir dir;
        DEVOS_INIT_PARAM_S firmware = this_firmware();
        if (row.firmware) row.firmware(firmware);
        one_life([&] {
            bind_to_home(dir.path());
            ASSERT_EQ(wd_common_write("kv.meta.report", "{}"), 0);
            if (row.damage) row.damage();
        });
        one_life([&] {
            boot(dir.path(), firmware);
            EXPECT_EQ(rori_svc_devos_get_state(), row.state);
            EXPECT_EQ(stored_stat(), row.stat);
            const auto notes = take_notes();
            const bool cleared = std::ranges::count(notes, "event dev.reset 4") > 0;
            EXPECT_EQ(cleared, row.stat == 0);
            std::string told;
            EXPECT_EQ(wd_common_read("kv.meta.report", told) != 0, cleared);
            if (*row.asked) {
                EXPECT_THAT(notes, Contains(row.asked));
            }
        });
        if (*row.asked) expect_return_to_home(dir.path(), firmware);
    }
}

TEST(DevOs, RunsOnWithTheOldKeysWhenTheCloudRefusesNewOnes) {
    const TempDir dir;
    DEVOS_INIT_PARAM_S firmware = this_firmware();
    firmware.product_key = "product2";
    firmware.sw_ver = "1.0.1";
    one_life([&] { bind_to_home(dir.path()); });
    // The second time it had taken them, but the answer got lost.
    for (const char* name : {"1", "2"})
        one_life([&] {
            SCOPED_TRACE(name);
            power_on(dir.path());
            world.cloud = [&](const std::string& api, const std::string&) {
                const bool knows = *name == '2' && api == "rori.device.active.info.get";
                return knows ? ANSWER_S{activation_answer(name)} : ANSWER_S{.ret = -4378};
            };
            ASSERT_EQ(rori_svc_devos_init(firmware), 0);
            for (int second = 0; second < 10; ++second) {
                settle();
                fire_timers();
            }
            settle();
            EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
            EXPECT_EQ(get_gw_dev_id(), std::string("id") + name);
            EXPECT_EQ(get_gw_cntl()->gw_if.pk, "product1");
            std::string mark;
            EXPECT_EQ(wd_common_read("is_stride", mark), 0);
            EXPECT_STREQ(mark.c_str(), "1") << "the next start tries again";
        });
    one_life([&] {  // a reset was cut off behind its first record
        power_on(dir.path());
        ASSERT_EQ(wd_gw_wsm_write({}), 0);
        ASSERT_EQ(rori_svc_devos_init(this_firmware()), 0);
        std::string mark;
        EXPECT_EQ(wd_common_read("is_stride", mark), OPRT_NOT_FOUND) << "is for another home";
    });
}

// What a phone or a reset may have left half done.
TEST(DevOs, GoesOnWithAnActivationThatWasBegun) {
    const struct {
        uint8_t stat;
        bool reconnect;
        int state;
    } rows[] = {{GW_STAT_META, false, DEVOS_STATE_ACTIVATING},
                {GW_STAT_UNACTIVE, true, DEVOS_STATE_ACTIVE},
                {GW_STAT_UNACTIVE, false, DEVOS_STATE_UNACTIVE}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.state);
        const TempDir dir;
        one_life([&] {
            bind_to_home(dir.path());
            GW_WSM wsm;
            ASSERT_EQ(wd_gw_wsm_read(wsm), 0);
            wsm.stat = row.stat;
            wsm.is_auto_connect = row.reconnect;
            ASSERT_EQ(wd_gw_wsm_write(wsm), 0);
        });
        one_life([&] {
            boot(dir.path());
            EXPECT_EQ(rori_svc_devos_get_state(), row.state);
            EXPECT_EQ(count_notes(row.state == DEVOS_STATE_UNACTIVE ? "links opened 7"
                                                                    : "links opened 1"),
                      1);
            EXPECT_EQ(stored_stat(), row.reconnect ? int{GW_STAT_ACTIVE} : row.stat);
            EXPECT_EQ(count_notes("event dev.run"), row.reconnect);
        });
    }
}

TEST(DevOs, RefusesWhatItCannotStartWith) {
    const TempDir dir;
    one_life([&] {
        power_on(dir.path());
        DEVOS_INIT_PARAM_S bad = this_firmware();
        bad.sw_ver = "1.x";
        EXPECT_EQ(rori_svc_devos_init(bad), -2);
        bad = this_firmware();
        bad.attrs.resize(11, {.tp = 1, .ver = "1.0", .md5 = ""});
        EXPECT_EQ(rori_svc_devos_init(bad), -2);

        ASSERT_EQ(wd_common_delete("gw_bi"), 0);
        EXPECT_EQ(rori_svc_devos_init(this_firmware()), OPRT_DEVOS_NO_IDENTITY);
        EXPECT_EQ(get_gw_cntl()->ext_stat, GW_EXT_INVALID);
        EXPECT_THAT(take_notes(), ElementsAre());
    });
    one_life([&] {  // unreadable is not the same as unactivated
        power_on(dir.path());
        ASSERT_EQ(wd_common_write("gw_wsm", "{"), 0);
        EXPECT_NE(rori_svc_devos_init(this_firmware()), 0);
        EXPECT_THAT(take_notes(), ElementsAre());
    });
}

}  // namespace
