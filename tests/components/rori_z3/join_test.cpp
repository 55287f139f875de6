#include "rori_z3/join/join.h"

#include "components/rori_z3/layer_world.h"
#include "rori_z3/command/window.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_work.h"
#include "runtime/uni_codec.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "tal_zigbee_host_slabs/join/rori_gw_host_whitelist.h"
#include "tests/eventually.h"
#include "tests/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TY_Z3_DEV_IF_S record(const char* maker, uint16_t devid = 0x0100) {
    TY_Z3_DEV_IF_S dev;
    dev.nodeEuiStr = LAMP_ID;
    dev.manuName = maker;
    dev.appVer = 0x45;
    dev.ucEndNum = dev.ucEnd[0] = 1;
    dev.profileId[0] = 0x0104;
    dev.devid[0] = devid;
    return dev;
}

TY_Z3_DEV_IF_S fast_record() {
    TY_Z3_DEV_IF_S dev = record("_TZ1006_homelamp00000001");
    dev.ucEndNum = 0;
    dev.isFastJoin = true;
    dev.uddd = LAMP_UDDD;
    dev.uddd2 = 0x0C000000;
    dev.pid = "homelamp00000001";
    dev.sw_ver = "1.0.5";
    return dev;
}

class Join : public Layer {
protected:
    void frame_comes() {
        host(FROM_HOST_E::frame, TY_APS_FRAME_S{.eui64 = eui(LAMP_ID), .clusterId = 6});
    }
};

TEST_F(Join, EveryKindNeedsAnOpenWindowOrTheWhitelist) {
    start();
    world_.find_pid = [](std::string_view maker, std::string_view, std::string& pid) {
        pid = "scripted";
        return maker == "Script" ? 0 : -1;
    };
    TY_Z3_DEV_IF_S with_mcu = record("_TZ8400_homeprod");
    with_mcu.attrFlags = Z3_ATTR_RESET_FACTORY;
    TY_Z3_DEV_IF_S green = record("homegp01", 2);
    green.profileId[0] = 0xA1E0;
    green.clusters[0][0] = 0x0021;
    green.modeId = "RERE01";
    TY_Z3_DEV_IF_S unknown_sleeper = record("Script", 0x0FF0);
    unknown_sleeper.power_source = Z3_POWER_BATTERY;
    const std::pair<TY_Z3_DEV_IF_S, TEXTS> kinds[] = {
        {fast_record(), {"bind 02200200 4c000000 homelamp00000001 1.0.5"}},
        {with_mcu, {"bind 00c00200 00000000 homeprod 1.0.5 mcu oem"}},
        {record("Anybody", 0x010D), {"bind 00010180 00000000 oe0cpnjg 1.0.0"}},
        {record("Script"), {"bind 00000200 00000000 scripted 1.0.0"}},
        {unknown_sleeper, {"bind 01000000 00000000 scripted 1.0.0"}},
        {record("User"), {"user_join"}},
        {green, {"bind 01230202 00000000 homegp01 1.0.5", "heartbeat -1 low"}},
    };
    for (const std::string_view gate : {"closed", "open", "whitelisted"}) {
        rori_z3_PermitJoin(0, gate == "open", 200);
        if (gate == "whitelisted") whitelist_timeout_add(LAMP_ID, 600);
        for (const auto& [dev, bound] : kinds) {
            SCOPED_TRACE(std::string(gate) + ' ' + dev.manuName);
            host(FROM_HOST_E::joined, dev);
            pass_s(2);
            EXPECT_EQ(calls(), gate == "closed" ? TEXTS{"delete a001000000000001"} : bound);
            subdev_core_del_node(LAMP_ID);
        }
    }
}

TEST_F(Join, NobodyIsSentAwayWhileTheCloudIsAskedForItsProduct) {
    start();
    rori_z3_PermitJoin(0, true, 60);
    world_.find_pid = [](std::string_view, std::string_view, std::string& pid) {
        rori_z3_PermitJoin(0, false, 0);
        EXPECT_FALSE(rori_z3_dev_del_unknown(LAMP_ID, false, false)) << "it has reported";
        clock_pass(3000);
        wait_behind(z3_work_post);
        pid = "scripted";
        return 0;
    };
    host(FROM_HOST_E::joined, record("Script"));
    EXPECT_THAT(calls(), ElementsAre("bind 00000200 00000000 scripted 1.0.0"));
}

TEST_F(Join, AFailedBindIsTheResult) {
    start();
    rori_z3_PermitJoin(0, true, 60);
    world_.bind_result = -7;
    EXPECT_EQ(rori_z3_dev_join_handle(fast_record()), -7);
}

TEST_F(Join, WhoFindsNoRoomIsSentAwayAndTheWindowCloses) {
    start();
    add(OTHER_ID, LAMP_UDDD);
    ASSERT_EQ(subdev_limit_set_max(1), 1);
    rori_z3_PermitJoin(0, true, 60);
    world_.bind_result = -1;
    host(FROM_HOST_E::joined, fast_record());
    EXPECT_THAT(calls(), ElementsAre("bind 02200200 4c000000 homelamp00000001 1.0.5",
                                     "delete a001000000000001"));
    EXPECT_FALSE(rori_z3_permit_is_open());
}

TEST_F(Join, AStrangerIsSentAwayOnceUnlessItTurnsOutToBeKnown) {
    connect();
    frame_comes();
    pass_s(3);
    EXPECT_THAT(calls(), IsEmpty()) << "the registry may not be loaded yet";

    rori_z3_set_started(1);
    frame_comes();
    pass_s(1);
    frame_comes();
    EXPECT_THAT(calls(), IsEmpty());
    pass_s(4);
    EXPECT_THAT(calls(), ElementsAre("delete a001000000000001"));

    frame_comes();
    add(LAMP_ID, LAMP_UDDD);
    pass_s(3);
    EXPECT_THAT(calls(), IsEmpty()) << "its node was being replaced";
    subdev_core_del_node(LAMP_ID);

    const struct {
        int (*mark)(bool);
        TEXTS sent;
    } homes[] = {{rori_iot_ext_engr_dev_flag_create, {}},  // it may be the installer's
                 {rori_iot_ext_normal_dev_flag_create, {"20:1"}}};
    for (const auto& home : homes) {
        home.mark(true);
        sent();
        frame_comes();
        pass_s(3);
        home.mark(false);
        EXPECT_EQ(sent(), home.sent) << "it is found when the network is opened";
    }
    whitelist_timeout_add(LAMP_ID, 600);
    frame_comes();
    pass_s(3);
    EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(Join, TheBindIsFollowedByWhatItsKindNeeds) {
    start();
    const std::string query = std::string("query ") + LAMP_ID;
    const struct {
        uint32_t uddd;
        TEXTS calls;
        uint32_t stored_s = 0;
    } cases[] = {
        {LAMP_UDDD, {"heartbeat 210 mains", query, "config"}},
        {0x00900200, {"heartbeat 210 mains", query, "mcu?", "config"}},
        {0x01000001,
         {"heartbeat 43200 low", query, "battery_full", "power?", "config", "interval?"}},
        {0x01000001,
         {"heartbeat 900 low", query, "battery_full", "power?", "config", "interval?"},
         900},
        {0x01000900, {"heartbeat 600 low", query, "battery_full", "power?", "config", "interval?"}},
        {0x05900900, {"heartbeat 300 low", query, "power?", "config", "interval?"}},
        {0x00000901, {"heartbeat 300 mains", query, "config"}},
        {0x08120080, {"heartbeat 60 mains", "config"}},
    };
    EXPECT_EQ(rori_z3_dev_bind_inform(LAMP_ID), -1);
    for (const auto& c : cases) {
        add(LAMP_ID, c.uddd);
        world_.stored_heartbeat_s = c.stored_s;
        EXPECT_EQ(rori_z3_dev_bind_inform(LAMP_ID), 0);
        EXPECT_EQ(calls(), c.calls) << std::hex << c.uddd;
    }
}

TEST_F(Join, LaterRecordsChangeOnlyWhatTheyKnow) {
    start();
    add(LAMP_ID, 0x0C500900, 0x40000000);
    host(FROM_HOST_E::described, record("_TZ0000_homeprod"));
    EXPECT_EQ(rori_iot_get_dev_if(LAMP_ID)->uddd2, 0x40000001U);
    EXPECT_THAT(calls(), ElementsAre("file"));

    host(FROM_HOST_E::changed, record("_TZ0080_homeprod", 0x0005));
    EXPECT_EQ(rori_iot_get_dev_if(LAMP_ID)->uddd, 0x0C500900U);

    TY_Z3_DEV_IF_S lock = record("_TZ0080_homeprod", 0x000A);
    lock.power_source = Z3_POWER_BATTERY;
    lock.uddd2 = 0x08000000;
    host(FROM_HOST_E::changed, lock);
    EXPECT_EQ(rori_iot_get_dev_if(LAMP_ID)->uddd, 0x0D500900U);
    EXPECT_EQ(rori_iot_get_dev_if(LAMP_ID)->uddd2, 0x10000000U);
}

TEST_F(Join, AQandorDeviceIsResetByAnAttribute) {
    start();
    rori_z3_qandor_dev_reset_write({.id = LAMP_ID, .uddd = 0x00010210});
    rori_z3_qandor_dev_reset_write({.id = LAMP_ID, .uddd = 0x0210});
    const TY_APS_FRAME_S frame = sent_frame();
    EXPECT_EQ(frame.cmdId, 0x02);
    EXPECT_EQ(uni_hex_to_ascs(frame.data), "02801001");
}

}  // namespace
