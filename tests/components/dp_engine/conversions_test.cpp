// Values on their way down and up: functions, expands, user functions and the core.
#include <cmath>

#include "components/dp_engine/translation_world.h"
#include "dp_engine/convert/math_expr.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "runtime/uni_codec.h"

namespace {

TEST(MathExpr, ComputesAsCDoesAndNeverTraps) {
    const auto nested = [](size_t depth) {
        return std::string(depth, '(') + '1' + std::string(depth, ')');
    };
    const std::pair<std::string, MATH_VALUE> cases[] = {
        {"2+3*4", 14},
        {" ( 2 +\t3 ) * 4 ", 20},
        {"8-3-2", 3},
        {"2*3%4", 2},
        {"1<<2+1", 8},
        {"6&3|8", 10},
        {"5^1&3", 4},
        {"-7/2", -3},
        {"7%-3", 1},
        {"5--3", 8},
        {"7/2.0", 3.5},
        {"1.5f*2", 3.0F},
        {"1.5f*2.0", 3.0},
        {".5+1.0e3", 1000.5},
        {"0x1f+1", 32},
        {"10L", int64_t{10}},
        {"-2147483647", -2147483647},
        {"-2147483648", int64_t{INT32_MIN}},
        {"99999999999999999999", INT64_MAX},
        {"2147483647+1", INT32_MIN},
        {"1<<32", 0},
        {"1<<257", 2},
        {"-8>>200", -1},
        {"1L<<32", int64_t{1} << 32},
        {"(1<<31)/-1", INT32_MIN},
        {"(1L<<63)%-1", int64_t{0}},
        {"1/0.0", double(INFINITY)},
        {nested(63), 1},
        {std::string(30, '0') + "7+1", 8},
    };
    for (const auto& [text, value] : cases) {
        MATH_VALUE got;
        EXPECT_EQ(math_expr_eval(got, text), int(value.index()) + 1) << text;
        EXPECT_TRUE(got == value) << text;
    }
    for (const std::string& text :
         TEXTS{"7/0", "7%0",  "0X10", "0x",    "-(5)", "- 5",      "+5",
               "2 3", "2(3)", "(1+2", "1+2)",  "()",   "1+",       "",
               "x",   "1e3",  "1.5L", "3.0%2", "1<2",  nested(64), std::string(31, '0') + "7+1"}) {
        MATH_VALUE got;
        EXPECT_EQ(math_expr_eval(got, text), -1) << text;
    }
}

constexpr char NONE[] = "-";  // the rule fails

// A command with `in` for its DP, or a frame with `in` for its payload.
struct CASE_S {
    RULE_S rule;
    std::string in, out;
    std::string reported = {}, last_set = {};
};

class Conversions : public Translation {
protected:
    static void run(std::initializer_list<CASE_S> cases) {
        for (const CASE_S& c : cases) {
            load(file_of({c.rule}));
            know(c.reported, c.last_set);
            const bool is_down = c.in.find('=') != c.in.npos;
            const std::string got = is_down ? command(c.in) : hears(6, 1, c.in, false);
            const std::string frame = c.out.empty() ? "0006:01" : "0006:01 " + c.out;
            EXPECT_EQ(got, c.out == NONE ? (is_down ? "" : DECLINED)
                           : is_down     ? frame
                                         : c.out)
                << "function " << c.rule.func << ' ' << c.rule.fields << c.rule.data << ": "
                << c.in;
        }
    }
};

RULE_S number(int func, const char* fields) {
    return {.func = func, .fields = fields};
}
RULE_S text(int func, const char* fields = "") {
    return {.type = PROP_STR, .func = func, .fields = fields};
}
RULE_S expand(int kind, const std::string& data, const char* fields = "", int type = PROP_VALUE) {
    return {.type = type, .func = 0, .fields = fields, .expand = kind, .data = data};
}
RULE_S user(int n, int dp, int type = PROP_VALUE) {
    return {dp, type, 1000 + n};
}

TEST_F(Conversions, OfNumbers) {
    run({
        {number(1, "4:1 5:2* 4:1 4:1*"), "1=v-300", "00D4FE00D4"},
        {number(1, "4:1 1:2* 4:1"), "00 D4FE", "1=v-300"},
        {number(1, "2:4*"), "FF", "1=v-1"},
        {number(1, "6:4*"), "0102FF", "1=v16712193"},
        {number(1, "4:1 5:2*"), "0001", NONE},
        {number(1, "5:2* 4:1"), "01", NONE},
        {number(1, "4:-1 4:1*"), "0102", NONE},
        {number(1, "4:2*"), "0102", NONE},
        {number(1, "4:1* 16:-1"), "1=v1", NONE},
        {number(1, "4:1* 16:9000000"), "1=v1", NONE},
        {number(1, "6:3*"), "1=v1", NONE},
        {number(1, "12:0* 4:1"), "1=v1", NONE},
        {number(1, ""), "1=v1", NONE},
        {number(2, "4:1*"), "1=v500", "7F"},
        {number(2, "4:1*"), "1=v1006", "FE"},
        {number(2, "4:1*"), "1=v-9", "00"},
        {number(3, "4:1*"), "FF", "1=v1004"},
        {number(3, "6:4*"), "FFFFFF7F", NONE},
        {number(4, "0:1*"), "FD", "1=v-1"},
        {number(5, "0:1*"), "FD", "1=v-6"},
        {number(21, "5:2*"), "214E", "1=v100"},
        {number(21, "6:4*"), "00001000", NONE},
        {number(22, "5:2*"), "1=v2", "C30B"},
        {number(22, "5:2*"), "1=v1000", "3175"},
        {number(22, "5:2*"), "1=v0", "0000"},
        {number(0, "4:1*"), "01", NONE},
        {number(23, "4:1*"), "01", NONE},
        {{.type = PROP_BITMAP, .fields = "82:4*"}, "00000080", "1=m-2147483648"},
        {text(1, "12:0*"), "1=tabc", "616263"},
        {text(1, "12:0*"), "03 616263", "1=tabc"},
        {text(1, "4:1*"), "1=tabc", NONE},
        {{.type = 5, .func = 20}, "1=rA1B2", "A1B2"},
        {{.type = 255, .func = 20}, "A1B2", "1=rA1B2"},
        {{.type = 5, .func = 1, .fields = "4:1*"}, "1=rA1", NONE},
        {number(20, ""), "A1", NONE},
    });
}

TEST_F(Conversions, OfLights) {
    run({
        {text(6), "1=t016803e803E8", "6801E803E803"},
        {text(6), "6801 E803 E8", NONE},
        {text(7), "1=t016803e803e8", "FEFE0000FE"},
        {text(7), "7FFE0000FE", "1=t00b403e803e8"},
        {text(8), "1=t01ff03ee0000", "FEFE0000"},
        {text(8), "7F7F", "1=t00b401f40000"},
        {text(9), "7F", "1=t00b400000000"},
        {text(10), "1=t000001f4", "7F"},
        {text(11), "FE", "1=t0000000003e8"},
        {text(12), "1=t0000000003e8", "FE0000"},
        {text(13), "1=t05464601016803e801f400000000", "0500C6C668D0E8F40000"},
        {text(13), "0500C6C668D0E8F40000", "1=t05464601016803e801f400000000"},
        {text(13), "0500C6C669D0E8F40000", NONE},
        {text(14), "1=t01020304", "0201040300000000"},
        {text(15), "1=tnone", "F0FE"},
        {text(16), "0403", "1=tfef00304"},
        {text(17), "1=t7ffe", "7FFE00000000"},
        {text(18), "10", "1=t10fe"},
        {text(19), "1=t10", "FE"},
        {number(6, ""), "1=v1", NONE},
    });
}

TEST_F(Conversions, ByExpands) {
    const std::string map =
        R"({"map":[{"dpV":0,"mtV":-1},{"dpV":1,"mtV":-125},{"dpV":2,"mtV":131},)"
        R"({"dpV":3,"mtV":-200},{"dpV":4,"mtV":70000}]})";
    const auto math = [](const std::string& expression, const char* fields = "5:2*") {
        return expand(4, R"({"1":")" + expression + R"(","2":")" + expression + R"("})", fields);
    };
    const auto hex = [](const std::string& in, const std::string& out) {
        return expand(6, R"({"HEX":{"in":")" + in + R"(","out":")" + out + R"("}})");
    };
    run({
        {expand(1, map), "1=v0", ""},
        {expand(1, map, "20:0"), "1=v0", ""},
        {expand(1, map), "1=v3", "38FF"},
        {expand(1, map), "1=v4", "70110100"},
        {expand(1, map), "1=v5", NONE},
        {expand(1, map), "83 01", "1=v2"},
        {expand(1, map, "", PROP_STR), "83", NONE},
        {expand(1, map, "", 5), "1=r00", NONE},
        {expand(1, R"({"map":[7]})"), "1=v0", NONE},
        {expand(2, R"({"byte":2,"bit":3})"), "00 05", "1=v4"},
        {expand(2, R"({"byte":2,"bit":3})", "", PROP_BOOL), "00 05", "1=b1"},
        {expand(2, R"({"byte":2,"bit":3})"), "05", NONE},
        {expand(2, R"({"byte":0,"bit":3})"), "05", NONE},
        {expand(2, R"({"byte":1,"bit":0})"), "05", NONE},
        {expand(2, R"({"byte":1,"bit":1})"), "1=v1", NONE},
        {expand(3, R"({"dp":[{"t":1,"v":5},{"t":1,"v":7},{"t":9,"v":8}]})"), "01", "1=v7"},
        {expand(3, R"({"dp":[{"t":2,"v":5}]})"), "01", NONE},
        {math("num/10"), "E803", "1=v100"},
        {math("num*4", "0:1 5:2*"), "1=v25", "006400"},
        {math("num*num*-1.5", "0:1*"), "FD", "1=v-13"},
        {math("num+1", "10:4*"), "01020304", "1=v1"},
        {math("num+1", "96:1*"), "01", NONE},
        {math("num", "5:2"), "1=v1", NONE},
        {math("num", "6:3*"), "1=v1", NONE},
        {math("num", "4:1 5:2*"), "0102", NONE},
        {math("7"), "01", NONE},
        {math("num/0.0"), "01", NONE},
        {math("num*3.0e9"), "01", NONE},
        {math("num+0x100000000"), "01", "1=v1"},
        {math("num" + std::string(254, ' ')), "01", "1=v1"},
        {math("num" + std::string(255, ' ')), "01", NONE},
        {expand(5, R"({"subMap":[{"dpV":0,"mtV":1}]})"), "1=v0", NONE},
        {hex("0000000001", "a1B2"), "1=b1", "A1B2"},
        {hex("01000000FA", "01"), "1=v250", "01"},
        {hex("01000000fa", "01"), "1=v250", NONE},
        {hex("02ab", "01"), "1=tab", "01"},
        {hex("0000000001", "A1B"), "1=b1", NONE},
    });
}

TEST_F(Conversions, ByUserFunctions) {
    run({
        {user(1, 4), "00", "4=e2", "4=e1", "4=e2"},
        {user(1, 4), "00", "4=e1", "4=e1"},
        {user(1, 4), "00", NONE, "4=e?"},
        {user(1, 4), "4=e1", NONE, "4=e1"},
        {user(1, 4, 5), "00", NONE, "4=e1"},
        {user(2, 5), "7F7F", "5=t00b401f403e8"},
        {user(2, 5), "7F7F", "5=t00b401f40064", "5=t000100020064"},
        {user(2, 5), "7F", NONE},
        {user(3, 2), "14", "3=v79", "2=e0"},
        {user(3, 2), "14", "5=t00010002004f", "2=e1 5=t000100020064"},
        {user(3, 2), "14", NONE, "2=e1 5=t?"},
        {user(3, 2), "02", "1=b0", "2=e2"},
        {user(3, 2), "14", NONE, "2=e2"},
        {user(4, 5), "FE", "5=t0001000203e8", "5=t000100020064"},
        {user(5, 5), "64", "5=t0064", "5=t?"},
        {user(6, 5), "10", "5=t10ab", "5=t20AB"},
        {user(7, 101), "101=b1", "08", "105=e1", "105=e4"},
        {user(7, 101), "101=b1", "03", "105=e1"},
        {user(7, 101), "101=b1", NONE, "105=e3"},
        {user(7, 104), "104=b1", "03", "107=e?"},
        {user(7, 9), "9=b0", "00"},
        {user(7, 1), "01", NONE, "4=e0"},
        {user(8, 137), "00", "102=b0"},
        {user(8, 137), "32", "137=e2"},
        {user(8, 3), "21", "3=e0"},
        {user(8, 3), "96", NONE},
        {user(8, 3), "2100", NONE},
        {user(9, 102), "102=b1", "21", "137=e1"},
        {user(9, 102), "102=b1", "00", "137=e1", "137=e0"},
        {user(9, 1), "1=b1", NONE},
        {user(9, 5), "5=b0", "21"},
        {user(10, 1), "1=b1", "03", "4=e2"},
        {user(10, 5), "5=b0", NONE},
        {user(11, 1), "0001", "1=e2"},
        {user(11, 1), "01", NONE},
        {user(12, 137), "00", "1=b0"},
        {user(12, 26), "00", "104=b0"},
        {user(12, 26), "51", "26=e4"},
        {user(13, 1), "1=b1", "2C", "4=v300", "4=v7"},
        {user(13, 1), "1=b1", "00", "4=v255"},
        {user(14, 1), "1=b1", "02", "3=e3"},
        {user(15, 105), "105=e8", "04", "101=b1"},
        {user(15, 105), "105=e2", NONE, "101=b1"},
        {user(15, 105), "105=e8", NONE, "101=b1", "101=b0"},
        {user(16, 1), "1=b1", NONE},
        {user(17, 1), "01", NONE},
        {user(18, 1), "01", NONE},
    });
}

// --- the core

using Core = Translation;

RULE_S attribute(RULE_S rule, int id, int action = MT_ACT_WRITE) {
    rule.kind = MT_ATTRIBUTE;
    rule.id = id;
    rule.action = action;
    return rule;
}

TEST_F(Core, JoinsOnlyAttributesOfOneDpAndOneAction) {
    const RULE_S byte = number(1, "4:1*"), other_dp = {2, PROP_VALUE, 1, "5:2*"};
    load(file_of({number(0, ""), byte, attribute(byte, 1), attribute(number(5, "1:2*"), 2),
                  attribute(expand(1, R"({"map":[{"dpV":7,"mtV":1}]})"), 3),
                  attribute(byte, 1, MT_ACT_READ), attribute(byte, 4, 5), attribute(other_dp, 5)}));
    EXPECT_EQ(command("1=v7 9=v1 2=v1"),
              "0006:01 07; 0006 write 010020070200290E00; 0006 read 0100; 0006 write 0500210100");
}

TEST_F(Core, MakesOneDpOfTheAttributesOfAFrame) {
    const auto dp = [](int id, RULE_S rule) { return rule.dp = id, rule; };
    load(file_of({attribute(text(15), 3), attribute(text(16), 4), attribute(dp(2, text(9)), 0),
                  attribute(dp(2, text(10)), 1), attribute(user(5, 5, PROP_STR), 5),
                  attribute(user(6, 5, PROP_STR), 6), attribute(user(8, 26), 8),
                  attribute({26, PROP_ENUM, 1, "4:1*"}, 7),
                  attribute({104, PROP_VALUE, 1, "4:1*"}, 9)}));
    know("5=t? 26=e?");
    EXPECT_EQ(report(6, "0300 21 0201  0400 21 0403"), "1=t01020304");
    EXPECT_EQ(report(6, "0400 21 CDAB  0300 21 0201"), "1=t0102ABCD");
    EXPECT_EQ(report(6, "0000 20 7F  FF00 20 00  0100 20 FE"), "2=t00b403e80000");
    EXPECT_EQ(report(6, "0500 20 AB  0600 20 10"), "5=t10AB");
    // Speed 0 goes to the switch, with its type, and leaves the mode alone.
    EXPECT_EQ(report(6, "0700 20 02  0900 20 05  0800 20 00"), "26=e2 104=b0");
    // An enum without a name takes no other DP along.
    EXPECT_EQ(report(6, "0700 20 09  0900 20 05"), "104=v5");
    EXPECT_EQ(report(6, "0700 20 09"), "");
}

TEST_F(Core, GivesTextsTheLengthOfTheirType) {
    load(file_of({attribute(text(1, "12:0*"), 1), attribute({2, PROP_STR, 1, "13:0*"}, 2),
                  attribute({3, 5, 20, "16:-1*"}, 3)}));
    EXPECT_EQ(command("1=tabc 2=tabc"), "0006 write 01004203616263; 0006 write 0200440300616263");
    EXPECT_EQ(command("3=r02A1B2"), "0006 write 03004102A1B2");
    EXPECT_THAT(command("1=t" + std::string(252, 'a')),
                testing::StartsWith("0006 write 010042FC61"));
    EXPECT_EQ(command("1=t" + std::string(253, 'a')), "");
    EXPECT_EQ(report(6, "0100 42 02 3061  0200 44 0200 3061  0300 41 02 A1B2"),
              "1=t0a 2=t0a; 3=rA1B2");
    EXPECT_EQ(report(6, "0100 42 00"), "1=t");
}

TEST_F(Core, TakesAnyCommandByTheRuleOfCommand255) {
    load(file_of({{1, PROP_VALUE, 1, "4:1*", 0, "", MT_COMMAND, 255},
                  {2, PROP_VALUE, 1, "4:1*", 0, "", MT_COMMAND, 2}}));
    EXPECT_EQ(hears(6, 7, "", false), "1=v7");
    EXPECT_EQ(hears(6, 2, "09", false), "2=v9");
    EXPECT_EQ(hears(8, 7, "", false), DECLINED);
}

TEST_F(Core, BuildsEventsFromTheirFormat) {
    const auto event = [](int value, const char* fields) {
        TRANS_FILE_PTR file;
        const char* map = R"({"subMap":[{"dpV":0,"mtV":5},{"dpV":1,"mtV":6},{"dpV":2,"mtV":1}]})";
        trans_file_parse(file_of({{1, 1, 0, fields, 5, map, MT_EVENT, 3, 6, 0x3B}}), KEY, file);
        MATTER_FRAMES frames;
        if (transition_dp_to_frame(*file, {.dps = {dp_make(1, PROP_ENUM, value)}}, frames) != 0)
            return std::string(NONE);
        return std::to_string(frames[0].evt) + ' ' + uni_hex_to_ascs(frames[0].msg);
    };
    EXPECT_EQ(event(0, "4:1 4:1"), "5 0002");
    EXPECT_EQ(event(1, "4:1 5:2"), "6 000300");
    EXPECT_EQ(event(2, "4:1"), "1 00");
    EXPECT_EQ(event(1, "4:1"), NONE);
    EXPECT_EQ(event(2, "4:-1"), NONE);
}

TEST_F(Core, CarriesDpsWithoutARuleInTheCommonProtocol) {
    load(MISTER_FILE);
    const auto records = [](const std::string& hex) {
        const uint8_t size = uint8_t(std::ranges::count_if(hex, isxdigit) / 2);
        return report(0x125DFC01, "0000 41" + uni_hex_to_ascs({&size, 1}) + hex + "0100 20 01");
    };
    EXPECT_EQ(records("01010101 090002AABB 050303616263 0704020300 0805020102 170204FFFFFFFE"),
              "1=b1 5=tabc 7=e3 8=m258 23=v-2; 9=rAABB");
    for (const char* bad :
         {"02010102", "0202020001", "080503010203", "070400", "070600", "0503036162"})
        EXPECT_EQ(records(std::string("01010101") + bad), DECLINED) << bad;

    const TRANS_FILE_PTR file = transition_file_map_find_by_file_key(KEY);
    MATTER_FRAMES frames;
    transition_eng_obj_dp_to_frame(
        *file, {.dps = dps_of("23=v-2 5=tabc 7=e3 6=t" + std::string(256, 'a'))}, frames);
    transition_eng_raw_dp_to_frame(*file, {.dpid = 9, .data = {0xAA}}, frames);
    TEXTS packed;
    for (const MATTER_FRAME_T& frame : frames) packed.push_back(uni_hex_to_ascs(frame.msg));
    EXPECT_EQ(packed, (TEXTS{"170204FFFFFFFE", "050303616263", "07040103", "090001AA"}));
}

}  // namespace
