#include "subdev/cloud/subdev_bind.h"

#include "components/subdev/subdev_world.h"
#include "storage/store_file.h"
#include "subdev/cloud/subdev_list.h"
#include "svc_rori_cloud/cloud_api.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(Subdev, ABindTakesWhatTheCloudAnswers) {
    const SUBDEV_ATTR_S parts[] = {{9, "2.0", "digest"}};
    cloud_answer(API_BIND,
                 {bind_answer("s1", TWO_DPS,
                              R"(,"devId":"v1","localKey":"k","secKey":7,"sign":"0123456789",)"
                              R"("ability":1024,"productId":"real","resetFactory":true)")});
    go_online();
    ASSERT_EQ(ask_bind("a001000000000001", "lamp0001"), 0);
    pass(100);
    ASSERT_EQ(rori_iot_gw_bind_dev_ex(10, 1, 2, "d2", "a\"b", "1", parts, true, "fw", 0), 0);
    pass(100);

    EXPECT_THAT(
        take_requests(API_BIND),
        ElementsAre(R"({"nodeId":"a001000000000001","productKey":"lamp0001","softVer":"1.0.3",)"
                    R"("type":3,"online":true,"devAttribute":2048,"options":"{\"otaChannel\":3}"})",
                    R"({"nodeId":"d2","productKey":"a\"b","softVer":"1","type":10,"online":true,)"
                    R"("devAttribute":0,"productKeyStr":"fw",)"
                    R"("options":"{\"otaChannel\":10,\"isFK\":true}",)"
                    R"("modules":[{"otaChannel":9,"softVer":"2.0"}]})"));
    const TEXTS notes = take_notes();
    EXPECT_THAT(std::span(notes).last(4),
                ElementsAre("dev.bind d2", "reset d2 1", "dev.bind.ret d2", "bound d2 0"));
    const DEV_IF_PTR dev = rori_iot_get_dev_if("d2");
    EXPECT_THAT((TEXTS{dev->v_id, dev->sm_dev_key, dev->sm_sec_key, dev->sign, dev->pk}),
                ElementsAre("v1", "k", "", "01234567", "real"));
    EXPECT_EQ(dev->sub_tp, SUBDEV_BT_BLE);
    EXPECT_EQ(dp_count("d2"), 2U);
    const auto engine = sf_get_subdev_ops();
    EXPECT_TRUE(engine->is_bind("d2") && !engine->is_online("d2"));
    EXPECT_EQ(engine->retry_interval_ms("d2"), 3000U);
    ASSERT_EQ(gw_subdev_set_uddd("d2", 0x01000300), 0);
    EXPECT_EQ(engine->retry_interval_ms("d2"), 10000U);
    EXPECT_EQ(engine->appliance("d2"), APPLIANCE_E::none);
    using enum APPLIANCE_E;
    const std::pair<uint32_t, APPLIANCE_E> kinds[] = {
        {0x200302, plug},  {0x400, plug}, {0x500, plug},    {0x1000600, plug}, {0x10500, plug},
        {0x1000D21, plug}, {0xD00, none}, {0x100300, none}, {0xF00, siren},    {0x200, none},
    };
    for (const auto& [uddd, appliance] : kinds) {
        ASSERT_EQ(gw_subdev_set_uddd("a001000000000001", uddd), 0);
        EXPECT_EQ(engine->appliance("a001000000000001"), appliance) << uddd;
    }
}

TEST_F(Subdev, ABluetoothDeviceJoinsWithItsOptions) {
    constexpr char API[] = "rori.device.ble.mesh.join";
    (void)gw_cntl_update([](GW_CNTL_S& gw) { return gw.gw_ai.cloud_cap = 0x8000, 0; });
    cloud_answer(API_LIST, {"[]"});
    cloud_answer(API, {bind_answer("s1", ONE_DP, R"(,"beaconNodeId":"1f02","deviceKey":"other")")});
    go_online();
    SUBDEV_BIND_REQ_S request = {
        .tp = DEV_TYPE_BT, .uddd = 0x12, .id = "b1", .pk = "p", .ver = "1"};
    request.uuid = "u", request.mesh_mac = "m", request.mesh_key = "k";
    request.ble_ext = {.srand = "r", .beacon_ext = "e", .pre_actived = 1, .pub_addr = 0xc0};
    for (const uint8_t sub_tp : {SUBDEV_BT_MESH, SUBDEV_BT_BEACON_2}) {
        request.sub_tp = sub_tp;
        ASSERT_EQ(gw_subdev_bind_dev(request), 0);
        pass(100);
    }
    const std::string head = R"({"nodeId":"b1","productKey":"p","uuid":"u","ver":"1","mac":"m",)";
    const std::string middle =
        R"("isOnline":true,"deviceKey":"k","options":"{\"otaChannel\":1,\"isPreActived\":1,)";
    EXPECT_THAT(
        take_requests(API),
        ElementsAre(
            head + R"("type":"sig",)" + middle +
                R"(\"meshCategory\":\"0012\",\"serviceLayerData\":{\"pubAddress\":\"00c0\"}}"})",
            head + R"("type":"beacon",)" + middle +
                R"(\"srand\":\"r\",\"beaconVer\":\"2\",\"beaconExt\":\"e\",)"
                R"(\"meshCategory\":\"0012\"}"})"));
    EXPECT_EQ(rori_iot_get_dev_if("b1")->bc_addr, 0x1f02);
    EXPECT_EQ(rori_iot_get_dev_if("b1")->sm_dev_key, "k");

    cloud_answer(API, {"", OPRT_API_FAILED});
    ASSERT_EQ(gw_subdev_bind_dev(request), 0);
    pass(3000);
    EXPECT_EQ(rori_iot_get_subdev_num(), 0) << "unlike others it goes when it is given up";
}

TEST_F(Subdev, ABindThatFailsEndsAsItShould) {
    add_device("old");
    go_online();
    const struct {
        const char* id;
        ANSWER_S answer;
        size_t requests;
        TEXTS told;
        bool stays;
    } cases[] = {
        {"error", {"", OPRT_API_FAILED}, 3, {"bound error -4378"}, true},
        {"empty", {}, 3, {"bound empty -1"}, true},
        {"election", {"", OPRT_API_SUB_NODE}, 1, {}, false},
        {"bare", {R"({"schemaId":"s1","schema":[]})"}, 1, {"bound bare -2"}, true},
        {"bad", {bind_answer("s1", BAD_SCHEMA)}, 1, {"bound bad -7169"}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.id);
        cloud_answer(API_BIND, c.answer);
        ASSERT_EQ(ask_bind(c.id), 0);
        pass(3000);
        EXPECT_EQ(take_requests(API_BIND).size(), c.requests);
        EXPECT_EQ(take_notes("bound"), c.told);
        EXPECT_EQ(rori_iot_subdev_exist(c.id), c.stays);
        EXPECT_EQ(rori_iot_gw_unbind_dev(c.id), OPRT_SUBDEV_NOT_BOUND);
    }
    std::string schema;
    EXPECT_EQ(subdev_sto_schema_read("s1", schema), 0);
    EXPECT_EQ(schema, ONE_DP);
}

TEST_F(Subdev, ABindWaitsForACloudThatDoesNotAnswer) {
    go_online();
    test_cloud().answers[API_BIND] = [](const cJSON* body) -> ANSWER_S {
        const std::string id = json_string(body, "nodeId");
        if (id == "d") return {"", OPRT_COM_ERROR};
        return {id.starts_with("refused") ? "{}" : bind_answer("s1", ONE_DP)};
    };
    for (const char* id : {"refused1", "d", "refused2"}) ASSERT_EQ(ask_bind(id), 0);
    pass(60'000, 1000);
    EXPECT_THAT(take_notes("bound"),
                testing::UnorderedElementsAre("bound refused1 -2", "bound refused2 -2"));
    ASSERT_EQ(ask_bind("other"), 0);
    pass(1000);
    EXPECT_THAT(take_notes("bound"), ElementsAre("bound other 0"));
    cloud_answer(API_BIND, {bind_answer("s1", ONE_DP)});
    pass(10'000, 1000);
    EXPECT_THAT(take_notes("bound"), ElementsAre("bound d 0"));
}

TEST_F(Subdev, ABindThatTheDiskRefusesChangesNothing) {
    add_device("old");
    ASSERT_EQ(ask_bind("d1"), 0);
    const SUBDEV_NODE_PTR node = subdev_core_find_node("d1");
    int failures = 0;
    for (int nth = 1;; ++nth, ++failures) {
        store_fault_set(nth, STORE_FAULT_E::fail);
        if (gw_bind_device_with_schema(node, TWO_DPS, [](DEV_IF_S& dev) { dev.s_id = "s1"; }) == 0)
            break;
        std::string schema;
        EXPECT_EQ(subdev_sto_schema_read("s1", schema), 0);
        EXPECT_EQ(schema, ONE_DP) << nth;
        ASSERT_FALSE(node->dev_if()->bind || node->dev_cntl() || stored_records().at("d1").bind);
    }
    EXPECT_GT(failures, 1);
    EXPECT_THAT(take_notes(), ElementsAre("dev.bind d1"));
}

TEST_F(Subdev, RefusesBadRequestsAndNewDevicesWhenFull) {
    const std::vector<SUBDEV_ATTR_S> eleven(11);
    EXPECT_EQ(rori_iot_gw_bind_dev_attr(3, 0, 0, "d1", "p", "1", eleven), OPRT_INVALID_PARM);
    EXPECT_EQ(rori_iot_gw_bind_dev_attr(3, 0, 0, "d1", "p", "1.2.3.4"), OPRT_INVALID_PARM);
    EXPECT_EQ(rori_iot_gw_bind_dev_attr(51, 0, 0, "d1", "p", "1"), OPRT_INVALID_PARM);
    EXPECT_EQ(ask_bind("d1", ""), OPRT_INVALID_PARM);
    EXPECT_EQ(ask_bind(std::string(26, 'd')), OPRT_INVALID_PARM);

    add_device("d1");
    ASSERT_EQ(subdev_limit_set_max(1), 1);
    EXPECT_EQ(ask_bind("d2"), OPRT_COM_ERROR);
    EXPECT_EQ(ask_bind("d1", "another"), 0);
    EXPECT_THAT(take_notes(), ElementsAre("dev.rebind d1", "dev.unbind d1"));
    EXPECT_THAT(ids_of(SUBDEV_NOT_BOUND), ElementsAre("d1"));
}

TEST_F(Subdev, AKnownDeviceWorksOnUntilTheCloudHasAnswered) {
    for (const char* id : {"d1", "d2"}) add_device(id);
    cloud_answer(API_LIST, {"[]"});
    cloud_answer(API_BIND, {"", OPRT_COM_ERROR});
    for (const char* id : {"d1", "d2"}) ASSERT_EQ(ask_bind(id, "lamp"), 0);
    go_online();
    pass(60'000, 1000);
    EXPECT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("d1", "d2"));
    EXPECT_EQ(gw_subdev_unbind("d2"), 0);
    take_notes();

    cloud_answer(API_BIND, {bind_answer("s1", TWO_DPS)});
    pass(600'000, 1000);
    EXPECT_THAT(take_notes(),
                ElementsAre("dev.rebind d1", "dev.unbind d1", "dev.bind d1", "dev.bind.ret d1",
                            "bound d1 0", R"(mq 25 {"online":["d1"],"offline":[]})"));
    EXPECT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("d1"));
    EXPECT_EQ(dp_count("d1"), 2U);
}

TEST_F(Subdev, AKnownDeviceIsNotLostWhenTheDiskRefusesItsNewRecord) {
    cloud_answer(API_BIND, {bind_answer("s1", TWO_DPS)});
    go_online();
    int failures = 0;
    for (bool has_failed = true; has_failed; ++failures) {
        const std::string id = "d" + std::to_string(failures);
        add_device(id);
        ASSERT_EQ(ask_bind(id, "lamp"), 0);
        store_fault_set(failures + 1, STORE_FAULT_E::fail);
        pass(20'000, 1000);
        EXPECT_EQ(dp_count(id), 2U) << failures;
        has_failed = store_fault_count() > failures;
        store_fault_set(0, STORE_FAULT_E::fail);
    }
    EXPECT_GT(failures, 3);
}

TEST_F(Subdev, ALateAnswerIsDropped) {
    go_online();
    for (const ANSWER_S& late :
         {ANSWER_S{bind_answer("late", ONE_DP)}, {"", OPRT_API_SUB_NODE}, {"{}"}}) {
        test_cloud().answers[API_BIND] = [&](const cJSON* body) -> ANSWER_S {
            const std::string pk = json_string(body, "productKey");
            if (pk == "second") return {bind_answer("s1", ONE_DP)};
            EXPECT_EQ(pk == "deleted" ? gw_subdev_unbind("d1") : ask_bind("d2", "second"), 0);
            return late;
        };
        ASSERT_EQ(ask_bind("d1", "deleted") + ask_bind("d2", "rebound"), 0);
        pass(2000);

        EXPECT_THAT(take_notes("bound"), ElementsAre("bound d2 0"));
        const auto stored = stored_records();
        ASSERT_EQ(stored.size(), 1U);
        EXPECT_EQ(stored.at("d2").pk, "second");
        EXPECT_FALSE(has_schema("late"));
    }
}

TEST_F(Subdev, BindsOneDeviceInAPassOnceTheListIsGivenUp) {
    cloud_answer(API_LIST, {"", OPRT_COM_ERROR});
    for (int i = 0; i < 12; ++i) ASSERT_EQ(ask_bind("d" + std::to_string(i)), 0);
    go_online();
    pass(58'000, 1000);
    EXPECT_EQ(take_requests(API_LIST).size(), 2U);
    EXPECT_THAT(take_requests(API_BIND), IsEmpty());

    for (int s = 0; s < 64 && ids_of(SUBDEV_BOUND).empty(); ++s) pass(1000, 1000);
    EXPECT_EQ(take_requests(API_LIST).size(), 1U);
    EXPECT_EQ(ids_of(SUBDEV_BOUND).size(), 1U);
    pass(200);
    EXPECT_EQ(ids_of(SUBDEV_BOUND).size(), 3U) << "quick while ten wait";
    pass(1000);
    EXPECT_EQ(ids_of(SUBDEV_BOUND).size(), 5U);
}

TEST_F(Subdev, ADeviceLeavesOnlyWhenTheCloudHasLetItGo) {
    constexpr char API[] = "rori.device.sub.unbind";
    add_device("d1");
    cloud_answer(API, {"", OPRT_API_FAILED});
    EXPECT_EQ(rori_iot_gw_unbind_dev("d1"), OPRT_API_FAILED);
    bool online = true;
    EXPECT_EQ(rori_iot_get_dev_online_status("d1", online), 0);
    EXPECT_FALSE(online);
    EXPECT_THAT(take_notes("ungroup"), IsEmpty());

    cloud_answer(API, {});
    EXPECT_EQ(rori_iot_gw_unbind_dev("d1"), 0);
    EXPECT_THAT(take_notes("ungroup"), ElementsAre("ungroup d1"));
    EXPECT_THAT(take_requests(API), testing::Each(R"({"nodeId":"d1"})"));
    EXPECT_THAT(stored_records(), IsEmpty());
}

TEST_F(Subdev, AnInstallerTakesTheCloudsPlace) {
    world.net = NET_OFFLINE;
    add_device("d1");
    const auto work = [](const char* name) { return [name] { return note(name), CLOUD_DELAY(); }; };
    const auto unbind = [](std::string_view) { return note("engr unbind"), 0; };
    ASSERT_EQ(subdev_bind_reg_engr_cb({work("engr bind"), unbind, work("engr versions")}), 0);
    EXPECT_EQ(ask_bind("d2") + rori_iot_gw_subdev_update_versions("d1", "2", {}, false), 0);
    TEXTS done;
    EXPECT_TRUE(clock_pass_until(
        [&] {
            std::ranges::copy(take_notes("engr"), std::back_inserter(done));
            return done.size() >= 2;
        },
        500));
    EXPECT_THAT(done, testing::UnorderedElementsAre("engr bind", "engr versions"));
    EXPECT_EQ(rori_iot_gw_unbind_dev("d1"), 0);
    EXPECT_EQ(gw_subdev_clear_ext_data_all(), 0);
    EXPECT_THAT(take_notes("engr"), ElementsAre("engr unbind"));
    EXPECT_THAT(take_notes("del"), ElementsAre("del d1 1", "del d2 1"));
    EXPECT_EQ(rori_iot_get_subdev_num(), 0);
}
