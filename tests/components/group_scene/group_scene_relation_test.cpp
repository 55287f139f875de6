/*
 * Checks how the table of groups follows the lists that the cloud keeps. A start function plans a
 * fetch, the fetch goes out after a delay, and a sound answer is compared with the table, while an
 * unusable one leads to three tries in all. Zigbee lists only take members away and the devices
 * are told; mesh lists also add members and no device is told. The later tests let operations and
 * a hold get in the way of a fetch, which must then wait or have its answer dropped.
 */
#include "group_scene/group_scene_relation.h"

#include <future>

#include "components/group_scene/group_world.h"
#include "eventually.h"
#include "group_scene/group_scene_cmd.h"
#include "test_clock.h"
#include "test_cloud.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

constexpr char API[] = "rori.device.local.group.relation.get";

// Goes second by second and lets the work finish in between, so that a retry planned in one second
// can fall due in a later one.
void pass_s(int seconds) {
    for (; seconds > 0; --seconds) {
        clock_pass(1000);
        settle();
    }
}

}  // namespace

// A zigbee group that is left out or has an odd list keeps its members, whereas an empty mesh
// answer removes all mesh members, those of scenes included. Members of the other kind stay
// untouched. The group 65543 is 65536 + 7 and must not be taken for group 7.
TEST_F(GroupScene, FollowsTheCloudsLists) {
    const auto zigbee = group_scene_relation_query_start, mesh = group_scene_query_delay_start;
    const struct {
        const char* what;
        int (*start)();
        const char *before, *answer, *after;
        TEXTS told = {};
        size_t fetches = 1;
    } cases[] = {
        {"stale",
         zigbee,
         "5/0:z1,z2 5/1:z2",
         R"({"2":{"5":["z1","z3"],"6":["z1"]}})",
         "5/0:z1",
         {"group 1 z2 5"}},
        {"foreign and unknown",
         zigbee,
         "5/0:m1,x1,x2,u1,z1",
         R"({"2":{"5":["x2"]}})",
         "5/0:m1,x2",
         {"group 1 z1 5"}},
        {"omitted or empty", zigbee, "5/0:z1 6/0:z1", R"({"2":{"5":[]}})", "5/0:z1 6/0:z1"},
        {"no relation", zigbee, "5/0:z1", "{}", "5/0:z1"},
        {"odd groups",
         zigbee,
         "5/0:z1 6/0:z1 7/0:z1 8/0:z1",
         R"({"2":{"5":"z2","6":["z2",1],"65543":["z2"],"8":["z2"]}})",
         "5/0:z1 6/0:z1 7/0:z1",
         {"group 1 z1 8"}},
        {"relation no object", zigbee, "5/0:z1", R"({"2":[["z2"]]})", "5/0:z1", {}, 3},
        {"new", mesh, "", R"({"3":{"12":["m1","x1","u1","m2"]}})", "12/0:m1,m2"},
        {"changed", mesh, "12/0:m1,m3,z1 12/1:m1", R"({"3":{"12":["m1","m2"]}})",
         "12/0:m1,z1,m2 12/1:m1"},
        {"none left", mesh, "12/0:m1,z1 13/2:m2", "{}", "12/0:z1"},
        {"answer no object", mesh, "12/0:m1", "true", "12/0:m1", {}, 3},
        {"no answer", mesh, "12/0:m1", "", "12/0:m1", {}, 3},
        {"null", mesh, "12/0:m1", R"({"3":null})", "12/0:m1", {}, 3},
    };
    // Even a device that cannot take the message leaves the table, after being told once.
    world.group_result = [](std::string_view) { return 2; };  // asleep
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        fill_table(c.before);
        cloud_answer(API, {c.answer});
        ASSERT_EQ(c.start(), 0);
        // Long enough for the delay and for all three tries.
        pass_s(20);
        EXPECT_EQ(table(), c.after);
        EXPECT_EQ(take_notes("group"), c.told);
        // As many equal requests as fetches; the type is 8 for mesh and 0 for zigbee.
        EXPECT_EQ(take_requests(API), TEXTS(c.fetches, c.start == mesh ? R"({"typeAttribute":8})"
                                                                       : R"({"typeAttribute":0})"));
    }
}

TEST_F(GroupScene, ASecondRequestForTheMeshListsStartsTheWaitAnew) {
    // The code -1 makes every try fail although the text itself is sound.
    cloud_answer(API, {"{}", -1});
    ASSERT_EQ(group_scene_query_delay_start(), 0);
    pass_s(9);
    ASSERT_EQ(deliver(202, R"({"action":2})"), 0);
    // Eighteen seconds after the first request but only nine after the second, so nothing may have
    // been fetched yet.
    pass_s(9);
    EXPECT_THAT(take_requests(API), IsEmpty());
    pass_s(20);
    EXPECT_THAT(take_requests(API), SizeIs(3)) << "one fetch, tried three times";
    EXPECT_THAT(take_notes(), IsEmpty());
}

TEST_F(GroupScene, AnOperationWaitsForNoListAndOutlastsIt) {
    fill_table("5/0:z1,z3");
    std::promise<void> is_asked, is_told;
    test_cloud().answers[API] = [&, first = true](const cJSON*) mutable -> ANSWER_S {
        // Only the first fetch is held open. A second set_value on the same promise would throw.
        if (!std::exchange(first, false)) return {R"({"2":{"5":["z1","z2"]}})"};
        is_asked.set_value();
        is_told.get_future().wait();
        return {R"({"2":{"5":["z1"]}})"};
    };
    ASSERT_EQ(group_scene_relation_query_start(), 0);
    clock_pass(15'000);
    is_asked.get_future().wait();
    JSON_PTR request(cJSON_Parse(R"({"action":0,"cids":["z2"],"gid":"5"})"));
    ASSERT_EQ(sf_send_grp_oper_cmd(GRP_SCE_FROM_CLOUD, std::move(request)), 0);
    // The operation must be answered while the fetch still hangs, as is_told is set only
    // afterwards.
    EXPECT_TRUE(eventually([] { return !take_notes("mq").empty(); }));
    is_told.set_value();
    settle();
    // The late answer lists z1 alone and would have removed z2 and z3. It is dropped as a whole,
    // and a new fetch within two seconds brings the list that removes z3.
    EXPECT_EQ(table(), "5/0:z1,z3,z2") << "from before the operation";
    pass_s(2);
    EXPECT_EQ(table(), "5/0:z1,z2");
}

TEST_F(GroupScene, NoFetchOvertakesAnAnswer) {
    cloud_answer(API, {"{}"});
    ASSERT_EQ(group_scene_relation_query_start(), 0);
    // An operation every second keeps pushing the fetch back, beyond the time in which it would
    // have gone out on a quiet gateway.
    for (int second = 0; second < 20; ++second) {
        clock_pass(1000);
        ASSERT_EQ(deliver(202, R"({"action":0,"cids":["z3"],"gid":"5"})"), 0);
    }
    EXPECT_THAT(take_requests(API), IsEmpty());
    pass_s(4);
    EXPECT_THAT(take_requests(API), SizeIs(1));
}

TEST_F(GroupScene, KeepsAMemberOfWhichTheCloudHasYetToHear) {
    // Static, so that the lambdas reach it without a capture and it outlives the test. Atomic,
    // because answers are given on another thread than the test's.
    static std::atomic<bool> is_ahead = false;
    group_scene_relation_hold([] { return is_ahead.load(); });
    fill_table("5/0:z1,z2");
    test_cloud().answers[API] = [](const cJSON*) -> ANSWER_S {
        // The hold begins only after the request has left, so it has to be looked at again before
        // the answer is used; otherwise z2 would be lost.
        is_ahead = true;  // a device is replaced while the request is under way
        return {R"({"2":{"5":["z1"]}})"};
    };
    ASSERT_EQ(group_scene_relation_query_start(), 0);
    pass_s(30);
    EXPECT_EQ(table(), "5/0:z1,z2");
    // While the hold lasts, no further request is made.
    EXPECT_THAT(take_requests(API), SizeIs(1));

    // The new list is in place before the hold ends, so the next fetch cannot get the old one.
    cloud_answer(API, {R"({"2":{"5":["z2"]}})"});
    is_ahead = false;
    pass_s(5);
    EXPECT_EQ(table(), "5/0:z2");
}
