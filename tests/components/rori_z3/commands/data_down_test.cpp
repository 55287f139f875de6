// From a command to its frames.
#include "components/rori_z3/commands/command_world.h"
#include "components/smart_frame/engine_world.h"
#include "rori_z3/groups/frames.h"
#include "runtime/uni_codec.h"

namespace {

using DataDown = Commands;

// A command whose record has so many bytes.
DPS of_size(size_t bytes) {
    return {dp_make_text(5, std::string(bytes - 4, 'a'))};
}

std::string record_of_size(size_t bytes) {
    return uni_hex_to_ascs(
        ByteWriter().be16(0x0503).be16(uint16_t(bytes - 4)).fill(bytes - 4, 'a').view());
}

TEST_F(DataDown, EachTypeGoesFromJsonToTheAirAndBack) {
    const struct {
        const char* dps;
        const char* records;
    } cases[] = {
        {R"({"1":true})", "0101000101"},      {R"({"4":-5})", "04020004FFFFFFFB"},
        {R"({"5":"ab"})", "050300026162"},    {R"({"6":"high"})", "0604000102"},
        {R"({"7":258})", "0705000400000102"}, {R"({"8":"qrs="})", "08000002AABB"},
    };
    add(DEV, MODULE);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.dps);
        world_command(DP_CMD_MQ, std::string(R"({"cid":")") + DEV + R"(","dps":)" + c.dps + '}');
        EXPECT_EQ(out(), TEXTS{std::string("EF00:00 ep1 ") + c.records});
        EXPECT_EQ(zb_eui64_text(world_.last_frame.eui64), DEV);
        device_says(DEV, 0xEF00, 2, c.records);
        EXPECT_THAT(out(), testing::ElementsAre(testing::StartsWith(c.dps)));
    }
}

TEST_F(DataDown, TheDescriptorChoosesTheRoad) {
    const DPS two = {on(1), number(2, -5)};
    const std::string records = "010100010102020004FFFFFFFB";
    const OBJ_DP_S standard = dp_make(101, PROP_ENUM, 2);
    const struct {
        const char* what;
        uint32_t uddd;
        DPS dps;
        const char* group;
        int ret;
        TEXTS out;
    } cases[] = {
        {"version 0", MODULE, two, nullptr, 0, {"EF00:00 ep1 " + records}},
        {"version 0, group", MODULE, two, "105", 0, {"EF00:00 g105 " + records}},
        {"group", RELIABLE_MODULE, two, "7", 0, {"EF00:00 g7 0000" + records}},
        {"next group", RELIABLE_MODULE, two, "65535", 0, {"EF00:00 g65535 0001" + records}},
        {"120", RELIABLE_MODULE, of_size(120), nullptr, 0, {"queue " + record_of_size(120)}},
        {"121",
         RELIABLE_MODULE,
         of_size(121),
         nullptr,
         0,
         {"EF00:00 ep1 1234" + record_of_size(121)}},
        {"1130",
         RELIABLE_MODULE,
         of_size(1130),
         nullptr,
         0,
         {"EF00:00 ep1 1234" + record_of_size(1130)}},
        {"1131", MODULE, of_size(1131), nullptr, -2, {}},
        {"a length that wraps", MODULE, of_size(65536 + 5), nullptr, -2, {}},
        {"lock", LOCK, of_size(120), nullptr, 0, {"queue " + record_of_size(120)}},
        {"lock, 121", LOCK, of_size(121), nullptr, -2, {}},
        {"lock, group", LOCK, two, "7", -4, {}},
        {"lock, not acknowledged", MODULE | UDDD_ENCRYPT, two, nullptr, -4, {}},
        {"no DP", MODULE, {}, nullptr, -1, {}},
        {"no type", MODULE, {on(1), dp_make(2, DP_PROP_TP_E(7), 0)}, nullptr, -1, {}},
        {"private panel", 0x800 | UDDD_TY_PRO, two, nullptr, 0, {"panel 1,2"}},
        {"split",
         STD_RELIABLE,
         {on(1), standard, on(2)},
         nullptr,
         0,
         {"EF00:04 ep1 00006504000102", "encoder 1,2"}},
        {"split, group",
         STD_RELIABLE,
         {standard, on(80)},
         "7",
         0,
         {"EF00:04 g7 00016504000102", "encoder 80 g7"}},
        {"standard and encrypted, group", STD_RELIABLE | UDDD_ENCRYPT, {standard}, "7", -4, {}},
        {"plain", 0x200, {standard}, nullptr, 0, {"encoder 101"}},
        {"category 14", 0xE00, two, nullptr, -4, {}},
        {"category 20", 0x1400, two, nullptr, -4, {}},
        {"Light Link category 6", 0x10600, two, nullptr, -4, {}},
        {"Green Power", 0x30200, two, nullptr, -4, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        add(DEV, c.uddd);
        EXPECT_EQ(c.group ? command(c.dps, DTT_SCT_MNC, c.group) : command(c.dps), c.ret);
        EXPECT_EQ(out(), c.out);
    }
}

TEST_F(DataDown, AChildGetsItsRecordsThroughItsBridge) {
    add(CHILD, BRIDGE_CHILD);
    EXPECT_EQ(command(of_size(117), DTT_SCT_UNC, "", CHILD), 0);
    EXPECT_EQ(command(of_size(118), DTT_SCT_UNC, "", CHILD), -2);
    EXPECT_EQ(out(), TEXTS{"child " + record_of_size(117)});
}

TEST_F(DataDown, AScriptComesFirstButForABadGroup) {
    EXPECT_EQ(command({on(1)}), -1) << "no such device";
    world_.has_script = true;
    for (const char* group : {"", "x", "7x", "-1", "+7", " 7", "65536"})
        EXPECT_EQ(command({on(1)}, DTT_SCT_MNC, group), -2) << group;
    EXPECT_EQ(command({on(1)}), 0);
    EXPECT_EQ(out(), TEXTS{"script"});
}

TEST_F(DataDown, TheSplitSendsAllItCanAndTellsTheFirstFailure) {
    add(DEV, STD_RELIABLE);
    world_.encoder_result = -4;
    EXPECT_EQ(command({on(1), on(101)}), -4);
    EXPECT_EQ(out(), (TEXTS{"EF00:04 ep1 00006501000101", "encoder 1"}));
    EXPECT_EQ(raw_command(199, {0xAA}), 0);
    EXPECT_EQ(raw_command(200, {0xAA}), -4);
    EXPECT_EQ(out(), (TEXTS{"EF00:04 ep1 0001C7000001AA", "encoder 200"}));
    world_.sends_fail = true;
    EXPECT_EQ(command({on(1), on(101)}), -1);
    EXPECT_EQ(out(), TEXTS{"encoder 1"});
}

TEST_F(DataDown, TheRadioRepeatsOnlyWhatTheEngineDoesNot) {
    add(DEV, ZLL_LAMP, UDDD2_FAST_JOINED);
    ASSERT_EQ(command({on(1)}), 0);
    EXPECT_TRUE(world_.last_frame.noApsRetry && world_.last_frame.anyEndpoint);
    ASSERT_EQ(command({on(1)}, DTT_SCT_MNC, "7"), 0);
    EXPECT_FALSE(world_.last_frame.noApsRetry);
}

TEST_F(DataDown, NoDpOfABlockTransferIsRepeated) {
    const auto two_of = [](size_t bytes) { return DPS{on(1), of_size(bytes - 5)[0]}; };
    add(DEV, MODULE, UDDD2_BIG_DATA);
    ASSERT_EQ(command(two_of(66)), 0);
    EXPECT_THAT(out(), testing::ElementsAre(testing::StartsWith("EF00:00")));
    ASSERT_EQ(command(two_of(67)), 0);
    EXPECT_EQ(out(), (TEXTS{"once 1", "once 5", "blocks"}));

    add(DEV, RELIABLE_MODULE, UDDD2_BIG_DATA);  // with its sequence number
    ASSERT_EQ(command(two_of(65), DTT_SCT_MNC, "7"), 0);
    EXPECT_EQ(out(), (TEXTS{"once 1", "once 5", "blocks"}));
}

TEST_F(DataDown, AButtonIsBoundByRawDp15) {
    const auto send = [](uint32_t uddd2, uint8_t dpid, size_t bytes) {
        const DP_RAW_CMD_S raw = {.dpid = dpid, .data = std::vector<uint8_t>(bytes, 0xAB)};
        return rori_z3_std_dp15_data_down(uddd2, {.raw = &raw}, frame_of(DEV));
    };
    add(DEV, 0xD00, UDDD2_STD_DP39, R"([{"id":15,"mode":"rw","type":"raw"}])");
    EXPECT_EQ(send(0, 15, 2), -4);
    EXPECT_EQ(send(UDDD2_STD_DP39, 16, 2), -4);
    EXPECT_EQ(send(UDDD2_STD_DP39, 15, 129), -1);
    EXPECT_EQ(send(UDDD2_STD_DP39, 15, 2), 0);
    EXPECT_EQ(out(), TEXTS{"E000:E1 ep1 ABAB"});

    EXPECT_EQ(rori_z3_button_bind_report(frame_of(DEV, 0xE000, 0x0A, "0100 20 01"), DEV), 0);
    EXPECT_EQ(rori_z3_button_bind_report(frame_of(DEV, 0xE000, 0x0A, "0100 20 00"), DEV), 0);
    EXPECT_EQ(rori_z3_button_bind_report(frame_of(DEV, 0xE000, 0x0A, "0200 20 01"), DEV), -4);
    EXPECT_EQ(rori_z3_button_bind_report(frame_of(DEV, 0x0006, 0x0A, "0100 20 01"), DEV), -4);
    EXPECT_EQ(out(), (TEXTS{R"({"15":"AA=="})", R"({"15":"AQ=="})"}));
}

}  // namespace
