/*
 * Covers the helpers around cJSON: comparing, reading members with a default, merging objects, and
 * making texts fit to be shown with their secrets masked.
 */
#include "runtime/json_ptr.h"

#include <gtest/gtest.h>

#include "runtime/json_shown.h"

namespace {

TEST(Json, ComparesDeepTreesInTime) {
    std::string deep = "1";
    // Sixty nested objects make the cost visible: a comparison that looked at each member twice
    // per level would need about 2^60 steps.
    for (int level = 0; level < 60; ++level) deep = R"({"a": )" + deep + "}";
    EXPECT_TRUE(json_same(deep, " " + deep));
    EXPECT_FALSE(json_same(deep, R"({"a":1})"));
}

TEST(Json, ReadsWhatIsThereAndNothingElse) {
    const JSON_PTR root(cJSON_Parse(R"({ "text": "a", "number": 1 })"));
    EXPECT_EQ(json_text(root), R"({"text":"a","number":1})");
    EXPECT_EQ(json_string(root.get(), "text"), "a");
    EXPECT_EQ(json_string(root.get(), "number"), "");
    EXPECT_EQ(json_string(root.get(), "none"), "");
    EXPECT_EQ(json_string(nullptr, "text"), "");
    EXPECT_EQ(json_text(nullptr), "");
    EXPECT_EQ(json_number(root.get(), "number", 7), 1);
    // A member of another type is treated like a missing one and gives the default.
    EXPECT_EQ(json_number(root.get(), "text", 7), 7);
    EXPECT_EQ(json_number(nullptr, "number"), 0);
}

TEST(Json, MergesOverMembersOfTheSameName) {
    const JSON_PTR root(cJSON_Parse(R"({"a":1,"b":2})"));
    // The replaced "a" moves behind "b", and of the two members named "c" the last one wins.
    json_merge(root.get(), JSON_PTR(cJSON_Parse(R"({"a":3,"c":4,"c":5})")));
    json_merge(root.get(), nullptr);
    EXPECT_EQ(json_text(root), R"({"b":2,"a":3,"c":5})");
}

TEST(Json, ShowsNoSecrets) {
    // Strings among the data points are masked, while numbers stay readable, and so does "cid".
    EXPECT_EQ(json_shown(R"({"cid":"a","dps":{"1":"pw","2":[{"3":4}]},"localKey":"k"})"),
              R"({"cid":"a","dps":{"1":"***","2":[{"3":4}]},"localKey":"***"})");
    EXPECT_EQ(json_shown(R"({"actions":[{"executorProperty":{"1":"pw"}}]})"),
              R"({"actions":[{"executorProperty":{"1":"***"}}]})");
    // A text that cannot be parsed is masked whole, because its secrets cannot be located.
    EXPECT_EQ(json_shown(R"({"dps":{"1":"pw)"), "***");
    EXPECT_EQ(json_shown(std::string_view("a\nb")), R"(a\x0ab)");
    EXPECT_EQ(dps_shown(R"({"1":true,"2":"pw"})"), R"({"1":true,"2":"***"})");
    EXPECT_EQ(dps_shown("pw"), "***");
}

}  // namespace
