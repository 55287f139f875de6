#include "components/rori_z3/commands/command_world.h"
#include "rori_z3/groups/scene_list.h"

namespace {

using ZllLight = Commands;

constexpr char LAMP_SCHEMA[] =
    R"([{"id":2,"mode":"rw","property":{"type":"enum","range":["white","colour","scene"]}}])";

const TEXTS READ_ON = {"0006:00 ep255 0000"};
const TEXTS READ_LIGHT = {"0008:00 ep255 0000", "0300:00 ep255 00000100", "0300:00 ep255 0700"};

TEXTS operator+(TEXTS a, const TEXTS& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

TEST_F(ZllLight, EachDpHasItsFramesAndItsReadBack) {
    const auto mode = [](int value) { return dp_make(2, PROP_ENUM, value); };
    const struct {
        const char* what;
        DPS dps;
        TEXTS out;
        int ret = 0;
    } cases[] = {
        {"on", {on(1)}, TEXTS{"0006:01 ep1"} + READ_ON},
        {"off and dim",
         {on(1, 0), number(3, 500)},
         TEXTS{"0006:00 ep1", "0008:00 ep1 800100"} + READ_ON + READ_LIGHT},
        {"too bright, too dark",
         {number(3, 1002), number(3, -1)},
         TEXTS{"0008:00 ep1 FF0100", "0008:00 ep1 000100"} + READ_LIGHT},
        {"temperatures",
         {number(4, 0), number(4, 499), number(4, 1000)},
         TEXTS{"0300:0A ep1 F4010100", "0300:0A ep1 FA000100", "0300:0A ep1 96000100"} +
             READ_LIGHT},
        {"colour",
         {dp_make_text(5, "00b403e801f4")},
         TEXTS{"0008:00 ep1 800100", "0300:06 ep1 7FFE0100"} + READ_LIGHT},
        {"beyond all colours",
         {dp_make_text(5, "ffffFFFFffff")},
         TEXTS{"0008:00 ep1 FF0100", "0300:06 ep1 FEFE0100"} + READ_LIGHT},
        {"a mode alone", {mode(1)}, TEXTS{R"({"2":"colour"})"} + READ_ON + READ_LIGHT},
        {"scene mode", {mode(2)}, {R"({"2":"scene"})", "0300:03 ep1 FE0200"}},
        {"scene", {dp_make_text(8, "0100b403e801f40000")}, {"0300:00 ep1 7F010300"}},
        {"too warm", {on(1), number(4, 1001)}, {"0006:01 ep1"}, -1},
        {"too cold", {number(4, -1)}, {}, -1},
        {"short colour", {dp_make_text(5, "00b4")}, {}, -1},
        {"no colour", {dp_make_text(5, "00b403e801g4")}, {}, -1},
        {"short scene", {dp_make_text(8, "0")}, {}, -1},
        {"no such DP", {on(6)}, {}, -1},
    };
    add(DEV, ZLL_LAMP, 0, LAMP_SCHEMA);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(command(c.dps), c.ret);
        EXPECT_EQ(out(), c.out);
    }
    EXPECT_EQ(raw_command(1, {1}), -1);
    world_.sends_fail = true;
    EXPECT_EQ(command({on(1)}), -1);
}

TEST_F(ZllLight, AGroupGetsOneFrameUnlessItsFamiliesDiffer) {
    add(DEV, ZLL_LAMP);
    world_.group_flags[20000] = {"LGT_LL"};
    EXPECT_EQ(command({number(3, 1000)}, DTT_SCT_MNC, "20000"), 0);
    world_.group_flags[20000].push_back("LGT_TYA");
    EXPECT_EQ(command({on(1)}, DTT_SCT_MNC, "20000"), 0);
    EXPECT_EQ(out(), (TEXTS{"0008:00 g20000 FF0100", "0006:01 g20000"}));
    EXPECT_EQ(command({number(3, 1000)}, DTT_SCT_MNC, "20000"), 0);
    EXPECT_THAT(out(), testing::ElementsAre(testing::StartsWith("0008:00 g20000"),
                                            "0008:00 g20009 FF0100"));
}

TEST_F(ZllLight, EachGangHasItsEndpointItsGroupAndItsPlaceInAScene) {
    add(DEV, 0x10500);
    EXPECT_EQ(command({on(2), on(3, 2)}, DTT_SCT_SCENE), 0);
    EXPECT_THAT(__get_sce_dev_ep(DEV).value().endpoints, testing::ElementsAre(12, 13));
    EXPECT_EQ(command({on(3, 0), on(4)}, DTT_SCT_MNC, "20000"), -1);
    EXPECT_EQ(command({on(3)}, DTT_SCT_MNC, "65534"), -1) << "and group 0 is not switched";
    EXPECT_EQ(out(),
              (TEXTS{"0006:01 ep12", "0006:02 ep13", "0006:00 ep255 0000", "0006:00 g20002"}));
}

}  // namespace
