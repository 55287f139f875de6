/*
 * Runs a panel's LAN device service through whole scenarios, with the test playing the cluster,
 * the client and the cloud. A test takes a role, feeds in events or messages, lets the hand-set
 * clock run and compares the notes that the fakes wrote. Taking notes removes them, so an
 * expectation covers only what came since the last take of that prefix, and the order of the takes
 * is part of the test. The times given to pass belong to the service's delays and retries and to
 * the expectations after them.
 */
#include "components/lan_device/lan_world.h"
#include "lan_device/lan_dev_localkey.h"
#include "lan_device/rori_lan_dev.h"
#include "network_link/events.h"
#include "one_life.h"
#include "runtime/json_ptr.h"
#include "storage/rcd_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "temp_dir.h"
#include "tests/mutator.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// All three are 16 characters long, while the four characters of "0123" used below are never
// handed to the client. They need no JSON escaping, which node relies on.
const std::string KEY = "key-of-the-cloud";
const std::string NEW_KEY = "the-second-key-2";
const std::string OWN_KEY = "key-of-a-mirror3";
const std::string ON = R"({"dps":{"1":true}})";

// The id is escaped but the key is pasted in as it stands, so a key containing a quote would spoil
// the whole answer.
std::string node(const std::string& id, const std::string& key) {
    return R"({"devId":)" + json_quoted(id) + R"(,"cadVersion":"1.0.5","localKey":")" + key + "\"}";
}

// Both arguments are the inside of a JSON array without its brackets, so callers set the commas
// themselves and can slip in entries of the wrong type.
void cloud_knows(const std::string& nodes, const std::string& refused = "") {
    cloud_answers(R"({"success":[],"nodes":[)" + nodes + R"(],"fail":[)" + refused + "]}");
}

// Until the client has been told what to do with it.
bool joins(const std::string& id) {
    // An older note would end the wait below at once, before this join was handled. The match is
    // by prefix: for the id a it also removes "disconnect all".
    take("disconnect " + id);
    client_tells(LPC_EVENT_JOIN, id);
    return pass_until_noted("disconnect " + id);
}

class LanDevice : public testing::Test {
protected:
    void SetUp() override { boot(dir_.path()); }
    void TearDown() override {
        // Checked after each test of the fixture, whatever its subject: no device key may show up
        // in the log.
        for (const std::string& key : {KEY, NEW_KEY, OWN_KEY})
            EXPECT_EQ(whole_log().find(key), std::string::npos);
    }

    // Makes the panel master and gives the devices a minute to count as online. The last take
    // drops the notes of this phase, so a test starts with none.
    static void lead_with(const TEXTS& ids) {
        take_role(LAN_CLS_ST_MASTER);
        for (const std::string& id : ids) client_tells(LPC_EVENT_CON, id);
        pass(60'000);
        take("");
    }

    TempDir dir_;
};

// --- keys

TEST_F(LanDevice, KeysComeFromTheCloudAndFollowIt) {
    lead_with({});
    // The 7 and the node without a key must not stop the good entry behind them. The entry with
    // the short key gives no key note.
    cloud_knows(R"(7,{"devId":"a"},)" + node("short", "0123") + ',' + node("a\"", KEY));
    ASSERT_TRUE(joins("a\""));
    EXPECT_THAT(take("cloud"), ElementsAre(R"(cloud {"devIds":["a\""]})"));
    EXPECT_THAT(take("key"), ElementsAre("key a\" " + KEY + " 1.0.5"));
    client_tells(LPC_EVENT_CON, "a\"");
    pass(10'000);

    cloud_knows(node("a\"", NEW_KEY) + ',' + node("short", "0123"));
    ASSERT_TRUE(joins("short"));
    EXPECT_THAT(take("key"), ElementsAre("key a\" " + NEW_KEY + " 1.0.5")) << "nobody has asked";
    client_tells(LPC_EVENT_CON, "a\"");
    pass(10'000);

    // Being refused by the cloud takes the device offline, although the client never reported its
    // connection as lost.
    cloud_knows("", R"("a\"","stranger")");
    ASSERT_TRUE(joins("stranger"));
    EXPECT_THAT(take("online"), ElementsAre("online a\" 1", "online a\" 1", "online a\" 0"))
        << "the new key brings a new connection";
    // Devices that have left are no longer asked for. The refused one has not left, so the next
    // request still names it beside b.
    client_tells(LPC_EVENT_LEAVE, "stranger");
    client_tells(LPC_EVENT_LEAVE, "short");
    pass(10'000);
    take("cloud");
    ASSERT_TRUE(joins("b"));
    EXPECT_THAT(take("cloud"), ElementsAre(R"(cloud {"devIds":["a\"","b"]})"));
}

TEST_F(LanDevice, AfterThreeFailuresTheMirrorsKeyServesUntilTheRetry) {
    lead_with({});
    // A second source of keys, which has one for a and fails with -6 for b. It sets no version, so
    // the key note for a ends after the key.
    rori_lan_dev_reg_get_con_info_cb([](const std::string& id, LAN_DEV_CON_INFO_S& info) {
        return id == "a" ? (info.local_key = OWN_KEY, 0) : -6;
    });
    // Empty text cannot be parsed, so each request fails although the cloud counts as connected.
    // It takes three such failures before the other source is used.
    cloud_answers("");
    ASSERT_TRUE(joins("a"));
    EXPECT_THAT(take("cloud"), SizeIs(3));
    EXPECT_THAT(take("key"), ElementsAre("key a " + OWN_KEY));
    client_tells(LPC_EVENT_DISCON, "a");
    ASSERT_TRUE(joins("b"));

    cloud_knows(node("a", KEY) + ',' + node("b", KEY));
    // The cloud would answer again, yet nothing new comes in the first 1,700 s. The final wait
    // starts at 2,800 s, and it must bring the keys of both devices.
    pass(1'700'000);
    EXPECT_THAT(take("key"), IsEmpty());
    pass(1'100'000);
    EXPECT_TRUE(pass_until_noted("key a " + KEY) && pass_until_noted("key b " + KEY));
}

// The three starts share one folder, so what was saved is what the next one finds. The fixture is
// not used, since its SetUp would already have booted.
TEST(LanDeviceKeys, ServeAfterAStartWithoutTheCloudButNotTheNextHome) {
    const TempDir dir;
    one_life([&] {
        boot(dir.path());
        take_role(LAN_CLS_ST_MASTER);
        cloud_knows(node("a", KEY), R"("b")");
        ASSERT_TRUE(joins("a") && joins("b"));
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    one_life([&] {
        boot(dir.path());
        take_role(LAN_CLS_ST_MASTER);
        ASSERT_TRUE(joins("a") && joins("b"));
        EXPECT_THAT(take("key"), ElementsAre("key a " + KEY + " 1.0.5"));
        // The reset must also reach the store: the third start reads what is saved here and may
        // not find a's key again.
        reset_tell(GW_RESET_LOCAL_UNACTIVE);
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    one_life([&] {
        boot(dir.path());
        take_role(LAN_CLS_ST_MASTER);
        ASSERT_TRUE(joins("a"));
        EXPECT_THAT(take("key"), IsEmpty());
    });
}

// --- the list

TEST_F(LanDevice, TheListFollowsEachDeviceBesideOneThatFlaps) {
    take_role(LAN_CLS_ST_MASTER);
    client_tells(LPC_EVENT_CON, "a");
    // Even seconds connect and odd ones disconnect, ending connected at second 10. A device is
    // announced only after staying connected for a while, so "flaps" is not, and its changes must
    // not restart the wait of a.
    for (int second = 0; second < 11; second++) {
        client_tells(second % 2 ? LPC_EVENT_DISCON : LPC_EVENT_CON, "flaps");
        pass(1000);
    }
    EXPECT_THAT(take("online"), ElementsAre("online me 1", "online a 1"));
    EXPECT_THAT(take("LAN_DEV_LIST"), ElementsAre(R"(LAN_DEV_LIST_SYNC {"list":"a,me"})"));
    client_tells(LPC_EVENT_LEAVE, "flaps");

    client_tells(LPC_EVENT_DISCON, "a");
    client_tells(LPC_EVENT_CON, "a");
    // A master does not adopt a list from others, so x leaves no trace. The question after it is
    // answered with the master's own list.
    cluster_brings("LAN_DEV_LIST_SYNC", R"({"list":"x"})");
    cluster_brings("LAN_DEV_LIST_QR", "{}");
    pass(11'000);
    EXPECT_THAT(take("online"), ElementsAre("online a 1")) << "it may have reported meanwhile";
    EXPECT_THAT(take("LAN_DEV_LIST"), ElementsAre(R"(LAN_DEV_LIST_QR_RSP>other {"list":"a,me"})"));

    take("disconnect");
    // Giving up the master role closes all connections but keeps the known list. The first list of
    // the new master announces a again, and its repetition is silent.
    take_role(LAN_CLS_ST_NODE);
    EXPECT_THAT(take("disconnect"), ElementsAre("disconnect all"));
    EXPECT_EQ(rori_lan_dev_list_find("a"), 0);
    for (int i = 0; i < 2; i++) cluster_brings("LAN_DEV_LIST_SYNC", R"({"list":"a,me"})");
    EXPECT_THAT(take("online"), ElementsAre("online a 1")) << "the first of this master";
    for (const char* text : {R"({"list":"me,,b"})", R"({"list":"me,b"})", R"({"list":7})", "{"})
        cluster_brings("LAN_DEV_LIST_SYNC", text);
    EXPECT_THAT(take("online"), ElementsAre("online b 1", "online a 0"));
}

TEST_F(LanDevice, ANodeAsksInRoundsUntilItHasTheList) {
    take_role(LAN_CLS_ST_NODE);
    pass(60'000);
    EXPECT_THAT(take("LAN_DEV_LIST_QR"), SizeIs(3));
    EXPECT_THAT(take("LAN_SUBDEV_OL_QR"), SizeIs(2));
    ASSERT_TRUE(pass_until_noted("LAN_DEV_LIST_QR"));
    // The list in the second answer names subdevices that are offline, so x appears behind the
    // minus sign. The 7 is skipped.
    cluster_brings("LAN_DEV_LIST_QR_RSP", R"({"list":"gw"})");
    cluster_brings("LAN_SUBDEV_OL_QR_RSP", R"([{"list":"x", "gwid":"gw"},7])");
    EXPECT_THAT(take("behind"), ElementsAre("behind gw + -x"));
    take("LAN_");
    pass(200'000);
    EXPECT_THAT(take("LAN_"), IsEmpty());
    EXPECT_EQ(rori_lan_dev_list_find("gw"), 0);

    take("online");
    ASSERT_EQ(EVENT_LAN_LINKAGE.tell(), 0);
    ASSERT_TRUE(pass_until_noted("LAN_DEV_LIST_QR"));
    cluster_brings("LAN_DEV_LIST_QR_RSP", R"({"list":"gw"})");
    EXPECT_THAT(take("online"), ElementsAre("online gw 1")) << "it has missed reports";
}

// --- queries and reports

TEST_F(LanDevice, TheMasterAsksOnceForAllAskers) {
    lead_with({"gw"});
    ASSERT_EQ(rori_lan_dev_dp_query("gw", "gw") | rori_lan_dev_dp_query("gw", "x"), 0);
    // Another panel asks for x and y five times within 2,250 ms, while x is also wanted here. The
    // client must still see each query once.
    for (int i = 0; i < 5; i++) {
        cluster_brings("LAN_DP_QUERY", R"({"dev":"gw", "cid": "x,y"})");
        pass(450);
    }
    EXPECT_THAT(take("query"), ElementsAre("query gw", "query gw x", "query gw y"));

    client_answers("gw", ON);
    client_reports("gw", "{}");
    client_answers("unasked", ON);
    EXPECT_THAT(take("a"), ElementsAre("answer gw " + ON, "all gw {}"));
    EXPECT_THAT(take("LAN_DP"),
                ElementsAre(R"(LAN_DP_QUERY_RSP>other {"dev":"gw", "data": )" + ON + '}',
                            R"(LAN_DP_UP {"dev":"gw", "data":{}})"));
    pass(85'000);
    client_answers("gw", ON);
    EXPECT_THAT(take("answer"), IsEmpty());
}

// The list of the others shows nothing of it.
TEST_F(LanDevice, AllPanelsHearADeviceThatHadLostItsConnection) {
    lead_with({"lamp"});
    // Both panels asked only about gw, 90 s before lamp returns, and that is enough to be
    // remembered. The master then queries lamp by itself and answers "other" alone, since the fake
    // cluster no longer counts "gone" as a member.
    for (const char* panel : {"other", "gone"})
        cluster_brings("LAN_DP_QUERY", R"({"dev":"gw"})", panel);
    pass(90'000);
    client_tells(LPC_EVENT_DISCON, "lamp");
    client_tells(LPC_EVENT_CON, "lamp");
    take("");
    pass(13'000);
    EXPECT_THAT(take("query"), ElementsAre("query lamp"));
    client_answers("lamp", ON);
    EXPECT_THAT(take("LAN_DP"),
                ElementsAre(R"(LAN_DP_QUERY_RSP>other {"dev":"lamp", "data": )" + ON + '}'));
}

TEST_F(LanDevice, ANodeGathersItsQueriesAndHearsWhatItWatches) {
    take_role(LAN_CLS_ST_NODE);
    // The ids a to q are 17, one more than a message takes: the first carries 16 and the second
    // only q.
    for (char cid = 'a'; cid < 'a' + 17; cid++) rori_lan_dev_dp_query("gw", {&cid, 1});
    pass(1000);
    EXPECT_THAT(
        take("LAN_DP_QUERY"),
        ElementsAre(R"(LAN_DP_QUERY> {"dev":"gw", "cid": "a,b,c,d,e,f,g,h,i,j,k,l,m,n,o,p"})",
                    R"(LAN_DP_QUERY> {"dev":"gw", "cid": "q"})"));
    EXPECT_EQ(cluster_brings("LAN_DP_QUERY_RSP", R"({"dev":"gw","data":[]})"), -8);
    cluster_brings("LAN_DP_QUERY_RSP", R"({"dev":"gw","data":)" + ON + '}');
    EXPECT_THAT(take("answer"), ElementsAre("answer gw " + ON));

    ASSERT_EQ(rori_lan_watch_dev_dp_set({"ab", "cd"}), 0);
    EXPECT_TRUE(would_push(R"({"dev":"ab","data":{}})"));
    EXPECT_FALSE(would_push(R"({"dev":"a","data":{}})"));
    cluster_brings("LAN_DP_UP", R"({"dev":"ab","data":7})");
    cluster_brings("LAN_DP_UP", R"({"dev":"ab","data":)" + ON + '}');
    // On a node, a report from its own client is neither told nor published, even for the watched
    // cd.
    client_reports("cd", ON);
    EXPECT_THAT(take("report"), ElementsAre("report ab " + ON));
    EXPECT_THAT(take("LAN_DP_UP"), IsEmpty());
}

TEST_F(LanDevice, TheTextsOfCommandsAndReportsStayOutOfTheLog) {
    const std::string secret = R"({"dps":{"1":true,"24":"OpenSesame"}})";
    lead_with({"lock"});
    EXPECT_EQ(rori_lan_dev_dp_send("lock", secret), 0);
    EXPECT_THAT(take("tcp"), ElementsAre(testing::HasSubstr("OpenSesame")));
    client_reports("lock", secret);
    client_answers("lock", secret);
    cluster_brings("LAN_CNTL_SEND", R"({"cmd":"DP_SEND","dev":"lock","data":)" + secret + '}');
    cluster_brings("LAN_DP_UP", R"({"dev":"lock","data":)" + secret + '}');
    cluster_brings("LAN_DP_QUERY_RSP", R"({"dev":"lock","data":)" + secret + '}');
    // Without its closing brace the text cannot be parsed, so there are no single values to mask.
    // It must stay out of the log all the same.
    cluster_brings("LAN_DP_QUERY_RSP", R"({"dev":"lock","data":)" + secret);  // cut off

    EXPECT_THAT(whole_log(), testing::HasSubstr(R"({"1":true,"24":"***"})"));
    EXPECT_THAT(whole_log(), testing::Not(testing::HasSubstr("OpenSesame")));
}

TEST_F(LanDevice, AGatewaysWordChangesOnlyTheDevicesThatItNames) {
    const auto tells = [](const std::string& data) {
        client_brings_request("gw",
                              R"({"reqType":"subdev_online_stat_report","data":)" + data + '}');
    };
    const auto state_of = [](const char* gw, const char* cid) {
        LAN_SUBDEV_STATE_E state;
        EXPECT_EQ(rori_lan_subdev_online_query(gw, cid, state), 0);
        return state;
    };
    lead_with({});
    client_tells(LPC_EVENT_CON, "gw");
    pass(20'000);
    EXPECT_THAT(take("tcp"),
                ElementsAre(R"(tcp 64 gw {"reqType":"subdev_online_stat_query", "data":{}})"));
    EXPECT_EQ(state_of("gw", "x"), LAN_SUBDEV_UNKNOWN);

    for (const char* part : {R"({"offline":["x"]})", R"({"offline":["y",7]})", "7"}) tells(part);
    pass(3000);
    // x is already offline and z was never reported offline, so only the return of y is a change.
    // With the first batch that makes two notes and two sync messages.
    for (const char* data :
         {R"({"offline":["x"]})", R"({"online":["z"]})", R"({"online":["y"]})"}) {
        tells(data);
        pass(3000);
    }
    EXPECT_THAT(take("behind gw"), ElementsAre("behind gw + -x,y", "behind gw +y -"));
    EXPECT_THAT(take("LAN_SUBDEV_OL_SYNC"), SizeIs(2));
    EXPECT_EQ(state_of("gw", "x"), LAN_SUBDEV_OFFLINE);
    EXPECT_EQ(state_of("gw", "y"), LAN_SUBDEV_ONLINE);
}

// --- commands

TEST_F(LanDevice, EachKindOfRequestTakesTheRouteOfTheRole) {
    // Each row holds a call, the cluster message it becomes on a node and the client call it
    // becomes on the master. Texts are compared exactly, spaces included.
    const struct {
        std::function<int()> send;
        std::string message, over_tcp;
    } kinds[] = {
        {[] { return rori_lan_dev_dp_send("a", R"({"devId":"a","dps":{}})"); },
         R"({"cmd":"DP_SEND", "dev":"a", "data": {"devId":"a","dps":{}}})",
         R"(tcp dp a {"devId":"a","dps":{},"uid":"me"})"},
        {[] { return rori_lan_dev_dp_send("a", R"({"cid":"x"})"); },
         R"({"cmd":"DP_SEND", "dev":"a", "data": {"cid":"x"}})", R"(tcp dp a {"cid":"x"})"},
        {[] { return rori_lan_dev_scene_exe("a", "7", "1"); },
         R"({"cmd":"SCENE", "dev":"a", "data": {"gid":"7","sid":"1"}})", "tcp scene a 7 1"},
        {[] { return rori_lan_dev_rule_exe("a", "r\""); },
         R"({"cmd":"RULEID", "dev":"a", "data": {"sceneId":"r\""}})", "tcp rule a r\""},
        {[] { return rori_lan_com_data_send("a", "{}"); },
         R"({"cmd":"COM_SEND", "dev":"a", "data": {}})",
         R"(tcp 64 a {"reqType":"gw_cc_lan_com_data", "data":{}})"},
    };
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.message);
        take_role(LAN_CLS_ST_NONE);
        EXPECT_EQ(kind.send(), LAN_DEV_NO_MASTER);
        take_role(LAN_CLS_ST_NODE);
        EXPECT_EQ(kind.send(), 0);
        EXPECT_THAT(take("LAN_CNTL"), ElementsAre("LAN_CNTL_SEND> " + kind.message));
        take_role(LAN_CLS_ST_MASTER);
        // The master sends once for itself and once for a node's message. Both ways must end in
        // the same client call, hence the same note twice.
        EXPECT_EQ(kind.send() | cluster_brings("LAN_CNTL_SEND", kind.message), 0);
        EXPECT_THAT(take("tcp"), ElementsAre(kind.over_tcp, kind.over_tcp));
    }
    for (const char* bad : {"[", R"({"cmd":"DP_SEND","dev":"a","data":"x"})",
                            R"({"cmd":"SCENE","dev":"a","data":{"gid":7,"sid":"1"}})"})
        EXPECT_EQ(cluster_brings("LAN_CNTL_SEND", bad), -8) << bad;

    // Requests to the panel's own id run on the spot and need no master. The rule "lost" is
    // unknown to the scene fake and leaves no note.
    take_role(LAN_CLS_ST_NONE);
    take("");
    EXPECT_EQ(rori_lan_dev_rule_exe("me", "night") | rori_lan_com_data_send("me", "{}"), 0);
    EXPECT_EQ(rori_lan_dev_rule_exe("me", "lost"), -6);
    EXPECT_THAT(take(""), ElementsAre("here rule", "data {}"));
}

TEST_F(LanDevice, SurvivesSpoiltInput) {
    const std::pair<const char*, std::string> messages[] = {
        {"LAN_DEV_LIST_SYNC", R"({"list":"a,gw"})"},
        {"LAN_DEV_LIST_QR_RSP", R"({"list":"a,gw"})"},
        {"LAN_SUBDEV_OL_QR_RSP", R"([{"list":"x,y","gwid":"gw"}])"},
        {"LAN_DP_QUERY", R"({"dev":"gw","cid":"x,y"})"},
        {"LAN_DP_QUERY_RSP", R"({"dev":"gw","data":)" + ON + '}'},
        {"LAN_DP_UP", R"({"dev":"a","data":)" + ON + '}'},
        {"LAN_CNTL_SEND", R"({"cmd":"DP_SEND","dev":"a","data":)" + ON + '}'},
        {"LAN_CNTL_SEND", R"({"cmd":"SCENE","dev":"a","data":{"gid":"7","sid":"1"}})"},
        {"LAN_CNTL_SEND", R"({"cmd":"RULEID","dev":"a","data":{"sceneId":"r"}})"},
    };
    lead_with({"a", "gw"});
    // The role changes in about one round of 16, so messages also arrive in a role they are not
    // meant for. The result tells whether the round left a note.
    fuzz([&](Mutator& mutate) {
        if (mutate.one_in(16)) take_role(mutate.one_in(2) ? LAN_CLS_ST_NODE : LAN_CLS_ST_MASTER);
        const auto& [name, sound] = mutate.pick(messages);
        (void)cluster_brings(name, mutate.json(sound));
        pass(100);
        return !take("").empty();
    });
}

}  // namespace
