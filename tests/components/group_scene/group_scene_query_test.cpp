/*
 * Checks when members of a group or scene are asked for their DPs after a command. Most tests step
 * a MemberQueries plan by hand on a made-up clock: add puts in a group, scene, DP and due time,
 * and step returns at most one query and how long to wait for the next. A device's answer is
 * played by setting the update time of its DP. The last test leaves the asking to the real thread
 * and moves the test clock instead.
 */
#include "group_scene/group_scene_query.h"

#include "components/group_scene/group_world.h"
#include "eventually.h"
#include "runtime/plat_clock.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_model.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// A full second before time 0, which is as long as other traffic can hold a query back.
constexpr int64_t LONG_AGO_MS = -1000;

void reports(const std::string& id, uint8_t dpid, int64_t at_ms) {
    get_dev_cntl(id)->find(dpid)->update_ms = at_ms;
}

class Queries : public GroupScene {
protected:
    // Sleeps as long as the plan says, up to that time: "15000 z1 12" asks for DPs 1 and 2.
    TEXTS until(int64_t end_ms) {
        TEXTS asked;
        for (;;) {
            const GRP_SCE_STEP_S step = plan.step(now_ms, is_crowded ? now_ms : LONG_AGO_MS);
            if (step.query) {
                asked.push_back(std::to_string(now_ms) + ' ' + step.query->cid + ' ');
                for (const uint8_t dpid : step.query->dpid) asked.back() += char('0' + dpid);
            }
            // Without a wait the plan is empty. A step due exactly at end_ms is still taken, a
            // later one is left for the next call.
            if (!step.wait_ms || now_ms + *step.wait_ms > end_ms) break;
            now_ms += *step.wait_ms;
        }
        now_ms = end_ms;
        return asked;
    }

    MemberQueries plan;
    int64_t now_ms = 0;
    bool is_crowded = false;
};

}  // namespace

TEST_F(Queries, ASilentMemberIsAskedThreeTimesAndOneThatAnswersOnce) {
    fill_table("5/0:z1,m2,z3");
    plan.add({5, 0, 1, 15000});
    EXPECT_THAT(until(3000), IsEmpty());
    // The same DP again replaces the earlier entry, so nothing is asked at 15000.
    plan.add({5, 0, 1, 18000});
    reports("z3", 1, 3100);  // too early to count
    // Members are asked from the last to the first. The pause is one second after z3 but two after
    // m2.
    EXPECT_THAT(until(22000), ElementsAre("18000 z3 1", "19000 m2 1", "21000 z1 1"));

    reports("z3", 1, 18100);
    reports("m2", 1, 19100);
    // Only z1 is still silent; it is asked again ten seconds after each try, 21000, 31000 and
    // 41000, and then given up.
    EXPECT_THAT(until(100000), ElementsAre("31000 z1 1", "41000 z1 1"));
    EXPECT_FALSE(plan.step(now_ms, 0).wait_ms) << "nothing is left";
}

TEST_F(Queries, AskOnlyForWritableDpsThatHaveNotComeMeanwhile) {
    for (const char* id : {"z1", "z2", "z3", "gone"}) {
        for (const uint8_t dpid : {1, 2, 3, 4})
            ASSERT_EQ(group_scene_query_list_reset(id, dpid), 0);
        ASSERT_EQ(scene_add_store("7", "1", id), 0);
    }
    reports("z2", 2, 1000);
    reports("z3", 1, 1000);
    // A report at the due time or later counts, so z3 needs no query and z2 only one for DP 1.
    reports("z3", 2, 1001);
    plan.add({9, 0, 1, 500});  // no such group
    // DP 0 stands for the DPs that the scene keeps for each member. The unknown device "gone"
    // takes up no turn.
    plan.add({7, 1, 0, 1000});
    EXPECT_THAT(until(5000), ElementsAre("1000 z2 1", "2000 z1 12"));
}

TEST_F(Queries, GiveWayToOtherTrafficForASecond) {
    fill_table("0/0:z1");  // stands for every group that has no entry
    is_crowded = true;
    plan.add({5, 0, 2, 1000});
    // Traffic never stops here, yet the query due at 1000 goes out at 2000.
    EXPECT_THAT(until(5000), ElementsAre("2000 z1 2"));
}

TEST_F(Queries, TheThreadAsksWhenItIsDueAndForgetsAtAClear) {
    fill_table("5/0:w1 26/0:m1");
    clock_pass(1000);
    ASSERT_EQ(rori_iot_group_scene_cmd_exec("5", 0, 1), 0);
    EXPECT_TRUE(eventually([] { return !take_notes("ask w1 1").empty(); })) << "type 0: at once";

    deliver_dp(DTT_SCT_MNC, 1, R"({"cid":"m1","mbid":"1a"})");
    // The mbid is hexadecimal, 1a being group 26. Refilling the table must drop the query planned
    // for DP 1, which would otherwise come before that for DP 2.
    fill_table("26/0:m1");
    clock_pass(1000);
    const int64_t begin_ms = plat_now_ms();
    deliver_dp(DTT_SCT_MNC, 2, R"({"cid":"m1","mbid":"1a"})");
    TEXTS asked;
    ASSERT_TRUE(clock_pass_until([&] { return !(asked = take_notes("ask")).empty(); }, 500));
    EXPECT_EQ(asked.front(), "ask m1 2");
    EXPECT_GE(plat_now_ms(), begin_ms + 15000);
}
