/*
 * Sends values of data points from JSON into value records, through the model and back out as
 * text. The fixture builds one device from a schema with a DP of each property type, and the main
 * test passes its cases through dp_value_from_json, dp_value_store, dp_value_load and
 * dp_print_member in that order. Further tests give wrong input to the conversion, and records
 * made by hand to the check and the printer. The last one parses DP ids and needs no device.
 */
#include "smart_frame/dp_value.h"

#include <gtest/gtest.h>

#include "runtime/json_ptr.h"

namespace {

// One DP of each property type; the id is the type's number plus 1.
constexpr char SCHEMA[] = R"([
    {"id":1,"mode":"rw","property":{"type":"bool"}},
    {"id":2,"mode":"rw","property":{"type":"value","min":-10,"max":1000}},
    {"id":3,"mode":"rw","property":{"type":"string","maxlen":12}},
    {"id":4,"mode":"rw","property":{"type":"enum","range":["white","say \"hi\""]}},
    {"id":5,"mode":"rw","property":{"type":"bitmap","maxlen":32}},
    {"id":6,"mode":"rw","property":{"type":"struct","properties":{
        "a":{"id":1,"typeSpec":{"type":"value","min":0,"max":9}}}}},
    {"id":7,"mode":"rw","property":{"type":"array","maxSize":2,
        "elementTypeSpec":{"type":"value","min":0,"max":9}}}])";

class DpValue : public ::testing::Test {
protected:
    void SetUp() override {
        rori_dp_codec_init();
        ASSERT_EQ(gw_create_dev_cntl("dev", SCHEMA, dev_), 0);
    }
    // The result of find is used unchecked, so id must be one of 1 to 7.
    const DP_SCHEMA_S& schema(uint8_t id) { return *dev_->find(id)->schema; }

    std::shared_ptr<DEV_CNTL_S> dev_;
};

// A command's value goes through the value record and the model and comes out
// as the text of a report.
TEST_F(DpValue, TravelsFromCommandToReport) {
    // The two texts differ only for the bitmap: a report prints its 32 bits as signed, so
    // 2147483649 becomes 2147483649 - 4294967296 = -2147483647, while a sync prints them unsigned.
    // Either spelling is accepted as input. The number 1 is taken for a bool but yields false, and
    // -5000 passes although the minimum is -10, since the conversion does not apply the range of a
    // value.
    const struct {
        uint8_t id;
        const char* json;
        const char* report;
        const char* sync;
    } cases[] = {
        {1, "true", R"("1":true)", R"("1":true)"},
        {1, "1", R"("1":false)", R"("1":false)"},
        {2, "300", R"("2":300)", R"("2":300)"},
        {2, "-5000", R"("2":-5000)", R"("2":-5000)"},
        {3, R"("He said \"hi\"\n\u0001")", R"("3":"He said \"hi\"\n\u0001")",
         R"("3":"He said \"hi\"\n\u0001")"},
        {4, R"("say \"hi\"")", R"("4":"say \"hi\"")", R"("4":"say \"hi\"")"},
        {5, "2147483649", R"("5":-2147483647)", R"("5":2147483649)"},
        {5, "-2147483647", R"("5":-2147483647)", R"("5":2147483649)"},
        {6, R"({"a":5})", R"("6":{"a":5})", R"("6":{"a":5})"},
        {7, "[1,2]", R"("7":[1,2])", R"("7":[1,2])"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.json);
        const JSON_PTR json(cJSON_Parse(c.json));
        // A reference into the model, so that dp_value_store below changes the device itself.
        DP_CNTL_S& dp = *dev_->find(c.id);
        OBJ_DP_S value;
        ASSERT_EQ(dp_value_from_json(*dp.schema, json.get(), value), 0);
        EXPECT_EQ(value.dpid, c.id);

        dp_value_store(value, dp.prop);
        EXPECT_TRUE(dp_value_equal(dp.prop, value));
        OBJ_DP_S loaded;
        dp_value_load(dp, dp.prop, loaded);
        EXPECT_TRUE(dp_value_equal(dp.prop, loaded));

        // The printer appends one member and closes nothing, so the expected texts have an opening
        // brace only.
        std::string report = "{", sync = "{";
        EXPECT_EQ(dp_print_member(*dp.schema, loaded, DP_PRINT_REPORT, report), 0);
        EXPECT_EQ(report, std::string("{") + c.report);
        EXPECT_EQ(dp_print_member(*dp.schema, dp.prop, DP_PRINT_SYNC, sync), 0);
        EXPECT_EQ(sync, std::string("{") + c.sync);
    }
}

TEST_F(DpValue, TakesNoValueOfAnotherKind) {
    const struct {
        uint8_t id;
        const char* json;
    } cases[] = {
        {2, R"("300")"}, {2, "null"}, {3, "5"},  {3, "null"},       {4, R"("blue")"}, {4, "0"},
        {5, R"("yes")"}, {6, "[5]"},  {6, "{}"}, {7, R"({"a":5})"}, {7, "[10]"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.json);
        const JSON_PTR json(cJSON_Parse(c.json));
        OBJ_DP_S value;
        EXPECT_NE(dp_value_from_json(schema(c.id), json.get(), value), 0);
        // A failed conversion leaves dpid at 0, which is no valid id.
        EXPECT_EQ(value.dpid, 0);
    }
}

TEST_F(DpValue, ChecksWhatDevicesReport) {
    const struct {
        uint8_t id;
        OBJ_DP_VALUE_S good;
        OBJ_DP_VALUE_S bad;
    } cases[] = {
        {1, {.dp_bool = 1}, {.dp_bool = 2}},
        {2, {.dp_value = 1000}, {.dp_value = 1001}},
        {2, {.dp_value = -10}, {.dp_value = -11}},
        {3, {.dp_str = "123456789012"}, {.dp_str = "1234567890123"}},
        {4, {.dp_enum = 1}, {.dp_enum = 2}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(int(c.id));
        // The type follows from the numbering of the schema: id 4 gives 3, PROP_ENUM.
        OBJ_DP_S value{.dpid = c.id, .type = DP_PROP_TP_E(c.id - 1), .value = c.good};
        EXPECT_EQ(dp_value_check(schema(c.id), value), 0);
        // Only the value changes, one step past a limit: 13 characters where 12 fit, or index 2
        // where the two names have 0 and 1.
        value.value = c.bad;
        EXPECT_EQ(dp_value_check(schema(c.id), value), OPRT_INVALID_PARM);
    }
}

// Both failures must leave the text as it was, so that a bad member puts no half of itself into a
// report.
TEST_F(DpValue, PrintsNothingOfABadValue) {
    std::string out = "{";
    OBJ_DP_S value{.dpid = 4, .type = PROP_ENUM, .value = {.dp_enum = 2}};
    EXPECT_EQ(dp_print_member(schema(4), value, DP_PRINT_REPORT, out), DP_ENUM_RANGE);
    value = {.dpid = 6, .type = PROP_STRUCT, .value = {.dp_str = "short"}};
    EXPECT_EQ(dp_print_member(schema(6), value, DP_PRINT_REPORT, out), OPRT_COM_ERROR);
    EXPECT_EQ(out, "{");
}

// 0 stands for "no id", which is why "0" is refused too. 256 and 257 show that nothing wraps: cut
// to a byte they would be 0 and 1, and the latter would name another DP.
TEST(DpId, IsADecimalByte) {
    EXPECT_EQ(dp_id_parse("1"), 1);
    EXPECT_EQ(dp_id_parse("255"), 255);
    for (const char* name : {"", "0", "256", "257", "-1", "+1", " 1", "1 ", "1a", "0x1"})
        EXPECT_EQ(dp_id_parse(name), 0) << name;
}

}  // namespace
