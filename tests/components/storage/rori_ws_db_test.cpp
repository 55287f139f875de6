/*
 * Tests the typed record functions and the store functions behind ws_db_init through their public
 * calls. A SAMPLE_S hands out pointers to its members as a field list, which is serialized to JSON
 * text, read back and compared. The last test takes the global store from unopened through a
 * failed to a successful opening, then writes, reads and deletes plain values and records in it,
 * so its steps depend on their order.
 */
#include "storage/rori_ws_db.h"

#include <gtest/gtest.h>

#include "components/storage/store_test.h"
#include "runtime/event_bus.h"

namespace {

struct SAMPLE_S {
    int8_t i8 = 0;
    uint8_t u8 = 0;
    int16_t i16 = 0;
    uint16_t u16 = 0;
    int32_t i32 = 0;
    bool on = false;
    std::string text = {};
    std::vector<uint8_t> raw = {};
    bool operator==(const SAMPLE_S&) const = default;

    // The entries point into this object, so it has to outlive the list. The number behind text
    // and raw is a limit: 9 allows eight characters, as the nine of "123456789" are refused, and 3
    // allows three bytes.
    std::vector<TY_DB_RW_S> fields() {
        return {{"i8", &i8},   {"u8", &u8}, {"i16", &i16},      {"u16", &u16},
                {"i32", &i32}, {"on", &on}, {"text", &text, 9}, {"raw", &raw, 3}};
    }
};

TEST(TypedRecord, HasAnExactText) {
    const struct {
        SAMPLE_S record;
        const char* text;
    } cases[] = {
        {{}, R"({"i8":0,"u8":0,"i16":0,"u16":0,"i32":0,"on":false,"text":null,"raw":null })"},
        {{-128, 255, -32768, 65535, INT32_MIN, true, "12345678", {0, 255, 1}},
         R"({"i8":-128,"u8":255,"i16":-32768,"u16":65535,"i32":-2147483648,"on":true,)"
         R"("text":"12345678","raw":"AP8B" })"},
        {{.text = "a\"\\\n/\xc3\xbc"},
         "{\"i8\":0,\"u8\":0,\"i16\":0,\"u16\":0,\"i32\":0,\"on\":false,"
         "\"text\":\"a\\\"\\\\\\u000a/\xc3\xbc\",\"raw\":null }"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        SAMPLE_S record = c.record;
        std::string text;
        EXPECT_EQ(wd_utils_serialize(record.fields(), text), 0);
        EXPECT_EQ(text, c.text);
        // Starting from other values shows that null empties a member instead of leaving it alone.
        SAMPLE_S read{.i8 = 1, .text = "other", .raw = {9}};
        EXPECT_EQ(wd_utils_deserialize(text, read.fields()), 0);
        EXPECT_EQ(read, c.record);
    }
    SAMPLE_S too_long{.text = "123456789"};
    std::string text = "kept";
    EXPECT_EQ(wd_utils_serialize(too_long.fields(), text), OPRT_COM_ERROR);
    EXPECT_EQ(wd_utils_serialize({}, text), 0);
    EXPECT_EQ(text, "{}");
}

TEST(TypedRecord, RefusesWhatDoesNotFit) {
    // A wrong JSON type gives WD_BAD_MEMBER, while a value of the right type that does not fit
    // gives OPRT_COM_ERROR: 256 for a uint8_t, or "AAAAAA==", which decodes to four bytes where
    // three are allowed.
    const struct {
        const char* text;
        int ret;
    } cases[] = {
        {R"({"U8":7,"text":null})", 0},  // names in any case, missing members are empty
        {R"({"u8":7} tail)", 0},
        {R"({"u8":7)", WD_BAD_TEXT},
        {"7", WD_BAD_TEXT},
        {"", WD_BAD_TEXT},
        {R"({"u8":256})", OPRT_COM_ERROR},
        {R"({"u8":-1})", OPRT_COM_ERROR},
        {R"({"i8":128})", OPRT_COM_ERROR},
        {R"({"i16":-32769})", OPRT_COM_ERROR},
        {R"({"u8":"7"})", WD_BAD_MEMBER},
        {R"({"on":1})", WD_BAD_MEMBER},
        {R"({"text":7})", WD_BAD_MEMBER},
        {R"({"text":"123456789"})", OPRT_COM_ERROR},
        {R"({"raw":true})", WD_BAD_MEMBER},
        {R"({"raw":"AAAAAA=="})", OPRT_COM_ERROR},
        {R"({"raw":"?"})", OPRT_COM_ERROR},
    };
    for (const auto& c : cases) {
        // The 5 must turn into 0, since no accepted text names i32.
        SAMPLE_S read{.i32 = 5};
        EXPECT_EQ(wd_utils_deserialize(c.text, read.fields()), c.ret) << c.text;
        if (c.ret == 0) {
            EXPECT_EQ(read, (SAMPLE_S{.u8 = 7})) << c.text;
        }
    }
}

TEST(WsDb, ServesOnceItIsOpen) {
    const TempDir dir;
    std::string value;
    int index = 1, opened = 0;
    // Needs a process in which the store has not been opened yet.
    EXPECT_EQ(wd_common_write("a", "1"), KVS_NOT_INIT);
    EXPECT_EQ(wd_common_read("a", value), KVS_NOT_INIT);
    EXPECT_EQ(wd_common_get_path(), "");
    // The handler reads from the store to prove that it already serves when the event arrives. The
    // failed opening below must not raise the event, hence the count of 1.
    ty_subscribe_event("db.init", "test", [&](void*) {
        ++opened;
        return wd_common_read("a", value) == OPRT_NOT_FOUND ? 0 : -1;
    });
    EXPECT_NE(ws_db_init(dir / "absent/"), 0);  // and it may be tried again
    EXPECT_EQ(wd_common_read("a", value), KVS_NOT_INIT);
    EXPECT_EQ(ws_db_init(dir.path()), 0);
    EXPECT_EQ(opened, 1);
    EXPECT_EQ(wd_common_get_path(), dir.path());
    bool exists = true;
    EXPECT_EQ(wd_common_exist("a", exists), 0);
    EXPECT_FALSE(exists);

    EXPECT_EQ(wd_common_write("a", with_nul("one")), 0);
    const std::string file = file_text(dir / "rori_user.db");
    EXPECT_EQ(wd_common_write("a", with_nul("one")), 0);
    EXPECT_EQ(file_text(dir / "rori_user.db"), file);  // unchanged: not written
    EXPECT_EQ(wd_common_fuzzy_read("A", index, value), 0);
    // Three letters and the NUL, which is stored as part of the value.
    EXPECT_EQ(value.size(), 4u);
    up_to_nul(value);
    EXPECT_EQ(value, "one");

    SAMPLE_S record{.u8 = 3, .text = "x"}, read;
    EXPECT_EQ(wd_fields_read("rec", read.fields()), OPRT_NOT_FOUND);
    EXPECT_EQ(wd_fields_write("rec", record.fields()), 0);
    EXPECT_EQ(wd_fields_read("rec", read.fields()), 0);
    EXPECT_EQ(read, record);
    EXPECT_EQ(wd_common_delete("rec"), 0);
    EXPECT_EQ(wd_common_delete("rec"), 0);
}

}  // namespace
