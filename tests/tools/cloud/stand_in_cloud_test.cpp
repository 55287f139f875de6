#include "tools/cloud/stand_in_cloud.h"
#include "tools/cloud/cloud_schema.h"

#include <gtest/gtest.h>
#include <httplib.h>

#include <filesystem>

#include "smart_frame/dp_model.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tests/eventually.h"
#include "tests/temp_dir.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_home.h"
#include "tools/cloud/cloud_products.h"
#include "tools/cloud/small_gateway.h"
#include "tools/radio/catalogue.h"

namespace fs = std::filesystem;

namespace {

// The gateway that SetUp registers. The cloud must know a uuid together with its key before a
// gateway may use it, so a second gateway needs its own cloud.add() first.
constexpr const char* UUID = "rori0123456789ab";
constexpr const char* AUTH_KEY = "0123456789abcdef0123456789abcdef";
constexpr const char* PID = "product1";

class Cloud : public testing::Test {
protected:
    void SetUp() override {
        CLOUD_OPTIONS_S options;
        // The reply repeats the command, so a test can tell that its very words reached this
        // callback: "it" comes back as "did it".
        options.admin = [](const std::string& body) { return "did " + body; };
        ASSERT_EQ(cloud.start(dir.path(), options), 0);
        ASSERT_EQ(cloud.add(UUID, AUTH_KEY, PID), 0);
    }

    // A gateway that has joined the home.
    std::unique_ptr<SmallGateway> join() {
        // The order matters: the gateway learns its addresses first, then starts without a home,
        // and only then does the cloud bind it. Being online comes some time after bind() has
        // returned, hence the wait.
        auto gw = std::make_unique<SmallGateway>(cloud.config(), UUID, AUTH_KEY);
        EXPECT_EQ(gw->fetch_urls(), 0);
        gw->start_unbound();
        EXPECT_EQ(cloud.bind(), 0);
        EXPECT_TRUE(eventually([&] { return gw->is_online(); }));
        return gw;
    }

    // One that only makes requests; quicker.
    std::unique_ptr<SmallGateway> activate(const char* uuid = UUID) {
        // No bind() and no broker session here, so cloud.set() and wait_report() are not for tests
        // that start this way. The uuid can be chosen to put two gateways side by side.
        auto gw = std::make_unique<SmallGateway>(cloud.config(), uuid, AUTH_KEY);
        EXPECT_EQ(gw->fetch_urls(), 0);
        EXPECT_TRUE(gw->activate_alone());
        return gw;
    }

    // Declared before the cloud, so it is destroyed after it: the servers are gone before their
    // directory is.
    const TempDir dir;
    StandInCloud cloud;
};

std::string error_code(const API_ANSWER_S& answer) {
    return json_string(answer.json.get(), "errorCode");
}

// Gives the result as JSON text, so that objects, arrays and plain values can all be compared with
// a string literal.
std::string result(const API_ANSWER_S& answer) {
    return json_text(cJSON_GetObjectItem(answer.json.get(), "result"));
}

TEST_F(Cloud, BindsCommandsAndSeesTheReport) {
    const auto gw = join();
    EXPECT_EQ(cloud.device_id(), gw->dev_id());
    EXPECT_EQ(gw->dev_id().size(), 20u);

    // Values go in as JSON text, so a string would need its own quotes. The gateway carries out
    // the command and reports it, and that report is what wait_report() hands over. Were none to
    // come, cJSON_IsTrue would be false for the null pointer and the check would simply fail.
    ASSERT_EQ(cloud.set("gw", 1, "true"), 0);
    EXPECT_TRUE(cJSON_IsTrue(cloud.wait_report("gw", 1).get()));
    // A report with a "cid" belongs to the device behind the gateway, here lamp1, and no longer to
    // "gw".
    ASSERT_EQ(gw->report(R"({"dps":{"1":false},"cid":"lamp1"})"), 0);
    EXPECT_TRUE(cJSON_IsFalse(cloud.wait_report("lamp1", 1).get()));
    // Waiting uses up the report but not the value: the shadow still holds false for lamp1 after
    // the line above has taken its report.
    EXPECT_EQ(result(gw->request("thing.shadow.properties.get", R"({"nodeIds":"lamp1"})")),
              R"([{"nodeId":"lamp1","property":[{"dpId":1,"value":false}]}])");

    ASSERT_EQ(gw->command_as_panel(R"({"dps":{"3":"on"}})"), 0);
    EXPECT_STREQ(cJSON_GetStringValue(cloud.wait_report("gw", 3).get()), "on");

    // What was waited for once is gone.
    EXPECT_FALSE(cloud.wait_report("gw", 1, 0));
    // -2 covers both a node that the home does not have and, below, data that is not JSON.
    EXPECT_EQ(cloud.set("nobody", 1, "true"), -2);
    EXPECT_EQ(cloud.send("gw", 11, "{}", "{type:reset_factory}"), -2) << "lost its quotes";
}

TEST_F(Cloud, GoesOnWhereItStopped) {
    const auto gw = join();
    ASSERT_EQ(cloud.set("gw", 2, "20"), 0);
    ASSERT_TRUE(cloud.wait_report("gw", 2));
    const std::string config = cloud.config();

    // The first cloud has to let go of its servers and its directory before another one starts
    // there. The gateway is told nothing; it finds its way back because the configuration stays
    // the same.
    cloud.stop();
    StandInCloud again;
    ASSERT_EQ(again.start(dir.path()), 0);
    EXPECT_EQ(again.config(), config);
    // The value set before the stop was kept on disk, as the new object has never seen a report of
    // it.
    EXPECT_NE(again.list().find("2 = 20"), std::string::npos);
    ASSERT_TRUE(eventually([&] { return gw->is_online(); }));
    ASSERT_EQ(again.set("gw", 1, "true"), 0);
    EXPECT_TRUE(again.wait_report("gw", 1));
}

TEST_F(Cloud, RefusesWhoItDoesNotKnow) {
    const auto gw = activate();
    // 401 means that the sender is not known, 403 that it is known but signed with the wrong
    // secret. The last row shows that activation gives a device a secret of its own: the auth key
    // is good for "uuid=" and not for "device=".
    const struct {
        const char* what;
        std::string sender;
        const char* secret;
        int status;
    } cases[] = {
        {"unknown uuid", "uuid=nobody", AUTH_KEY, 401},
        {"unknown device", "device=nobody", AUTH_KEY, 401},
        {"no sender", "uuid=", AUTH_KEY, 401},
        {"wrong key", std::string("uuid=") + UUID, "another", 403},
        {"auth key for a device", "device=" + gw->dev_id(), AUTH_KEY, 403},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const API_ANSWER_S answer =
            gw->request_as(c.sender, c.secret, "rori.device.active.info.get", "{}");
        EXPECT_EQ(answer.status, c.status);
        EXPECT_FALSE(answer.opens);
    }
    // The same refusal as a gateway meets it: without the right key it does not even get its
    // addresses.
    SmallGateway other(cloud.config(), UUID, "another");
    EXPECT_EQ(other.fetch_urls(), -1);
    // Uuid and key are right this time, so the request is let in and the refusal comes as an error
    // code inside the answer. Activation needs a token that the cloud has given out.
    const API_ANSWER_S stolen = gw->request_as(std::string("uuid=") + UUID, AUTH_KEY,
                                               "rori.device.active", R"({"token":"guessed"})");
    EXPECT_EQ(error_code(stolen), "TOKEN_INVALID");
}

TEST_F(Cloud, AnswersTheApis) {
    const auto gw = activate();
    ASSERT_EQ(cloud.timers(R"([{"id":"t1"},{"id":"t2"},{"id":"t3"}])"), 0);
    // Each row checks only a part of the result, because tokens, time zones and file names are not
    // fixed. With three timers, offset 1 and limit 1 must give just t2, while the count remains 3.
    const struct {
        const char* api;
        const char* body;
        const char* holds;  // part of the result
    } cases[] = {
        {"rori.device.active.info.get", "{}", R"("schema":"[{)"},
        {"rori.device.token.create", "{}", R"({"token":")"},
        {"rori.device.dynamic.config.get", R"({"type":"[\"rateRule\"]"})",
         R"({"rateRule":{"rules":[])"},
        {"rori.device.dynamic.config.get", R"({"type":"[\"timezone\"]"})", R"("stdTimeZone":")"},
        {"rori.device.timer.count", "{}", R"("count":3)"},
        {"rori.device.timer.get", R"({"offset":1,"limit":1})", R"({"timers":[{"id":"t2"}]})"},
        {"rori.device.versions.update", "{}", "true"},
        {"rori.device.oss.upload.filepath.get", "{}", "/files/up-"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.api);
        const API_ANSWER_S answer = gw->request(c.api, c.body);
        EXPECT_NE(result(answer).find(c.holds), std::string::npos) << result(answer);
    }

    EXPECT_EQ(error_code(gw->request("no.such.api")), "API_OR_API_VERSION_WRONG");
    // An API name may also select an answer file, as below, so a name with a path in it has to end
    // as an unknown API.
    EXPECT_EQ(error_code(gw->request("../cloud")), "API_OR_API_VERSION_WRONG");
    // The file is looked up when the request comes, so no restart is needed. The unnamed stream
    // closes at the end of the statement, which puts the whole text on disk before the request.
    std::ofstream(dir / "answers/no.such.api.json") << R"({"later":1})";
    EXPECT_EQ(result(gw->request("no.such.api")), R"({"later":1})");
}

TEST_F(Cloud, BelievesWhoRunsARuleOfTheClusterUntilThatOneDropsIt) {
    const auto master = activate();
    ASSERT_EQ(cloud.add("rori0123456789ac", AUTH_KEY, PID), 0);
    const auto member = activate("rori0123456789ac");
    ASSERT_EQ(cloud.put_rule(R"({"id":"hall"})", {.tell = false, .linkage_type = 2}), 0);
    // Sends the full list of rules that this gateway says it runs, then reads what the cloud now
    // holds for "hall". An empty list means that it runs none.
    const auto tells = [&](SmallGateway& gw, const std::string& rules) {
        (void)gw.request("rori.device.linkage.rule.takeover.all",
                         R"({"linkageType":2,"successList":[)" + rules + "]}");
        return cloud.home().rules["hall"].code;
    };
    // The claim names the rule in the state the cloud has recorded, so the time is read back and
    // not made up.
    const std::string time = std::to_string(cloud.home().rules["hall"].modified);
    EXPECT_EQ(tells(*master, R"({"ruleId":"hall","gmtModified":)" + time + '}'), "200");
    // The member's empty list must not clear the rule, since the master is the one that claimed
    // it. Only the master's own empty list does so in the next step.
    EXPECT_EQ(tells(*member, ""), "200");
    EXPECT_EQ(tells(*master, ""), "");
}

TEST_F(Cloud, KeepsMetasThatComeAsAnObjectOrAsItsText) {
    const auto gw = activate();
    for (const char* body :
         {R"({"metas":{"a":1}})", R"({"metas":"{\"b\":2}"})", R"({"metas":[3]})"})
        EXPECT_EQ(result(gw->request("rori.device.meta.save", body)), "true");
    const CLOUD_HOME_S home = cloud.home();
    // The object and its text form are merged into one map with the values kept as text, so 1
    // becomes "1". The array is answered with true as well but adds nothing.
    EXPECT_EQ(home.metas, (decltype(home.metas){{"a", "1"}, {"b", "2"}}));
}

TEST(CloudProducts, EachKindOfTheRadioHasASchemaThatAGatewayTakes) {
    for (const RADIO_DEVICE_S& row : radio_catalogue()) {
        // The product is the part of the maker's name after its second underscore. The search
        // starts at 1 to pass over the first one: "_TZ18_homelight0000001" has the next at 5,
        // which leaves "homelight0000001". Rows without habits share one fixed product.
        const std::string pid =
            radio_has_habits(row) ? row.maker.substr(row.maker.find('_', 1) + 1) : "oe0cpnjg";
        std::shared_ptr<const DEV_SCHEMA_S> parsed;
        EXPECT_EQ(gw_device_schema_parse(cloud_product_schema(pid), parsed), 0) << row.kind;
        EXPECT_EQ(cloud_schema("", pid), cloud_product_schema(pid));
    }
}

TEST(CloudProducts, AnAnswerIsTheValueThatWasSentAsNearAsTheDeviceGets) {
    // How near a number must be depends on its range. A gap of 2 passes where the most is 1000,
    // while a gap of 1 fails between 5 and 35. A bool must match exactly, and for a string another
    // text counts as an answer too.
    const CLOUD_DP_S yes_or_no = {.type = "bool"}, text = {.type = "string"},
                     brightness = {.type = "value", .most = 1000},
                     warmth = {.type = "value", .least = 5, .most = 35};
    const struct {
        const CLOUD_DP_S& dp;
        const char *sent, *reported;
        bool is_answer;
    } cases[] = {
        {yes_or_no, "true", "false", false}, {brightness, "502", "500", true},
        {brightness, "700", "500", false},   {warmth, "23", "22", false},
        {text, "\"a\"", "\"b\"", true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(cloud_dp_answers(c.dp, c.sent, c.reported), c.is_answer) << c.sent << c.reported;
}

TEST_F(Cloud, MisbehavesAsTold) {
    const auto gw = activate();
    const char* api = "rori.device.timer.count";
    // The first argument is how many requests are hit. It is 1 throughout, so each fault is used
    // up by the request after it and cannot spill into the next check.
    cloud.fail(1, 500);
    EXPECT_EQ(gw->request(api).status, 500);
    cloud.fail(1, "DEVICE_ALREADY_BIND");
    EXPECT_EQ(error_code(gw->request(api)), "DEVICE_ALREADY_BIND");
    for (const CLOUD_SPOIL_E how : {CLOUD_SPOIL_E::CUT, CLOUD_SPOIL_E::FOREIGN}) {
        cloud.spoil(1, how);
        EXPECT_FALSE(gw->request(api).opens);
    }
    ASSERT_EQ(cloud.script(R"({"answer":{"rori.device.timer.count":{"code":"5001"}}})"), 0);
    EXPECT_EQ(result(gw->request(api)), R"({"code":"5001"})");
    // An empty answer takes the scripted one away, and the cloud counts its timers again.
    ASSERT_EQ(cloud.answer(api, ""), 0);
    EXPECT_NE(result(gw->request(api)).find("count"), std::string::npos);
}

TEST_F(Cloud, LosesTheBrokerAndGetsItBack) {
    const auto gw = join();
    ASSERT_EQ(cloud.broker_restart(), 0);
    ASSERT_EQ(cloud.set("gw", 2, "5"), 0);  // waits for its own session
    ASSERT_TRUE(eventually([&] { return gw->is_online(); }));
    ASSERT_EQ(cloud.set("gw", 1, "false"), 0);
    EXPECT_TRUE(cJSON_IsFalse(cloud.wait_report("gw", 1).get()));

    // A frozen broker holds messages back and does not lose them: the gateway's report is
    // accepted, stays out during the short wait and arrives after the thaw. Data point 9 is used
    // nowhere else in this test, so no older report can be mistaken for it.
    cloud.broker_freeze(true);
    ASSERT_EQ(gw->report(R"({"dps":{"9":7}})"), 0);
    EXPECT_FALSE(cloud.wait_report("gw", 9, 300));
    cloud.broker_freeze(false);
    EXPECT_TRUE(cloud.wait_report("gw", 9));
}

TEST_F(Cloud, TellsARemovedGateway) {
    const auto gw = join();
    ASSERT_EQ(cloud.remove(), 0);
    EXPECT_EQ(error_code(gw->request("rori.device.dynamic.config.get")), "DEVICE_REMOVED");
    // The request above is refused at once, but the gateway's session ends in its own time, so
    // this has to be waited for.
    EXPECT_TRUE(eventually([&] { return gw->was_refused(); }));
    EXPECT_EQ(cloud.set("gw", 1, "true"), -2);
}

TEST_F(Cloud, OffersFirmware) {
    const auto gw = activate();
    std::ofstream(dir / "new.bin") << "hello";
    ASSERT_EQ(cloud.upgrade("gw", dir / "new.bin", "1.1.0"), 0);
    const API_ANSWER_S answer = gw->request("rori.device.upgrade.silent.get");
    // Points into answer.json, so answer has to live as long as info is used.
    const cJSON* info = cJSON_GetObjectItem(answer.json.get(), "result");
    EXPECT_EQ(json_string(info, "url"), cloud.url() + "/files/new.bin");
    EXPECT_EQ(cJSON_GetNumberValue(cJSON_GetObjectItem(info, "size")), 5);
    // The hmac is keyed with the secret of this one device, which is fetched here to work out the
    // same value: first the SHA-256 of the file, then the keyed digest over it.
    const API_ANSWER_S keys = gw->request("rori.device.active.info.get");
    const std::string key = json_string(cJSON_GetObjectItem(keys.json.get(), "result"), "secKey");
    EXPECT_EQ(json_string(info, "hmac"), cloud_hex(cloud_file_digest(key, cloud_sha256("hello"))));
    EXPECT_EQ(cloud.get_file("new.bin"), "hello");
    // The offer was handed out once above, so asking again brings no result object.
    const API_ANSWER_S again = gw->request("rori.device.upgrade.silent.get");
    EXPECT_FALSE(cJSON_IsObject(cJSON_GetObjectItem(again.json.get(), "result")));
}

TEST_F(Cloud, ServesFilesWithFaults) {
    const std::string bytes(100000, 'x');
    httplib::SSLClient client("localhost", atoi(cloud.url().substr(18).c_str()));
    client.set_ca_cert_path(cloud.ca_path().c_str());

    cloud.put_file("whole", bytes);
    // A range from 99990 with an open end, written as -1, leaves 10 of the 100000 bytes.
    auto res = client.Get("/files/whole", {httplib::make_range_header({{99990, -1}})});
    ASSERT_TRUE(res);
    EXPECT_EQ(res->status, 206);
    EXPECT_EQ(res->body.size(), 10u);

    // One cut spoils the first transfer, which the client returns as no result at all. The second
    // one runs through, as the fault is used up.
    cloud.put_file("cut", bytes, {.cuts = 1});
    EXPECT_FALSE(client.Get("/files/cut"));
    res = client.Get("/files/cut");
    ASSERT_TRUE(res);
    EXPECT_EQ(res->body, bytes);

    // A server without ranges ignores the header and sends everything with 200, so a client must
    // not add such a body to what it already has.
    cloud.put_file("plain", bytes, {.ranges = false});
    res = client.Get("/files/plain", {httplib::make_range_header({{99990, -1}})});
    ASSERT_TRUE(res);
    EXPECT_EQ(res->status, 200);
    EXPECT_EQ(res->body, bytes);

    // Uploads lie beside what the cloud hands out and replace none of it.
    EXPECT_EQ(client.Put("/files/whole", "new", "text/plain")->status, 403);
    EXPECT_EQ(client.Put("/files/up-1", "log", "text/plain")->status, 200);
    EXPECT_EQ(cloud.get_file("up-1"), "log");
}

TEST_F(Cloud, TakesCommandsFromItsOwnerOnly) {
    httplib::SSLClient client("localhost", atoi(cloud.url().substr(18).c_str()));
    client.set_ca_cert_path(cloud.ca_path().c_str());
    EXPECT_EQ(client.Post("/admin", "it", "text/plain")->status, 403);
    // The proof is made from the cloud's directory, so whoever sends it must have access to that
    // directory.
    const httplib::Headers proof = {{"Authorization", cloud_admin_proof(dir.path())}};
    EXPECT_EQ(client.Post("/admin", proof, "it", "text/plain")->body, "did it");
}

TEST_F(Cloud, ServersTakeNewCertificates) {
    // Somebody else's certificate, handed out to a gateway that asks for it.
    fs::copy_file(cloud.ca_path(), dir / "ca/elsewhere-443.pem");
    httplib::SSLClient client("localhost", atoi(cloud.url().substr(18).c_str()));
    client.set_ca_cert_path(cloud.ca_path().c_str());
    // The file is found by host and port, so "elsewhere" with 443 hits elsewhere-443.pem and
    // "nowhere" hits nothing.
    for (const auto& [host, status] : {std::pair("elsewhere", 200), std::pair("nowhere", 404)}) {
        const std::string target = std::string("/ca?host=") + host + "&port=443&ts=1&uuid=" + UUID;
        EXPECT_EQ(client.Post(cloud_sign(AUTH_KEY, target), "", "text/plain")->status, status);
    }

    const auto reaches = [&] {
        // A new gateway each time, so that no connection from before the change of certificate is
        // used again.
        return SmallGateway(cloud.config(), UUID, AUTH_KEY).fetch_urls() == 0;
    };
    ASSERT_TRUE(reaches());
    const struct {
        const char* what;
        CLOUD_CERT_S cert;
    } cases[] = {
        {"unknown", {}},
        {"expired", {.valid_s = -60}},
        {"foreign name", {.host = "elsewhere", .address = "192.0.2.1"}},
    };
    // "unknown" has to come first, while the file of trusted certificates is still the cloud's
    // own. The later rows overwrite that file with the certificate just made, so the copy must
    // follow api_certificate().
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ASSERT_EQ(cloud.api_certificate(c.cert), 0);
        // Trusted, so that only the date or the name can be what is refused.
        const std::string trusted = c.what == std::string("unknown") ? "" : dir / "api-cert.pem";
        if (!trusted.empty())
            fs::copy_file(trusted, cloud.ca_path(), fs::copy_options::overwrite_existing);
        EXPECT_FALSE(reaches());
    }
}

}  // namespace
