#include "svc_gw_base/gw_func_mark.h"

#include <gmock/gmock.h>

#include "components/storage/store_test.h"
#include "gw_cntl/gw_event.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "storage/rori_ws_db.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using MARKS = std::vector<int>;
const MARKS FIRST = {0, 30, 0, 0, 200, 0, 0};
constexpr char KEY[] = "gw_sensor_ablity";

MARKS marks() {
    MARKS all;
    for (int type = 0; type < FUNC_MARK_NUM; ++type) {
        int32_t value = 0;
        EXPECT_EQ(rori_iot_func_mark_get(type, value), 0);
        all.push_back(value);
    }
    return all;
}

std::string stored() {
    std::string text;
    return wd_common_read(KEY, text) == 0 ? text : "none";
}

class FuncMark : public ::testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(ws_db_init(dir_.path()), 0); }

    // The cloud's new setting; an empty text withdraws it.
    void ability(const char* json) {
        const JSON_PTR tree(*json ? cJSON_Parse(json) : nullptr);
        ty_publish_event("senior.ability", tree.get());
    }

    TempDir dir_;
};

TEST_F(FuncMark, FollowsTheCloud) {
    ASSERT_EQ(rori_iot_func_mark_init(), 0);
    std::vector<std::pair<int, int>> told;
    rori_iot_func_mark_cb_register([&](int type, int32_t value) {
        told.emplace_back(type, value);
        return 0;
    });
    EXPECT_EQ(marks(), FIRST);

    constexpr char TWO[] = R"({"deabiRq2oU":"FFFF","deabipuWFx":"true"})";
    ability(TWO);
    EXPECT_EQ(marks(), (MARKS{0, -1, 0, 1, 200, 0, 0}));
    EXPECT_THAT(std::exchange(told, {}), ElementsAre(std::pair(1, -1), std::pair(3, 1)));
    EXPECT_EQ(stored(), with_nul(TWO));
    EXPECT_EQ(stored().size(), 42u);

    ASSERT_EQ(wd_common_delete(KEY), 0);
    ability(R"({"deabiRq2oU":"ffff","deabipuWFx":"true","deabiUryQ9":200,"deabiAvspQ":null})");
    EXPECT_THAT(told, IsEmpty()) << "the same marks: a number and null count as missing";
    EXPECT_EQ(stored(), "none");

    ability(R"({"deabiGTwA9":"3s","deabilxxIm":"true","deabiUryQ9":"99999999999",
                "deabiAvspQ":"true","deabiuuht3":"true"})");
    EXPECT_EQ(marks(), (MARKS{1, 30, 1, 0, INT32_MAX, 1, 1}));
    EXPECT_THAT(std::exchange(told, {}),
                ElementsAre(std::pair(2, 1), std::pair(1, 30), std::pair(0, 1), std::pair(3, 0),
                            std::pair(4, INT32_MAX), std::pair(5, 1), std::pair(6, 1)));

    ability("");
    EXPECT_EQ(marks(), MARKS(7, 0));
    EXPECT_EQ(stored(), with_nul("null"));

    int32_t untouched = 5;
    EXPECT_EQ(rori_iot_func_mark_get(7, untouched), -2);
    EXPECT_EQ(rori_iot_func_mark_get(-1, untouched), -2);
    EXPECT_EQ(untouched, 5);
    const auto deaf = [](int, int32_t) { return 0; };
    EXPECT_EQ(rori_iot_func_mark_cb_register({}), -2);
    for (int i = 1; i < 6; ++i) EXPECT_EQ(rori_iot_func_mark_cb_register(deaf), 0);
    EXPECT_EQ(rori_iot_func_mark_cb_register(deaf), -1);
}

TEST_F(FuncMark, ForgetsTheSettingWithAFactoryReset) {
    ASSERT_EQ(rori_iot_func_mark_init(), 0);
    const struct {
        uint32_t reset_type;
        bool kept;
    } cases[] = {{0, false}, {1, true}, {2, true}, {3, false}, {4, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.reset_type);
        wd_common_write(KEY, with_nul("{}"));
        EXPECT_EQ(gw_event_publish(GW_EVT_RESET_STAT, c.reset_type), 0);
        EXPECT_EQ(stored() != "none", c.kept);
    }
}

struct STORED_S {
    const char* name;
    const char* text;
    MARKS marks;
};

void PrintTo(const STORED_S& row, std::ostream* out) {
    *out << row.text;
}

class StoredFuncMark : public FuncMark, public ::testing::WithParamInterface<STORED_S> {};

TEST_P(StoredFuncMark, HoldsFromTheStartOn) {
    ASSERT_EQ(wd_common_write(KEY, with_nul(GetParam().text)), 0);
    ASSERT_EQ(rori_iot_func_mark_init(), 0);
    EXPECT_EQ(marks(), GetParam().marks);
}

INSTANTIATE_TEST_SUITE_P(All, StoredFuncMark,
                         ::testing::Values(STORED_S{"Set",
                                                    R"({"deabiUryQ9":"abc","deabiGTwA9":"3s"})",
                                                    {1, 30, 0, 0, 0, 0, 0}},
                                           STORED_S{"Withdrawn", "null", FIRST},
                                           STORED_S{"Damaged", "{\"dea", FIRST}),
                         [](const auto& row) { return row.param.name; });

}  // namespace
