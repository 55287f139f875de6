// Commands as a whole: several DPs, scenes, groups, bindings.
#include <filesystem>

#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/command/data_down.h"
#include "rori_z3/groups/remote_groups.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/z3_work.h"
#include "runtime/json_ptr.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tests/components/rori_z3/encoders/encoder_world.h"
#include "tests/eventually.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// A refused DP ends the command with -1, but what was sent before it stays sent: DP 1 has gone
// out, DP 20 is refused and DP 2 is not tried. A skipped DP, such as 43 with a number, leaves a
// line in the log and the next DP goes on with result 0.
TEST(Commands, EndAtARefusalButNotAtASkip) {
    expect_all({
        {0x200420, {flag(1, 1), num(20, 1), flag(2, 1)}, "1 0006 01", -1},
        {0x200420, {num(43, 1), flag(2, 1)}, "2 0006 01", 0, "value type 1!"},
        {0x200B06, {pick(14, 1), flag(1, 1)}, "1 0006 01", -1, "MsgSendApi error."},  // no endpoint
        {0xF07, {pick(101, 1), flag(4, 1)}, "1 0502 00 0500003200; 1 0502 write 03001001"},
    });
}

TEST(Commands, GoOnAfterAFailedSendAndTellOfIt) {
    // The first send of each command fails and is not recorded, so the frames listed are those
    // after it. DP 5 of 0xB00 makes a level frame and then a colour frame: the colour frame is
    // left, and the result is still -1.
    world.failing_sends = {0};
    expect_all({
        {0x200420, {flag(1, 1), flag(2, 1)}, "2 0006 01", -1, "smartplug on/off error"},
        {0x621, {flag(1, 1)}, "", -1, "tempctr switch error -1"},
        {0x505, {flag(1, 1)}, "1 0006 01", -1},
        {0xB00, {str(5, "000000000000")}, "2 0300 06 00000000", -1},
        {0xB10, {flag(1, 1)}, "", -1},  // and nothing is read back
        {0x1100, {flag(101, 1)}, "", -1},
        {0x200895, {flag(24, 1)}, "", -1},
    });
}

TEST(Commands, ToAGroupReachTheGroupOfEachGang) {
    // DP 2 goes to the given group plus one, 20001. DP 13, which is for both gangs, goes to 20000
    // itself.
    EXPECT_EQ(send(0x200201, {flag(2, 1), flag(13, 0)}, DTT_SCT_MNC, 20000),
              SENT_S{"@20001 0006 01; @20000 0006 00"});
    // A read follows each group frame of 0xB10, and it goes to endpoint 64 of the device, not to
    // the group.
    EXPECT_EQ(
        send(0xB10, {flag(1, 1), num(3, 1)}, DTT_SCT_MNC, 20000),
        SENT_S{"@20000 0006 01; 64 0006 read 0000; @20000 0008 00 010000; 64 0008 read 0000"});
}

TEST(Commands, OfASensorGoToItsGroupButItsSettingsDoNot) {
    // The sensor is in no group yet, so its command has nowhere to go and fails.
    EXPECT_EQ(send(0x15, {flag(7, 1)}), (SENT_S{"", -1}));
    world.groups = {5, 9};
    // With groups 5 and 9 on offer the frames go to 9. DP 5 carries 500 (0x01f4) low byte first,
    // as f401. DP 9 is a setting and is written to endpoint 1 of the device.
    EXPECT_EQ(send(0x15, {flag(7, 1), num(5, 500), flag(9, 1)}),
              SENT_S{"@9 0006 01; @9 0008 f0 f401; 1 e002 write 01e21001"});
    // The index follows the order of the DPs: frame 0 is the group command of DP 7, frame 2 the
    // setting of DP 9.
    EXPECT_FALSE(world.frames[0].noApsRetry);
    EXPECT_TRUE(world.frames[2].noApsRetry);
}

TEST(Scenes, BookTheEndpointsThatTheFramesWentTo) {
    // Zeros put the DPs into the schema without giving them a value.
    device_holds({num(1, 0), num(2, 0), num(13, 0)});
    // In a plain command DP 13 is one frame to endpoint 255, but here it is booked as endpoints 1
    // and 2. On the mixed panel DP 1 stands for endpoint 4 and DP 3 for 6, and the mode DP 101
    // adds none. Eight equal DPs book endpoint 2 once; a ninth DP makes the whole command fail.
    const struct {
        const char* what;
        uint32_t uddd;
        DPS dps;
        BYTES endpoints;
        int result = 0;
    } cases[] = {
        {"second dimmer", 0x200B80, {flag(7, 1), num(8, 500)}, {2}},
        {"all gangs", 0x200201, {flag(13, 1)}, {1, 2}},
        {"direct row", 0x200201, {pick(41, 1)}, {2}},
        {"mixed panel", 0x200862, {flag(1, 1), flag(3, 1), pick(101, 1)}, {4, 6}},
        {"no part of a scene", 0x200420, {flag(66, 1)}, {}},
        {"switch", 0xD00, {flag(1, 1)}, {}},
        {"sensor, whatever follows", 0x01, {num(17, 1)}, {1}, -1},
        {"thermostat of the service", 0x600, {flag(1, 1)}, {1}},
        {"Light Link, a mode alone", 0x10100, {pick(2, 1)}, {11}},
        {"refused", 0x200420, {flag(1, 1), num(20, 1)}, {}, -1},
        {"not sent", 0x201, {flag(3, 1), flag(1, 1)}, {}, -1},
        {"eight DPs", 0x201, DPS(8, flag(2, 1)), {2}},
        {"nine", 0x201, DPS(9, flag(2, 1)), {}, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Without this a row that books nothing would still find the endpoints of the row before.
        rori_z3_sce_dev_del(DEVICE);
        EXPECT_EQ(send(c.uddd, c.dps, DTT_SCT_SCENE).result, c.result);
        // A device without a booking reads as an empty list, so {} stands for both.
        EXPECT_EQ(__get_sce_dev_ep(DEVICE).value_or(Z3_SCENE_DEV_S{}).endpoints, c.endpoints);
    }
    EXPECT_TRUE(world.frames.empty());
    // A plain command leaves no booking behind.
    send(0x201, {flag(1, 1)});
    EXPECT_FALSE(__get_sce_dev_ep(DEVICE));
    // As part of a scene the DP sends no frame, which would open the door at once. It succeeds and
    // is only booked.
    EXPECT_EQ(send(0x902, {pick(101, 1)}, DTT_SCT_SCENE), SENT_S{}) << "a door opens";
    EXPECT_TRUE(__get_sce_dev_ep(DEVICE));
}

TEST(DimmerLimits, TakeTheMissingHalfFromWhatIsKnown) {
    // The attribute 0xfc00 is a 16-bit number, low byte first: the maximum, then the minimum.
    // Values of 0 to 1000 are scaled to 0 to 255, so 100 becomes 26 (1a) and 800 becomes 204 (cc).
    const std::string both = "0008 write 00fc21cc1a";
    // Nothing is known of the device yet. A minimum alone gets 255 as its maximum on 0x200B80,
    // while 0xB90 takes 0 and finds the range wrong. A maximum alone sends nothing. Equal limits
    // are a range error too, yet the result stays 0.
    expect_all({
        {0x200B80, {num(3, 100), num(5, 800)}, "1 " + both},
        {0x200B80, {num(11, 800), num(9, 100)}, "2 " + both},
        {0xB91, {num(106, 100), num(107, 800)}, "2 " + both},
        {0x200B80, {num(3, 800), num(5, 800)}, "", 0, "switch1 range error min: 204, max: 204"},
        {0x200B80, {num(3, 100)}, "1 0008 write 00fc21ff1a"},
        {0x200B80, {num(5, 800)}, ""},
        {0xB90, {num(3, 100)}, "", 0, "switch1 range error min: 26, max: 0"},
    });
    // From here on the missing half comes from these values: 500 is 128 (80), 600 is 153 (99) and
    // 200 is 51 (33).
    device_holds({num(3, 100), num(5, 800), num(9, 500), num(101, 600), num(106, 200)});
    // The new maximum 400 of the second gang becomes 102, below the held minimum of 128, so it is
    // not sent. On 0xB91 the held maximum of the first gang is DP 101 and the held minimum of the
    // second is DP 106.
    expect_all({
        {0x200B80, {num(3, 200)}, "1 0008 write 00fc21cc33"},
        {0x200B80,
         {num(5, 1000), num(11, 800)},
         "1 0008 write 00fc21ff1a; 2 0008 write 00fc21cc80"},
        {0x200B80, {num(11, 400)}, "", 0, "switch2 range error min: 128, max: 102"},
        {0xB91, {num(3, 100), num(107, 800)}, "1 0008 write 00fc21991a; 2 0008 write 00fc21cc33"},
    });
}

TEST(LightFamilies, EachGetTheirOwnFrame) {
    constexpr uint32_t LAMP = 0x200B06, ZLL_LAMP = 0x10180, REMOTE = 0x201200, EIGHT = 0x201202;
    // Brightness 500 in three forms: a is scaled to 0x80 with a transition time of 0, b is 500
    // itself as f401, and zll is scaled with a transition time of 1.
    const std::string a = " 0008 00 800000", b = " 0008 f0 f401", zll = " 0008 00 800100";
    // A joined flag such as LGT_TYA-LGT_TYB gives the group to the first name and the group plus
    // one to the second; LGT_LL adds a frame to the group plus nine. Group 9999 gets one frame
    // whatever the flags. From 65530, plus nine would be 65539, which 16 bits can't hold, so the
    // first frame goes out and the result is -2.
    const struct {
        uint32_t uddd;
        std::vector<std::string> flags;
        std::string frames;
        uint16_t group = 20000;
        int result = 0;
    } cases[] = {
        {LAMP, {}, "@20000" + b},
        {LAMP, {"LGT_TYA"}, "@20000" + b},
        {LAMP, {"LGT_TYA", "LGT_TYA-LGT_TYB"}, "@20000" + a + "; @20001" + b},
        {LAMP, {"LGT_TYB", "LGT_LL"}, "@20000" + b + "; @20009" + zll},
        {LAMP, {"LGT_TYA", "LGT_TYB"}, "@20000" + b},
        {LAMP, {"LGT_LL", "LGT_TYA", "LGT_TYA-LGT_TYB"}, "@9999" + a, 9999},
        {LAMP, {"LGT_TYB", "LGT_LL"}, "@65530" + b, 65530, -2},
        {ZLL_LAMP,
         {"LGT_LL", "LGT_TYB-LGT_TYA", "LGT_TYB"},
         "@20000" + b + "; @20001" + a + "; @20009" + zll},
        {ZLL_LAMP, {"LGT_LL", "other"}, "@20000" + zll + "; @20009" + zll},
        {REMOTE, {}, "@20000" + a},
        {REMOTE, {"LGT_TYB"}, "@20000" + b},
        {REMOTE, {"LGT_TYA", "LGT_LL"}, "@20000" + a + "; @20009" + zll},
        {EIGHT, {}, "@20000" + a},
        {EIGHT, {"LGT_TYB", "LGT_TYB-LGT_TYA"}, "@20000" + b + "; @20001" + a},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.flags));
        world.flags = c.flags;
        // REMOTE finds its group in this table and EIGHT in the saved one, so both are set. The
        // lamps get theirs with the command.
        world.groups = {c.group};
        remote_dimmable_scene_save_group(DEVICE, c.group);
        const bool is_remote = c.uddd == REMOTE || c.uddd == EIGHT;
        EXPECT_EQ(is_remote ? send(c.uddd, {num(8, 500)})
                            : send(c.uddd, {num(3, 500)}, DTT_SCT_MNC, c.group),
                  (SENT_S{c.frames, c.result}));
    }
    // The flags of the last row still hold and would split a brightness in two, but on/off is one
    // frame for the group.
    EXPECT_EQ(send(LAMP, {flag(1, 1)}, DTT_SCT_MNC, 20000), SENT_S{"@20000 0006 01"});
    EXPECT_EQ(send(LAMP, {num(3, 500)}), SENT_S{"1" + b});
    // The frame for the first family fails; the second family still gets its own, and the result
    // tells of the failure.
    world.failing_sends = {0};
    EXPECT_EQ(send(LAMP, {num(3, 500)}, DTT_SCT_MNC, 20000), (SENT_S{"@20001" + a, -1}));
}

TEST(LightLink, IsReadAfterACommandAndAgainWhenItsFadeIsOver) {
    // The fade must end when the test says so, not while the first reads are being compared.
    clock_stop();
    expect_all({
        {0x10480, {flag(1, 1)}, "1 0006 01; 255 0006 read 0000"},
        {0x10100,
         {num(3, 500)},
         "11 0008 00 800100; 255 0008 read 0000; 255 0300 read 00000100; 255 0300 read 0700"},
    });
    // The later reads are due 3000 ms after the command: none at 2999, three one millisecond
    // later, and none after another 2999, so they are not repeated.
    for (const size_t reads : {0, 3, 0}) {
        world.frames.clear();
        clock_pass(reads ? 1 : 2999);
        // Work that the clock has released must have run before the frames are counted.
        wait_behind(z3_work_post);
        EXPECT_EQ(world.frames.size(), reads);
    }
}

TEST(Buttons, AreBoundAsEachPanelWantsIt) {
    // Three 32-bit numbers, high byte first (3, group 0x1234, scene 5), then the name "abc" filled
    // up with zeros: 17 bytes in all.
    const BYTES binding = hex_bytes("00000003 00001234 00000005 616263 0000");
    // On 0x801 the leading 3 is the endpoint; on 0x815 the endpoint is fixed and the 3 follows the
    // name. The group turns to 3412, low byte first. For DP 102, 16 bytes are too short, but DP 39
    // needs just the 12 bytes of the numbers. A 3 or 5 grown to 0x103 or 0x105, or a group of
    // 0x11234, is refused, not cut to size.
    const struct {
        uint32_t uddd, uddd2;
        uint8_t dpid;
        BYTES data;
        SENT_S sent;
    } cases[] = {
        {0x801, 0, 102, binding, {"3 0005 00 341205000003616263"}},
        {0x815, 0, 103, binding, {"1 0005 00 3412050000036162630300"}},
        {0x831, 0, 105, binding, {"17 0005 00 3412050000036162630300"}},
        {0x831, UDDD2_STD_DP39, 102, binding, {"1 e000 e1 03341205"}},
        {0x200895, 0, 17, binding, {"3 e000 write 04d021341205d0210500"}},
        {0x200895, 0, 102, binding, {"", -4}},
        {0x801, 0, 99, binding, {"", -4}},
        {0x801, 0, 102, BYTES(16), {"", -2}},
        {0x801, 0, 102, hex_bytes("00000103 00001234 00000005 0000000000"), {"", -1}},
        {0x801, 0, 102, hex_bytes("00000003 00011234 00000005 0000000000"), {"", -1}},
        {0x801, 0, 102, hex_bytes("00000003 00001234 00000105 0000000000"), {"", -1}},
        {0x801, 0, 15, BYTES(40), {"1 e000 e1 " + std::string(80, '0')}},
        {0x801, 0, 15, BYTES(129), {"", -1}},
        {0x200201,
         UDDD2_STD_DP39,
         39,
         hex_bytes("00000003 00001234 00000005"),
         {"1 e000 e1 03341205"}},
        {0x200201, UDDD2_STD_DP39, 39, BYTES(11), {"", -2}},
        {0x200201, 0, 39, binding, {"", -4}},
        {0xD00, UDDD2_STD_DP39, 15, {7}, {"1 e000 e1 07"}},
        {0xD00, 0, 15, {7}, {"", -1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        world.uddd2 = c.uddd2;
        world.failing_sends = {};
        EXPECT_EQ(send_raw(c.uddd, c.dpid, c.data), c.sent);
        // The same row again with a failing radio: a row that was fine must now report the
        // failure, and a refused one stays refused.
        world.failing_sends = {0};
        EXPECT_NE(send_raw(c.uddd, c.dpid, c.data).result, 0);
    }

    world.failing_sends = {};
    std::set<std::string> random_ones;
    // The last byte differs from call to call on 0xA18. Twenty tries keep a chance repeat from
    // failing the test.
    for (int i = 0; i < 20; ++i) random_ones.insert(send_raw(0xA18, 102, binding).frames);
    EXPECT_GT(random_ones.size(), 1U);
    EXPECT_THAT(random_ones,
                testing::Each(testing::MatchesRegex("1 0005 00 34120500000361626303..")));
}

TEST(PlainLocks, AreToldToOpenOnlyTwice) {
    ASSERT_EQ(send(0x902, {flag(101, 1)}), (SENT_S{"1 0101 01"}));
    // This calls the dispatch directly, not through send, so the frames add up and the device
    // stays a 0x902.
    const auto repeat = [](bool open) {
        const DP_OBJ_CMD_S cmd = {DP_CMD_RELIABLE, DTT_SCT_UNC, DEVICE, "", {flag(101, open)}};
        EXPECT_EQ(rori_z3_dev_data_down(DEVICE, {.obj = &cmd}), 0);
    };
    // Closing twice does no harm, so the repetition goes on.
    repeat(false);
    EXPECT_THAT(world.no_longer_repeated, testing::IsEmpty());
    // The second wish to open is still sent, but DP 101 is then taken off the repeated ones.
    repeat(true);
    EXPECT_THAT(world.no_longer_repeated, testing::ElementsAre(101));
    // One frame from send and two from the repeats.
    EXPECT_EQ(world.frames.size(), 3U);
}

// Each frame that waits at the radio would open the door.
TEST(PlainLocks, ThatSleepFindOneWishToOpen) {
    constexpr uint32_t SLEEPER = 0x01000902;
    EXPECT_EQ(send(SLEEPER, {flag(101, 1)}), (SENT_S{"1 0101 01"}));
    EXPECT_EQ(world.frames.back().keepMs, 7500);
    // The first frame is kept for 7500 ms, so a second wish to open succeeds without adding a
    // frame.
    EXPECT_EQ(send(SLEEPER, {flag(101, 1)}), SENT_S{});
    // Closing is not held back by the waiting frame, and its own frame asks for no such time.
    EXPECT_EQ(send(SLEEPER, {flag(101, 0)}), (SENT_S{"1 0101 00"}));
    EXPECT_EQ(world.frames.back().keepMs, 0);
}

TEST(EncryptedLocks, GetTheirRawDpsByTheLockService) {
    const std::string pin = "PIN=4711";
    const BYTES secret(pin.begin(), pin.end());
    EXPECT_EQ(send_raw(0x901, 121, secret), SENT_S{});
    // Neither the digits nor their hex form may show up in the log.
    EXPECT_THAT(world.log, Not(testing::AnyOf(HasSubstr("4711"), HasSubstr("34373131"))));
    world.service_result = -9;
    // 128 bytes still reach the service, whose result is handed back as it is.
    EXPECT_EQ(send_raw(0x901, 71, BYTES(128)), (SENT_S{"", -9}));
    // One byte more, or a DP that is not raw, ends with -2 before the service is asked; the list
    // below therefore has two entries.
    EXPECT_EQ(send_raw(0x901, 71, BYTES(129)).result, -2);
    EXPECT_EQ(send(0x901, {flag(101, 1)}).result, -2);

    using testing::FieldsAre;
    EXPECT_THAT(world.lock_commands,
                testing::ElementsAre(FieldsAre(DEVICE, secret, 121, 0, 17U, 2, 0U, 1),
                                     FieldsAre(DEVICE, BYTES(128), 71, 0, 17U, 3, 1U, 0)));
}

TEST(Remotes, FindTheirGroupInTheFileAndThenInTheTable) {
    const TempDir dir;
    const JSON_PTR config(cJSON_CreateObject());
    cJSON_AddStringToObject(config.get(), "storage_path", dir.path().c_str());
    // The file of groups is looked for under this path, so it has to be set before the first
    // command.
    ASSERT_EQ(rori_set_config(config.get()), 0);
    const std::string file = dir / "grpIds.txt";
    const auto switch_on = [] { return send(0x1200, {flag(6, 1)}); };

    EXPECT_EQ(switch_on(), (SENT_S{"", -1}));
    world.groups = {4, 5};
    // The table gives its first entry, 4, unlike for the sensor above.
    EXPECT_EQ(switch_on(), SENT_S{"@4 0006 01"});
    // The file goes before the table, and the first entry for this device before a later one: 7,
    // not 8 or 4.
    put_file(file, "00124b0001020304_2,00124b0001020305_7,00124b0001020305_8,");
    EXPECT_EQ(switch_on(), SENT_S{"@7 0006 01"});
    // A number for DP 1 is skipped, but the wrong type for DP 6 ends the command before DP 7.
    expect_all({
        {0x1200, {num(1, 1), pick(7, 2)}, "@7 0300 f0 02", 0, "Dp id is invalid, dpid = 1."},
        {0x1200, {str(10, "00b403e801f4")}, "@7 0300 06 7ffe000080"},
        {0x1200, {pick(6, 1), pick(7, 2)}, "", -3586},
    });
    // A line break before the entry hides it, and 65543 must not wrap to group 7 (65536 + 7). Both
    // times the table is used, as if the file had no entry.
    for (const char* unfit :
         {"00124b0001020304_2,\n00124b0001020305_7,", "00124b0001020305_65543,"}) {
        put_file(file, unfit);
        EXPECT_EQ(switch_on(), SENT_S{"@4 0006 01"}) << unfit;
    }
    // A file that is missing or has no entry leads to the table; one that can't be read fails the
    // command, though the table still holds 4.
    std::filesystem::remove(file);
    std::filesystem::create_directory(file);  // can't be read
    EXPECT_EQ(switch_on(), (SENT_S{"", -1}));
}

TEST(Remotes, TakeSettingsAndEchoTheirScenes) {
    constexpr uint32_t EIGHT = 0x201202;
    const std::string indicator = "1 0006 write 01803001";
    // DP 14 needs exactly 96 hex digits. DPs 21 and 52 make no frame and are reported back
    // instead. On EIGHT a DP 6 without a group fails, yet DP 101 after it is still sent.
    expect_all({
        {0x1201, {pick(11, 1)}, "1 0006 write 04803001"},
        {0x1201, {str(14, std::string(96, 'a'))}, "1 e001 f7 " + std::string(96, 'a')},
        {0x1201, {str(14, std::string(94, 'a'))}, "", -3586},
        {0x1201, {str(14, std::string(96, 'x'))}, "", -3586},
        {EIGHT, {pick(21, 3), pick(52, 7), pick(101, 1)}, indicator},
        {EIGHT, {flag(6, 1), pick(101, 1)}, indicator, -1, "remote_dimmable_scene_get_gid error"},
    });
    // Reports add up over all commands above, and these two come from DPs 21 and 52.
    ASSERT_EQ(world.reported.size(), 2U);
    EXPECT_TRUE(world.reported[1].dpid == 52 && dp_number(world.reported[1]) == 7);

    // A saved group of 0 counts as none.
    remote_dimmable_scene_save_group(DEVICE, 0);
    EXPECT_EQ(send(EIGHT, {flag(6, 1)}), (SENT_S{"", -1}));
    remote_dimmable_scene_save_group(DEVICE, 17);
    // The wrong type for DP 6 is skipped here with result 0, whereas 0x1200 ends with -3586.
    expect_all({
        {EIGHT, {pick(101, 1), flag(6, 1)}, indicator + "; @17 0006 01"},
        {EIGHT,
         {pick(6, 1), str(30, "05464601016803e801f400000000")},
         "@17 0300 f1 0500c6c668d0e8f40000",
         0,
         "dp 6 type err"},
    });
}

}  // namespace
