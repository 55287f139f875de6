/*
 * Drives group and scene commands through the GroupScene fixture and checks what they cause. A
 * request goes in by deliver under its protocol number, by deliver_dp as a DP command, or through
 * the sf_send calls, and the functions set in world decide what the devices answer. Device
 * messages, saves and answers become notes in the order they happen. take_notes removes just the
 * notes of the kind it is given, so the others stay until they are taken too. The stored outcome
 * is read back as text, group/scene:members, where scene 0 is the group itself.
 */
#include "group_scene/group_scene_cmd.h"

#include "components/group_scene/group_world.h"
#include "group_scene/group_scene_sto.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_sync.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;

namespace {

// The digits behind its letter; "z9" is told as -7.
int result_by_name(std::string_view id) {
    // Both z0 and z00 give 0, so a test can have two distinct members that succeed. An id needs a
    // number after its first letter, since std::stoi throws otherwise.
    return id == "z9" ? -7 : std::stoi(std::string(id.substr(1)));
}

JSON_PTR json(const char* text) {
    return JSON_PTR(cJSON_Parse(text));
}

}  // namespace

TEST_F(GroupScene, AGroupIsSavedOnceAndThenAnswered) {
    world.group_result = [](std::string_view id) {
        // Five devices are asked, one second each, yet a single save follows the last of them,
        // just before the answer.
        clock_pass(1000);  // the device takes its time
        return result_by_name(id);
    };
    ASSERT_EQ(zigbee_dev_grp_add_reg_cb([](auto group, auto id) {
                  note("added " + std::string(id));
                  // Adding the same member from inside the callback must neither fail nor make it
                  // appear twice in the list.
                  EXPECT_EQ(rori_iot_group_dev_add(std::stoi(std::string(group)), id), 0);
              }),
              0);
    // The rets line up with the cids: 0 and 3 pass through as the device gave them, while 6, -7
    // and the null id, for which no device is asked, become 5. Only the two members with 0 are
    // stored.
    ASSERT_EQ(deliver(202, R"({"action":0,"cids":["z0","z3",null,"z6","z9","z00"],"gid":"12"})"),
              0);
    EXPECT_THAT(take_notes(""),
                ElementsAre("group 0 z0 12", "added z0", "group 0 z3 12", "group 0 z6 12",
                            "group 0 z9 12", "group 0 z00 12", "added z00", "saved",
                            R"(mq 203 {"action":0,"cids":["z0","z3",null,"z6","z9","z00"],)"
                            R"("rets":[0,3,5,5,5,0],"gid":"12"})"));
    EXPECT_THAT(rori_iot_group_get_dev_list(12), ElementsAre("z0", "z00"));

    // Action 7 is carried out and answered as action 1, the removal, so z0 leaves the table and
    // z00 stays.
    ASSERT_EQ(deliver(202, R"({"action":7,"cids":["z0"],"gid":"12"})"), 0);
    EXPECT_THAT(take_notes("mq"),
                ElementsAre(R"(mq 203 {"action":1,"cids":["z0"],"rets":[0],"gid":"12"})"));
    EXPECT_EQ(table(), "12/0:z00");
}

// Two rows do get an answer, with 5 for the member: their gid or sid holds a quote or a backslash,
// which has to be escaped again on the way out. The gid 65537 would wrap to 1 in 16 bits and so
// must be refused.
TEST_F(GroupScene, ABadRequestReachesNoDevice) {
    const struct {
        uint32_t protocol;
        const char* data;
        TEXTS happens = {};
    } cases[] = {
        {202, R"([])"},
        {202, R"({"cids":["z1"],"gid":"1"})"},
        {202, R"({"action":"0","cids":["z1"],"gid":"1"})"},
        {202, R"({"action":0,"cids":"z1","gid":"1"})"},
        {202, R"({"action":0,"cids":["z1"],"gid":1})"},
        {202, R"({"action":0,"cids":[],"gid":"1"})"},
        {202, R"({"action":0,"cids":["z1"],"gid":"000001"})"},
        {202,
         R"({"action":0,"cids":["z1"],"gid":"1\""})",
         {R"(mq 203 {"action":0,"cids":["z1"],"rets":[5],"gid":"1\""})"}},
        {204, R"({"action":0,"cids":["z1"],"gid":"1"})"},
        {204, R"({"action":0,"cids":[],"gid":"1","sid":"1"})"},
        {204,
         R"({"action":0,"cids":["z1"],"gid":"1","sid":"\\"})",
         {R"(mq 205 {"action":0,"cids":[],"rets":[5],"sid":"\\","gid":"1"})"}},
        {206, R"({"gid":"1","sid":1})"},
        {206, R"({"gid":"65537","sid":"1"})"},
    };
    for (const auto& c : cases) {
        // A bad request by 202 or 204 still returns 0 to the caller; a bad one by 206 returns -1.
        EXPECT_EQ(deliver(c.protocol, c.data), c.protocol == 206 ? -1 : 0) << c.data;
        EXPECT_EQ(take_notes(""), c.happens) << c.data;
    }
}

TEST_F(GroupScene, EachMemberKeepsItsOwnDpsOfAScene) {
    world.scene_result = result_by_name;
    deliver_dp(DTT_SCT_SCENE, 1, R"({"cid":"z0"})");
    // devId goes before cid: this DP is kept for z00, not for z0.
    deliver_dp(DTT_SCT_SCENE, 2, R"({"devId":"z00","cid":"z0"})");
    deliver_dp(DTT_SCT_SCENE, 1, R"({"cid":"z00"})");
    // A DP of the next scene comes when the first member is stored.
    world.group_result = [](std::string_view id) {
        // z00 still waits to be stored at this point and must get its DPs 2 and 1 all the same, so
        // the newcomer for z7 may not wipe what was collected.
        if (id == "z00") deliver_dp(DTT_SCT_SCENE, 1, R"({"cid":"z7"})");
        return 0;
    };
    // The answer keeps four rets but names only the two stored members. z1 refuses with 1; z000
    // accepts, but no DP was ever collected for it, which gives 4.
    ASSERT_EQ(deliver(204, R"({"action":0,"cids":["z0","z1","z00","z000"],"gid":"7","sid":"3"})"),
              0);
    EXPECT_THAT(take_notes("mq"), ElementsAre(R"(mq 205 {"action":0,"cids":["z0","z00"],)"
                                              R"("rets":[0,1,0,4],"sid":"3","gid":"7"})"));
    EXPECT_THAT(group_scene_sto_members(7, 3),
                ElementsAre(Field(&GRP_SCE_MEMBER_S::dpids, ElementsAre(1)),
                            Field(&GRP_SCE_MEMBER_S::dpids, ElementsAre(2, 1))));

    take_notes("");
    world.scene_result = nullptr;
    EXPECT_EQ(deliver(206, R"({"gid":"7","sid":"3"})"), 0);
    // Scene 3 has two members and still goes out as one message, under the first of them. Scene 4
    // has no stored member, so its message carries sixteen Fs in place of an id.
    EXPECT_EQ(group_scene_exec_local_scene("7", "4"), 0);
    EXPECT_THAT(take_notes(""), ElementsAre("scene 2 z0 7 3", "scene 2 FFFFFFFFFFFFFFFF 7 4"));
}

// A lamp that has missed "on" must not go on by itself after "all off".
TEST_F(GroupScene, ANewerWishEndsWhatTheEngineStillRepeatsToTheMembers) {
    // Marks every DP of the three devices as repeated, makes the wish and lists those still
    // marked. An entry is the id followed by the DP, so "z12" is DP 2 of z1.
    const auto repeated = [](const std::function<void()>& wish) {
        TEXTS dps;
        for (const char* id : {"z1", "z2", "z3"})
            for (DP_CNTL_S& dp : get_dev_cntl(id)->dps) {
                dp.pv_stat = PV_LOCAL;
                dp.state = LAST_CMD_E::repeated;
            }
        wish();
        sf_subdev_cmd_flush();
        for (const char* id : {"z1", "z2", "z3"})
            for (const DP_CNTL_S& dp : get_dev_cntl(id)->dps)
                if (dp.state == LAST_CMD_E::repeated)
                    dps.push_back(id + std::to_string(dp.dp_desc.id));
        return uni_join(dps, ' ');
    };
    fill_table("5/0:z1,z2 5/1:z2");
    // The command names z1 but speaks to group 5, so DP 1 drops out for z1 and z2 alike. Their
    // other DPs and all of z3, which is no member, go on.
    EXPECT_EQ(repeated([] { deliver_dp(DTT_SCT_MNC, 1, R"({"cid":"z1","mbid":"5"})"); }),
              "z12 z13 z22 z23 z31 z32 z33");
    // A scene ends the repeats for every DP of its member z2; z1 is in the group but not in scene
    // 1 and keeps its own.
    EXPECT_EQ(repeated([] { group_scene_exec_local_scene("5", "1"); }), "z11 z12 z13 z31 z32 z33");
}

// Nobody answers for a group's command, so only a heater that is told "off" may have missed it.
TEST_F(GroupScene, AnApplianceMayMissTheOffOfItsGroupAndALampIsTold) {
    using enum LAST_CMD_E;
    const auto yes = [](auto) { return true; };
    // z2 plays the heater and z1 the lamp.
    const auto kind = [](auto id) { return id == "z2" ? APPLIANCE_E::plug : APPLIANCE_E::none; };
    ASSERT_EQ(sf_reg_subdev_ops({[](auto&) {}, yes, yes, yes, kind}), 0);
    fill_table("5/0:z1,z2");
    for (const bool on : {true, false}) {
        const std::string dps = on ? R"({"1":true})" : R"({"1":false})";
        deliver_dp(DTT_SCT_MNC, 1, R"({"cid":"z2","mbid":"5","dps":)" + dps + '}');
        // The value must be the wished one in either state, so a member marked missed still knows
        // what it should have got.
        const auto is_told = [&](const char* id, LAST_CMD_E state) {
            const DP_CNTL_S& dp = *get_dev_cntl(id)->find(1);
            return dp.state == state && dp.set_prop.prop_bool.value == on;
        };
        // With "on" both members count as told. With "off" the plug turns to missed and the lamp
        // stays told.
        EXPECT_TRUE(is_told("z1", told) && is_told("z2", on ? told : missed));
        EXPECT_EQ(get_dev_cntl("z3")->find(1)->state, none);
    }
}

TEST_F(GroupScene, TheInstallerGetsItsAnswersByTheLanOrItsCallbacks) {
    const auto ask = [] {
        // The empty object makes each operation fail, so every round has two successes and two
        // failures.
        for (const char* request : {R"({"action":1,"cids":["z1"],"gid":"7","sid":"1"})", "{}"}) {
            EXPECT_EQ(sf_send_grp_oper_cmd(GRP_SCE_FROM_LAN, json(request)), 0);
            EXPECT_EQ(sf_send_scene_oper_cmd(GRP_SCE_FROM_LAN, json(request)), 0);
        }
        settle();
        // Drops the messages to the devices first, so that only the answers are left to compare.
        take_notes("group");
        return take_notes("");
    };
    const std::string group = R"({"action":1,"cids":["z1"],"rets":[0],"gid":"7"})";
    const std::string scene = R"({"action":1,"cids":["z1"],"rets":[0],"sid":"1","gid":"7"})";
    // Without callbacks a failed group operation stays silent, while a failed scene operation is
    // reported with status 1.
    EXPECT_THAT(
        ask(), ElementsAre("lan 208 0 " + group, "mq 205 " + scene, "lan 208 1 scene oper failed"));

    const auto tell = [](std::string kind) {
        // Captures kind by copy, because the returned function outlives this call.
        return [kind](int result, auto, std::string_view text) {
            note(kind + std::to_string(result) + std::string(text));
        };
    };
    // One callback without the other is refused; with both in place, no answer goes by lan or mq
    // any more.
    EXPECT_EQ(group_scene_reg_engr_cb({tell("S"), nullptr}), -2);
    ASSERT_EQ(group_scene_reg_engr_cb({tell("S"), tell("G")}), 0);
    EXPECT_THAT(ask(), ElementsAre("G0" + group, "S0" + scene, "G-1", "S-1"));
}

TEST_F(GroupScene, OnlyASoundGroupCommandReachesTheDpSync) {
    ASSERT_EQ(group_scene_reg_dp_sync_cb([](auto group, auto, auto id, uint8_t dpid, auto) {
                  note("sync " + std::string(group) + std::string(id) + '.' + std::to_string(dpid));
                  return 0;
              }),
              0);
    // Each of these lacks a usable cid or mbid. An mbid must be a number to its last character, so
    // "7x" does not pass as 7.
    for (const char* bad : {R"({"cid":"gw1","mbid":"7"})", R"({"cid":"","mbid":"7"})",
                            R"({"cid":"z1"})", R"({"cid":"z1","mbid":"7x"})", R"({"mbid":"7"})"})
        deliver_dp(DTT_SCT_MNC, 1, bad);
    EXPECT_THAT(take_notes("sync"), IsEmpty());
    // Group 7 has no entry in the table, and the sync is called even so.
    deliver_dp(DTT_SCT_MNC, 2, R"({"cid":"z1","mbid":"7"})");
    EXPECT_THAT(take_notes("sync"), ElementsAre("sync 7z1.2"));
}
