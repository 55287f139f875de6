// The rules of the cluster, as its master and as the owner of a device. The test plays
// the cluster's queue and the way by the cloud.
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/lan_dev_base.h"
#include "lan_cluster/messages/dp_report_sync.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "rule_world.h"
#include "runtime/uni_time.h"
#include "scene_linkage/cluster/lan_scene_linkage.h"
#include "svc_rori_cloud/mqc_app.h"
#include "test_clock.h"
#include "tests/mutator.h"

namespace {

// What lan_cluster_role() answers. Tests assign it in mid-course to turn this gateway from the
// master into a plain node, or to leave it without a cluster.
std::atomic<LAN_CLS_ST_E> role = LAN_CLS_ST_MASTER;
std::map<std::string, LAN_SIMPLE_MQ_SEND_DESC_S> senders;
std::map<std::string, LAN_SIMPLE_MQ_RECV_DESC_S> receivers;
std::string refused_sender;
LAN_CLUSTER_NODE_CB tell_node;

// Goes among the further fields of an action or a condition and makes gw2 its owner, while the
// gateway under test is gw1.
constexpr char AT_GW2[] = "'parentDevId':'gw2'";

class ClusterRules : public Rules {
protected:
    void SetUp() override {
        Rules::SetUp();
        // Commands are expected to come from the cluster; a test in which a rule of this gateway
        // gives the command itself changes this first.
        world.command_source = DP_CMD_CLUSTER;
        ASSERT_EQ(lan_scene_linkage_init("gw1"), 0);
        settle();  // a new master loads its stored rules
    }

    // Hands the text to the registered callback as though gw2 had sent it, then settles, so that
    // what it set off can be checked on return. The result is the callback's own; at() throws for
    // a service that was not registered.
    int receive(const char* service, const std::string& text) {
        const int ret = receivers.at(service).callback("gw2", json(text));
        settle();
        return ret;
    }
};

}  // namespace

LAN_CLUSTER_ROLE_S lan_cluster_role() {
    return {role, {}};
}

int lan_cluster_state_cb_reg(LAN_CLUSTER_STATE_CB) {
    return 0;
}

int lan_cluster_node_search_cb_reg(LAN_CLUSTER_NODE_CB tell) {
    tell_node = tell;
    return 0;
}

bool lan_dev_base_can_be_master() {
    return true;
}

// Device c alone gives 0, which makes a node keep its reports from the master.
int lan_dp_report_is_synced(std::string_view dev_id) {
    return dev_id != "c";
}

// A refusal returns before out is written; otherwise out gets the address of the static type, the
// non-null pointer that lan_simple_mq_send() checks. A name already taken keeps its first
// descriptor and gives OPRT_COM_ERROR.
int lan_simple_mq_add_send_service(LAN_SIMPLE_MQ_SEND_DESC_S desc, LAN_SIMPLE_MQ_SVC_S& out) {
    static const LAN_MSG_TYPE_S type;
    if (desc.name == refused_sender) return OPRT_NOT_SUPPORTED;
    out = {&type, desc.target};
    return senders.emplace(desc.name, desc).second ? 0 : OPRT_COM_ERROR;
}

int lan_simple_mq_add_recv_service(LAN_SIMPLE_MQ_RECV_DESC_S desc) {
    return receivers.emplace(desc.name, desc).second ? 0 : OPRT_COM_ERROR;
}

// Leaves a note such as "to gw2 {...}" instead of sending; for a service aimed at the master,
// peer_id is not used. Any service with a type succeeds, so a failed delivery has to be played
// through other_way.
int lan_simple_mq_send(const LAN_SIMPLE_MQ_SVC_S& service, std::string_view peer_id,
                       std::string text, std::any) {
    if (!service.type) return OPRT_INVALID_PARM;
    note("to " + std::string(service.target == LAN_MQ_MASTER ? "master" : peer_id) + ' ' + text);
    return 0;
}

int gw_mq_ctrl_send(std::string_view gw_id, std::string_view text) {
    return gw_mq_ctrl_send_com_cmd(gw_id, 5, text);
}

int gw_mq_ctrl_send_com_cmd(std::string_view gw_id, uint32_t protocol, std::string_view text) {
    note("relay " + std::string(gw_id) + ' ' + std::to_string(protocol) + ' ' + std::string(text));
    return 0;
}

// Each case plays both ends: as master, the run must give a message to gw2 and no command; then
// the same message is received as by the owner and must give the command.
TEST_F(ClusterRules, EachActionTravelsToItsOwnerAndDoesThereWhatItWouldDoHere) {
    // The owner reckons from these values: a toggle of DP 1 gives false, a step starts at 500, and
    // the checked action finds DP 1 true already and commands nothing.
    report("b", "{'1':true,'3':500}");
    put(rule("scene", {}, {act("delay", "", "{'seconds':'0'}")}));
    const std::string checked = AT_GW2 + std::string(",'strategyProperty':{'check':true}");
    // The step of 10 leaves as 100, a tenth of the range 0 to 1000, and "high" leaves as type 1.
    // The owner adds 100 to its 500 and commands 600.
    const std::string step = "{'min':0,'max':1000,'step':10,'type':'high','dpId':3}";
    const std::string t = ",'t':" + std::to_string(uni_time_get_posix());
    const struct {
        std::string action, message;
        TEXTS commands;
    } cases[] = {
        {act("dpIssue", "b", R"({'5':'a \'b'})", AT_GW2),
         R"({'dp_cmd':{'cid':'b','dps':{'5':'a \'b'})" + t + "}}",
         {R"(b {"5":"a \"b"})"}},
        {act("dpIssue", "b", "{'1':true}", checked),
         "{'dp_cmd':{'cid':'b','dps':{'1':true}" + t + "}, 'check': true}",
         {}},
        {act("toggle", "b", "{'1':true}", AT_GW2),
         "{'dp_cmd':{'cid':'b','dps':1}, 'act_type': 'toggle'}",
         {R"(b {"1":false})"}},
        {act("dpStep", "b", step, AT_GW2),
         "{'dp_cmd':{'cid':'b','dps':3,'min':0, 'max':1000, 'step':100, 'type':1}, "
         "'act_type': 'dpStep'}",
         {R"(b {"3":600})"}},
        {act("ruleTrigger", "", "{}", AT_GW2 + std::string(",'entityId':'scene'")),
         "{'sceneId':'scene'" + t + ", 'act_type': 'scene'}",
         {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.action);
        put(rule("r", {}, {c.action}), LINKAGE_CLUSTER);
        run("r");
        EXPECT_THAT(commands(), IsEmpty());
        EXPECT_THAT(take_after("to gw2 "), ElementsAre(json(c.message)));
        EXPECT_EQ(receive("LAN_LINKAGE", c.message), 0);
        EXPECT_EQ(commands(), c.commands);
    }

    // The same step owned by gw1 is done on the spot, with no message. No report has followed the
    // earlier command, so DP 3 still counts as 500 and the result is 600 again.
    world.command_source = DP_CMD_AUTOMATION;
    put(rule("r", {}, {act("dpStep", "b", step, "'parentDevId':'gw1'")}), LINKAGE_CLUSTER);
    run("r");
    EXPECT_THAT(commands(), ElementsAre(R"(b {"3":600})"));
    EXPECT_THAT(take_after("to "), IsEmpty());
}

TEST_F(ClusterRules, ABadActionStopsNoOther) {
    // The DP number 257 does not fit into a byte: cut to eight bits it would be 1, a DP that b
    // has, so it must be refused and not toggled.
    const struct {
        const char* message;
        int ret;
    } bad[] = {
        {"{'dp_cmd':7}", -8},
        {"{'dp_cmd':{'cid':'b','dps':257},'act_type':'toggle'}", -2},
        {"{'dp_cmd':{'cid':'nobody','dps':1},'act_type':'toggle'}", -1},
        {"{'dp_cmd':{'cid':'b','dps':3,'min':0,'max':9,'step':1},'act_type':'dpStep'}", -2},
        {"{'dp_cmd':{'cid':'b','dps':3,'min':0,'max':9,'step':1,'type':2},'act_type':'dpStep'}",
         -1},
        {"{'sceneId':5,'act_type':'scene'}", -2},
        {"{'gid':'7','act_type':'local_scene'}", -2},
        {"{'act_type':'group'}", -2},
        {"5", -8},
    };
    TEXTS texts;
    for (const auto& c : bad) {
        EXPECT_EQ(receive("LAN_LINKAGE", c.message), c.ret) << c.message;
        texts.push_back(c.message);
    }
    // Unfinished JSON is tried alone and kept out of the batch, which is received as one text. The
    // batch puts the refused messages first and two sound ones last; it gives 0, and those two
    // must still be done.
    EXPECT_EQ(receive("LAN_LINKAGE", "{'dp_cmd':"), -8);
    texts.push_back("{'gid':'7', 'sid':'2', 'act_type': 'local_scene'}");
    texts.push_back("{'dp_cmd':{'cid':'a','dps':{'1':true},'mbid':'9'}, 'act_type': 'group'}");
    EXPECT_EQ(receive("LAN_LINKAGE", senders.at("LAN_LINKAGE").merge(texts)), 0);
    EXPECT_THAT(take_after("scene "), ElementsAre("7 2"));
    EXPECT_THAT(commands(), ElementsAre(R"(a {"1":true} to 9)"));
}

TEST_F(ClusterRules, ReportsReachTheRulesOfTheMasterAlone) {
    const std::string lit = act("dpIssue", "b", "{'1':true}", AT_GW2);
    put(rule("own", {when("a", "'$dp1','==',true", "'parentDevId':'gw1','trigger':1")}, {lit}),
        LINKAGE_CLUSTER);
    put(rule("far", {when("x", "'$dp2','==',true", AT_GW2)}, {lit}), LINKAGE_CLUSTER);
    report("a", "{'1':true}");
    EXPECT_EQ(take_after("to gw2 ").size(), 1u);
    EXPECT_EQ(receive("LAN_DP_REPORT", "{'dps':'2','cid':'x'}"), -8);
    EXPECT_EQ(receive("LAN_DP_REPORT", "{'dps':{'2':true},'cid':'x','query':false}"), 0);
    EXPECT_EQ(take_after("to gw2 ").size(), 1u);

    // A node runs neither rule but passes reports on to the master, where form 1 arrives as
    // 'query':true.
    role = LAN_CLS_ST_NODE;
    report("a", "{'1':true}");
    report("gw1", "{'2':true}", 1);
    report("c", "{'1':true}");  // no rule of the master names it
    EXPECT_THAT(take_after("to "),
                ElementsAre(json("master {'dps':{'1':true},'cid':'a','query':false}"),
                            json("master {'dps':{'2':true},'cid':'gw1','query':true}")));
    role = LAN_CLS_ST_NONE;
    report("a", "{'1':true}");
    EXPECT_THAT(take_after("to "), IsEmpty());
}

TEST_F(ClusterRules, ATimeComesOnTheMasterAlone) {
    uni_time_set(SUNDAY_NOON, true);
    const std::string daily =
        json("{'condType':1,'entityType':6,'expr':[{'time':'12:01','loops':'1111111'}]}");
    put(rule("r", {daily}, {act("toggle", "b", "{'1':true}", AT_GW2)}), LINKAGE_CLUSTER);
    role = LAN_CLS_ST_NODE;
    // Ninety seconds from noon is 12:01:30, still in the minute the rule names. The node lets it
    // go by; once it is master, the rule must run within the next 30 seconds, and just once.
    pass(90'000, 10'000);
    EXPECT_THAT(take_after("to gw2 "), IsEmpty());
    role = LAN_CLS_ST_MASTER;
    pass(30'000, 10'000);
    EXPECT_EQ(take_after("to gw2 ").size(), 1u);
}

TEST_F(ClusterRules, FollowTheCloudAlsoWhenItComesLate) {
    pass(60'000, 10'000);
    EXPECT_THAT(take_after("rule.list "), IsEmpty());
    test_cloud().connected = true;
    ASSERT_EQ(lan_scene_linkage_master_stat_cb(1), 0);
    pass(120'000, 10'000);
    const std::string asked = R"({"devId":"gw1","linkageType":2})";
    EXPECT_THAT(take_after("rule.list "), ElementsAre(asked));

    // Three pieces of news about gw2 in a row must lead to one more request, not to three.
    for (const LAN_NODE_ST_E news : {LAN_NODE_ST_LEAVE, LAN_NODE_ST_JOINING, LAN_NODE_ST_JOINED})
        tell_node("gw2", news);
    pass(60'000, 10'000);
    EXPECT_THAT(take_after("rule.list "), ElementsAre(asked)) << "a member is back";
}

TEST_F(ClusterRules, OnlyWhatMayComeTwiceAlsoGoesByTheCloud) {
    const std::string waiting = json(
        "[{'dp_cmd':{'cid':'b','dps':{'1':true}}},{'dp_cmd':{'cid':'b','dps':1},'act_type':'toggle'"
        "},"
        "{'sceneId':'s','t':5,'act_type':'scene'},{'dp_cmd':{'mbid':'9'},'act_type':'group'}]");
    const LAN_MSG_OTHER_WAY_CB failed = senders.at("LAN_LINKAGE").other_way;
    // The first call comes while the cloud is away and must relay nothing; the second relays three
    // of the four. The toggle is left out, since one that had arrived after all would be undone by
    // its double. The scene keeps its stamp, so that its double can be told.
    failed(2, "gw2", waiting);
    test_cloud().connected = true;
    failed(2, "gw2", waiting);
    EXPECT_THAT(take_after("relay gw2 "),
                ElementsAre(json("5 {'cid':'b','dps':{'1':true}}"),
                            json("403 {'sceneId':'s','t':5}"), json("5 {'mbid':'9'}")));
}

TEST_F(ClusterRules, WhatComesByBothRoadsIsDoneOnce) {
    report("b", "{'1':false}");
    put(rule("scene", {}, {act("toggle", "b", "{'1':true}")}));
    world.command_source = DP_CMD_AUTOMATION;
    EXPECT_EQ(receive("LAN_LINKAGE", "{'sceneId':'scene','t':5,'act_type':'scene'}"), 0);
    EXPECT_THAT(commands(), ElementsAre(LIT));
    // Longer than the least gap between two runs of a rule, so the gap cannot be what stops the
    // double; the same sceneId and t must do it. As b is still reported off, a second run would
    // show as a command.
    pass(2000);
    EXPECT_EQ(deliver(403, "{'sceneId':'scene','t':5}"), 0);
    pass(2000);
    EXPECT_THAT(commands(), IsEmpty());
}

TEST_F(ClusterRules, SurviveSpoiltInput) {
    report("b", "{'1':true,'3':500}");
    put(rule("scene", {}, {wait(0)}));
    put(rule("far", {when("x", "'$dp3','>',5", AT_GW2)},
             {act("toggle", "b", "{'1':true}", AT_GW2)}),
        LINKAGE_CLUSTER);
    const std::pair<const char*, const char*> messages[] = {
        {"LAN_DP_REPORT", "[{'dps':{'3':7,'5':'a'},'cid':'x','query':false}]"},
        {"LAN_LINKAGE", "{'dp_cmd':{'cid':'b','dps':{'1':true,'3':5,'4':'pir'}},'check':true}"},
        {"LAN_LINKAGE", "{'dp_cmd':{'cid':'b','dps':1},'act_type':'toggle'}"},
        {"LAN_LINKAGE",
         "{'dp_cmd':{'cid':'b','dps':3,'min':0,'max':1000,'step':9,'type':1},'act_type':'dpStep'}"},
        {"LAN_LINKAGE", "{'dp_cmd':{'cid':'a','dps':{'1':true},'mbid':'9'},'act_type':'group'}"},
        {"LAN_LINKAGE",
         "[{'sceneId':'scene','act_type':'scene'},{'gid':'7','sid':'2','act_type':'local_scene'}]"},
    };
    // The callback may return anything for a spoilt message, as long as it gets through it. The
    // lambda tells whether the message still had an effect, and taking the notes leaves none for
    // the next round.
    fuzz([&](Mutator& mutate) {
        const auto& [service, sound] = mutate.pick(messages);
        (void)receivers.at(service).callback("gw2", mutate.json(json(sound)));
        settle();
        return !take_notes("").empty();
    });
}

// Built on plain Rules, since SetUp() of ClusterRules insists on a start that succeeds. After the
// failed start the action of gw2 is neither sent nor done on the local device a, while that of gw1
// runs; after the repeated start it is sent.
TEST_F(Rules, AfterAFailedStartOfTheClustersNoActionOfAnotherGatewayRunsHere) {
    refused_sender = "LAN_LINKAGE";
    ASSERT_EQ(lan_scene_linkage_init("gw1"), OPRT_NOT_SUPPORTED);
    const std::string both = rule("r", {},
                                  {act("dpIssue", "a", "{'1':true}", AT_GW2),
                                   act("dpIssue", "b", "{'1':true}", "'parentDevId':'gw1'")});
    put(both, LINKAGE_CLUSTER);
    run("r");
    EXPECT_THAT(commands(), ElementsAre(LIT));

    refused_sender.clear();
    ASSERT_EQ(lan_scene_linkage_init("gw1"), 0);
    settle();
    put(both, LINKAGE_CLUSTER);
    run("r");
    EXPECT_EQ(take_after("to gw2 ").size(), 1u);
}
