// Products' configurations, and the commands that are composed by them.
#include "svc_ctrl_center/mirror/products.h"

#include "components/svc_ctrl_center/mirror_fixture.h"
#include "svc_ctrl_center/cloud/fetch_products.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/product_item.h"
#include "svc_ctrl_center/traffic/compose.h"

namespace {

using ITEMS = std::vector<ITEM_JSON_S>;
using Products = NewMirror;

constexpr char RANGE[] = R"({"min":"0","max":9,"scale":0,"step":1})";

int parse(const ITEMS& functions, const ITEMS& statuses, RORI_CTRL_PROD_STD_S& prod) {
    return ctrl_prod_parse(ctrl_parse(product_json("p", "dj", functions, statuses)).get(), prod);
}

ITEM_JSON_S with_strategy(const std::string& code, const std::string& value) {
    return {.code = code, .dp_id = 1, .strategy_value = value};
}

ITEM_JSON_S colour(const std::string& range) {
    return {"colour", 5, "Json", range, "dj_v2_color_alg", "", "", "String"};
}

TEST_F(Products, ItemsBecomeEntries) {
    const struct {
        const char* what;
        ITEMS functions, statuses;
        LINES entries;  // code, DP, mode, the strategy of its reports
    } cases[] = {
        {"both, and one of each",
         {{"a", 1}, {"b", 2}},
         {{"a", 1}, {"c", 3}},
         {"a 1 0 ", "b 2 1 -", "c 3 2 "}},
        {"skipped in the middle",
         {{"a", 1}, {"b", 2, "Float"}, {"c", 0}, {"d", 256}, {"e", 255}},
         {},
         {"a 1 1 -", "e 255 1 -"}},
        {"two entries of one DP",
         {{"a", 1}, {"b", 1}},
         {with_strategy("b", "B"), with_strategy("a", "A")},
         {"a 1 0 A", "b 1 0 B"}},
        {"a status of another code",
         {{"a", 1}},
         {with_strategy("x", "X"), with_strategy("y", "Y")},
         {"a 1 0 X"}},
        {"two statuses", {}, {with_strategy("a", "A"), with_strategy("b", "B")}, {"a 1 2 A"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        RORI_CTRL_PROD_STD_S prod;
        ASSERT_EQ(parse(c.functions, c.statuses, prod), 0);
        LINES entries;
        for (const RORI_CTRL_STD_DP_CFG_S& e : prod.entries)
            entries.push_back(e.std_code + ' ' + std::to_string(e.dp_id) + ' ' +
                              std::to_string(e.mode) + ' ' + e.stat_strategy.value_or("-"));
        EXPECT_EQ(entries, c.entries);
    }

    RORI_CTRL_PROD_STD_S prod;
    EXPECT_EQ(parse({{"a", 1, "Integer", R"({"min":0,"max":9,"scale":0})"}}, {}, prod), -8);
    EXPECT_EQ(parse({{"a", 1, "Enum", R"({"range":[]})"}}, {}, prod), -8);
    ASSERT_EQ(parse({colour("no JSON")}, {}, prod), 0);
    EXPECT_EQ(prod.entries.at(0).prop.v, (TY_CTRL_VALUE_RANGE_S{0, 1000, 1}));
}

TEST_F(Products, AnItemMayHaveNoStrategy) {
    const auto entries_with = [](const std::string& strategy) {
        std::string text =
            product_json("p", "dj", {{"a", 1, "Json", "{}", "", "", "", "String"}}, {});
        const std::string none = R"("strategyCode":"","strategyValue":"")";
        text.replace(text.find(none), none.size(), strategy);
        RORI_CTRL_PROD_STD_S prod;
        EXPECT_EQ(ctrl_prod_parse(ctrl_parse(text).get(), prod), 0);
        return prod.entries;
    };
    const auto entries = entries_with(R"("strategyCode":null,"strategyValue":null)");
    ASSERT_EQ(entries.size(), 1u);
    EXPECT_EQ(entries[0].prop_tp, PROP_STR);
    EXPECT_EQ(entries[0].fun_strategy, std::nullopt);
    EXPECT_THAT(entries_with(R"("strategyCode":1,"strategyValue":null)"), IsEmpty());
    EXPECT_THAT(entries_with(R"("strategyValue":null)"), IsEmpty());
}

TEST_F(Products, ChangeByWholeEntriesAndKeepTheirSwitches) {
    const auto fetch = [](const ITEMS& functions) {
        played_answer("standard.config.all",
                      list_json({product_json("light", "dj", functions, {}), "{}"}));
        std::vector<TY_CTRL_PID_CHANGE_S> changes;
        EXPECT_EQ(rori_ctrl_http_get_prod_std({}, &changes), 0);
        return changes.size();
    };
    const auto switches = [](const std::string& info) {
        played_answer("rori.device.linux.product.get", R"({"light":)" + info + R"(,"last":{}})");
        EXPECT_EQ(rori_ctrl_http_get_prod_list({}), 0);
        return rori_ctrl_get_prod_unlock("light")->switch_dp;
    };
    EXPECT_EQ(fetch({{"a", 1}, colour("{}")}), 0u);
    EXPECT_THAT(switches(R"({"shortcut":{"switchDp":[257,2]}})"), ElementsAre(2));
    EXPECT_EQ(fetch({colour("{}"), {"a", 1}}), 0u);
    EXPECT_EQ(fetch({{"a", 1}, colour(std::string(R"({"v":)") + RANGE + '}')}), 1u);
    EXPECT_THAT(rori_ctrl_get_prod_unlock("light")->switch_dp, ElementsAre(2));
    EXPECT_THAT(switches("{}"), IsEmpty());

    played_answer("standard.config.all", "[]");
    EXPECT_EQ(rori_ctrl_http_get_prod_std({}), 0);
    EXPECT_THAT(rori_ctrl_get_pids(), ElementsAre("light"));
}

TEST_F(Products, ComposeCommands) {
    constexpr char WITH_MODE[] = R"({"dp2":"white","dp3":0})";
    RORI_CTRL_PROD_STD_S prod;
    ASSERT_EQ(parse({{"both", 1},
                     {"both", 7},
                     {"mode", 2, "Enum", R"({"range":["white","colour"]})"},
                     {"bright", 3, "Integer", RANGE, "", WITH_MODE, R"(,"dp2":2)"},
                     {"text", 4, "String"},
                     colour("{}"),
                     {"bytes", 6, "Raw"}},
                    {}, prod),
              0);
    const TY_CTRL_STD_DP_S both = {"both", PROP_BOOL, true};
    const TY_CTRL_STD_DP_S bright = {"bright", PROP_VALUE, 5};
    const TY_CTRL_STD_DP_S text = {"text", PROP_STR, std::string("\"灯\\")};
    const auto mode = [](const char* name) {
        return TY_CTRL_STD_DP_S{"mode", PROP_ENUM, std::string(name)};
    };
    const struct {
        std::vector<TY_CTRL_STD_DP_S> dps;
        const char* json;
        int ret = 0;
    } cases[] = {
        {{both}, R"({"1":true,"7":true})"},
        {{bright}, R"({"2":"white","3":5})"},
        {{both, bright, text}, R"({"1":true,"7":true,"2":"white","3":5,"4":"\"灯\\"})"},
        {{bright, mode("colour")}, R"({"3":5,"2":"colour"})"},
        {{mode("white"), mode("unknown"), {"nothing", PROP_BOOL, true}}, R"({"2":"unknown"})"},
        {{{"colour", TY_CTRL_PROP_COLOR_V2, TY_CTRL_COLOR_V2_S{1, 2, 3}}},
         R"({"5":"000100020003"})"},
        {{}, "", -2},
        {{{"nothing", PROP_BOOL, true}}, "", -2},
        {{{"both", PROP_BOOL, 1}}, "", -2},
        {{{"both", PROP_VALUE, 1}}, "", -944},
        {{{"bytes", TY_CTRL_PROP_OTHER}}, "", -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        std::string json;
        EXPECT_EQ(rori_ctrl_dp_composition(prod, c.dps, false, json), c.ret);
        EXPECT_EQ(json, c.json);
    }
}

}  // namespace
