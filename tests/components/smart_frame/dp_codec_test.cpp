/*
 * Checks the codec that turns struct and array data points from JSON into bytes and back. A schema
 * is parsed into a DP_SPEC_S, which then drives serialize() and deserialize(); these helpers
 * choose between the struct and the array functions. Members stand in the order of their ids, each
 * in a room of fixed size, without padding. Beside the round trips, the tests pin down which input
 * is refused, with which code, and that the output then keeps its old content.
 */
#include "smart_frame/dp_codec.h"

#include <gtest/gtest.h>

#include "runtime/json_ptr.h"
#include "runtime/uni_codec.h"

namespace {

std::string hex(const std::string& data) {
    return uni_hex_to_ascs(bytes_of(data));
}

// "maxSize" tells an array from a struct, not "type", so the schemas below that have no type reach
// the right parser too.
int parse(const std::string& property, DP_SPEC_S& spec) {
    const JSON_PTR json(cJSON_Parse(property.c_str()));
    EXPECT_NE(json, nullptr) << property;
    const bool is_array = cJSON_HasObjectItem(json.get(), "maxSize");
    return is_array ? rori_dp_array_prop_parse(json.get(), spec)
                    : rori_dp_struct_prop_parse(json.get(), spec);
}

// Text that is no JSON goes on as null, which the codec has to refuse; hence no expectation on the
// parsing here.
int serialize(const DP_SPEC_S& spec, const std::string& text, std::string& data) {
    const JSON_PTR json(cJSON_Parse(text.c_str()));
    return spec.type == PROP_ARRAY ? rori_dp_array_serialize(spec, json.get(), data)
                                   : rori_dp_struct_serialize(spec, json.get(), data);
}

int deserialize(const DP_SPEC_S& spec, const std::string& data, std::string& text) {
    return spec.type == PROP_ARRAY ? rori_dp_array_deserialize(spec, data, text)
                                   : rori_dp_struct_deserialize(spec, data, text);
}

// `mode` is listed first but has id 4, so it comes last in the bytes: 4 for `on`, 6 for `name`, 3
// * 4 for `tab`, then 4 for `mode`.
constexpr char LAMP[] = R"({"type":"struct","properties":{
    "mode":{"id":4,"typeSpec":{"type":"enum","range":["a","b","c"]}},
    "on":{"id":1,"typeSpec":{"type":"bool"}},
    "name":{"id":2,"typeSpec":{"type":"string","maxlen":6}},
    "tab":{"id":3,"typeSpec":{"type":"array","maxSize":3,
        "elementTypeSpec":{"type":"value","min":-9,"max":9}}}}})";

constexpr char POINTS[] = R"({"type":"array","maxSize":2,"elementTypeSpec":{"type":"struct",
    "properties":{"x":{"id":1,"typeSpec":{"type":"value","min":0,"max":9}},
                  "bits":{"id":2,"typeSpec":{"type":"bitmap","maxlen":32}}}}})";

constexpr char NUMBERS[] =
    R"({"type":"array","maxSize":3,"elementTypeSpec":{"type":"value","min":-5,"max":50}})";

class DpCodec : public ::testing::Test {
protected:
    void SetUp() override { rori_dp_codec_init(); }
};

// Has to run before anything in the process calls rori_dp_codec_init(). So it stands ahead of the
// fixture's tests and does without the fixture, whose SetUp() would install the codec.
TEST(DpCodecStart, RefusesEverythingUntilInstalled) {
    DP_SPEC_S spec;
    EXPECT_EQ(parse(LAMP, spec), OPRT_NOT_SUPPORTED);
    EXPECT_EQ(parse(NUMBERS, spec), OPRT_NOT_SUPPORTED);
}

TEST_F(DpCodec, ConvertsBothWays) {
    // An array in a struct takes its full room, so [7,-2] comes back as [7,-2,0]. An array by
    // itself gets its length from the data, and [] is no bytes at all. "full" with its quotes has
    // six characters and fills `name` without a terminator.
    const struct {
        const char* schema;
        const char* command;
        const char* bytes;
        const char* report;
    } cases[] = {
        // A short array leaves its room empty, so the mode stays in its place.
        {LAMP, R"({"on":1,"name":"abc","tab":[7,-2],"mode":"b"})",
         "0100000061626300000007000000FEFFFFFF0000000001000000",
         R"({"on":1,"name":"abc","tab":[7,-2,0],"mode":"b"})"},
        {LAMP, R"({"mode":"a","tab":[1,2,3],"name":"\"full\"","on":true})",
         "010000002266756C6C2201000000020000000300000000000000",
         R"({"on":1,"name":"\"full\"","tab":[1,2,3],"mode":"a"})"},
        {NUMBERS, "[10,20,-1]", "0A00000014000000FFFFFFFF", "[10,20,-1]"},
        {NUMBERS, "[]", "", "[]"},
        {POINTS, R"([{"bits":4294967295,"x":5}])", "05000000FFFFFFFF",
         R"([{"x":5,"bits":4294967295}])"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.command);
        DP_SPEC_S spec;
        ASSERT_EQ(parse(c.schema, spec), 0);
        // The old content must be replaced, not appended to.
        std::string data = "old", report;
        ASSERT_EQ(serialize(spec, c.command, data), 0);
        EXPECT_EQ(hex(data), c.bytes);
        ASSERT_EQ(deserialize(spec, data, report), 0);
        EXPECT_EQ(report, c.report);
    }
}

TEST_F(DpCodec, RefusesCommandsThatDoNotFit) {
    // The doubled "on" brings the members to four, so a count alone wouldn't tell that `name` is
    // missing. An array that is too long gives -1 within a struct but OPRT_INVALID_PARM by itself;
    // callers see both codes.
    const struct {
        const char* schema;
        const char* command;
        int ret;
    } cases[] = {
        {LAMP, R"({"on":1,"name":"abc","tab":[7]})", OPRT_INVALID_PARM},
        {LAMP, R"({"on":1,"on":1,"tab":[7],"mode":"b"})", OPRT_INVALID_PARM},
        {LAMP, R"({"on":2,"name":"abc","tab":[7],"mode":"b"})", OPRT_INVALID_PARM},
        {LAMP, R"({"on":1,"name":"abcdefg","tab":[7],"mode":"b"})", OPRT_INVALID_PARM},
        {LAMP, R"({"on":1,"name":3,"tab":[7],"mode":"b"})", OPRT_INVALID_PARM},
        {LAMP, R"({"on":1,"name":"abc","tab":[10],"mode":"b"})", OPRT_INVALID_PARM},
        {LAMP, R"({"on":1,"name":"abc","tab":[1,2,3,4],"mode":"b"})", -1},
        {LAMP, R"({"on":1,"name":"abc","tab":7,"mode":"b"})", -1},
        {LAMP, R"({"on":1,"name":"abc","tab":[7],"mode":"d"})", OPRT_INVALID_PARM},
        {LAMP, R"({"on":1,"name":"abc","tab":[7],"mode":null})", OPRT_INVALID_PARM},
        {LAMP, "[]", OPRT_INVALID_PARM},
        {LAMP, "no json", OPRT_INVALID_PARM},
        {NUMBERS, "[1,2,3,4]", OPRT_INVALID_PARM},
        {NUMBERS, "{}", OPRT_INVALID_PARM},
        {NUMBERS, R"([1,"2"])", OPRT_INVALID_PARM},
        {POINTS, R"([{"x":1,"bits":-1}])", OPRT_INVALID_PARM},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.command);
        DP_SPEC_S spec;
        ASSERT_EQ(parse(c.schema, spec), 0);
        std::string data = "old";
        EXPECT_EQ(serialize(spec, c.command, data), c.ret);
        // A bad `mode` is the last member by id, after three good ones, and still nothing of those
        // may show up in the output.
        EXPECT_EQ(data, "old");
    }
}

TEST_F(DpCodec, RefusesReportsThatDoNotFit) {
    // LAMP takes 26 bytes, so 25 are too few. Its mode starts at byte 22, where only 0 to 2 name
    // one of the three choices. NUMBERS has room for 12 bytes, and its values end at 50.
    const struct {
        const char* what;
        const char* schema;
        std::vector<uint8_t> data;
        int ret;
    } cases[] = {
        {"short struct", LAMP, std::vector<uint8_t>(25), OPRT_INVALID_PARM},
        {"enum index -1",
         LAMP,
         {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255, 255, 255},
         OPRT_INVALID_PARM},
        {"enum index 3",
         LAMP,
         {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0},
         OPRT_INVALID_PARM},
        {"long array", NUMBERS, std::vector<uint8_t>(16), -1},
        {"value out of range", NUMBERS, {51, 0, 0, 0}, OPRT_INVALID_PARM},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        DP_SPEC_S spec;
        ASSERT_EQ(parse(c.schema, spec), 0);
        std::string text = "kept";
        EXPECT_EQ(deserialize(spec, std::string(text_of(c.data)), text), c.ret);
        EXPECT_EQ(text, "kept");
    }
}

TEST_F(DpCodec, RefusesUnsoundSchemas) {
    // Ids must run from 1 without gaps or doubles, though in any order, so two members with 3 and
    // 1 are refused. 2147483647 elements of 4 bytes would take 8589934588 bytes, more than a
    // uint32_t can hold. Elements may be structs, but not empty ones, and not arrays.
    const char* const schemas[] = {
        R"({"type":"struct"})",
        R"({"properties":{"a":{"id":3,"typeSpec":{"type":"bool"}},"b":{"id":1,"typeSpec":{"type":"bool"}}}})",
        R"({"properties":{"a":{"id":0,"typeSpec":{"type":"bool"}}}})",
        R"({"properties":{"a":{"id":1,"typeSpec":{"type":"bool"}},"b":{"id":1,"typeSpec":{"type":"bool"}}}})",
        R"({"properties":{"a":{"id":1}}})",
        R"({"properties":{"a":{"id":1,"typeSpec":{"type":"date"}}}})",
        R"({"properties":{"a":{"id":1,"typeSpec":{"type":"string"}}}})",
        R"({"properties":{"a":{"id":1,"typeSpec":{"type":"string","maxlen":-6}}}})",
        R"({"maxSize":0,"elementTypeSpec":{"type":"bool"}})",
        R"({"maxSize":2147483647,"elementTypeSpec":{"type":"bool"}})",
        R"({"maxSize":2,"elementTypeSpec":{"type":"struct","properties":{}}})",
        R"({"maxSize":2,"elementTypeSpec":{"type":"array","maxSize":2,"elementTypeSpec":{"type":"bool"}}})",
    };
    for (const char* schema : schemas) {
        SCOPED_TRACE(schema);
        DP_SPEC_S spec;
        EXPECT_EQ(parse(schema, spec), OPRT_INVALID_PARM);
        // A refused schema must not leave a half-built spec with a size behind.
        EXPECT_EQ(spec.size, 0u);
    }
}

TEST_F(DpCodec, TellsSizesOfSchemas) {
    const JSON_PTR lamp(cJSON_Parse(LAMP)), points(cJSON_Parse(POINTS));
    // Points into `lamp`, as do the results of type_of() below, so the tree has to live to the end
    // of the test.
    const cJSON* members = cJSON_GetObjectItem(lamp.get(), "properties");
    uint32_t size = 0;
    EXPECT_EQ(rori_dp_struct_size(members, size), 0);
    EXPECT_EQ(size, 26u);
    EXPECT_EQ(rori_dp_array_elem_size(points.get(), size), 0);
    EXPECT_EQ(size, 8u);

    const auto type_of = [&](const char* name) {
        return cJSON_GetObjectItem(cJSON_GetObjectItem(members, name), "typeSpec");
    };
    EXPECT_EQ(rori_dp_basic_size(type_of("name")), 6u);
    EXPECT_EQ(rori_dp_basic_size(type_of("on")), 4u);
    // An array is no basic type and gives 0 here; its room is its element size times "maxSize".
    EXPECT_EQ(rori_dp_basic_size(type_of("tab")), 0u);
    EXPECT_TRUE(rori_dp_is_basic_type("bitmap"));
    EXPECT_FALSE(rori_dp_is_basic_type("array"));
    EXPECT_FALSE(rori_dp_is_basic_type("date"));
}

}  // namespace
