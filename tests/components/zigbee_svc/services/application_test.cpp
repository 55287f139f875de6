// What an application, a translation engine and the installer's mode get of the service.
#include "components/zigbee_svc/services/service_world.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/hooks/user_devices.h"
#include "runtime/json_ptr.h"
#include "svc_gw_base/ncp_version.h"
#include "zigbee_svc/devices/zigbee_data_query.h"
#include "zigbee_svc/master_only/rori_engr_zig_api.h"
#include "zigbee_svc/needs.h"
#include "zigbee_svc/rori_zigbee_api.h"
#include "zigbee_svc/zigbee_mgr.h"

namespace {

using Application = Services;
using TEXT = std::string_view;

// Answered by `gw_mgr_get_engr_mode` below. The installer's test turns it on midway, to compare
// both modes.
bool is_installer = false;
// Empty until the service registers its callbacks, so a test can tell that it has not done so.
std::optional<ENG_ZIG_CBS_S> installers;

int init(const char* json) {
    return rori_zigbee_svc_init(JSON_PTR(cJSON_Parse(json)).get());
}

TEST_F(Application, StartsAnRcpAndHearsOfJoining) {
    // The name in the outer object does not count for the radio: without a `dev_name` inside `rcp`
    // the result is -2.
    EXPECT_EQ(init(R"({"dev_name":"a","rcp":{"enable":1}})"), -2);
    EXPECT_EQ(init(R"({"dev_name":"a","rcp":{"enable":1,"dev_name":"b"}})"), -5);
    ASSERT_EQ(rori_zigbee_svc_init_complete(), 0);
    rori_zigbee_reg_permit_join_cb([](bool, uint32_t seconds) { note(std::to_string(seconds)); });
    // Each event holds its type twice, so the number noted tells which one came through: 0, 3 and
    // 255 do, 4 does not.
    for (const uint32_t type : {0, 3, 4, 0xFF}) {
        const GW_PERMIT_STAT_S event = {type, 1, type};
        gw_event_publish(GW_EVT_ADD_PERMIT_STAT, event);
    }
    EXPECT_THAT(calls(), ElementsAre("radio 10", "0", "3", "255"));
}

TEST_F(Application, SendsFramesAndSeesReports) {
    // The id has the right length, but its last character is no hex digit.
    EXPECT_EQ(rori_zigbee_send_data({.dev_id = "a00100000000000x"}), -2);
    EXPECT_EQ(rori_zigbee_send_data({.dev_id = DEV, .cluster_id = 6, .disable_ack = 1, .msg = {1}}),
              0);
    EXPECT_EQ(rori_zigbee_send_data({.group_id = 7, .cmd_type = 1, .frame_type = 1}), 0);
    const FRAMES all = frames();
    ASSERT_EQ(all.size(), 2U);
    // Command types are shifted by one on the way: the one left out arrives as 1, and 1 arrives as
    // 2.
    EXPECT_TRUE(all[0].eui64 == z3_eui64_parse(DEV) && all[0].cmdType == 1 && all[0].noApsRetry);
    EXPECT_TRUE(all[1].groupId == 7 && all[1].cmdType == 2 && all[1].sendMode == Z3_SEND_GROUP);

    add(DEV, MCU);
    rori_zigbee_lc_cbs_register(
        {.dev_dp_raw_report_cb = [](TEXT, uint8_t, auto data) { note(hex(data)); }});
    // After the number 0001 come DP 1 of type 01 and DP 6 of type 00. The raw callback hears of
    // the second alone, hence the single "AB".
    says(DEV, 0x02, bin("0001 01 01 0001 01 06 00 0001 AB"));
    EXPECT_THAT(calls(), ElementsAre("AB"));
}

TEST_F(Application, DrivesItsOwnDevices) {
    TY_Z3_CUSTOM_DEV_CBS_S cbs = {
        [](const TY_Z3_USER_DEV_INFO_S& dev) {
            note(hex(BYTES{dev.ep_num, dev.cluster_num}) + hex(dev.cluster_id[1][2], 2));
        },
        [](TEXT id) { note("left " + std::string(id)); },
        [](const TY_ZIGBEE_ZCL_FRAME_S& frame) { note(frame.dev_id + hex(frame.cmd_type, 1)); }};
    // An empty list is refused, whereas `std::nullopt` at the end of this test stands for any
    // maker and model.
    EXPECT_EQ(rori_zigbee_custom_dev_register(std::vector<Z3_USER_MODEL_S>(), cbs), -2);
    EXPECT_EQ(rori_zigbee_custom_dev_register({{{"maker", "TS0001"}}}, cbs), 0);
    // Without callbacks the call returns 0 but takes nothing over: the new model does not match,
    // and the earlier one still does.
    EXPECT_EQ(rori_zigbee_custom_dev_register({{{"maker", "TS0001A"}}}, {}), 0);
    EXPECT_TRUE(rori_z3_user_dev_match("maker", "TS0001"));
    EXPECT_FALSE(rori_z3_user_dev_match("maker", "TS0001A"));

    TY_Z3_DEV_IF_S dev;
    dev.nodeEuiStr = DEV;
    // Twelve endpoints are given, and the callback is told of 0A, that is ten.
    dev.ucEndNum = 12;
    dev.clusters[1] = {0, 3, 6};
    rori_z3_user_dev_load();
    // A second join calls the application again but must not store the id twice.
    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(rori_z3_user_dev_join(dev), 0);
    // The text has 20 characters and is stored with its final zero. The length 21 has to be given,
    // since a string made from a plain literal would end before that zero.
    EXPECT_EQ(world_.stored["uz3-devices"], std::string("[\"a001000000000001\"]\0", 21));
    says(DEV, 1, {}, 6);
    EXPECT_EQ(rori_z3_user_dev_leave(DEV), 0);
    EXPECT_THAT(calls(),
                ElementsAre("0A030006", "0A030006", "a00100000000000101", "left a001000000000001"));
    EXPECT_TRUE(rori_z3_user_dev_db_is_empty());

    // The clear must empty the list in memory too, else the next add would store both ids.
    EXPECT_EQ(rori_z3_user_dev_add(DEV) + rori_z3_user_dev_db_clear(), 0);
    EXPECT_EQ(rori_z3_user_dev_add(OTHER), 0);
    EXPECT_EQ(world_.stored["uz3-devices"], std::string("[\"a001000000000002\"]\0", 21));
    EXPECT_EQ(rori_zigbee_custom_dev_register(std::nullopt, cbs), 0);
    EXPECT_TRUE(rori_z3_user_dev_match("any", "thing"));
}

TEST_F(Application, AListThatCannotBeReadIsNotEmpty) {
    EXPECT_TRUE(rori_z3_user_dev_db_is_empty());
    // Once the text is read but broken, once the read itself fails. Both times the list counts as
    // not empty and the stored text stays as it was, so nothing is lost by a bad start.
    for (const int read_result : {0, -1}) {
        world_.stored["uz3-devices"] = "[\"";
        world_.read_result = read_result;
        rori_z3_user_dev_load();
        EXPECT_FALSE(rori_z3_user_dev_db_is_empty());
        EXPECT_EQ(world_.stored["uz3-devices"], "[\"");
    }
}

TEST_F(Application, AnEngineIsAskedOnceItsTableIsWhole) {
    const auto hook = [](const char* name) { return [name](auto&&...) { return note(name), 0; }; };
    // Fills `fast` and returns 0 without a note, so its calls do not show in the list at the end.
    const auto is_fast = [](TEXT id, bool& fast) { return fast = id == OTHER, 0; };
    Z3_LUA_OPERATURE_S hooks = {
        hook("index"), hook("eps"),  hook("ep"),  is_fast,       hook("hb"),
        hook("reg"),   hook("bind"), hook("del"), hook("down"),  hook("report"),
        hook("write"), hook("read"), hook("cfg"), hook("reset"), {}};
    uint8_t endpoint = 0;
    // The last entry, `dp_query`, is still empty, and one gap refuses the whole table. No hook
    // runs until it is filled: the calls noted at the end begin with "ep", and the reset leaves no
    // note.
    EXPECT_EQ(rori_z3_set_lua_operature(hooks), -2);
    EXPECT_EQ(rori_z3_lua_get_hb_ep(DEV, endpoint) + rori_z3_lua_dev_config(DEV), -2);
    EXPECT_EQ(rori_z3_lua_reset(), 0);

    hooks.dp_query = hook("query");
    ASSERT_EQ(rori_z3_set_lua_operature(hooks), 0);
    add(DEV, 0x0200);
    // OTHER has not been added, so the engine is not asked: "ep" is noted once, for DEV.
    EXPECT_EQ(rori_z3_lua_get_dp_ep(OTHER, 1, endpoint), -1);
    EXPECT_EQ(rori_z3_lua_get_dp_ep(DEV, 1, endpoint), 0);
    EXPECT_EQ(rori_z3_lua_dev_config(DEV), 0);
    EXPECT_EQ(zigbee_dev_dp_query_direct({DP_CMD_MQ, DEV, {1}}), 0);
    // The bind comes first in a configuration. Its failure keeps read, write and cfg from a second
    // note, and -6 reaches the caller as -1.
    hooks.dev_bind = [](TEXT) { return -6; };
    ASSERT_EQ(rori_z3_set_lua_operature(hooks), 0);
    EXPECT_EQ(rori_z3_lua_dev_config(DEV), -1);
    EXPECT_THAT(calls(), ElementsAre("ep", "bind", "read", "write", "cfg", "query"));
    EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(Application, TheInstallerChangesTheChannelWithoutDevices) {
    // Outside the installer's mode the call succeeds and registers nothing.
    EXPECT_EQ(rori_engineer_set_rori_zigbee_enable(), 0);
    EXPECT_FALSE(installers);
    is_installer = true;
    EXPECT_EQ(rori_engineer_set_rori_zigbee_enable(), 0);
    int channel = 1;
    world_.channel = 0;
    EXPECT_EQ(installers->channel_get(channel), -2);
    // 10 and 27 lie just outside Zigbee's channels 11 to 26. They must be refused before any
    // device is removed, which the empty list of calls shows.
    EXPECT_EQ(installers->channel_set(10) + installers->channel_set(27), -4);
    EXPECT_THAT(calls(), IsEmpty());
    EXPECT_EQ(installers->channel_set(26), 0);
    EXPECT_THAT(calls(), ElementsAre("all removed"));
    EXPECT_THAT(messages(), ElementsAre(testing::StartsWith("0001")));
}

}  // namespace

int rori_zigbee_srv_init(const ZB_HOST_CFG_S&) {
    return OPRT_ZIGBEE_DEFERRED;
}
int rori_iot_reg_ncp_ver_cb(const NCP_VER_S& radio) {
    // Names all three members, so a member added to the struct stops the build here.
    const auto& [kind, detect_s, read] = radio;
    note("radio " + std::to_string(kind));
    return 0;
}
int gw_mgr_get_engr_mode() {
    return is_installer;
}
int rori_engineer_reg_zig_cb(const ENG_ZIG_CBS_S& cbs) {
    installers = cbs;
    return 0;
}
void util_engr_subdev_remove_all() {
    note("all removed");
}
