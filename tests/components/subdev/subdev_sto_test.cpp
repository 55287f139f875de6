#include <filesystem>

#include "components/subdev/subdev_world.h"
#include "smart_frame/dp_model.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/mirror/mirror_sto.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using STEP = std::function<void()>;

// With the records on disk, which a store otherwise gathers for a while.
void cut_records(void (*start)(const std::string&), const STEP& prepare, const STEP& act,
                 const std::function<void(bool finished)>& check) {
    const auto prepare_and_save = [&] {
        prepare();
        ASSERT_EQ(rcd_db_save_all(), 0);
    };
    cut_everywhere(start, prepare_and_save, act, check);
}

std::string old_record(const std::string& id, const std::string& schema_id, int tp = 3) {
    return with_nul(R"({"id":")" + id + R"(","s_id":")" + schema_id +
                    R"(","pk":"lamp","bind":true,"tp":)" + std::to_string(tp) + '}');
}

void put_description(const std::string& cad_version, const std::string& schema_id = "own") {
    GW_DI di;
    di.cadv = cad_version;
    di.s_id = schema_id;
    ASSERT_EQ(wd_gw_desc_if_write(di), 0);
}

}  // namespace

TEST_F(Subdev, ARecordKeepsItsBytes) {
    ASSERT_EQ(rori_iot_gw_bind_dev_attr(3, 0x80010100, 0, "a001000000000001", "lamp0001", "1.0.3"),
              0);
    cloud_answer(API_BIND, {bind_answer("schema0001", ONE_DP)});
    go_online();

    std::string text;
    ASSERT_EQ(rcd_entry_kv_read(SUBDEV_DB_DEVICES, "a001000000000001", text), 0);
    EXPECT_EQ(text,
              with_nul(R"({"id":"a001000000000001","sw_ver":"1.0.3","s_id":"schema0001",)"
                       R"("pk":"lamp0001","fk":null,"oem":false,"sm_dev_key":null,"sm_mac":null,)"
                       R"("sigmesh_sync":false,"bc_addr":0,"hb_tout":0,"act_time":0,)"
                       R"("sm_sec_key":null,"v_id":null,"uuid":null,"tp":3,"sub_tp":0,"abi":0,)"
                       R"("bind":true,"sync":false,"uddd":-2147417856,"uddd2":0,"attr_num":0,)"
                       R"("mst_tp_0":0,"mst_ver_0":null,"mst_tp_1":0,"mst_ver_1":null,)"
                       R"("mst_tp_2":0,"mst_ver_2":null,"mst_tp_3":0,"mst_ver_3":null,)"
                       R"("ota_chn_tp":0,"dev_attr":2048 })"));
    EXPECT_EQ(stored_records().at("a001000000000001").uddd, 0x80010100);
}

TEST_F(Subdev, KeysComeBackOnlyWhole) {
    const SUBDEV_ENCRYPT_KEY key = {0xAB, 1, 2};
    ASSERT_EQ(subdev_sto_encrypt_write("a4c1380000000001a4c138000", key), 0);
    std::string text;
    ASSERT_EQ(wd_common_read("encrypt-a4c1380000000001a4c1380", text), 0);
    EXPECT_EQ(text, R"({"key":"AB010200000000000000000000000000"})");
    SUBDEV_ENCRYPT_KEY read = {};
    EXPECT_EQ(subdev_sto_encrypt_read("a4c1380000000001a4c138000", read), 0);

    for (const std::string& hex : {std::string(31, 'A'), std::string(32, 'x')}) {
        ASSERT_EQ(wd_common_write("encrypt-d1", R"({"key":")" + hex + R"("})"), 0);
        EXPECT_EQ(subdev_sto_encrypt_read("d1", read), OPRT_BAD_JSON);
    }
    EXPECT_EQ(read, key);
}

TEST(SubdevStore, LoadingSkipsWhatIsDamagedAndWritesNothing) {
    const TempDir dir;
    open_stores(dir.path());
    ASSERT_EQ(subdev_sto_schema_write("s1", ONE_DP), 0);
    ASSERT_EQ(subdev_sto_schema_write("bad", BAD_SCHEMA), 0);
    const std::pair<const char*, std::string> records[] = {
        {"d1", old_record("d1", "s1")},
        {"range", old_record("range", "s1", 300)},
        {"cut", R"({"id":"cut)"},
        {"other", old_record("d1", "s1")},
        {"d2", R"({"id":"d2","s_id":"S1","bind":true,"attr_num":200})"},
        {"lost", old_record("lost", "s2")},
        {"unparsed", old_record("unparsed", "bad")},
    };
    for (const auto& [key, text] : records)
        ASSERT_EQ(rcd_entry_kv_write(SUBDEV_DB_DEVICES, key, text), 0);
    ASSERT_EQ(gw_dp_sync_transfer_db_sto_init(), 0);  // as the first start leaves them
    ASSERT_EQ(wd_common_write("dp_sync_stat", "0"), 0);
    ASSERT_EQ(rcd_db_save_all(), 0);

    store_fault_set(0, STORE_FAULT_E::fail);
    ASSERT_EQ(gw_subdev_init(), 0);
    ASSERT_EQ(rcd_db_save_all(), 0);
    EXPECT_EQ(store_fault_count(), 0);
    EXPECT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("d1", "d2"));
    EXPECT_THAT(ids_of(SUBDEV_NOT_BOUND), ElementsAre("lost", "unparsed"));
    EXPECT_EQ(get_dev_cntl("d1")->schema, get_dev_cntl("d2")->schema);
    EXPECT_EQ(get_dev_cntl("d2")->id, "d2");
    EXPECT_EQ(rori_iot_get_dev_if("d2")->attr_num, 10);

    go_online();
    pass(1000);
    EXPECT_THAT(ids_of(SUBDEV_NOT_BOUND), IsEmpty()) << "their schemas came again";
}

TEST(SubdevStore, TheGatewaysSchemaComesBackFromTheTable) {
    const TempDir dir;
    open_stores(dir.path());
    for (const auto& [id, record] :
         {std::pair("plain", "1.2"), {"object", R"({"version":"1.2"})"}}) {
        put_description("1.0.5", id);
        ASSERT_EQ(subdev_sto_schema_write(id, ONE_DP), 0);
        ASSERT_EQ(subdev_sto_schema_ver_write(id, record), 0);
        EXPECT_EQ(subdev_sto_gw_schema_restore(), 0);
        std::string schema, version;
        EXPECT_EQ(wd_gw_schema_read(id, schema) + wd_gw_schema_read_ver(id, version), 0);
        EXPECT_EQ(schema, ONE_DP);
        EXPECT_EQ(version, "1.2");
    }
}

TEST(SubdevPowerCut, InABind) {
    const auto prepare = [] { ASSERT_EQ(ask_bind("d1"), 0); };
    const auto act = [] {
        const auto fill = [](DEV_IF_S& dev) { dev.s_id = "s1"; };
        EXPECT_EQ(gw_bind_device_with_schema(subdev_core_find_node("d1"), ONE_DP, fill), 0);
    };
    cut_records(boot, prepare, act, [](bool finished) {
        const bool bound = stored_records().at("d1").bind;
        EXPECT_EQ(dp_count("d1"), bound ? 1U : 0U);
        EXPECT_TRUE(bound || !finished);
    });
}

TEST(SubdevPowerCut, WhileTheCloudBindsADevice) {
    const TempDir dir;
    const auto join = [&] {
        boot(dir.path());
        go_online();
        test_cloud().answers[API_BIND] = [](const cJSON*) -> ANSWER_S { _exit(STORE_FAULT_EXIT); };
        ASSERT_EQ(ask_bind("d1"), 0);
        pass(100);
    };
    EXPECT_FALSE(one_life(join));
    one_life([&] {
        boot(dir.path());
        EXPECT_THAT(ids_of(SUBDEV_NOT_BOUND), ElementsAre("d1")) << "it is bound again";
    });
}

TEST(SubdevPowerCut, InADeletionOrARebind) {
    const auto prepare = [] {
        add_device("d1", "s1");
        add_device("d2", "s2");
    };
    const auto act = [] { EXPECT_EQ(gw_subdev_unbind("d1") + ask_bind("d2", "another"), 0); };
    cut_records(boot, prepare, act, [](bool finished) {
        const auto stored = stored_records();
        for (const auto& [id, dev] : stored) EXPECT_EQ(dp_count(id), dev.bind ? 1U : 0U);
        ASSERT_TRUE(stored.contains("d2"));
        EXPECT_TRUE(!finished || (stored.size() == 1 && !stored.at("d2").bind));
    });
}

TEST(SubdevPowerCut, InASchemaUpgrade) {
    const auto act = [] {
        cloud_answer("rori.device.schema.newest.get",
                     {bind_answer("s2", TWO_DPS, R"(,"version":"2")")});
        bool got_new = false;
        EXPECT_EQ(world.schema_get(got_new), 0);
    };
    cut_records(
        boot, [] { add_device("d1"); }, act,
        [](bool finished) {
            const bool moved = rori_iot_get_dev_if("d1")->s_id == "s2";
            EXPECT_EQ(dp_count("d1"), moved ? 2U : 1U);
            std::string version;
            const bool has_version = subdev_sto_schema_ver_read("s2", version) == 0;
            EXPECT_TRUE(!finished || (moved && has_version));
        });
}

namespace {

void put_old_layouts() {
    put_description("1.0.5");
    const std::pair<const char*, std::string> keys[] = {
        {"ddi-1", old_record("d1", "s1")},  {"ddi-2", R"({"id":"no schema"})"},
        {"ddi-3", old_record("d3", "own")}, {"s1", with_nul(ONE_DP)},
        {"own", with_nul(TWO_DPS)},
    };
    for (const auto& [key, text] : keys) ASSERT_EQ(wd_common_write(key, text), 0);
    ASSERT_EQ(rcd_db_create("sub_dev_ddi", 4096), 0);
    ASSERT_EQ(rcd_entry_kv_write("sub_dev_ddi", "d4", old_record("d4", "s1")), 0);
    ASSERT_EQ(rcd_entry_kv_write("sub_dev_ddi", "d5", old_record("d5", "s1", 10)), 0);
    ASSERT_EQ(rcd_db_create_ext(SUBDEV_DB_DEVICES, 204800, {.enable_encrypt = true}), 0);
    ASSERT_EQ(rcd_entry_kv_write(SUBDEV_DB_DEVICES, "d5", old_record("d5", "s1", 11)), 0);
    for (const auto table : {SUBDEV_DB_SCHEMAS, SUBDEV_DB_SCHEMA_VERSIONS})
        ASSERT_EQ(rcd_db_create(table, 204800), 0);
}

void expect_migrated(bool) {
    ASSERT_EQ(gw_subdev_init(), 0);
    ASSERT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("d1", "d3", "d4", "d5"));
    EXPECT_EQ(rori_iot_get_dev_if("d5")->tp, 11) << "the newer of two";
    std::string text;
    int index = 1;
    bool exists = true;
    EXPECT_EQ(wd_common_fuzzy_read("ddi-", index, text), OPRT_NOT_FOUND);
    EXPECT_EQ(wd_common_read("s1", text), OPRT_NOT_FOUND);
    EXPECT_EQ(wd_common_read("own", text), 0) << "the gateway's own schema stays";
    EXPECT_EQ(rcd_db_is_exist("sub_dev_ddi", exists), 0);
    EXPECT_FALSE(exists);
}

}  // namespace

TEST(SubdevPowerCut, InTheMigrations) {
    cut_records(
        open_stores, put_old_layouts, [] { EXPECT_EQ(subdev_sto_init(), 0); }, expect_migrated);
}

TEST(SubdevStore, AMigrationThatCannotWriteKeepsTheOldLayout) {
    const TempDir dir;
    one_life([&] {
        open_stores(dir.path());
        put_old_layouts();
        store_fault_set(1, STORE_FAULT_E::fail);
        EXPECT_EQ(subdev_sto_init(), 0);
    });
    one_life([&] {
        open_stores(dir.path());
        expect_migrated(true);
    });
}

TEST(SubdevPowerCut, InTheRecodeOfTypes) {
    const auto prepare = [] {
        put_description("1.0.2");
        for (const uint8_t tp : {1, 2, 5, 7})
            ASSERT_EQ(subdev_sto_if_write({.id = "d" + std::to_string(tp), .tp = tp}), 0);
        ASSERT_EQ(
            subdev_sto_if_write({.id = "parts", .tp = 2, .attr_num = 5, .attr = {{{5, "1", ""}}}}),
            0);
    };
    const auto recode = [] { EXPECT_EQ(subdev_sto_old_type_upgrade(), 0); };
    cut_records(open_stores, prepare, recode, [&](bool) {
        recode();  // the data version is still the old one
        std::vector<int> types;
        for (const auto& [id, dev] : stored_records()) types.push_back(dev.tp);
        EXPECT_THAT(types, ElementsAre(9, 3, 1, 7, 3));
        EXPECT_EQ(stored_records().at("parts").attr[0].tp, 1);
        EXPECT_NE(rcd_file_backup_check(SUBDEV_DB_DEVICES), 0);
    });
}
