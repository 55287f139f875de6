// What holds for all decoders, and what the engine makes of their reports.
#include "components/rori_z3/decoders/decoder_world.h"
#include "components/smart_frame/engine_world.h"
#include "rori_z3/command/data_down.h"
#include "rori_z3/decoders/battery.h"
#include "rori_z3/decoders/dp_fill.h"
#include "runtime/uni_time.h"
#include "tests/eventually.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr uint32_t PLUG = STD | 0x0328;
constexpr char STATISTICS[] = "1 e001 e1 02 80615465 0c000000 07000000";

int32_t stored(uint8_t dpid) {
    OBJ_DP_S dp;
    EXPECT_EQ(get_dev_dp_value(DEVICE, dpid, dp), 0);
    return dp_number(dp);
}

TEST_F(Decoders, RouteByProfileCategoryAndKind) {
    expect_all({
        {0x020200, "1 0006 report 0000 10 01", "", "profileid :0x2"},
        {0x0E00, "1 0406 report 0000 18 01", "", "usTyDevId :0xe"},
        {0xFE00, "1 0006 report 0000 10 01", "", "usTyDevId :0xfe"},
        {ZLL | 0x600, "1 0006 report 0000 10 01", "", "usTyDevId :0x6"},
        {0x0700, "1 0102 raw 00", "", "comdType :0x3"},
        {0x0700, "1 0102 00", "", "private up cmd in ha window covering"},
        {ZLL, "1 0006 00", ""},
        {PLUG, "1 0006 answer 0180 86  0000 00 10 01  fdfe 86", "query 1=b1"},
        {PLUG, "1 0006 answer 0180 86  fefe 86  0000 00 10 01", "sync 1=b1"},
        {PLUG, "1 0006 report 0140 21 fefe", "9=65278"},
        {PLUG, "1 0006 answer 0000 00 10 01", "1=b1"},
    });
}

TEST_F(Decoders, TakeADefaultResponseOnlyForAnOnOrOffThatWorked) {
    expect_all({
        {0x0201, "2 0006 default 00 00", "2=b0"},
        {STD | 0x0212, "2 0006 default 01 00", "7=b1"},
        {0x0201, "2 0006 default 01 81", ""},
        {0x0201, "2 0006 default 02 00", ""},
        {0x0201, "2 0006 default 01", ""},
        {0x0B80, "1 0008 default 00 00", ""},
        {0x0805, "1 0006 default 01 00", ""},
    });
}

TEST_F(Decoders, LetEachRecordStandForItself) {
    expect_all({
        {PLUG, "1 0b04 report 0805 20 07  0505 23 e600ffff", "18=7 20=2300"},
        {PLUG, "1 0b04 report 0b05 28 fb", "19=2510"},
        {PLUG, "1 0b04 report 0805 41 00  0505 21 e600", "20=2300"},
        {PLUG, "1 0b04 report 0805 21 0700  0505 21 e6", "18=7"},
        {PLUG, "1 0b04 report 0805 21 0700  0b05 fe 00  0505 21 e600", "18=7"},

        // Values that mean "none".
        {PLUG, "1 0b04 report 0805 21 ffff  0b05 29 0080  0505 21 e600", "20=2300"},
        {STD | 0x0101, "1 0001 report 2100 20 ff", ""},
        {STD | 0x0101, "1 0402 report 0000 29 0080  0010 21 0100", "9=b0"},
        {STD | 0x0101, "1 0405 report 0000 21 ffff", ""},
        {STD | 0x1300, "1 0400 report 0000 21 ffff  01f0 21 0500", "9=5", "sMeasureVal = 0xffff"},
        {0x0A00, "1 0400 report 0000 21 ffff", ""},
        {STD | 0x0704, "1 0102 report 0800 20 ff  00f0 30 01", "1=e1"},
        {0x068F, "1 0201 report 0000 29 0080  1200 29 0080  1100 29 280a", "2=26"},
        {0x068F, "1 0201 report 1100 29 0080  0090 30 01", "108=e1"},
        {0x0B06, "1 0300 report 0700 21 ffff  00f0 30 01", "2=e1"},
    });
}

TEST_F(Decoders, GiveTheDpOfAGroupFrameAndReportNothing) {
    const struct {
        uint32_t uddd;
        const char* frame;
        int dpid;
    } cases[] = {
        {0x0201, "2 0006 report 0000 20 01", 2},
        {PLUG, "1 0006 report 0000 20 01", 1},
        {0x0B80, "2 0008 report 0000 20 80", 8},
        {STD | 0x0B05, "1 0008 report 0000 20 80", 3},
        {STD | 0x0B06, "1 0008 report 0000 20 80", 0},
    };
    for (const auto& c : cases) {
        TY_APS_FRAME_S frame = frame_of(c.frame);
        frame.groupId = 0x10;
        EXPECT_EQ(hear(c.uddd, frame), "");
        EXPECT_EQ(frame.trigDpId, c.dpid) << c.frame;
    }
}

TEST_F(Decoders, FillOnlyWhatTheEngineCanTake) {
    give_schema({{1, R"(["low","high"])"}});
    std::vector<OBJ_DP_S> dps;
    EXPECT_EQ(rori_z3_dp_fill(DEVICE, 1, PROP_ENUM, 1, dps), 0);
    EXPECT_EQ(rori_z3_dp_fill(DEVICE, 1, PROP_ENUM, 2, dps), -2);
    EXPECT_EQ(rori_z3_dp_fill(DEVICE, 1, PROP_BOOL, 1, dps), -2) << "it would cost the others";
    EXPECT_EQ(rori_z3_dp_fill(DEVICE, 2, PROP_ENUM, -1, dps), -2);
    EXPECT_EQ(rori_z3_dp_fill(DEVICE, 2, PROP_VALUE, int64_t{INT32_MIN} - 1, dps), -2);
    EXPECT_EQ(rori_z3_dp_fill(DEVICE, 256, PROP_BOOL, 1, dps), -2);
    EXPECT_EQ(rori_z3_dp_fill(DEVICE, 2, PROP_STRUCT, 1, dps), -4);
    EXPECT_EQ(rori_z3_dp_fill(DEVICE, 2, PROP_BITMAP, UINT32_MAX, dps), 0);
    ASSERT_EQ(dps.size(), 2U);
    EXPECT_EQ(dp_number(dps[0]), 1);
}

TEST_F(Decoders, KeepATemperatureBesideAnEnumWithoutAName) {
    give_schema({{3, "value"}, {58, R"(["1","2"])"}});
    hear(STD | 0x068F, "1 0201 answer 0000 00 29 6608  0390 00 30 00");
    EXPECT_EQ(stored(3), 215);
    hear(STD | 0x068F, "1 0201 answer 0000 00 29 d007  0390 00 30 03");
    EXPECT_EQ(stored(3), 200);
}

TEST_F(Decoders, EndAnEmergencyAlsoWithoutTheCloud) {
    give_schema({{23, "bool"}, {40, R"(["home","disarmed","away"])"}});
    world().cloud_up = 0;
    hear(0x0A00, "1 0501 02");
    EXPECT_EQ(stored(23), 1);
    hear(0x0A00, "1 0501 00 00");
    EXPECT_EQ(stored(23), 0);
}

// The link filter is on from the program's start.
TEST_F(Decoders, TakeTheFirstWordOfAGangForItsState) {
    give_schema({{1, "bool"}, {101, "bool"}});
    EXPECT_EQ(hear(STD | 0x0200, "1 0006 report 0000 10 01"), "query 1=b1");
    EXPECT_EQ(hear(STD | 0x0200, "1 0006 report 0000 10 00"), "1=b0");
    EXPECT_EQ(hear(0x0281, "1 0006 report 0000 10 01"), "query 101=b1");
}

TEST_F(Decoders, TellABatteryThatWasNotReadYet) {
    rori_z3_battery_dp_init_report(DEVICE, STD | 0x0101);
    rori_z3_battery_dp_init_report(DEVICE, STD | 0x0328);
    EXPECT_EQ(reports(), "4=105");
}

TEST_F(Decoders, SendStatisticsInOrderWithTheirTimes) {
    give_schema({{17, "value"}, {20, "value"}});
    uni_set_time_zone("+08:00");
    world().on_publish = [](std::string_view, const auto& done) { done(0); };
    const auto published = [&](uint32_t uddd, const char* frame) {
        hear(uddd, frame);
        settle();
        return world_take(&WORLD_S::published);
    };
    EXPECT_THAT(published(PLUG, STATISTICS),
                ElementsAre(AllOf(HasSubstr(R"("17":120)"), HasSubstr(R"("17":1700000000)")),
                            AllOf(HasSubstr(R"("17":70)"), HasSubstr(R"("17":1699913600)"))));
    EXPECT_THAT(published(PLUG, "1 e001 e1 03 80615465 0c000000 07000000"), ElementsAre());
    EXPECT_THAT(published(0x0200, "1 e001 e1 02 81700000 0c000000 07000000"),
                ElementsAre(AllOf(HasSubstr(R"("20":120)"), HasSubstr(R"("20":1})"))));
}

// The clock stands still, so a wait for the broker would never end.
TEST_F(Decoders, HearADoorWhileStatisticsWaitForTheBroker) {
    const std::string door = "a001000000000002";
    give_schema({{17, "value"}});
    give_schema({{1, "bool"}}, door);
    world().phones = 1;
    hear(PLUG, STATISTICS);
    ASSERT_TRUE(eventually([] { return !world_take(&WORLD_S::published).empty(); }));
    hear(STD | 1, "1 0500 00 0100", door);
    EXPECT_THAT(world_take(&WORLD_S::on_lan), testing::Contains(HasSubstr(R"("1":true)")));

    world_ack(OPRT_COM_ERROR);
    settle();
    EXPECT_EQ(reports(), "") << "the first failure ends them";
}

// The device reports the attribute that was written.
TEST_F(Decoders, GiveBackWhatTheEncodersWrote) {
    const struct {
        uint32_t uddd;
        OBJ_DP_S dp;
        const char* back;
    } cases[] = {
        {0x0700, dp_make(102, PROP_BOOL, 1), "102=b1"},
        {0x0701, dp_make(103, PROP_BOOL, 1), "103=b1"},
        {STD | 0x0864, dp_make(3, PROP_ENUM, 1), "3=e1"},
        {STD | 0x0864, dp_make(6, PROP_ENUM, 0), "6=e0"},
        {STD | 0x0328, dp_make(30, PROP_BOOL, 1), "30=b1"},
        {STD | 0x0101, dp_make(22, PROP_VALUE, -5), "22=-5"},
        {STD | 0x068F, dp_make(4, PROP_ENUM, 2), "4=e2"},
        {STD | 0x068F, dp_make(57, PROP_ENUM, 3), "57=e3"},
        {0x061C, dp_make(4, PROP_ENUM, 2), "4=e2"},
        {0x061F, dp_make(4, PROP_ENUM, 2), "4=e2"},
        {0x0620, dp_make(103, PROP_ENUM, 3), "103=e3"},
        {0x0622, dp_make(132, PROP_VALUE, 7), "132=7"},
        {0x0622, dp_make(105, PROP_VALUE, 2), "104=255 105=2"},
        {STD | 0x0F07, dp_make(5, PROP_ENUM, 2), "5=e2"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.uddd << ": " << c.back);
        world_.devices[DEVICE].uddd = c.uddd;
        const DP_OBJ_CMD_S command = {.cid = DEVICE, .dps = {c.dp}};
        EXPECT_EQ(rori_z3_dev_data_down(DEVICE, {.obj = &command}), 0);
        std::string back;
        for (TY_APS_FRAME_S& frame : std::exchange(world_.sent, {})) {
            if (frame.cmdType != Z3_CMD_GLOBAL || frame.cmdId != 0x02) continue;
            frame.cmdId = 0x0A;
            frame.srcEp = frame.dstEp;
            back += hear(c.uddd, frame);
        }
        EXPECT_EQ(back, c.back);
    }
}

}  // namespace
