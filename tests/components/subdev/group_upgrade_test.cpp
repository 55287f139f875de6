/*
 * Takes a group upgrade from the cloud's order to the final report. Messages 73 and 15 go in
 * through deliver; the callbacks given to gw_subdev_group_upgrade_init collect the orders and the
 * firmware found. Requests to the cloud don't run by themselves: the fixture keeps them in jobs,
 * and a test calls each one with the number of the attempt, so it decides when an attempt is made
 * and how it ends.
 */
#include "subdev/cloud/subdev_group_upgrade.h"

#include "components/subdev/subdev_world.h"
#include "subdev/subdev_core.h"

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;

namespace {

constexpr char API_GET[] = "rori.device.upgrade.group.get";
constexpr char API_STATUS[] = "rori.device.upgrade.group.status.update";
constexpr char API_VERSIONS[] = "rori.device.upgrade.group.versions.update";
constexpr char ADD[] = R"({"data":{"action":1,"type":3,"gid":7,"cids":["a","b"]}})";
constexpr char FINISHED[] = R"(mq 16 {"gid":7, "firmwareType":3, "status":0})";

class GroupUpgrade : public Subdev {
protected:
    void SetUp() override {
        Subdev::SetUp();
        go_online();
        // Has to come before the init below, which registers the taker of this message.
        ASSERT_EQ(deliver(73, ADD), OPRT_COM_ERROR) << "nobody takes it yet";
        ASSERT_EQ(gw_subdev_group_upgrade_init({[&](const auto& it) { orders.push_back(it); },
                                                [&](const auto& it) { infos.push_back(it); }}),
                  0);
        // The index in jobs is the order in which the requests were queued.
        world.reliable = [&](RELI_HTTP_SEND_CB job) { jobs.push_back(std::move(job)); };
    }

    std::vector<SUBDEV_GROUP_UG_S> orders;
    std::vector<SUBDEV_GROUP_UG_INFO_S> infos;
    std::vector<RELI_HTTP_SEND_CB> jobs;
};

TEST_F(GroupUpgrade, GoesFromTheOrderToTheFirmware) {
    // An unknown action, a missing gid, and an order to add that names no devices.
    for (const char* bad : {R"({"action":2,"type":3,"gid":7})", R"({"action":0,"type":3})",
                            R"({"action":1,"type":3,"gid":7,"cids":[]})"})
        EXPECT_EQ(deliver(73, std::string(R"({"data":)") + bad + '}'), -9) << bad;
    EXPECT_EQ(deliver(73, ADD), 0);
    // Action 0 needs no cids; the callback then gets an empty list.
    EXPECT_EQ(deliver(73, R"({"data":{"action":0,"type":3,"gid":7}})"), 0);
    EXPECT_THAT(orders, ElementsAre(FieldsAre(1, 3, 7, ElementsAre("a", "b")),
                                    FieldsAre(0, 3, 7, IsEmpty())));
    // The quote in the device id must come out escaped, or the report would not be valid JSON.
    EXPECT_EQ(gw_subdev_grp_upgd_add_ret_rept({3, 7, 0, {{"a\"", 1}}}), 0);
    EXPECT_EQ(gw_subdev_grp_upgd_add_ret_rept({3, 7, 1}), 0);
    EXPECT_THAT(
        take_notes("mq 74"),
        ElementsAre(
            R"(mq 74 {"gid":7,"type":3,"rets":{"gret":0, "devret":[{"cid":"a\"","ret":1}]}})",
            R"(mq 74 {"gid":7,"type":3,"rets":{"gret":1, "devret":[]}})"));

    rori_svc_upgrade_reg_pre_cb({});  // as each run of the gateway does
    ASSERT_EQ(subdev_group_upgrade_active() | rori_svc_upgrade_active(), 0);
    // Without a gid the message isn't one for a group, and no job is queued: the next message
    // makes the first.
    EXPECT_NE(deliver(15, R"({"data":{"firmwareType":3}})"), 0);
    ASSERT_EQ(deliver(15, R"({"data":{"gid":7,"firmwareType":3}})"), 0);
    ASSERT_EQ(jobs.size(), 1u);
    // An empty answer holds no firmware. The job must return an error, which asks for another
    // attempt, and must not call the info callback.
    cloud_answer(API_GET, {});
    EXPECT_NE(jobs[0](1), 0);
    cloud_answer(API_GET, {R"({"url":"https://a/b","version":"2.0.0","size":9,"hmac":")" +
                           std::string(64, '0') + "\"}"});
    EXPECT_EQ(jobs[0](2), 0);
    EXPECT_EQ(take_requests(API_GET).at(0), R"({"gwId":"gw1","gid":7,"type":3})");
    ASSERT_EQ(infos.size(), 1u);
    EXPECT_THAT(infos[0], FieldsAre(3, 7, FieldsAre(3, "https://a/b", "2.0.0", 9, testing::_)));

    ASSERT_EQ(gw_subdev_grp_upgd_doing_rept(7, 3) | jobs.at(1)(1), 0);
    EXPECT_THAT(take_requests(API_STATUS),
                ElementsAre(R"({"gwId":"gw1","gid":7,"type":3,"upgradeStatus":3})"));
    EXPECT_EQ(gw_subdev_grp_upgd_progress_rept(40, 7, 3), 0);
    // No version report is waiting, so the end is told at once.
    EXPECT_EQ(gw_subdev_grp_upgd_over(7, 3), 0);
    EXPECT_THAT(take_notes("mq 16"),
                ElementsAre(R"(mq 16 {"gid":7, "firmwareType":3, "progress":40})", FINISHED));
}

TEST_F(GroupUpgrade, IsFinishedAfterTheLastVersionOfItsOwnGroup) {
    for (const char* id : {"a", "b"}) add_device(id);
    // Drops the requests that adding the devices may have queued, so that the indexes below start
    // at the version reports.
    jobs.clear();
    ASSERT_EQ(gw_subdev_grp_upgd_new_ver_rept(6, 3, "a", "1.5.0", {}), 0);
    for (const char* id : {"a", "b"})
        ASSERT_EQ(gw_subdev_grp_upgd_new_ver_rept(7, 3, id, "2.0.0", {}), 0);
    // The local record has the new version before the cloud has heard of it.
    EXPECT_EQ(rori_iot_get_dev_if("a")->sw_ver, "2.0.0");
    ASSERT_EQ(gw_subdev_grp_upgd_over(7, 3), 0);
    // One job for group 6 and two for group 7. The call that ends the upgrade queues none; it
    // waits for the two.
    ASSERT_EQ(jobs.size(), 3u);

    // Group 6 gets through first, which must not finish group 7.
    EXPECT_EQ(jobs[0](1), 0);
    cloud_answer(API_VERSIONS, {"", -1});
    EXPECT_NE(jobs[1](1), 0);
    // A report that is given up counts as settled, or the group would never finish. The one for
    // "a" can still be repeated, so nothing is told yet.
    EXPECT_NE(jobs[2](3), 0);  // its last attempt
    EXPECT_THAT(take_notes("mq 16"), IsEmpty());
    cloud_answer(API_VERSIONS, {});
    // With the second attempt for "a" nothing of group 7 is open any more, and the finish goes out
    // once.
    EXPECT_EQ(jobs[1](2), 0);
    EXPECT_THAT(take_notes("mq 16"), ElementsAre(FINISHED));
    EXPECT_EQ(
        take_requests(API_VERSIONS).back(),
        R"({"gwId":"gw1","gid":7,"subId":"a","versions":[{"otaChannel":3,"softVer":"2.0.0"}]})");
}

}  // namespace
