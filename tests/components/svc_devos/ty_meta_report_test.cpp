#include "svc_devos/ty_meta_report.h"

#include <gmock/gmock.h>

#include "components/storage/store_test.h"
#include "components/svc_devos/devos_world.h"
#include "runtime/event_bus.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

std::vector<std::string> told;  // bodies of the reports

void start(const std::string& folder) {
    power_on(folder);
    set_gw_active_stat(GW_STAT_ACTIVE);
    world.cloud = [](const std::string&, const std::string& body) {
        told.push_back(body);
        return ANSWER_S{};
    };
    ASSERT_EQ(ty_meta_report_init(), 0);
}

int update(const std::string& metas, int mode = META_REPORT_CHANGED) {
    const JSON_PTR json(cJSON_Parse(metas.c_str()));
    return ty_meta_report_update(json.get(), mode);
}

std::vector<std::string> reports() {
    fire_timers();
    settle();
    return std::exchange(told, {});
}

std::string all(const std::string& metas) {
    return R"({"metas":)" + metas + "}";
}

std::string stored() {
    std::string text;
    (void)wd_common_read("kv.meta.report", text);
    return text;
}

TEST(MetaReport, TellsOnlyWhatChanged) {
    const struct {
        const char* what;
        const char* before;
        const char* now;
        bool tells;
    } cases[] = {
        {"same text", R"({"a":"1.0.1"})", R"({"a":"1.0.1"})", false},
        {"longer text", R"({"a":"1.0.1"})", R"({"a":"1.0.10"})", true},
        {"shorter text", R"({"a":"1.0.10"})", R"({"a":"1.0.1"})", true},
        {"same number", R"({"a":7})", R"({"a":7})", false},
        {"other number", R"({"a":7})", R"({"a":8})", true},
        {"same flag", R"({"a":true})", R"({"a":true})", false},
        {"other flag", R"({"a":true})", R"({"a":false})", true},
        {"text for a number", R"({"a":7})", R"({"a":"7"})", true},
        {"flag for a text", R"({"a":"on"})", R"({"a":true})", true},
        {"lists are not compared", R"({"a":[1]})", R"({"a":[2]})", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const TempDir dir;
        one_life([&] {
            start(dir.path());
            ASSERT_EQ(update(c.before), 0);
            EXPECT_THAT(reports(), ElementsAre(all(c.before)));
            ASSERT_EQ(update(c.now), 0);
            if (c.tells)
                EXPECT_THAT(reports(), ElementsAre(all(c.now)));
            else
                EXPECT_THAT(reports(), IsEmpty());
        });
    }
}

TEST(MetaReport, RemembersOverARestartAndForgetsAtAReset) {
    const TempDir dir;
    one_life([&] {
        start(dir.path());
        EXPECT_EQ(update(R"({"secureVersion":"1.0.0"})"), 0);
        EXPECT_EQ(reports().size(), 1u);
        EXPECT_EQ(stored(), R"({"metas":{"secureVersion":"1.0.0"}})");
    });
    one_life([&] {
        start(dir.path());
        EXPECT_EQ(update(R"({"secureVersion":"1.0.0"})"), 0);
        EXPECT_THAT(reports(), IsEmpty());
        EXPECT_EQ(update("{}", META_REPORT_ALWAYS), 0);
        EXPECT_THAT(reports(), ElementsAre(R"({"metas":{"secureVersion":"1.0.0"}})"));
        EXPECT_EQ(update("7"), OPRT_INVALID_PARM);
        reset_tell(GW_RESET_LOCAL_FACTORY);
        EXPECT_EQ(stored(), "");
        ASSERT_EQ(wd_common_write("kv.meta.report", "{damaged"), 0);
    });
    one_life([&] {
        start(dir.path());
        EXPECT_EQ(update(R"({"secureVersion":"1.0.0"})"), 0);
        EXPECT_EQ(reports().size(), 1u);
    });
}

TEST(MetaReport, KeepsWhatChangesDuringAReport) {
    const TempDir dir;
    one_life([&] {
        start(dir.path());
        int requests = 0;
        world.cloud = [&](const std::string&, const std::string& body) {
            requests++;
            if (requests == 1) return ANSWER_S{.ret = -1};
            if (requests == 2) {
                EXPECT_EQ(update(R"({"b":2})"), 0);
            }
            told.push_back(body);
            return ANSWER_S{};
        };
        EXPECT_EQ(update(R"({"a":1})"), 0);
        EXPECT_THAT(reports(), IsEmpty());
        EXPECT_THAT(reports(), ElementsAre(R"({"metas":{"a":1}})"));
        EXPECT_THAT(reports(), ElementsAre(R"({"metas":{"a":1,"b":2}})"));
        EXPECT_THAT(reports(), IsEmpty());
        EXPECT_EQ(stored(), R"({"metas":{"a":1,"b":2}})");

        set_gw_active_stat(GW_STAT_UNACTIVE);
        EXPECT_EQ(update(R"({"a":3})"), 0);
        EXPECT_THAT(reports(), IsEmpty());  // waits for a home
        set_gw_active_stat(GW_STAT_ACTIVE);
        EXPECT_THAT(reports(), ElementsAre(R"({"metas":{"a":3,"b":2}})"));
    });
}

}  // namespace
