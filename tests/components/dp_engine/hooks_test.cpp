// The engine as the Zigbee device layer meets it.
#include "components/dp_engine/translation_world.h"
#include "dp_engine/file/transition_engine_file_map.h"
#include "dp_engine/store/gw_matter_check_task.h"
#include "dp_engine/store/gw_zigbee_bridge_engine.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/needs/translation.h"
#include "rori_z3/report/dp_report.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Hooks = Translation;

std::string query(std::vector<uint8_t> dpids, uint8_t origin = CLOUD_QUERY_TYPE) {
    const int ret = rori_z3_get_lua_operature()->dp_query({DP_CMD_MQ, DEV, dpids}, 1, origin);
    return out() + (ret == 0 ? "" : DECLINED);
}

TEST_F(Hooks, DriveAMisterByItsFile) {
    offer(NAME, MISTER_FILE);
    EXPECT_EQ(rori_z3_lua_dev_config(DEV), 0);
    settle();
    EXPECT_THAT(take_requests(),
                ElementsAre(R"({"nodeId":"a001000000000001", "type":3, "engineVersion":"0.0.13", )"
                            R"("options":"{\"tlsMode\":4}"})"));
    EXPECT_EQ(out(),
              "0006 read 0000; 0008 read 0000; ABCD0008 read 0040; 0405 read 0000; "
              "0008 write 1000210500; 0008 configure 000000200000580201; "
              "ABCD0008 configure 0000403000005802");
    EXPECT_EQ(command("1=b1 2=v500 3=e1"), "0006:01; 0008:00 7F0000; ABCD0008 write 00403083");
    EXPECT_EQ(query({3}), "ABCD0008 read 0040FDFE");
    EXPECT_EQ(query({1, 4}, GATEWAY_QUERY_TYPE), "0006 read 0000FEFE; 0405 read 0000FEFE");

    EXPECT_EQ(report(0x0006, "0000 10 01"), "1=b1");
    EXPECT_EQ(report(0x0008, "0000 20 7f"), "2=v500");
    EXPECT_EQ(report(0xABCD0008, "0040 30 83"), "3=e1");
    EXPECT_EQ(hears(0xABCD0008, 0x01, "0040 00 30 83  fdfe 86"), "3=e1 query");
    EXPECT_EQ(report(0x0405, "0000 21 d011"), "4=v46");
}

TEST_F(Hooks, LeaveToTheFixedCodeWhatIsNotTheirs) {
    EXPECT_EQ(command("1=b1") + report(6, "0000 10 01") + query({1}), "declineddeclineddeclined");

    load(MISTER_FILE);
    EXPECT_EQ(command("9=b1"), DECLINED);
    EXPECT_EQ(command("9=rAA"), DECLINED);
    EXPECT_EQ(command("9=b1 1=b0"), "0006:00");
    EXPECT_EQ(command("3=e7"), "");  // its rule fails
    EXPECT_EQ(query({}), DECLINED);
    EXPECT_EQ(query({9}), DECLINED);
    for (const char* payload :
         {"0100 10 01", "0000 10 01 00", "0000 10 01 0100 4C 00", "0000 44 0500 61", ""})
        EXPECT_EQ(report(6, payload), DECLINED) << payload;
    EXPECT_EQ(hears(6, 0x0B, "0100"), DECLINED);
    EXPECT_EQ(hears(6, 0x01, "0000 86"), DECLINED);

    std::string many;
    for (int i = 0; i < 20; ++i) many += "0100 10 00";
    EXPECT_EQ(report(6, many + "0000 10 01"), "1=b1");
    world_.report_result = -1;  // the cloud is away
    EXPECT_EQ(report(6, "0000 10 01"), "1=b1");

    load(file_of({{1, PROP_VALUE, 1, "4:1*", 0, "", MT_COMMAND, 1, 1, 5},
                  {1, PROP_VALUE, 1, "4:1*", 0, "", MT_ATTRIBUTE, 7, 5, 8}}));
    EXPECT_EQ(hears(5, 1, "01", false), DECLINED);
    EXPECT_EQ(query({1}), "0008 read 0700FDFE");
}

TEST_F(Hooks, KeepALocksSecrets) {
    load(file_of({{1, 5, 20, "", 0, "", MT_COMMAND, 1, 1, 0xEF00},
                  {2, PROP_VALUE, 1, "6:4*", 0, "", MT_COMMAND, 1, 1, 0x0101}}));
    const auto shows_secret = [&] {
        const std::lock_guard lock(world_.mtx);
        const std::string log = std::exchange(world_.log, {});
        return std::ranges::any_of(TEXTS{"5EC2E75E", "5ec2e75e", "1592246878"},
                                   [&](const std::string& s) { return log.find(s) != log.npos; });
    };
    for (const uint32_t uddd : {0x0200U, 0x0900U}) {
        add(DEV, uddd);
        EXPECT_EQ(command("1=r5EC2E75E"), "EF00:01 5EC2E75E");
        EXPECT_EQ(shows_secret(), uddd != 0x0900);
        EXPECT_EQ(hears(0x0101, 1, "5EC2E75E", false), "2=v1592246878");
        EXPECT_EQ(shows_secret(), uddd != 0x0900);
    }
    add(DEV, 0x0200 | UDDD_ENCRYPT);
    EXPECT_EQ(command("2=v1"), DECLINED);
    EXPECT_EQ(hears(0xEF00, 1, "5EC2E75E", false), DECLINED);
    EXPECT_EQ(hears(0x0101, 1, "5EC2E75E", false), "2=v1592246878");
    EXPECT_FALSE(shows_secret());
}

TEST_F(Hooks, GiveEachGangItsGroupAndItsPlaceInAScene) {
    const std::string endpoints = R"({"EPs":[{"EPID":1,"GIndx":0,"DPIDs":[{"ID":1},{"ID":2}]},)"
                                  R"({"EPID":2,"GIndx":2,"DPIDs":[{"ID":2}]}]})";
    const std::vector<RULE_S> gangs = {{1, PROP_BOOL, 1, "4:1*", 0, "", MT_COMMAND, 255},
                                       {2, PROP_BOOL, 1, "4:1*", 0, "", MT_COMMAND, 255, 1, 6, 2}};
    load(file_of(gangs, endpoints));
    EXPECT_EQ(command("1=b1 2=b0", DTT_SCT_MNC, "16"), "g16 0006:01; g18 ep2 0006:00");
    EXPECT_EQ(command("2=b0 1=b1", DTT_SCT_MNC, "65534"), "g65534 0006:01");
    EXPECT_FALSE(__get_sce_dev_ep(DEV));
    EXPECT_EQ(command("1=b1 2=b0", DTT_SCT_SCENE), "0006:01; ep2 0006:00");
    EXPECT_THAT(__get_sce_dev_ep(DEV)->endpoints, ElementsAre(1, 2));

    uint8_t endpoint = 9;
    std::vector<uint8_t> all;
    std::vector<int> indexes;
    EXPECT_EQ(rori_z3_lua_get_dp_ep(DEV, 3, endpoint), -1);
    EXPECT_EQ(rori_z3_lua_get_hb_ep(DEV, endpoint), -1);
    EXPECT_EQ(rori_z3_lua_get_dp_ep(DEV, 2, endpoint) + rori_z3_lua_get_grp_eps(DEV, all) +
                  rori_z3_lua_get_grp_index(DEV, 2, indexes),
              0);
    EXPECT_EQ(endpoint, 2);
    EXPECT_THAT(all, ElementsAre(1, 2));
    EXPECT_THAT(indexes, ElementsAre(2));

    load(file_of(gangs, changed(endpoints, R"("GIndx":0,)", "")));
    EXPECT_EQ(rori_z3_lua_get_grp_index(DEV, 2, indexes), -9);
    EXPECT_EQ(rori_z3_lua_get_dp_ep(DEV, 1, endpoint), 0);

    load(changed(
        MISTER_FILE, R"("EPs":[{"EPID":1,)",
        R"("EPs":[{"EPID":2,"MTDevID":1,"CIDs":[{"CID":6,"CType":0,"FMap":0}]},{"EPID":3,)"));
    EXPECT_EQ(rori_z3_lua_get_hb_ep(DEV, endpoint), 0);
    EXPECT_EQ(endpoint, 2);
    add(DEV, 0, UDDD2_FAST_JOINED);
    EXPECT_EQ(rori_z3_lua_get_hb_ep(DEV, endpoint) + rori_z3_lua_get_dp_ep(DEV, 1, endpoint), -2);
}

TEST_F(Hooks, SendTableValuesAtTheLengthOfTheirType) {
    const struct {
        const char* table;
        int type;
        const char *val, *frame;
    } cases[] = {
        {"WTable", 0xF0, "0102030405060708", "0006 write 0100F00102030405060708"},
        {"WTable", 0x20, "0x", ""},
        {"CTable", 0x21, "0A", "0006 configure 00010021010002000A00"},
        {"CTable", 0x20, "0A0B", "0006 configure 00010020010002000A"},
        {"CTable", 0x2F, "0102030405060708", "0006 configure 0001002F010002000102030405060708"},
        {"CTable", 0xE0, "", "0006 configure 000100E00100020000000000"},
        {"CTable", 0x10, "no", "0006 configure 0001001001000200"},
        {"CTable", 0x20, "no", ""},
    };
    for (const auto& c : cases) {
        const std::string type = std::to_string(c.type);
        load(file_of({{}}, R"({")" + std::string(c.table) +
                               R"(":[{"EPID":1,"CID":6,"AID":1,"Min":1,"Max":2,"AType":)" + type +
                               R"(,"Type":)" + type + R"(,"Val":")" + c.val + R"("}]})"));
        rori_z3_lua_dev_config(DEV);
        EXPECT_EQ(out(), c.frame) << c.val;
    }
}

// --- bridge files

TEST_F(Hooks, FindTheBridgeTypeOfADevice) {
    const struct {
        uint32_t kind;
        const char* model;
        uint8_t endpoints;  // beside that of Green Power
        int32_t code;       // -1: none
    } cases[] = {
        {530, "", 0, 752},
        {530, "", 2, 753},
        {1065, "", 0, -1},
        {1065, "", 3, 1058},
        {1065, "", 9, 1065},
        {1795, "", 0, -1},
        {1795, "", 2, 2033},
        {1795, "", 3, 2032},
        {2197, "", 4, 2051},
        {2821, "TS0501", 1, 3056},
        {2823, "TS0503B", 1, 3058},
        {2822, "TS0505", 1, 3060},
        {0x10482, "TS0505", 2, 0x10482},
    };
    for (const auto& c : cases) {
        TY_Z3_DEV_IF_S joined;
        joined.modeId = c.model;
        joined.ucEndNum = c.endpoints + 1;
        joined.ucEnd[0] = 242;
        DEV_IF_S dev = {.uddd = c.kind | UDDD_STD_DP, .uddd2 = UDDD2_BIG_DATA};
        gw_zigbee_bridge_light_type_get(joined, dev.uddd2);
        gw_zigbee_bridge_set_uddd2_type_join(joined, dev.uddd, dev.uddd2);
        for (int i = 0; i < 2; ++i) gw_zigbee_bridge_set_uddd2_type(joined, dev.uddd, dev.uddd2);
        int32_t code = 0;
        EXPECT_EQ(gw_zigbee_bridge_dev_type_get(dev, code) == 0 ? code : -1, c.code) << c.kind;
        EXPECT_EQ(dev.uddd2 & ~0xFU, UDDD2_BIG_DATA);
    }
}

TEST_F(Hooks, FetchABridgeFileByTheTypeThatTheCloudNames) {
    add(DEV, 1065, 3);
    offer("1058_tyZbTp_7.json", MISTER_FILE, R"({"deviceType":530})");
    EXPECT_EQ(gw_zigbee_bridge_bind_trans_file(DEV), 0);
    EXPECT_EQ(rori_iot_get_dev_if(DEV)->uddd, 1065U);
    gw_matter_check_device(DEV, PRO_TYPE_BRIDGE);
    add(OTHER, 530 | UDDD_TY_PRO, 3, "another");
    offer("1058_tyZbTp_7.json", MISTER_FILE, R"({"deviceType":1065})");
    EXPECT_EQ(gw_zigbee_bridge_bind_trans_file(OTHER), 0);
    EXPECT_EQ(rori_iot_get_dev_if(OTHER)->uddd, 1065 | UDDD_TY_PRO);
    EXPECT_THAT(
        take_requests(),
        ElementsAre(
            HasSubstr(R"("{\"tlsMode\":4,\"deviceType\":1058,\"protocolType\":\"zigbee\"}")"),
            HasSubstr(R"("type":2,"version":"7", "engineVersion":"0.0.13", "options":)"
                      R"("{\"tlsMode\":4,\"deviceType\":1058,\"protocolType\":\"zigbee\",)"
                      R"(\"fileSource\":\"device\"}")"),
            HasSubstr(R"("{\"tlsMode\":4,\"protocolType\":\"zigbee\"}")")));

    EXPECT_EQ(transition_eng_del_device(DEV, PRO_TYPE_BRIDGE) + subdev_core_del_node(DEV), 0);
    EXPECT_THAT(files_in_store(), ElementsAre("1058_tyZbTp_7.json"));
    EXPECT_EQ(transition_eng_del_device(OTHER, PRO_TYPE_BRIDGE), 0);
    EXPECT_THAT(files_in_store(), ElementsAre());
}

}  // namespace
