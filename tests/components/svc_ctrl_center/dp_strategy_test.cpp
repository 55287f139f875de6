// Strategies and the texts of lamps, as tables.
#include "svc_ctrl_center/mirror/dp_strategy.h"

#include <gtest/gtest.h>

namespace {

using VALUE = TY_CTRL_DP_VALUE;
using V1 = TY_CTRL_COLOR_V1_S;
using V2 = TY_CTRL_COLOR_V2_S;
using namespace std::string_literals;

enum WAY { BOTH, TO_STD, TO_DEV };

struct CASE_S {
    const char* code;
    WAY way;
    VALUE own;
    VALUE standard;
    int ret = 0;  // if not 0, the other side stays untouched
};

class Strategies : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(rori_strategy_code_convert_init(), 0); }

    void convert(const CASE_S& c, TY_STRATEGY_DIRECT_E direct) {
        const bool to_std = direct == TY_STRATEGY_TO_STD;
        const VALUE& src = to_std ? c.own : c.standard;
        const VALUE& wanted = to_std ? c.standard : c.own;
        const TY_STRATEGY_PARAM_S param = {table_, type_of(src), type_of(wanted),
                                           direct, &prod_,       &dev_};
        VALUE dst;
        EXPECT_EQ(rori_strategy_code_convert(c.code, param, src, dst), c.ret);
        EXPECT_EQ(dst, c.ret == 0 ? wanted : VALUE());
    }

    void check(const std::vector<CASE_S>& cases) {
        for (const CASE_S& c : cases) {
            SCOPED_TRACE(c.code + " row "s + std::to_string(&c - cases.data()));
            if (c.way != TO_DEV) convert(c, TY_STRATEGY_TO_STD);
            if (c.way != TO_STD) convert(c, TY_STRATEGY_TO_DEV);
        }
    }

    TY_CTRL_PROP_TP type_of(const VALUE& value) const {
        const TY_CTRL_PROP_TP types[] = {50, PROP_BOOL, PROP_VALUE, text_type_, 52, 53, 54, 55};
        return types[value.index()];
    }

    TY_CTRL_PROP_TP text_type_ = PROP_STR;
    std::string table_;
    RORI_CTRL_PROD_STD_S prod_;
    RORI_DEV_DATA_S dev_;
};

TEST_F(Strategies, ReadAndWriteTheTextsOfLamps) {
    const std::string unit = "0d0e0000000000000001f401f4";
    const TY_CTRL_SCENE_UNIT_S half = {13, 14, 0, 0, 0, 0, 500, 500};
    using S1 = TY_CTRL_SCENE_V1_S;
    using S2 = TY_CTRL_SCENE_V2_S;
    std::string nine_units = "03";
    for (int i = 0; i < 9; ++i) nine_units += unit;
    check({
        {"dj_v1_hsv_alg", BOTH, "23db110074ebdc"s, V1{0x23, 0xdb, 0x11, 116, 235, 220}},
        {"dj_v1_hsv_alg", TO_STD, "FF00000000FFFF"s, V1{255, 0, 0, 0, 255, 255}},
        {"dj_v1_hsv_alg", TO_STD, "ff00000000fff"s, V1{255, 255, 255, 0, 0, 100}},
        {"dj_v1_hsv_alg", TO_DEV, ""s, V1{256, 0, 0, 0, 0, 0}, -2},
        {"dj_v1_hsv_alg", BOTH, 1, V1{}, -2},
        {"dj_v2_color_alg", BOTH, "0074039c0352"s, V2{116, 924, 850}},
        {"dj_v2_color_alg", TO_STD, "0074039c035g"s, V2{0, 0, 1000}},
        {"dj_v2_color_alg", TO_STD, "0074039c03520"s, V2{0, 0, 1000}},
        {"dj_v2_color_alg", TO_DEV, ""s, V2{-1, 0, 0}, -2},
        {"dj_v1_scene_alg", BOTH, "ff805002010203040506"s,
         S1{255, 128, 80, {{1, 2, 3}, {4, 5, 6}}}},
        {"dj_v1_scene_alg", TO_STD, "ff805001010203040506"s, S1{255, 128, 80, {{1, 2, 3}}}},
        {"dj_v1_scene_alg", TO_STD, "ff805002010203"s, S1{}, -2},
        {"dj_v1_scene_alg", TO_STD, "ff805000010203"s, S1{}, -3},
        {"dj_v1_scene_alg", BOTH, "ff805000"s, S1{}, -2},
        {"dj_v2_scene_alg", BOTH, "03" + unit, S2{3, {half}}},
        {"dj_v2_scene_alg", BOTH, "ff" + unit + unit, S2{255, {half, half}}},
        {"dj_v2_scene_alg", BOTH, "3" + unit, S2{256, {half}}, -2},
        {"dj_v2_scene_alg", BOTH, "0x" + unit, S2{3, {{.bright = 0x10000}}}, -2},
        {"dj_v2_scene_alg", BOTH, nine_units, S2{3, std::vector(9, half)}, -2},
        {"unheard_of", BOTH, 1, 1, -6},
    });
}

TEST_F(Strategies, ScaleForMatterLampsAndJoinTheirColourFromTwoDps) {
    const char* const hs = "zm_matter_hs_color_set_alg";
    const char* const level = "zm_matter_hsv_bright_alg";
    check({
        {"zm_matter_bright_control_alg", BOTH, 1, 10},
        {"zm_matter_bright_control_alg", BOTH, 254, 1000},
        {"zm_matter_temp_control_alg", BOTH, 370, 0},
        {"zm_matter_temp_control_alg", BOTH, 153, 1000},
        {"zm_matter_temp_control_alg", TO_STD, 250, 342},
        {"zm_matter_temp_control_alg", TO_STD, 0, 0},
        {"zm_matter_temp_control_alg", TO_DEV, 370, -711},
        {hs, TO_DEV, "52eb"s, V2{116, 924, 850}},
        {hs, TO_DEV, ""s, V2{116, 2000, 850}, -2},
        {level, TO_DEV, 216, V2{116, 924, 850}},
        {hs, TO_STD, "7f7f"s, V2{}, -6},
    });
    prod_.entries = {{.strategy_code = hs, .dp_id = 5}, {.strategy_code = level, .dp_id = 3}};
    dev_.dp = {{5, PROP_STR, "7f7f"s}};
    check({{hs, TO_STD, "7f7f"s, V2{}, -6}, {level, TO_STD, 254, V2{180, 500, 1000}}});
    dev_.dp = {{5, PROP_STR, "7f"s}, {3, PROP_VALUE, 1}};
    check({
        {hs, TO_STD, "fefe00"s, V2{360, 1000, 10}},
        {hs, TO_STD, "7g7f"s, V2{}, -1},
        {level, TO_STD, 254, V2{}, -1},
    });
}

TEST_F(Strategies, MapEnumsByTheProductsTable) {
    text_type_ = PROP_ENUM;
    table_ = R"({"enumMappingMap":"{\"true\":\"on\",\"on\":true,\"off\":\"no\",\"7\":\"high\",)"
             R"(\"high\":\"7\",\"low\":2,\"odd\":[]}"})";
    check({
        {"enum", BOTH, true, "on"s},
        {"enum", BOTH, 7, "high"s},
        {"enum", TO_DEV, false, "off"s},
        {"enum", TO_DEV, 2, "low"s},
        {"enum", TO_DEV, "no"s, "off"s},
        {"enum", TO_DEV, 0, "off"s, -8},
        {"enum", TO_DEV, ""s, "low"s, -8},
        {"enum", BOTH, false, "odd"s, -8},
        {"enum", BOTH, true, 1, -2},
    });
    for (const char* spoilt :
         {"", "{}", R"({"m":{"true":"on"}})", R"({"m":"[1]"})", R"({"m":"{"})"}) {
        table_ = spoilt;
        check({{"enum", BOTH, true, "on"s, -8}});
    }
}

TEST_F(Strategies, HaveRoomForOneMore) {
    const auto twice = [](const TY_STRATEGY_PARAM_S&, const VALUE& src, VALUE& dst) {
        dst = 2 * std::get<int32_t>(src);
        return 0;
    };
    EXPECT_EQ(rori_strategy_code_convert_init(), 0);
    EXPECT_EQ(rori_strategy_code_register("twice", twice), 0);
    EXPECT_EQ(rori_strategy_code_register("again", twice), -2);
    check({{"twice", TO_STD, 4, 8}});
}

}  // namespace
