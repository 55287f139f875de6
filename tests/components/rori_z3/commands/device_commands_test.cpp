// Deleting, resetting and asking devices.
#include "rori_z3/command/device_commands.h"

#include "components/rori_z3/commands/command_world.h"
#include "rori_z3/basic_commands.h"
#include "rori_z3/command/status_query.h"
#include "subdev/subdev_core.h"

namespace {

using DeviceCommands = Commands;

// The sent frames are written as cluster:command, endpoint and payload in hex. This one is the
// Groups cluster's command to remove all groups, sent to endpoint 255, which Zigbee reads as every
// endpoint of the device.
const std::string NO_GROUPS = "0004:04 ep255";

TEST_F(DeviceCommands, ADeletedDeviceIsForgottenAndSentAway) {
    const struct {
        const char* what;
        uint32_t uddd;
        TEXTS out;
    } cases[] = {
        {"mains", MODULE, {"ungroup", NO_GROUPS, "forget", "leave 0104"}},
        {"sleeper", UDDD_SLEEPY, {"ungroup", NO_GROUPS, "forget", "leave 0104 once"}},
        {"remote", 0x1200, {"ungroup all", NO_GROUPS, "forget", "leave 0104"}},
        {"Green Power", 0x30200 | UDDD_ENCRYPT, {"ungroup", NO_GROUPS, "forget", "leave A1E0"}},
        {"lock", LOCK, {"ungroup", NO_GROUPS, "forget key", "forget", "leave 0104"}},
        {"other lock", 0x901, {"ungroup", NO_GROUPS, "forget rex key", "forget", "leave 0104"}},
    };
    // The order of the texts matters: groups are cleared while the device is still on the network,
    // then keys and the record go, and the leave request comes last. The device is added anew for
    // every row because the row before has deleted it.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        add(DEV, c.uddd);
        EXPECT_EQ(rori_z3_dev_del(DEV), 0);
        EXPECT_EQ(out(), c.out);
    }
    // This test has not added OTHER, so there is no ungrouping, the address in its leave request
    // reads 0000, and the second argument comes back as pause1.
    EXPECT_EQ(rori_z3_dev_del(OTHER, 1) + rori_z3_dev_del(CHILD), 0);
    EXPECT_EQ(out(), (TEXTS{"forget", "leave 0000 once pause1", "child leaves"}));
    world_.user_device = OTHER;
    EXPECT_EQ(rori_z3_dev_del(OTHER), 0);
    EXPECT_EQ(out(), (TEXTS{"forget user device", "leave 0000 once"}));

    // The device that is just joining is not deleted, nor is one during a restore. Both calls
    // still return 0, and the single check below covers them together.
    world_.new_device = DEV;
    EXPECT_EQ(rori_z3_dev_del(DEV), 0);
    world_.is_restoring = true;
    EXPECT_EQ(rori_z3_dev_del(OTHER), 0);
    EXPECT_EQ(out(), TEXTS{});
}

TEST_F(DeviceCommands, APlainResetAlwaysDeletes) {
    const auto reset = [](uint32_t uddd, int type) {
        add(DEV, uddd);
        return rori_z3_dev_reset(*rori_iot_get_dev_if(DEV), type);
    };
    // Type 0 sends the Basic cluster's reset first and then does what a deletion does. A Light
    // Link lamp gets no such reset, hence the -1, but it is deleted all the same.
    EXPECT_EQ(reset(MODULE, 0), 0);
    EXPECT_EQ(out(), (TEXTS{"0000:00 ep1", "ungroup", NO_GROUPS, "forget", "leave 0104"}));
    EXPECT_EQ(reset(ZLL_LAMP, 0), -1);
    EXPECT_EQ(out(), (TEXTS{"ungroup", NO_GROUPS, "forget", "leave 0104"}));
    // This refusal sends nothing; the next look at out(), which expects two F0 commands for the
    // module alone, would show it.
    EXPECT_EQ(reset(ZLL_LAMP, 2), -1);

    EXPECT_EQ(reset(MODULE, 2), 0);
    // The DP frame arrives while the reset of type 2 is pending. It is answered with the F0
    // command once more, and its DP 1 does not reach the cloud.
    device_says(DEV, 0xEF00, 2, "0101000101");
    EXPECT_EQ(out(), (TEXTS{"0000:F0 ep1", "0000:F0 ep1"})) << "again, and no report";
}

TEST_F(DeviceCommands, ASignOfLifeIsAskedForWhereTheDeviceListens) {
    const auto asks = [](uint32_t uddd, const char* id = DEV) {
        add(id, uddd);
        rori_z3_dev_hb_query(id);
        return out();
    };
    // The payload 0100 is attribute 0x0001 of the Basic cluster, low byte first. One small read is
    // enough, as an answer of whatever content shows that the device lives.
    EXPECT_EQ(asks(MODULE), TEXTS{"0000:00 ep1 0100"});
    EXPECT_EQ(asks(0xB10 | UDDD_OTA_VERSION), TEXTS{"0000:00 ep64 0100"});
    // These are as many frames as the Light Link lamp has in the table of
    // EachKindIsAskedForItsState.
    EXPECT_EQ(asks(0x10100).size(), 4U) << "its whole state";
    EXPECT_EQ(asks(BRIDGE_CHILD, CHILD), TEXTS{"child alive?"});
    world_.has_script = true;
    EXPECT_EQ(asks(MODULE), TEXTS{"0000:00 ep9 0100"});
    // Nothing is asked while joining is open. The flags in world_ stay set until the test ends, so
    // this case has to come last.
    world_.is_permit_open = true;
    EXPECT_EQ(asks(MODULE), TEXTS{});
}

TEST_F(DeviceCommands, SmallOnesHaveTheirBytes) {
    TY_APS_FRAME_S to = frame_of(DEV);
    // With queryFlag 2 the read ends in FDFE behind the attributes 0000 and 0001, where the reads
    // of state further down end in FEFE. The group send mode does not turn the read into a group
    // frame; it goes to endpoint 3.
    to.queryFlag = 2;
    to.sendMode = Z3_SEND_GROUP;
    rori_z3_read_attrs(0x0008, 3, {0, 1}, to);
    rori_z3_identify(2, Z3_IDENTIFY_SWITCH, 5, to);
    // A time of 0 is sent as 3 seconds, 0300 with the low byte first. The switching kind above
    // goes to the group and ignores its 5, and the unknown kind 2 below sends nothing.
    rori_z3_identify(2, Z3_IDENTIFY_TIMED, 0, frame_of(DEV));
    EXPECT_EQ(rori_z3_identify(2, 2, 0, to), -4);
    EXPECT_EQ(out(), (TEXTS{"0008:00 ep3 00000100FDFE", "0003:00 g0 FFFF", "0003:00 ep2 0300"}));

    rori_z3_dev_wakeup(DEV);
    // An empty id means a broadcast. An id that is no full address, such as the ten digits below,
    // gives -2 instead, and so does a child of a bridge.
    rori_z3_sub_report_ctr("", false);
    rori_z3_sub_report_ctr(DEV, true);
    EXPECT_EQ(rori_z3_dev_wakeup("a001000000"), -2);
    EXPECT_EQ(rori_z3_sub_report_ctr(CHILD, true), -2);
    EXPECT_EQ(out(), (TEXTS{"EE00:01 ep1 0101010401F4000A", "EE00:01 all 0200010100",
                            "EE00:01 ep1 0200020101"}));

    rori_z3_version_broadcast_read();
    // Three kinds are tried and one frame comes out: attributes 0020 and 0021 of the Power
    // Configuration cluster, battery voltage and remaining percentage.
    for (const uint32_t uddd : {UDDD_SLEEPY, MODULE, ZLL_LAMP}) rori_z3_power_val_read(DEV, uddd);
    rori_z3_basic_ffcf_read(DEV, MODULE);
    EXPECT_EQ(rori_z3_basic_ffcf_read(DEV, ZLL_LAMP), -1);
    EXPECT_EQ(out(), (TEXTS{"0000:00 all 0100E6FF", "0001:00 ep1 20002100", "0000:00 ep1 CFFF"}));

    // Two of the four configurations create a key, and the other two pass without one.
    for (const uint32_t uddd : {LOCK, LOCK | UDDD_AUTHKEY, 0x901U, MODULE})
        EXPECT_EQ(__set_dev_config({.id = DEV, .uddd = uddd}), 0);
    EXPECT_EQ(out(), (TEXTS{"new key", "new rex key"}));
}

TEST_F(DeviceCommands, EachKindIsAskedForItsState) {
    const auto read = [](const std::string& cluster, int endpoint, const std::string& attrs) {
        return cluster + ":00 ep" + std::to_string(endpoint) + ' ' + attrs + "FEFE";
    };
    const std::string alive = "0000:00 ep1 0100";
    const std::string zone = read("0500", 1, "0200130001F002F0");
    const struct {
        const char* what;
        uint32_t uddd;
        TEXTS out;
        // Zero also covers kinds with nothing to ask, such as the lock. A light of unknown make
        // gives -1, and kinds that have no query at all give -4.
        int ret = 0;
    } cases[] = {
        {"module", MODULE, {"EF00:03 ep1"}},
        {"private panel", 0x800 | UDDD_TY_PRO, {"EF00:03 ep1", alive}},
        {"lock", LOCK, {}},
        {"child", BRIDGE_CHILD, {}},
        {"Green Power", 0x30200, {}},
        {"standard", STD_RELIABLE, {"EF00:07 ep1", read("0006", 255, "000001400240018002800050")}},
        {"door", 0x000, {zone}},
        {"sensor with a thermometer", 0x01F, {read("0402", 1, "0000"), zone}},
        {"metering plug",
         0x308,
         {read("0006", 255, "00000140024000500080018002800380"), read("0B04", 255, "08050B050505"),
          read("0702", 255, "0000")}},
        {"heating with a fan", 0x504, {read("0202", 1, "0000"), read("0006", 1, "0000")}},
        {"controller", 0x600, {"controller"}},
        {"thermostat", 0x682, {read("0405", 1, "0000"), read("0006", 1, "0000")}},
        {"Qandor thermostat", 0x624, {"0000:02 ep1 0D801001"}},
        {"old panel", 0x864, {alive}},
        {"panel with relays",
         0x200895,
         {read("0006", 1, "018000500580"), read("0006", 255, "000001400240"), alive}},
        {"dimmer",
         0xB8E,
         {read("0006", 255, "0000014002400180028000F0"), read("0008", 255, "00F004FC03FC02FC"),
          read("0300", 255, "00F0")}},
        {"light on 0x40", 0xC10, {read("0006", 64, "0000"), read("0008", 64, "0000")}},
        {"unknown light", 0xB03, {}, -1},
        {"siren", 0xF01, {read("0500", 1, "0200"), read("0502", 1, "000001000200030000E000F0")}},
        {"shade", 0x1000, {}, -4},
        {"Light Link lamp",
         0x10100,
         {read("0006", 11, "0000"), read("0008", 11, "0000"), read("0300", 11, "00000100"),
          read("0300", 11, "0700")}},
        {"Light Link plug", 0x10580, {read("0006", 255, "0000")}},
        {"bridge", 0x20000, {}, -4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        add(DEV, c.uddd);
        EXPECT_EQ(rori_Z3_GetDevStatusPro_process(DEV, c.uddd), c.ret);
        EXPECT_EQ(out(), c.out);
    }
    rori_Z3_GetDevStatusPro_process(DEV, 0x622);
    EXPECT_EQ(out().size(), 8U) << "a Qandor thermostat, in pieces";
    // The last frame sent tells whether APS retries are on: a mains device keeps them, a sleeper
    // goes without.
    EXPECT_FALSE(world_.last_frame.noApsRetry);
    rori_Z3_GetDevStatusPro_process(DEV, UDDD_SLEEPY);
    EXPECT_TRUE(world_.last_frame.noApsRetry);
    world_.sends_fail = true;
    EXPECT_EQ(rori_Z3_GetDevStatusPro_process(DEV, 0x308), -1);
}

}  // namespace
