// Several gateways on one bridge.
#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "tests/home/home_fixture.h"

namespace {

using testing::HasSubstr;

constexpr char AT_TRACE_LEVEL[] = R"({"log_level":5})";
// What master_of looks for in a gateway's log; it must match the program's own words to the
// letter.
constexpr char ROLE_LOG[] = "cluster change status cb new out st ";

// Three gateways of one home, addressed by rank: with all of them up, the tests expect rank 0 to
// lead, and rank 1 when 0 is away. Each test must call start_three before it uses a rank, as the
// helpers index ranked_ without a check.
class Cluster : public HomeTest {
protected:
    bool start_three(const std::string& name) {
        ranked_ = start_gateways(home_, 3, program(name), AT_TRACE_LEVEL);
        return !ranked_.empty();
    }

    std::string id(int rank) { return home_.device_id(*ranked_[size_t(rank)]); }
    Program& gateway(int rank) { return ranked_[size_t(rank)]->program; }
    bool command(const std::string& word, int rank, const std::string& on_or_off) {
        return type(word + ' ' + ranked_[size_t(rank)]->place.name + ' ' + on_or_off).status == 0;
    }

    // The master of that gateway, by its log; empty: it has none.
    std::string master_of(int rank) {
        // The last change of role counts, so the search runs from the end. The master is what
        // stands between the next brackets: "[abc]" gives "abc", and "[]" gives the empty string,
        // as for a gateway that has logged no role yet.
        const std::string log = gateway(rank).log();
        const size_t line = log.rfind(ROLE_LOG);
        if (line == std::string::npos) return "";
        const size_t begin = log.find('[', line) + 1;
        return log.substr(begin, log.find(']', begin) - begin);
    }

    // Whether it comes to this, by the gateways' own word and by the cloud's.
    bool leads(int master, const std::vector<int>& members) {
        // The cloud's list must hold exactly these members, in any order and without the master.
        // Of the logs only the members' are read; the master's own isn't.
        std::set<std::string> ids;
        for (const int rank : members) ids.insert(id(rank));
        return eventually([&] {
            const CLOUD_CLUSTER_S told = cloud_.home().clusters[""];
            return told.master == id(master) &&
                   std::set(told.members.begin(), told.members.end()) == ids &&
                   std::ranges::all_of(members, [&](int m) { return master_of(m) == id(master); });
        });
    }

    // It takes the election, the keys and a message each way.
    bool syncs(int master, int member) {
        return gateway(master).wait_log("sync " + id(member) + ". OK");
    }

    // A subscription takes its time, and what is published before is lost.
    bool reaches(int from, int to, const std::string& word) {
        // The word is published again at each try, so it may be heard more than once. The tests
        // give each call a word of its own, so that the line in the log tells which message came
        // through.
        return eventually([&] {
            return gateway(from).type(word) && gateway(to).wait_log("heard " + word, 1, 200);
        });
    }

    bool all_report(const std::string& mode) {
        const auto reports = [&](int rank) {
            const std::string state = R"("state":")" + mode + '"';
            // Other reports are taken and dropped until one has the state, for mode "1" the text
            // "state":"1". The loop ends without it when no further report comes within the wait.
            while (const JSON_PTR told =
                       cloud_.wait_message(id(rank), CLOUD_SECURITY_REPORT, HOME_WAIT_MS))
                if (json_text(told).find(state) != std::string::npos) return true;
            return false;
        };
        for (int rank = 0; rank < 3; rank++)
            if (id(rank) != cloud_.device_id() && !reports(rank))
                return false;  // `arm` takes its own
        return true;
    }

    // In the order of their ranks, as start_gateways returns them; empty when the start has
    // failed.
    std::vector<Machine*> ranked_;
};

// The neighbour belongs to another home but joins the same bridge, so that the election has a
// stranger within earshot. The three then lose power, cable and cloud in turn, and each time must
// come back to rank 0 as the one master.
TEST_F(Cluster, KeepsOneMasterThroughAllThatAHomeSuffers) {
    ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_CLUSTER));
    Machine* neighbour = home_.add_gateway("neighbour", "next-door");
    ASSERT_TRUE(neighbour && neighbour->program.start({program("fast_master")}));
    ASSERT_TRUE(home_.join(*neighbour) && start_three("fast_master"));
    const std::string stranger = home_.device_id(*neighbour);

    ASSERT_TRUE(leads(0, {1, 2}));
    ASSERT_TRUE(syncs(0, 1) && syncs(0, 2));
    // The stranger reports itself alone: none of the three has slipped into its home.
    const JSON_PTR own = cloud_.wait_request("rori.device.lan.node.report", HOME_WAIT_MS, stranger);
    EXPECT_EQ(json_strings(cJSON_GetObjectItem(own.get(), "devIds")), std::vector{stranger});
    const std::string list = type("list").text;
    EXPECT_THAT(list, HasSubstr(ranked_[0]->place.name + "  master\n"));
    EXPECT_THAT(list, HasSubstr(ranked_[2]->place.name + "  member\n"));

    ASSERT_TRUE(command("power", 0, "off"));
    ASSERT_TRUE(leads(1, {2}));
    ASSERT_TRUE(command("power", 0, "on"));
    ASSERT_TRUE(leads(0, {1, 2}));

    ASSERT_TRUE(command("cable", 0, "off"));
    // The cable stays out for five minutes from here, whatever the checks below take: after 40
    // seconds of them the sleep is 260 seconds. If they take longer than the five minutes, the
    // maximum keeps the difference from going below zero.
    const int64_t plug_in_ms = plat_now_ms() + 300'000;
    ASSERT_TRUE(leads(1, {2}));
    ASSERT_TRUE(gateway(0).wait_log("no node. only master"));
    // Cut off, rank 0 still leads itself while rank 1 leads the others. Plugging it in must bring
    // the two masters back to one.
    EXPECT_EQ(master_of(0), id(0)) << "two masters";
    tal_system_sleep(uint32_t(std::max<int64_t>(plug_in_ms - plat_now_ms(), 0)));
    ASSERT_TRUE(command("cable", 0, "on"));
    ASSERT_TRUE(leads(0, {1, 2}));

    ASSERT_EQ(type("cloud off").status, 0);
    // All three go down before the first comes up, so nobody is left who knows the old roles. The
    // cloud is off, and leads would need its word, so only the masters' syncs are awaited.
    for (const char* power : {"off", "on"})
        for (int rank = 0; rank < 3; rank++) ASSERT_TRUE(command("power", rank, power));
    ASSERT_TRUE(syncs(0, 1) && syncs(0, 2));

    // No log may show the key of any gateway, even at this log level, nor name the stranger as a
    // node.
    for (const Machine& machine : home_.machines) {
        const std::string log = machine.program.log();
        for (const CLOUD_GATEWAY_S& gw : cloud_.home().gateways)
            EXPECT_EQ(log.find(gw.local_key), std::string::npos) << machine.place.name;
        EXPECT_EQ(log.find("node [" + stranger), std::string::npos) << machine.place.name;
    }
}

TEST_F(Cluster, CarriesATopicPastAMasterThatIsSwitchedOff) {
    ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_CLUSTER) && start_three("one_topic"));
    ASSERT_TRUE(leads(0, {1, 2}));
    // The three ways that a message can take: from member to member, from member to master, and
    // from master to member.
    ASSERT_TRUE(reaches(1, 2, "across") && reaches(2, 0, "up") && reaches(0, 1, "down"));
    EXPECT_FALSE(gateway(0).logged("heard down")) << "its own";

    // Here rank 0 keeps its power and only gives up its role, so the topic must move to a master
    // that takes over from a living one.
    ASSERT_TRUE(command("role", 0, "off"));
    ASSERT_TRUE(leads(1, {2}));
    ASSERT_TRUE(reaches(1, 2, "second-master") && reaches(2, 1, "to-second-master"));

    // Being switched off must outlast a loss of power: rank 0 comes back suspended and follows no
    // master, while the other two go on without it.
    ASSERT_TRUE(command("power", 0, "off") && command("power", 0, "on"));
    ASSERT_TRUE(gateway(0).wait_log("cls suspend chgn 0 to 1"));
    EXPECT_TRUE(reaches(1, 2, "without-it"));
    EXPECT_EQ(master_of(0), "");

    ASSERT_TRUE(command("role", 0, "on"));
    ASSERT_TRUE(leads(0, {1, 2}));
    ASSERT_TRUE(reaches(2, 1, "first-master") && reaches(1, 0, "to-first-master"));
    // What was said while it was out must not be delivered to it afterwards.
    EXPECT_FALSE(gateway(0).logged("heard without-it"));
}

TEST_F(Cluster, RunsARuleFromMemberToMemberAndArmsAll) {
    ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_CLUSTER) && start_three("fast_master"));
    ASSERT_TRUE(leads(0, {1, 2}) && syncs(0, 1) && syncs(0, 2));
    const std::string follower = id(1), source = id(2);
    // One rule for each value, so that the follower goes both ways with the source: "true" at the
    // source's DP 1 sets "true" at the follower's, and likewise "false".
    for (const std::string value : {"true", "false"})
        ASSERT_EQ(type("rule add " + value + " when " + source + " 1 == " + value + " then " +
                       follower + " 1 " + value)
                      .text,
                  "200\n");
    const auto set = [&](const std::string& gw, const std::string& value) {
        return type("phone set " + gw + " 1 " + value).status == 0;
    };
    const auto shows = [&](const std::string& value) {
        return type("phone get " + follower).text.find(" 1 = " + value) != std::string::npos;
    };
    // Successive calls must alternate the value. With the same one twice, shows would pass on what
    // the follower already had, and the rule would prove nothing.
    const auto follows = [&](const std::string& value) {
        return set(source, value) && eventually([&] { return shows(value); });
    };

    ASSERT_TRUE(type("arm 0").status == 0 && all_report("1"));
    ASSERT_TRUE(type("disarm").status == 0 && all_report("0"));

    ASSERT_EQ(type("cloud off").status, 0);
    ASSERT_TRUE(follows("true") && follows("false"));

    ASSERT_EQ(type("cloud on").status, 0);
    // The master and the follower are set apart, and the rule must still arrive; the master's log
    // has to show that it sent again.
    const std::string apart = "apart " + id(0) + ' ' + follower;
    ASSERT_EQ(type(apart + " on").status, 0);
    ASSERT_TRUE(follows("true"));
    EXPECT_TRUE(gateway(0).logged("lan_msg_resend cnt [2]"));

    ASSERT_TRUE(command("power", 0, "off"));
    ASSERT_TRUE(leads(1, {2}) && syncs(1, 2));
    // The new master must hold both rules added above before the source changes, hence the total
    // of 2.
    ASSERT_TRUE(gateway(1).wait_log("rule_type=1, total_num=2, need_update_num=2"));
    EXPECT_TRUE(follows("false") && follows("true"));
}

TEST_F(Cluster, AGatewayThatWasAwayLearnsTheModeWhoeverLeads) {
    ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_CLUSTER) && start_three("fast_master"));
    // First a member is away, then the master. Rank 1 is there in both rounds, so it is the one
    // that gets the mode.
    for (const int away : {2, 0}) {
        ASSERT_TRUE(leads(0, {1, 2}) && syncs(0, 1) && syncs(0, 2));
        ASSERT_TRUE(command("cable", away, "off"));
        // A mode of its own for each round, 3 for rank 2 and 1 for rank 0, so that the line in the
        // log belongs to this round.
        const std::string mode = std::to_string(away + 1);
        const std::string set = R"({"type":"MODE","tid":"t","uid":"u","value":")" + mode + "\"}";
        ASSERT_EQ(cloud_.send(id(1), 701, set), 0);
        ASSERT_TRUE(away == 0 ? leads(1, {2}) : leads(0, {1}));
        ASSERT_TRUE(command("cable", away, "on"));
        EXPECT_TRUE(gateway(away).wait_log("home securtiy mode set:" + mode)) << away;
    }
}

// The same line is awaited before and after the gateway leaves: it must learn of the other one
// anew, and its log must say that no node was saved.
TEST_F(Cluster, TheOneGatewayKeepsRadioAndPhoneOnTheBridgeAndForgetsTheOthersWhenItLeaves) {
    ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_BRIDGED) && start() && join());
    const std::string own = cloud_.device_id();
    EXPECT_EQ(type("pair light").status, 0);
    EXPECT_EQ(type("phone set light1 1 true").status, 0);

    const auto other = start_gateways(home_, 1, program("fast_master"));
    ASSERT_EQ(other.size(), 1u);
    const std::string learnt = "dev " + home_.device_id(*other[0]) + " home st  unknow -->> SAME";
    ASSERT_TRUE(gateway_.wait_log(learnt));
    ASSERT_EQ(cloud_.send(own, 11, "{}"), 0);  // the phone removes it
    // The program ends by itself on its removal. It must have ended before the cloud forgets it
    // and a new start binds it again.
    ASSERT_TRUE(gateway_.wait_end() && cloud_.remove(own) == 0 && gateway_.restart());
    ASSERT_EQ(cloud_.bind(GATEWAY_UUID, HOME_WAIT_MS), 0);
    EXPECT_TRUE(gateway_.wait_log(learnt));
    EXPECT_TRUE(gateway_.logged("no node saved"));
}

}  // namespace
