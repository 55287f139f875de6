/*
 * Checks the gateway's records, which are written from structs and kept as text under fixed keys
 * of the store. The tests write a struct, look at the raw text with stored and read the struct
 * back, including limits of length and texts in older forms. The later ones change the gateway's
 * identity through rori_iot_set_gw_prod_info and check that the old activation ends with it, even
 * when the change is interrupted. ws_db_init has to open the store in a directory of its own
 * before any record is used.
 */
#include "storage/gw_records.h"

#include <gtest/gtest.h>

#include "components/storage/store_test.h"
#include "runtime/bytes.h"
#include "runtime/event_bus.h"
#include "runtime/uni_codec.h"
#include "storage/rori_ws_db.h"

namespace {

class GwRecords : public testing::Test {
protected:
    TempDir dir;
    void SetUp() override { ASSERT_EQ(ws_db_init(dir.path()), 0); }
};

// A missing key and a failed read both give an empty text, so "" in a check means that nothing can
// be read there.
std::string stored(std::string_view key) {
    std::string value;
    return wd_common_read(key, value) == 0 ? value : "";
}

// The quote in the password must survive the way into JSON and back.
const GW_WSM HOME = {.ssid = "home",
                     .passwd = "pass\"word",
                     .stat = 2,
                     .token = {},
                     .region = "AY",
                     .reg_key = "pro"};

TEST_F(GwRecords, WorkStateKeepsItsText) {
    GW_WSM wsm{.md = 7, .ssid = {}, .passwd = {}, .token = {}, .region = {}, .reg_key = {}};
    EXPECT_EQ(wd_gw_wsm_read(wsm), OPRT_NOT_FOUND);
    // Nothing was found, so the struct keeps what it held.
    EXPECT_EQ(wsm.md, 7);
    EXPECT_EQ(wd_gw_wsm_write(HOME), 0);
    const std::string text = stored("gw_wsm");
    EXPECT_EQ(text.size(), 184u);
    // Size and checksum pin the stored text to the byte, so any change of names, order or spacing
    // shows up here.
    EXPECT_EQ(uni_crc32(bytes_of(text)), 0x9ef7b08bu) << text;
    EXPECT_EQ(wd_gw_wsm_read(wsm), 0);
    EXPECT_EQ(wsm, HOME);

    // The byte 0xff does not occur in UTF-8, so this shows that names and passwords are kept as
    // plain bytes. 32 and 64 bytes are the most that fit, and the 33rd byte of the ssid below
    // makes the write fail.
    const std::string longest(64, '\xff');
    wsm.ssid = longest.substr(0, 32);
    wsm.passwd = longest;
    const GW_WSM widest = wsm;
    EXPECT_EQ(wd_gw_wsm_write(widest), 0);
    EXPECT_EQ(wd_gw_wsm_read(wsm), 0);
    EXPECT_EQ(wsm, widest);
    wsm.ssid += "x";
    EXPECT_EQ(wd_gw_wsm_write(wsm), OPRT_COM_ERROR);
}

TEST_F(GwRecords, WorkStateOfOlderSystemsIsRead) {
    const std::string plain(40, 'n');
    // Without "wfb64" the name is taken literally, even if it looks encoded, and 40 characters are
    // cut to 32. With the flag it is decoded, and 40 decoded bytes are an error that leaves the
    // struct's name alone.
    const struct {
        std::string text;
        int ret;
        std::string ssid;
    } cases[] = {
        {R"({"ssid":"aG9tZQ=="})", 0, "aG9tZQ=="},
        {R"({"ssid":")" + plain + R"("})", 0, plain.substr(0, 32)},
        {R"({"ssid":"aG9tZQ==","wfb64":1})", 0, "home"},
        {R"({"ssid":null,"wfb64":1})", 0, ""},
        {R"({"ssid":")" + uni_base64_encode(bytes_of(plain)) + R"(","wfb64":1})", OPRT_COM_ERROR,
         "before"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        GW_WSM wsm = HOME;
        // Differs from every expected name of a good read, so it shows whether a failed one has
        // touched the field.
        wsm.ssid = "before";
        ASSERT_EQ(wd_common_write("gw_wsm", c.text), 0);
        EXPECT_EQ(wd_gw_wsm_read(wsm), c.ret);
        EXPECT_EQ(wsm.ssid, c.ssid);
    }
}

TEST_F(GwRecords, DeviceAndActivationComeBack) {
    GW_DI di, di_read;
    di.id = "dev0123456789";
    di.swv = "1.2.3";
    di.attr_num = 2;
    di.attach[0] = {.tp = 3, .ver = "4.5.6", .md5 = std::string(32, 'f')};
    // The last slot lies beyond attr_num and is written all the same: the text has all slots from
    // 0 to 9.
    di.attach[9].tp = 9;
    di.sync = 1;
    EXPECT_EQ(wd_gw_desc_if_read(di_read), OPRT_NOT_FOUND);
    EXPECT_EQ(wd_gw_desc_if_write(di), 0);
    EXPECT_EQ(wd_gw_desc_if_read(di_read), 0);
    EXPECT_EQ(di_read, di);
    const std::string text = stored("gw_di");
    // A position of 0 means that the text begins like this. Fields without a value are written as
    // null, and the order of the members counts.
    EXPECT_EQ(text.find(R"({"abi":0,"id":"dev0123456789","swv":"1.2.3","bv":null,"pv":null,)"
                        R"("lpv":null,"pk":null,"firmk":null,"cadv":null,"cdv":null,)"
                        R"("dev_swv":null,"s_id":null,"dtp":0,"sync":1,"attr_num":2,)"
                        R"("mst_tp_0":3,"mst_ver_0":"4.5.6","mst_md5_0":"ffff)"),
              0u)
        << text;
    EXPECT_TRUE(text.ends_with(R"("mst_tp_9":9,"mst_ver_9":null,"mst_md5_9":null })")) << text;

    GW_AI ai, ai_read;
    ai.key = "0123456789abcdef";
    // 128 characters are the limit; the one added below makes the write fail.
    ai.h_url = std::string(128, 'u');
    ai.s_time_z = R"([["a\\b",1]])";
    ai.cloud_cap = -1;
    ai.dy_tls_m = 2;
    EXPECT_EQ(wd_gw_actv_if_write(ai), 0);
    EXPECT_EQ(wd_gw_actv_if_read(ai_read), 0);
    EXPECT_EQ(ai_read, ai);
    ai.h_url += "u";
    EXPECT_EQ(wd_gw_actv_if_write(ai), OPRT_COM_ERROR);
}

TEST_F(GwRecords, SchemasHaveVersions) {
    std::string text = "kept";
    // A missing schema and a missing version have different return codes, but both leave the
    // caller's text as it was.
    EXPECT_EQ(wd_gw_schema_read("000001", text), GW_SCHEMA_FAILED);
    EXPECT_EQ(wd_gw_schema_read_ver("000001", text), OPRT_NOT_FOUND);
    EXPECT_EQ(text, "kept");
    EXPECT_EQ(wd_gw_schema_write("000001", "[{}]"), 0);
    EXPECT_EQ(wd_gw_schema_write_ver("000001", "1.0"), 0);
    // Schemas and versions are stored with a closing NUL, which the read functions take off again.
    EXPECT_EQ(stored("000001"), with_nul("[{}]"));
    EXPECT_EQ(stored("000001_ver"), with_nul("1.0"));
    EXPECT_EQ(wd_gw_schema_read("000001", text), 0);
    EXPECT_EQ(text, "[{}]");
    EXPECT_EQ(wd_gw_schema_read_ver("000001", text), 0);
    EXPECT_EQ(text, "1.0");
    EXPECT_EQ(wd_gw_schema_delete("000001"), 0);
    // Deleting a schema takes its version along.
    EXPECT_EQ(stored("000001_ver"), "");
}

// The id comes from the cloud, or from an installer's tool.
TEST_F(GwRecords, SchemasOverwriteNothingElse) {
    ASSERT_EQ(wd_common_write("timer_arr", R"({"cnt":0})"), 0);
    ASSERT_EQ(wd_common_write("tls_ca_cnt", with_nul("3")), 0);
    for (const char* id : {"timer_arr", "tls_ca_cnt", "gw_bi", "prod.chg"}) {
        SCOPED_TRACE(id);
        // Two of the keys hold a record and two are empty, and a refused write must change neither
        // kind.
        const std::string before = stored(id);
        EXPECT_EQ(wd_gw_schema_write(id, "[{}]"), OPRT_INVALID_PARM);
        EXPECT_EQ(stored(id), before);
    }
    // The id decides, not the content: under an ordinary one even an empty text is accepted.
    for (const char* schema : {"[{}]", "", " [ ]", "[]"})
        EXPECT_EQ(wd_gw_schema_write("000001", schema), 0) << schema;
}

TEST_F(GwRecords, LastResetRemembersALocalOne) {
    // Each step builds on the one before. Type 2 without a region stores nothing; with "AY" it
    // writes a record, which type 3 leaves alone. Type 0 then changes only the type and keeps the
    // stored region.
    const struct {
        int type;
        const char* region;
        std::string_view stored;
    } steps[] = {
        {2, "", ""},
        {2, "AY", R"({"region":"AY","type":2})"},
        {3, "EU", R"({"region":"AY","type":2})"},
        {0, "", R"({"region":"AY","type":0})"},
        {3, "EU", R"({"region":"AY","type":0})"},
    };
    for (const auto& step : steps) {
        wd_last_reset_info_write(step.type, step.region);
        EXPECT_EQ(stored("last_reset_info_new"), step.stored.empty() ? "" : with_nul(step.stored));
    }
}

GW_BI identity(const char* uuid, const char* auth_key) {
    GW_BI bi;
    bi.uuid = uuid;
    bi.auth_key = auth_key;
    return bi;
}

TEST_F(GwRecords, NewIdentityEndsTheActivation) {
    int changes = 0;
    ty_subscribe_event("prod.chg", "test", [&](void*) {
        ++changes;
        return 0;
    });
    // The changes are a running total: the same identity again leaves it at 1. Another key ends
    // the activation but sets no mark; only another uuid does both.
    const struct {
        const char* what;
        GW_BI info;
        int ret, changes;
        bool marked;
    } steps[] = {
        {"no key", identity("uuid1", ""), OPRT_INVALID_PARM, 0, false},
        {"first start", identity("uuid1", "key1"), 0, 1, false},
        {"same again", identity("uuid1", "key1"), 0, 1, false},
        {"other key", identity("uuid1", "key2"), 0, 2, false},
        {"other gateway", identity("uuid2", "key2"), 0, 3, true},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.what);
        const int before = changes;
        // Every step starts with a full activation, so the check at the end shows whether this
        // very step has wiped it.
        ASSERT_EQ(wd_gw_wsm_write(HOME), 0);
        EXPECT_EQ(rori_iot_set_gw_prod_info(step.info), step.ret);
        EXPECT_EQ(changes, step.changes);
        EXPECT_EQ(!stored(GW_PROD_CHG_KEY).empty(), step.marked);
        GW_WSM wsm;
        ASSERT_EQ(wd_gw_wsm_read(wsm), 0);
        EXPECT_EQ(wsm, changes == before ? HOME : GW_WSM());
    }

    // An identity that cannot be parsed is reported and left in place, not replaced by the new
    // one.
    ASSERT_EQ(wd_common_write("gw_bi", "unreadable"), 0);
    EXPECT_EQ(rori_iot_set_gw_prod_info(identity("uuid2", "key2")), WD_BAD_TEXT);
    EXPECT_EQ(stored("gw_bi"), "unreadable");
}

TEST(GwRecordsCut, NewIdentityNeverKeepsTheOldActivation) {
    const TempDir dir;
    const GW_BI old_bi = identity("uuid1", "key1"), new_bi = identity("uuid2", "key2");
    const auto prepare = [&] {
        EXPECT_EQ(ws_db_init(dir.path()), 0);
        // is_ended asks for the mark, so one left in the directory from before would make it true
        // too early.
        EXPECT_EQ(wd_common_delete(GW_PROD_CHG_KEY), 0);
        EXPECT_EQ(wd_gw_base_if_write(old_bi), 0);
        EXPECT_EQ(wd_gw_wsm_write(HOME), 0);
        GW_DI di;
        di.id = "gw0123456789abcdef01";
        EXPECT_EQ(wd_gw_desc_if_write(di), 0);
    };
    const auto change = [&] {
        EXPECT_EQ(ws_db_init(dir.path()), 0);
        EXPECT_EQ(rori_iot_set_gw_prod_info(new_bi), 0);
    };
    // The activation has ended only if the work state is blank and the mark is set.
    const auto is_ended = [] {
        GW_WSM wsm;
        return wd_gw_wsm_read(wsm) == 0 && wsm == GW_WSM() && !stored(GW_PROD_CHG_KEY).empty();
    };
    cut_everywhere(prepare, change, [&](bool) {
        GW_BI bi;
        EXPECT_EQ(ws_db_init(dir.path()), 0);
        EXPECT_EQ(wd_gw_base_if_read(bi), 0);
        // Stopping halfway may leave the old identity, with or without its activation, but never
        // the new identity beside the old activation.
        EXPECT_TRUE(bi == old_bi || is_ended());
        EXPECT_EQ(rori_iot_set_gw_prod_info(new_bi), 0);  // as the next start does
        EXPECT_TRUE(is_ended());
        GW_DI di;
        EXPECT_EQ(wd_gw_desc_if_read(di), 0);
        EXPECT_EQ(di.id, "");  // nor its place in the cloud
    });
}

// Fields that are empty in the new information keep their stored values, here psk_key and
// prod_test. A country code that is too long is cut to seven characters, "much to", and not
// refused.
TEST_F(GwRecords, IdentityKeepsWhatIsNotGiven) {
    GW_BI bi = identity("uuid1", "key1");
    bi.psk_key = "psk";
    bi.prod_test = true;
    ASSERT_EQ(wd_gw_base_if_write(bi), 0);
    GW_BI info = identity("uuid1", "key1");
    info.country_code = "much too long";
    EXPECT_EQ(rori_iot_set_gw_prod_info(info), 0);
    bi.country_code = "much to";
    GW_BI read;
    EXPECT_EQ(wd_gw_base_if_read(read), 0);
    EXPECT_EQ(read, bi);
}

}  // namespace
