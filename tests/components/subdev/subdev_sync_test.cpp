// What keeps gateway and cloud in step: list, versions, topology, schemas, firmware.
#include <future>

#include "components/subdev/subdev_world.h"
#include "eventually.h"
#include "runtime/event_bus.h"
#include "runtime/workq.h"
#include "smart_frame/dp_model.h"
#include "storage/rcd_db.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_list.h"
#include "subdev/cloud/subdev_matter.h"
#include "subdev/cloud/subdev_topo.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr char API_VERSIONS[] = "rori.device.versions.update";
constexpr char API_DETAILS[] = "rori.device.sub.detail.batch.get";
constexpr char API_NEWEST[] = "rori.device.schema.newest.get";
constexpr char API_SCHEMA_USED[] = "rori.device.schema.version.update";

// Binds what it is given as a device of this type.
void add_manager(uint8_t index, uint8_t tp) {
    const auto name = [=](const char* what) { return "topo " + std::to_string(index) + what; };
    SUBDEV_COM_TOPO_CBS_S cbs;
    cbs.biz_ext_cb = [=](std::string_view id, const cJSON* ext) {
        return note(name(" ext ") + std::string(id) + ' ' + ext->valuestring), 0;
    };
    cbs.sync_to_local_cb = [=](std::string_view id, std::string_view schema, const cJSON* entry) {
        return gw_bind_device_with_schema(subdev_core_find_node(id), schema, [&](DEV_IF_S& dev) {
            dev.tp = tp;
            dev.s_id = json_string(entry, "schemaId");
        });
    };
    cbs.cache_del_cb = [=](std::string_view id) {
        return note(name(" del ") + std::string(id)), 0;
    };
    cbs.topo_notify_cb = [=](std::string_view id, int reset, uint8_t kind) {
        return note(name(" notify ") + std::string(id) + ' ' + std::to_string(reset * 10 + kind)),
               0;
    };
    cbs.group_sync_cb = [=] { return note(name(" groups")), 0; };
    ASSERT_EQ(subdev_com_topo_reg_mgr_cbs(index, cbs), 0);
    EXPECT_EQ(subdev_com_topo_reg_mgr_cbs(index, {}), OPRT_COM_ERROR);
}

std::string entry(const std::string& id, const std::string& more_members = "") {
    return R"({"nodeId":"n","schemaId":"s9","cid":")" + id + '"' + more_members + '}';
}

// A whole loop of the schema service.
void check_schemas() {
    bool got_new = false;
    while (world.schema_get(got_new) == SCHEMA_UPGRADE_AGAIN)
        EXPECT_FALSE(got_new) << "it restarts the gateway";
}

}  // namespace

// The tests of the topology play its managers.
int subdev_sigmesh_init() {
    return 0;
}
int subdev_matter_init() {
    return 0;
}

// --- the list

TEST_F(Subdev, OnlyAWellFormedListDeletes) {
    go_online();
    const struct {
        bool mesh;
        const char* answer;
        TEXTS left;
    } cases[] = {
        {false, "", {"da", "db"}},
        {false, "{}", {"da", "db"}},
        {false, R"({"nodes":{"x":"da"}})", {"da", "db"}},
        {false, R"({"nodes":["da",7]})", {"da", "db"}},
        {false, R"({"nodes":["DA","d","dbx"]})", {"da"}},
        {false, R"({"nodes":[]})", {}},
        {true, R"([{"node":"da","type":3},{"node":"db"}])", {"da", "db"}},
        {true, R"([{"node":"db","type":3}])", {"db"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.answer);
        for (const char* id : {"da", "db"})
            if (!rori_iot_subdev_exist(id)) add_device(id);
        (void)gw_cntl_update([&](GW_CNTL_S& gw) { return gw.gw_ai.cloud_cap = c.mesh << 15, 0; });
        cloud_answer(API_LIST, {c.answer});
        gw_subdev_sync_dev_list(100);
        pass(100);
        EXPECT_EQ(ids_of(SUBDEV_BOUND), c.left);
        EXPECT_EQ(take_notes("del d").size(), 2 - c.left.size());
    }
}

TEST_F(Subdev, TheListSparesWhatTheCloudCannotKnowYet) {
    add_device("moving")->topo.topo_flag = 1;
    add_device("skip", "s1", [](DEV_IF_S& dev) { dev.list_chk_skip = true; });
    test_cloud().answers[API_LIST] = [](const cJSON*) -> ANSWER_S {
        if (rori_iot_subdev_exist("meanwhile")) return {R"({"nodes":["meanwhile"]})"};
        add_device("meanwhile");
        gw_subdev_sync_dev_list(5000);
        return {R"({"nodes":[]})"};
    };
    go_online();
    EXPECT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("meanwhile", "moving", "skip"));
    pass(3000, 1000);  // the sync that was asked for during the first
    EXPECT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("meanwhile", "moving"));

    take_requests(API_LIST);
    pass(23 * 3600'000, 3600'000);
    EXPECT_THAT(take_requests(API_LIST), IsEmpty());
    pass(13 * 3600'000, 3600'000);
    EXPECT_EQ(take_requests(API_LIST).size(), 1U);
}

TEST_F(Subdev, TheListIsAskedForAgainSoonAfterThreeFailures) {
    add_device("d");
    cloud_answer(API_LIST, {"", -1});
    go_online();
    pass(180'000, 1000);
    EXPECT_EQ(take_requests(API_LIST).size(), 3U);
    cloud_answer(API_LIST, {R"({"nodes":[]})"});
    pass(30 * 60'000, 60'000);
    EXPECT_THAT(ids_of(SUBDEV_BOUND), IsEmpty());
}

// --- versions

// They are reported beside all else, so that nothing else waits for them.
static TEXTS wait_versions(size_t count, int64_t step_ms = 500) {
    TEXTS told;
    EXPECT_TRUE(clock_pass_until(
        [&] {
            std::ranges::copy(take_requests(API_VERSIONS), std::back_inserter(told));
            return told.size() >= count;
        },
        step_ms));
    return told;
}

static bool versions_are_told() {
    return eventually([] { return !stored_records().at("d1").sync; });
}

TEST_F(Subdev, AVersionThatChangesDuringItsReportArrivesToo) {
    add_device("d1", "s1", [](DEV_IF_S& dev) { dev.attr_num = 1, dev.attr[0] = {9, "1", ""}; });
    const SUBDEV_ATTR_S same[] = {{9, "1", ""}}, other[] = {{8, "1", ""}};
    EXPECT_EQ(rori_iot_gw_subdev_update_versions("d1", "2", {}, false), OPRT_COM_ERROR);
    EXPECT_EQ(rori_iot_gw_subdev_update_versions("d1", "2", other, false), OPRT_COM_ERROR);
    EXPECT_EQ(rori_iot_gw_subdev_update_versions("d1", "1.0.0", same, false), 0);
    pass(3000);
    EXPECT_THAT(take_requests(API_VERSIONS), IsEmpty());

    test_cloud().answers[API_VERSIONS] = [&](const cJSON*) {
        return ANSWER_S{"", rori_iot_gw_subdev_update_versions("d1", "3", same, false)};
    };
    EXPECT_EQ(rori_iot_gw_subdev_update_versions("d1", "2", same, false), 0);
    EXPECT_THAT(wait_versions(2),
                ElementsAre(R"({"subId":"d1", "versions":[{"otaChannel":9,"softVer":"1"},)"
                            R"({"otaChannel":3,"softVer":"2","devAttribute":2048}]})",
                            HasSubstr(R"("softVer":"3")")));
    EXPECT_TRUE(versions_are_told());
}

TEST_F(Subdev, ANewDeviceWaitsForNoVersionReport) {
    add_device("d1");
    go_online();
    std::promise<void> end;
    test_cloud().answers[API_VERSIONS] = [over = end.get_future().share()](const cJSON*) {
        over.wait();
        return ANSWER_S{};
    };
    EXPECT_EQ(rori_iot_gw_subdev_update_versions("d1", "2", {}, false), 0);
    EXPECT_EQ(wait_versions(1).size(), 1U);
    EXPECT_EQ(ask_bind("d2"), 0);
    EXPECT_TRUE(clock_pass_until([] { return ids_of(SUBDEV_BOUND).size() == 2; }, 100));
    end.set_value();
    EXPECT_TRUE(versions_are_told());
}

TEST(SubdevVersions, OneThatWasGivenUpIsReportedAfterARestart) {
    const TempDir dir;
    std::vector<SUBDEV_ATTR_S> five;
    for (uint8_t tp = 1; tp <= 5; ++tp) five.push_back({tp, "1", ""});
    one_life([&] {
        boot(dir.path());
        add_device("d1", "s1", [&](DEV_IF_S& dev) {
            dev.attr_num = 5;
            std::ranges::copy(five, dev.attr.begin());
        });
        cloud_answer(API_VERSIONS, {"", OPRT_COM_ERROR});
        EXPECT_EQ(rori_iot_gw_subdev_update_versions("d1", "2", five, false), 0);
        EXPECT_EQ(wait_versions(3, 10'000).size(), 3U);
        EXPECT_TRUE(eventually([] { return subdev_core_find_node("d1")->bind.upd_ver_stat == 3; }));
        pass(300'000, 10'000);
        rori_iot_gw_subdev_update_local("d1");
        EXPECT_EQ(wait_versions(1, 1000).size(), 1U);
        EXPECT_EQ(rcd_db_save_all(), 0);
    });
    one_life([&] {
        boot(dir.path());
        go_online();
        EXPECT_THAT(wait_versions(1),
                    ElementsAre(HasSubstr(R"(:4,"softVer":"1"},{"otaChannel":3,"softVer":"2")")));
        EXPECT_EQ(rori_iot_gw_subdev_update_versions("d1", "3", five, false), 0)
            << "the fifth part was not stored";
    });
}

// --- topology

TEST_F(Subdev, EachWorkerTakesOnlyItsOwnNodes) {
    add_manager(SUBDEV_TOPO_MESH, DEV_TYPE_BT);
    go_online();
    cloud_answer(API_BIND, {"", OPRT_COM_ERROR});
    cloud_answer("rori.device.schema.get", {json_quoted(TWO_DPS)});
    cloud_answer(API_DETAILS, {'[' + entry("d1") + ",7," + entry("joins") + ',' +
                               entry("d2", R"(,"attribute":-1)") + ']'});
    ASSERT_EQ(subdev_limit_set_max(3), 1);
    ASSERT_EQ(ask_bind("joins"), 0);
    EXPECT_EQ(
        deliver(33, R"({"type":"add","data":{"nodeIds":["d2",5,"d1","x","y"],"bizExt":"e"}})"), 0);
    pass(6000);

    EXPECT_THAT(take_requests(API_BIND), testing::Each(HasSubstr("joins")));
    const std::string only_d2 = R"({"nodes":"[\"d2\"]","ignoreSchema":false})";
    EXPECT_THAT(
        take_requests(API_DETAILS),
        ElementsAre(R"({"nodes":"[\"d1\",\"d2\"]","ignoreSchema":false})", only_d2, only_d2));
    EXPECT_THAT(ids_of(SUBDEV_NOT_BOUND), ElementsAre("joins"));
    EXPECT_EQ(dp_count("d1"), 2U);
    EXPECT_THAT(take_requests("rori.device.sub.add.result"),
                ElementsAre(R"({"failNodes":["y","x"]})"));
    EXPECT_THAT(take_notes("topo"), ElementsAre("topo 2 ext d2 e", "topo 2 ext d1 e",
                                                "topo 2 notify d1 2", "topo 2 groups"));

    ASSERT_EQ(subdev_limit_set_max(2), 1);
    EXPECT_EQ(deliver(33, R"({"type":"add","data":{"nodeIds":["d1"]}})"), 0);
    EXPECT_EQ(deliver(33, R"({"type":"del","data":{"nodeIds":["D1","nobody"]}})"), 0);
    EXPECT_THAT(take_notes("topo"),
                ElementsAre("topo 2 notify d1 2", "topo 2 del d1", "topo 2 groups"));
    EXPECT_THAT(ids_of(SUBDEV_BOUND), IsEmpty());
}

TEST_F(Subdev, MatterDevicesComeTenAtATime) {
    constexpr char API[] = "thing.matter.info.detail.get";
    add_manager(SUBDEV_TOPO_MATTER, DEV_TYPE_MATTER);
    add_device("m0", "s9");
    go_online();
    std::vector<size_t> asked;
    test_cloud().answers[API] = [&](const cJSON* body) {
        const TEXTS ids = json_strings(cJSON_GetObjectItem(body, "nodeIds"));
        asked.push_back(ids.size());
        std::string entries;
        for (const std::string& id : ids) entries += ',' + entry(id, R"(,"resetAttribute":4)");
        return ANSWER_S{'[' + entries.substr(1) + ']'};
    };
    cloud_answer("rori.device.schema.get", {json_quoted(TWO_DPS)});
    TEXTS ids;
    for (int i = 0; i < 12; ++i) ids.push_back("m" + std::to_string(i));
    deliver(33,
            R"({"type":"add","auto":2,"data":{"nodeIds":)" + json_text(json_array_of(ids)) + "}}");
    pass(2000);

    EXPECT_THAT(asked, ElementsAre(10, 2));
    EXPECT_EQ(take_requests("rori.device.schema.get").size(), 1U) << "then it is stored";
    EXPECT_THAT(take_notes("topo 1 notify m0"), ElementsAre("topo 1 notify m0 41"));
    uint8_t bind_type = 0;
    EXPECT_EQ(subdev_com_topo_get_bind_type("m0", bind_type), 0);
    EXPECT_EQ(bind_type, 2);

    take_requests(API_LIST);
    deliver(33, R"({"type":"del","data":{"nodeIds":["m0"],"reason":0}})");
    pass(5000, 1000);
    EXPECT_EQ(take_requests(API_LIST).size(), 1U);
    EXPECT_EQ(ids_of(SUBDEV_BOUND).size(), 12U);
}

TEST_F(Subdev, StoredPlaceholdersGetTheirDetailsAfterAStart) {
    ASSERT_EQ(subdev_core_load_node({.id = "d1", .tp = DEV_TYPE_ANY}, nullptr), 0);
    go_online();
    EXPECT_THAT(take_requests(API_DETAILS), testing::Contains(HasSubstr("d1")));
}

// --- schemas

TEST_F(Subdev, AnotherSchemaComesIntoUseAtOnce) {
    add_device("d1");
    add_device("d2");
    ASSERT_EQ(rori_iot_reg_subdev_schema_cb([](std::string_view id) { note(std::string(id)); }), 0);
    const struct {
        const char* what;
        std::string answer;
        size_t requests;
        const char* stored;
        TEXTS renewed = {};
    } cases[] = {
        {"first check", bind_answer("s1", std::string(" ") + ONE_DP, R"(,"version":"1")"), 1,
         ONE_DP},
        {"known version", bind_answer("s1", TWO_DPS, R"(,"version":"1")"), 2, ONE_DP},
        {"empty", bind_answer("s1", "[]", R"(,"version":"2")"), 2, ONE_DP},
        {"bad", bind_answer("s1", BAD_SCHEMA, R"(,"version":"2")"), 2, ONE_DP},
        {"newer", bind_answer("s1", TWO_DPS, R"(,"version":"2")"), 1, TWO_DPS, {"d2", "d1"}},
        {"new id", bind_answer("s2", ONE_DP, R"(,"version":"3")"), 2, ONE_DP, {"d2", "d1"}},
    };
    cloud_answer(API_SCHEMA_USED, {"", OPRT_COM_ERROR});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        cloud_answer(API_NEWEST, {c.answer});
        check_schemas();
        EXPECT_EQ(take_requests(API_NEWEST).size(), c.requests);
        TEXTS renewed;
        EXPECT_TRUE(eventually([&] {
            std::ranges::copy(take_notes(), std::back_inserter(renewed));
            return renewed.size() >= c.renewed.size();
        }));
        EXPECT_EQ(renewed, c.renewed);
        EXPECT_EQ(dp_count("d1"), c.stored == TWO_DPS ? 2U : 1U);
        std::string schema;
        EXPECT_EQ(subdev_sto_schema_read(stored_records().at("d1").s_id, schema), 0);
        EXPECT_TRUE(json_same(schema, c.stored)) << schema;
    }
    EXPECT_FALSE(has_schema("s1"));
    EXPECT_EQ(take_requests(API_SCHEMA_USED).size(), 3U);

    EXPECT_EQ(world.schema_update(), SCHEMA_UPGRADE_AGAIN) << "what the cloud has not heard";
    cloud_answer(API_SCHEMA_USED, {});
    EXPECT_EQ(world.schema_update(), SCHEMA_UPGRADE_AGAIN);
    EXPECT_EQ(world.schema_update(), SCHEMA_UPGRADE_NEXT);
    EXPECT_EQ(world.schema_update(), SCHEMA_UPGRADE_NEXT) << "also by the stored record";
    const std::string told =
        R"({"schemaId":"s2","version":"3","result":"true","reason":"ok","nodeIds":["d2","d1"]})";
    EXPECT_THAT(take_requests(API_SCHEMA_USED), ElementsAre(told, told));
}

TEST_F(Subdev, ASingleUpgradeRenewsTheWholeProduct) {
    for (const char* id : {"d1", "d2"}) add_device(id);
    add_device("other", "s7");
    const auto untouched = get_dev_cntl("other");
    ASSERT_EQ(rori_iot_reg_subdev_schema_cb([](std::string_view id) { note(std::string(id)); }), 0);
    cloud_answer(API_NEWEST, {bind_answer("s1", TWO_DPS, R"(,"version":"2")")});
    test_cloud().answers[API_SCHEMA_USED] = [](const cJSON* body) {
        EXPECT_EQ(dp_count("d1") + dp_count("d2"), 4U);
        return ANSWER_S{"", json_text(body).find("d1") == std::string::npos ? 0 : OPRT_COM_ERROR};
    };
    for (std::string id : {"d1", "nobody", "d2"})
        ASSERT_EQ(ty_publish_event("schema.ug.cid", id.data()), 0);

    TEXTS notes;
    ASSERT_TRUE(eventually([&] { return !(notes = take_notes()).empty(); }));
    EXPECT_THAT(notes, ElementsAre("d2")) << "no event, and no callback after a failed report";
    EXPECT_EQ(get_dev_cntl("other"), untouched);
}

// --- firmware

TEST_F(Subdev, AsksForSilentFirmwareOfDevicesThatAreOnline) {
    constexpr char API[] = "rori.device.upgrade.silent.get";
    for (const char* id : {"d1", "away", "d3"}) add_device(id);
    ASSERT_EQ(subdev_hb_ol_set_online("away", false), 0);
    const auto asked_within = [](int64_t ms) {
        for (int i = 0; i < 10; ++i) {
            pass(ms / 10, ms);
            std::promise<void> done;
            EXPECT_EQ(tal_workq_schedule(WORKQ_SYSTEM, [&] { done.set_value(); }), 0);
            done.get_future().wait();
        }
        return take_requests("rori.device.upgrade.silent.get");
    };
    cloud_answer(API, {R"({"waitSecond":1000})"});
    go_online();
    EXPECT_THAT(asked_within(290'000), IsEmpty());
    set_gw_ext_stat(GW_EXT_BACKUP);
    EXPECT_THAT(asked_within(200'000), IsEmpty());
    set_gw_ext_stat(GW_EXT_NORMAL);
    EXPECT_THAT(asked_within(900'000), ElementsAre(R"({"subId":"d3"})"));
    cloud_answer(API, {});
    EXPECT_THAT(asked_within(6 * 3600'000), ElementsAre(R"({"subId":"d1"})"));
    EXPECT_EQ(asked_within(3 * 3600'000).size(), 2U);
}
