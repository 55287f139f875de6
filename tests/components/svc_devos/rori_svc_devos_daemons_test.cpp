#include "svc_devos/rori_svc_devos_daemons.h"

#include <gmock/gmock.h>

#include <map>

#include "components/storage/store_test.h"
#include "components/svc_devos/devos_world.h"
#include "runtime/event_bus.h"
#include "runtime/uni_time.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

constexpr char VERSIONS[] = "rori.device.versions.update";
constexpr char RESET_REASON[] = "atop.online.debug.log";
constexpr char PSK_KEY[] = "rori.device.uuid.pskkey.get";
constexpr char SETTINGS[] = "rori.device.dynamic.config.get";
constexpr char SETTINGS_ACK[] = "rori.device.dynamic.config.ack";

constexpr uint64_t MINUTE = 60'000;
constexpr uint64_t DAY = 24 * 60 * MINUTE;

std::map<std::string, int> calls;
std::map<std::string, std::string> last_body;
std::map<std::string, std::string> answers;  // results by API; others fail

// Fires the daemons' timers. The store has one of its own.
std::vector<uint64_t> fire() {
    constexpr uint64_t STORE_BACKUP = 120'000;
    std::vector<uint64_t> periods = fire_timers();
    std::erase(periods, STORE_BACKUP);
    return periods;
}

void start(const std::string& folder, bool has_all = false) {
    power_on(folder);
    ASSERT_EQ(gw_cntl_update([&](GW_CNTL_S& gw) {
                  gw.is_init = true;
                  gw.gw_wsm.stat = GW_STAT_ACTIVE;
                  gw.gw_bi.uuid = "uuid1";
                  gw.gw_bi.auth_key = "auth1";
                  gw.gw_bi.psk_key = has_all ? "key" : "";
                  gw.gw_if.sync = has_all ? 0 : 1;
                  return 0;
              }),
              0);
    test_cloud().connected = world.link_up.load();
    world.cloud = [](const std::string& api, const std::string& body) {
        calls[api]++;
        last_body[api] = body;
        const auto it = answers.find(api);
        return it == answers.end() ? ANSWER_S{.ret = -1} : ANSWER_S{it->second};
    };
    ASSERT_EQ(rori_svc_devos_daemons_start(), 0);
}

TEST(Daemons, StartWhatIsDueOnceThereIsANetwork) {
    const TempDir dir;
    one_life([&] {
        world.link_up = false;
        start(dir.path());
        EXPECT_THAT(fire(), IsEmpty());
        world.link_up = true;
        ty_publish_event("link.up");
        ty_publish_event("link.up");
        // versions, PSK key, meta report, reset reason, settings
        EXPECT_THAT(fire(), ElementsAre(1000, 3000, 5000, 10000, 10000));
        settle();
        EXPECT_EQ(calls.count(VERSIONS), 0u);  // waits for the broker
    });
    one_life([&] {
        start(dir / "2", true);
        EXPECT_THAT(fire(), ElementsAre(5000, 10000, 10000));
        EXPECT_EQ(rori_svc_devos_daemons_start(), 0);
        settle();
    });
    one_life([&] {  // the link comes up right after it was found down
        world.link_up = false;
        world.on_net_stat = [] { ty_publish_event("link.up"); };
        start(dir / "3", true);
        EXPECT_THAT(fire(), ElementsAre(5000, 10000, 10000));
    });
}

TEST(Daemons, RepeatWhatFailsAsLongAsItMakesSense) {
    const TempDir dir;
    one_life([&] {
        start(dir.path());
        uint64_t longest = 0;
        for (int round = 1; round <= 60; ++round) {
            for (const uint64_t ms : fire()) {
                longest = std::max(longest, ms);
                const bool is_early = round > 1 && round <= 20;
                // Versions: up to 3 s after the first failure, then 5, 7 and so on.
                EXPECT_TRUE(!is_early || ms > 50'000 || ms <= std::max(5, 2 * round - 1) * 1000u);
                EXPECT_TRUE(!is_early || ms <= 10 * MINUTE);
            }
            settle();
        }
        EXPECT_LE(longest, 24 * MINUTE);
        EXPECT_EQ(calls[VERSIONS], 60);
        EXPECT_EQ(calls[RESET_REASON], 5);
        EXPECT_EQ(calls[PSK_KEY], 20);
        EXPECT_EQ(calls[SETTINGS], 60);
    });
}

TEST(Daemons, ReportVersionsUntilTheCloudHasTheLatest) {
    const TempDir dir;
    one_life([&] {
        start(dir.path());
        const std::vector<GW_ATTACH_ATTR_S> old = {{1, "1.0.0", ""}};
        const std::vector<GW_ATTACH_ATTR_S> now = {{1, "1.0.1", ""}};
        const std::vector<GW_ATTACH_ATTR_S> bad = {{1, "one", ""}};
        EXPECT_EQ(rori_svc_devos_attach_update(bad), OPRT_INVALID_PARM);
        EXPECT_EQ(rori_svc_devos_attach_update(old), 0);

        // The radio is updated while the versions are on their way.
        answers[VERSIONS] = "{}";
        const auto answer = world.cloud;
        world.cloud = [&](const std::string& api, const std::string& body) {
            if (api == VERSIONS && calls[VERSIONS] == 0) {
                EXPECT_EQ(rori_svc_devos_attach_update(now), 0);
            }
            return answer(api, body);
        };
        fire();
        settle();
        EXPECT_EQ(calls[VERSIONS], 1);
        GW_DI stored;
        EXPECT_EQ(wd_gw_desc_if_read(stored), 0);
        EXPECT_EQ(stored.sync, 1);

        fire();
        settle();
        EXPECT_EQ(calls[VERSIONS], 2);
        EXPECT_THAT(last_body[VERSIONS], testing::HasSubstr("1.0.1"));
        EXPECT_EQ(wd_gw_desc_if_read(stored), 0);
        EXPECT_EQ(stored.sync, 0);
        EXPECT_EQ(stored.attach[0].ver, "1.0.1");

        EXPECT_EQ(rori_svc_devos_attach_update(now), 0);  // nothing new
        fire();
        settle();
        EXPECT_EQ(calls[VERSIONS], 2);
    });
}

TEST(Daemons, StoreAPskKeyThatFits) {
    for (const size_t size : {64, 65}) {
        SCOPED_TRACE(size);
        const TempDir dir;
        one_life([&] {
            const std::string key(size, 'k');
            answers[PSK_KEY] = R"({"pskKey":")" + key + R"("})";
            start(dir.path());
            fire();
            settle();
            GW_BI stored;
            EXPECT_EQ(wd_gw_base_if_read(stored), 0);
            EXPECT_EQ(stored.psk_key, size == 64 ? key : "");
        });
    }
}

TEST(Daemons, TakeTheCloudsSettings) {
    const struct {
        const char* what;
        const char* answer;
        uint64_t next_ms;
        const char* zone;
        const char* summer;
        const char* ack;
        const char* ability;  // null: not told
    } cases[] = {
        {"all",
         R"({"timezone":{"config":{"stdTimeZone":"+02:00","dstIntervals":[[1,2]]},"ackId":"t"},
             "rateRule":{"rules":[],"ackId":"r"},"seniorAbility":{"ability":{"x":1},"ackId":"s"}})",
         DAY, "+02:00", "[[1,2]]", R"({"ackIds":["t","r","s"]})", R"({"x":1})"},
        {"bad zone", R"({"timezone":{"config":{"stdTimeZone":"east"},"ackId":"t"}})", 5 * MINUTE,
         "+01:00", "", "", nullptr},
        {"bad summer time",
         R"({"timezone":{"config":{"stdTimeZone":"+02:00","dstIntervals":"x"},"ackId":"t"}})", DAY,
         "+02:00", "", R"({"ackIds":["t"]})", nullptr},
        {"ability taken away", R"({"seniorAbility":{}})", DAY, "+01:00", "", "", "none"},
        {"nothing", "", 5 * MINUTE, "+01:00", "", "", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const TempDir dir;
        one_life([&] {
            answers[SETTINGS] = c.answer;
            answers[SETTINGS_ACK] = "{}";
            answers[RESET_REASON] = "{}";
            answers["rori.device.meta.save"] = "{}";
            std::string ability = "untold";
            ty_subscribe_event("senior.ability", "test", [&](void* tree) {
                ability = tree ? json_text(static_cast<cJSON*>(tree)) : "none";
                return 0;
            });
            start(dir.path(), true);
            ASSERT_EQ(uni_set_time_zone("+01:00"), 0);
            ASSERT_EQ(gw_cntl_update(
                          [](GW_CNTL_S& gw) {
                              gw.gw_ai.time_z = "+01:00";
                              return 0;
                          },
                          GW_STORE_AI),
                      0);
            fire();
            settle();
            EXPECT_EQ(last_body[SETTINGS],
                      R"({"type":"[\"timezone\",\"rateRule\",\"seniorAbility\"]"})");
            EXPECT_EQ(last_body[SETTINGS_ACK], c.ack);
            EXPECT_EQ(ability, c.ability ? c.ability : "untold");
            GW_AI stored;
            EXPECT_EQ(wd_gw_actv_if_read(stored), 0);
            EXPECT_EQ(stored.time_z, c.zone);
            EXPECT_EQ(stored.s_time_z, c.summer);
            EXPECT_EQ(uni_get_time_zone_seconds(), c.zone[2] == '2' ? 7200 : 3600);

            EXPECT_THAT(fire(), ElementsAre(c.next_ms));
            settle();
            if (c.next_ms == DAY) {
                EXPECT_EQ(last_body[SETTINGS], R"({"type":"[\"timezone\",\"seniorAbility\"]"})");
            }
        });
    }
}

}  // namespace
