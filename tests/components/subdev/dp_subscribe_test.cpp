/*
 * Sends device_bind requests to the gateway and checks which dpids then follow which. bind builds
 * a request and hands back the ack digit of the reply; followers asks for the subscribers of one
 * source and turns them into text such as "b11 c11 ". The devices are added and
 * subdev_dp_subscribe_rule_init is called before the first request. One test changes the rules
 * within one run, the other saves them and starts again.
 */
#include "subdev/mirror/subdev_dp_subscribe.h"

#include "components/subdev/subdev_world.h"
#include "storage/rcd_db.h"
#include "subdev/mirror/subdev_sto_dp_subscribe.h"
#include "subdev/subdev_core.h"

namespace {

// As the expectations below show, type 0 lets the target follow the source, type 1 the source
// follow the target, and type 2 works both ways.
constexpr char THREE_TYPES[] =
    R"([{"from":"1","to":"11","type":0},{"from":"2","to":"12","type":1},)"
    R"({"from":"3","to":"13","type":2}])";

// Gives the "ack".
int bind(int operate, const std::string& targets, const std::string& mapping = THREE_TYPES) {
    deliver_request(R"({"reqType":"device_bind","ack_no":5,"from_dev_id":["a"],"operate":)" +
                    std::to_string(operate) + R"(,"to_dev_id":)" + targets + R"(,"dp_mapping":)" +
                    mapping + '}');
    const std::string reply = take_notes("mq 65").at(0);
    EXPECT_THAT(reply, testing::HasSubstr(R"({"reqType":"device_bind","ack_no":5,"ack":)"));
    // The ack is a single digit right before the closing brace, so it is the last character but
    // one.
    return reply[reply.size() - 2] - '0';
}

std::string followers(const char* id, uint8_t dpid) {
    std::vector<DP_SUBSCRIBER_S> list;
    const int ret = gw_subdev_dp_subscribe_get(id, dpid, list);
    // An empty result comes with an error code, never with 0.
    EXPECT_EQ(ret, list.empty() ? OPRT_COM_ERROR : 0);
    std::string text;
    for (const DP_SUBSCRIBER_S& one : list) text += one.dev_id + std::to_string(one.dpid) + ' ';
    return text;
}

TEST_F(Subdev, SubscriptionsFollowTheirTypesAndOnlySoundRequestsChangeThem) {
    for (const char* id : {"a", "b", "c"}) add_device(id);
    int changes = 0;
    ASSERT_EQ(subdev_dp_subscribe_rule_init([&](const cJSON*) { changes++; }), 0);
    ASSERT_EQ(bind(1, R"(["b","c"])"), 1);
    EXPECT_EQ(followers("a", 1) + followers("a", 2) + followers("a", 3), "b11 c11 b13 c13 ");
    EXPECT_EQ(followers("b", 11) + followers("b", 12) + followers("b", 13), "a2 a3 ");

    // Operation 2 replaces the targets where 1 adds to them: b stays and c, which isn't named,
    // drops out.
    ASSERT_EQ(bind(2, R"(["b"])"), 1);
    EXPECT_EQ(followers("c", 13), "");
    EXPECT_EQ(bind(-1, R"(["c"])"), 2);
    for (const char* targets : {"[]", R"(["c",7])", R"(["c","stranger"])"})
        EXPECT_EQ(bind(1, targets), 2) << targets;
    // No mapping at all, a dpid of 257, which would turn into 1 in eight bits, a dpid of 0, and a
    // missing type.
    for (const char* mapping :
         {"[]", R"([{"from":"257","to":"1","type":0}])", R"([{"from":"1","to":"0","type":0}])",
          R"([{"from":"1","to":"1"}])"})
        EXPECT_EQ(bind(1, R"(["c"])", mapping), 2) << mapping;
    EXPECT_EQ(followers("a", 1), "b11 ");
    // The callback runs once for each accepted request, however many targets it names, and not for
    // a refused one.
    EXPECT_EQ(changes, 2);
    JSON_PTR rules;
    ASSERT_EQ(subdev_dp_subscribe_get_rule_map("b", rules), 0);
    EXPECT_EQ(json_string(rules->child, "index"), "a");

    EXPECT_EQ(bind(0, R"(["b"])"), 1);
    // Taking away what is already gone is accepted too.
    EXPECT_EQ(bind(0, R"(["b"])"), 1);
    EXPECT_EQ(followers("b", 13), "");
}

TEST(SubdevSubscriptions, OutlastAStartAndALostTargetButNotTheirSource) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        for (const char* id : {"a", "b", "c"}) add_device(id);
        ASSERT_EQ(subdev_dp_subscribe_rule_init({}), 0);
        ASSERT_EQ(bind(1, R"(["b","c"])"), 1);
        ASSERT_EQ(subdev_core_del_node("b") | rcd_db_save_all(), 0);
    });
    one_life([&] {
        boot(dir.path());
        // The stored rules take effect only once the init below has loaded them.
        EXPECT_EQ(followers("a", 1), "");
        ASSERT_EQ(subdev_dp_subscribe_rule_init({}), 0);
        // Losing the target b took only b's part out of the stored rule.
        EXPECT_EQ(followers("a", 1), "c11 ");
        // With the source its whole rule goes, both the reverse direction in memory and the stored
        // record.
        ASSERT_EQ(subdev_core_del_node("a"), 0);
        EXPECT_EQ(followers("c", 13), "");
        std::string text;
        EXPECT_NE(gw_dp_subscscribe_db_read("a", text), 0);
    });
}

}  // namespace
