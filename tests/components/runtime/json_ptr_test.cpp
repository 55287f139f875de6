#include "runtime/json_ptr.h"

#include <gtest/gtest.h>

namespace {

TEST(Json, ReadsWhatIsThereAndNothingElse) {
    const JSON_PTR root(cJSON_Parse(R"({ "text": "a", "number": 1 })"));
    EXPECT_EQ(json_text(root), R"({"text":"a","number":1})");
    EXPECT_EQ(json_string(root.get(), "text"), "a");
    EXPECT_EQ(json_string(root.get(), "number"), "");
    EXPECT_EQ(json_string(root.get(), "none"), "");
    EXPECT_EQ(json_string(nullptr, "text"), "");
    EXPECT_EQ(json_text(nullptr), "");
}

}  // namespace
