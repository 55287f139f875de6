// The cluster's decisions over hours, on a simulated LAN.
#include <gmock/gmock.h>

#include "runtime/tal_log.h"
#include "tests/components/lan_cluster/simulated_lan.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr LAN_CLUSTER_PROFILE_S PANEL = {7530, 4, 20, false};
constexpr int HOUR_S = 3600;

// What is wrong with the cluster of those that run in the master's home; empty: nothing.
std::string flaw(SimulatedLan& lan, const SimulatedGateway& master) {
    // Those without power, in another home or with the role switched off are passed over. The
    // first fault found is returned as a text, so a failed test says what was wrong.
    if (master.status() != LAN_CLS_ST_MASTER) return master.id + " doesn't lead";
    for (const SimulatedGateway& one : lan.gateways) {
        if (&one == &master || !one.cluster || one.home != master.home || !one.role_on) continue;
        if (one.status() != LAN_CLS_ST_NODE || one.cluster->role.master.id != master.id)
            return one.id + " doesn't follow";
        // A node has its master as its one peer, while the master has at least each of its nodes.
        if (one.peers != std::set{master.id} || !master.peers.contains(one.id))
            return one.id + " is no peer";
        const std::string& key = one.cluster->supervision.session_key;
        const NODE_RECORD_S& member = *master.cluster->nodes.find(one.id);
        // Both ends must hold the same key. Two empty ones would be equal too, hence the first
        // test.
        if (key.empty() || member.key != key) return one.id + " has another key";
        if (supervision_session_ip(*one.cluster) != master.ip || member.session_ip != one.ip)
            return one.id + " has another address";
    }
    return "";
}

// The sum over all gateways. Tests compare it before and after a time in which nothing should
// change.
int role_changes(const SimulatedLan& lan) {
    int sum = 0;
    for (const SimulatedGateway& one : lan.gateways) sum += one.role_changes;
    return sum;
}

class Gateways : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024, [](auto) {}), 0);
    }

    void start_all() {
        for (SimulatedGateway& one : lan_.gateways) one.power_on();
    }
    // The three differ in their ids alone, and the highest id, "c", comes to lead.
    void form() {
        start_all();
        lan_.run_s(80);
        ASSERT_EQ(flaw(lan_, c_), "");
    }
    // A datagram of somebody who is not simulated.
    static void hear(SimulatedGateway& at, const LAN_CLUSTER_NODE_S& node) {
        // Goes straight into the gateway's cluster, past the simulated LAN with its losses and
        // sides.
        at.step([&](CLUSTER_S& c) { __on_udp_node_heard(c, node); });
    }

    // Declared before the references into it. They also need add() to leave the earlier gateways
    // where they are, as one test adds a fourth.
    SimulatedLan lan_;
    SimulatedGateway& a_ = lan_.add("a");
    SimulatedGateway& b_ = lan_.add("b");
    SimulatedGateway& c_ = lan_.add("c");
};

// One random fault, then up to 239 seconds. The numbers are drawn from the LAN's own generator, so
// a seed repeats its history exactly.
void suffer(SimulatedLan& lan) {
    SimulatedGateway& one = lan.gateways[lan.random() % lan.gateways.size()];
    const auto fault = lan.random() % 6;
    // Two of the six cases, so power comes on twice as often as it goes off. A gateway that
    // already runs starts anew.
    if (fault <= 1) one.power_on();
    if (fault == 2) one.power_off();
    if (fault == 3) one.side = !one.side;
    // Switches between two rates of loss, as 0 becomes 10 and 10 becomes 0.
    if (fault == 4) lan.loss_percent = 10 - lan.loss_percent;
    // May pick the same gateway twice, and then nothing changes.
    if (fault == 5) std::swap(one.ip, lan.gateways[lan.random() % lan.gateways.size()].ip);
    lan.run_s(int64_t(lan.random() % 240));
}

TEST_F(Gateways, AgreeSoonAfterAnyHistoryOfFaultsAndThenStayAsTheyAre) {
    for (unsigned seed = 0; seed < 30; seed++) {
        SCOPED_TRACE(seed);
        SimulatedLan lan;
        lan.random.seed(seed);
        for (unsigned i = 0; i < 3 + seed % 3; i++) lan.add("gw" + std::to_string(i));
        lan.gateways.front().profile = PANEL;
        for (SimulatedGateway& one : lan.gateways) one.power_on();
        lan.run_s(60);
        for (int i = 0; i < 15; i++) suffer(lan);

        // The LAN is healed but no gateway is switched on, so only those that survived the history
        // have to agree.
        lan.loss_percent = 0;
        const SimulatedGateway* best = nullptr;
        for (SimulatedGateway& one : lan.gateways) {
            one.side = 0;
            // The highest cap should win and, among equals, the highest id. The ids rise with the
            // index, so >= keeps the later one: of gw1 and gw2 with the same cap, gw2.
            if (one.cluster && (!best || one.profile.cap >= best->profile.cap)) best = &one;
        }
        if (!best) continue;
        lan.run_s(120);
        ASSERT_EQ(flaw(lan, *best), "");
        const int changes = role_changes(lan);
        lan.run_s(seed < 5 ? 2 * HOUR_S : 600);
        ASSERT_EQ(role_changes(lan), changes);
        ASSERT_EQ(flaw(lan, *best), "");
    }
}

TEST_F(Gateways, KeepTheirTimes) {
    form();
    EXPECT_THAT(c_.reports.back(), UnorderedElementsAre("a", "b", "c"));
    c_.power_off();
    lan_.run_s(100);
    EXPECT_EQ(flaw(lan_, b_), "");
    c_.power_on();
    lan_.run_s(65);
    EXPECT_EQ(flaw(lan_, c_), "");
    // Back as a node, b must have dropped its members and the keys it held as master.
    EXPECT_THAT(b_.members, IsEmpty());
    EXPECT_EQ(b_.cluster->nodes.find("a")->key, "");

    a_.power_off();
    // A silent member is kept for 170 seconds and gone by 186.
    lan_.run_s(170);
    EXPECT_THAT(c_.members, ElementsAre("a", "b"));
    lan_.run_s(16);
    EXPECT_THAT(c_.members, ElementsAre("b"));
    EXPECT_THAT(c_.peers, ElementsAre("b"));

    // All start again, a among them, and have to find together without the cloud.
    lan_.set_cloud(false);
    start_all();
    lan_.run_s(95);
    EXPECT_EQ(flaw(lan_, c_), "");
}

TEST_F(Gateways, ANodeThatComesToLeadStopsAskingForKeys) {
    form();
    // After its restart, b has no session and can't get one, so it is still asking when c
    // disappears and b has to lead.
    b_.refuses_exchanges = true;
    b_.power_on();
    lan_.run_s(60);
    c_.power_off();
    lan_.run_s(100);
    ASSERT_EQ(flaw(lan_, b_), "");
    const int changes = role_changes(lan_);
    lan_.run_s(2 * HOUR_S);
    EXPECT_EQ(role_changes(lan_), changes);
}

TEST_F(Gateways, AMasterNeverGivesUpOnAnExchange) {
    a_.refuses_exchanges = true;
    a_.power_on();
    c_.power_on();
    while (c_.exchanges_s.empty()) lan_.run_s(1);
    a_.cluster->supervision.check.stop();  // else it would ask for one itself
    lan_.run_s(95);
    // Counted from the first attempt, as the moment when c came to lead doesn't matter here.
    std::vector<int64_t> after_s;
    for (const int64_t at_s : c_.exchanges_s) after_s.push_back(at_s - c_.exchanges_s.front());
    // The gaps are 6, 9, 12 and 60 seconds, and then 6 again: after the long pause the series
    // starts over. With no exchange done, the master still holds the node's local key.
    EXPECT_THAT(after_s, ElementsAre(0, 6, 15, 27, 87, 93));
    EXPECT_EQ(c_.cluster->nodes.find("a")->key, a_.local_key());
}

TEST_F(Gateways, AnExchangeWithAFormerMasterDoesntCount) {
    form();
    // The result reports success, but with b, while a follows c. Taken over, its key would differ
    // from the one c holds for a.
    a_.step([&](CLUSTER_S& c) { __nodeB_key_exch_result_cb(c, {0, "key", b_.ip, "b"}); });
    EXPECT_EQ(flaw(lan_, c_), "");
}

// Whoever speaks in their names, from any address: they go on, and exchange keys at most.
TEST_F(Gateways, KeepTheirSessionWhateverAStrangerSaysAndHaveANewOneSoonAfterAMove) {
    form();
    const int changes = role_changes(lan_);
    const std::string key = c_.cluster->nodes.find("a")->key;
    // While it refuses, a lost session could not be replaced, so any harm done by the false
    // messages would show.
    a_.refuses_exchanges = true;
    for (uint32_t second = 0; second < 300; second++) {
        // The changing number makes a look as if it had restarted again and again.
        hear(c_, {{"a", 99, second % 7, 5035}, 0, LAN_ABILITY_OWN});
        a_.step([&](CLUSTER_S& at) {
            __on_master_confirm_msg(at, {{"c", 99, c_.cluster->own.seq, 5035}, 0, LAN_ABILITY_OWN});
        });
        lan_.run_s(1);
        ASSERT_EQ(flaw(lan_, c_), "") << second;
    }
    EXPECT_EQ(c_.cluster->nodes.find("a")->key, key);
    EXPECT_EQ(role_changes(lan_), changes);
    EXPECT_LE(a_.cluster->own.seq, 60u) << "it asks for an exchange once a minute";

    a_.refuses_exchanges = false;
    lan_.run_s(60);
    // Each of the two now has the address that belongs to the other's session, so both sessions
    // must be renewed.
    std::swap(a_.ip, b_.ip);
    lan_.run_s(10);
    EXPECT_EQ(flaw(lan_, c_), "");
    // Now the master moves, and both nodes have to find it at the new address.
    c_.ip = 50;
    lan_.run_s(15);
    EXPECT_EQ(flaw(lan_, c_), "");
}

TEST_F(Gateways, ANodeThatMissesTheBroadcastsGetsItsConfirmsDirectly) {
    form();
    const int changes = role_changes(lan_);
    a_.deaf_to_broadcasts = true;
    lan_.run_s(600);
    EXPECT_EQ(role_changes(lan_), changes);
}

TEST_F(Gateways, KeysComeOnlyWithAnAckAndOnlyToAMaster) {
    // For the first minute there is no ack, so a is a member but has no key, and can't be found by
    // its address.
    lan_.cloud_delay_ms = 60'000;
    lan_.cloud_tells_keys = false;
    a_.power_on();
    b_.power_on();
    lan_.run_s(80);
    ASSERT_THAT(b_.members, ElementsAre("a"));
    EXPECT_EQ(b_.cluster->nodes.find_by_ip(a_.ip), nullptr);
    lan_.run_s(100);
    EXPECT_EQ(flaw(lan_, b_), "") << "by the stored key";

    // Starts b anew and stops just after its first report. The answer to that is a minute away.
    b_.power_on();
    b_.reports.clear();
    while (b_.reports.empty()) lan_.run_s(1);
    b_.exchanges_s.clear();
    // With the list already stored, c can take the lead before the answer reaches b. By then b is
    // a node and must not open an exchange.
    c_.homes = R"([{"id":"a","st":1,"cap":1,"seq":0},{"id":"b","st":1,"cap":1,"seq":0}])";
    c_.power_on();
    lan_.run_s(200);
    EXPECT_THAT(b_.exchanges_s, IsEmpty()) << "its answer came after it had yielded";
    EXPECT_EQ(flaw(lan_, c_), "");
}

TEST_F(Gateways, OneThatMovesToAnotherHomeLosesAllTies) {
    form();
    a_.home = 1;
    a_.power_on();
    lan_.run_s(120);
    EXPECT_THAT(c_.members, ElementsAre("b"));
    EXPECT_THAT(c_.reports.back(), ElementsAre("b", "c"));
    EXPECT_THAT(c_.peers, ElementsAre("b"));
    EXPECT_FALSE(c_.keys.contains("a") || b_.keys.contains("a"));
    EXPECT_EQ(c_.cluster->nodes.find_by_ip(a_.ip), nullptr);
    EXPECT_EQ(a_.status(), LAN_CLS_ST_MASTER);
    // The gateway that left stays in the stored list, with another st, and isn't deleted.
    EXPECT_EQ(b_.homes, R"([{"id":"a","st":2,"cap":1,"seq":1},{"id":"c","st":1,"cap":1,"seq":0}])");

    a_.home = 0;
    a_.power_on();
    lan_.run_s(360);
    EXPECT_EQ(flaw(lan_, c_), "");
}

TEST_F(Gateways, AskTheCloudUntilItAnswers) {
    lan_.cloud_answers = false;
    // The list breaks off in the middle, so it can't be read and a starts without knowing its
    // home.
    a_.homes = R"([{"id":"c","st":"1"},7)";
    start_all();
    while (a_.queries_s.size() < 4) lan_.run_s(1);
    EXPECT_EQ(a_.status(), LAN_CLS_ST_MASTER) << "alone, as it knows no home";
    lan_.cloud_answers = true;
    lan_.run_s(600);
    const int64_t first_s = a_.queries_s.front();
    // The gaps are 3, 6, 60 and 60 seconds. The fourth query still goes unanswered, the fifth is
    // answered, and in the rest of the 600 seconds no sixth follows.
    EXPECT_THAT(a_.queries_s,
                ElementsAre(first_s, first_s + 3, first_s + 9, first_s + 69, first_s + 129));
    EXPECT_EQ(flaw(lan_, c_), "");
}

TEST_F(Gateways, AFloodOfIdsNeitherFillsTheTableNorPutsOffTheQueryNorWearsOutTheFlash) {
    start_all();
    for (int i = 0; i < 2000; i++) {
        hear(c_, {{"flood" + std::to_string(i), 99, 0, 9000}, 0, LAN_ABILITY_OWN});
        // One second for each 25 ids, so the flood lasts 80 seconds, the time in which a cluster
        // forms.
        if (i % 25 == 0) lan_.run_s(1);
    }
    EXPECT_EQ(c_.writes, 1) << "for the gateways of its home";
    // At most 256 unknown ids are kept, and the two gateways of the home have their places
    // besides.
    EXPECT_EQ(c_.cluster->nodes.records.size(), 256u + 2);
    EXPECT_EQ(flaw(lan_, c_), "");
}

TEST_F(Gateways, InTheInstallersModeAllAreAdmittedUntilRefused) {
    a_.home = 1;
    lan_.cloud_up = false;
    for (SimulatedGateway& one : lan_.gateways) one.any_home = true;
    start_all();
    lan_.run_s(60);
    ASSERT_THAT(c_.members, ElementsAre("a", "b"));
    // b is admitted with its key and a is refused. After a restart a applies again and must stay
    // out.
    const LAN_CLUSTER_NODE_KEY_S acks[] = {{"b", b_.local_key(), true}, {"a", "", false}};
    c_.step([&](CLUSTER_S& c) { __on_node_ack(c, acks); });
    a_.power_on();
    lan_.run_s(120);
    EXPECT_THAT(c_.members, ElementsAre("b"));
    EXPECT_EQ(flaw(lan_, c_), "");
}

TEST_F(Gateways, RestWhileEitherReasonHolds) {
    form();
    c_.switch_role(false);
    c_.switch_role(true);
    lan_.run_s(80);
    EXPECT_EQ(flaw(lan_, c_), "");
    // Switching off and on in one moment still counts as a new start: the number goes from 0 to
    // 10.
    EXPECT_EQ(c_.cluster->own.seq, 10u);

    c_.switch_role(false);
    lan_.run_s(100);
    EXPECT_THAT(c_.reports.back(), ElementsAre("c"));
    EXPECT_EQ(flaw(lan_, b_), "");

    // An older gateway is about, and the best master is a neighbour's.
    lan_.add("z").home = 1;
    lan_.gateways.back().power_on();
    // The last value, 0, marks the older gateway, where the others have LAN_ABILITY_OWN. It is
    // heard every 5 seconds for as long as this runs.
    const auto with_older_one = [&](int seconds) {
        for (; seconds > 0; seconds -= 5) {
            hear(b_, {{"older", 99, 0, 5035}, 0, 0});
            lan_.run_s(5);
        }
    };
    with_older_one(120);
    EXPECT_EQ(b_.status(), LAN_CLS_ST_NONE);
    // Switching off and on takes away only the reason that lies in the switch. The older gateway
    // is still heard, so b goes on resting.
    b_.switch_role(false);
    b_.switch_role(true);
    with_older_one(50);
    EXPECT_EQ(b_.status(), LAN_CLS_ST_NONE);
    // Now the other way round: the older gateway falls silent, but the switch alone keeps b at
    // rest. Once both reasons are gone, b leads again.
    b_.switch_role(false);
    lan_.run_s(200);
    EXPECT_EQ(b_.status(), LAN_CLS_ST_NONE);
    b_.switch_role(true);
    lan_.run_s(160);
    EXPECT_EQ(flaw(lan_, b_), "");
}

}  // namespace
