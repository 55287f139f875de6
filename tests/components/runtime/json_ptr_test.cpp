#include "runtime/json_ptr.h"

#include <gtest/gtest.h>

TEST(JsonPtr, x) { JSON_PTR p(cJSON_Parse("{}")); EXPECT_TRUE(p); }
