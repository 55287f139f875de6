// From the app to a Zigbee device and back: commands, reports, groups and scenes.
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "tests/home/home_fixture.h"
#include "tools/phone/stand_in_phone.h"

namespace {

constexpr RADIO_ATTR_S ON = {0x0006, 0x0000}, LEVEL = {0x0008, 0x0000}, HUE = {0x0300, 0x0000};
constexpr RADIO_ATTR_S MODULE_VALUE = {RADIO_DP_CLUSTER, 2};
constexpr int DP_COMMAND = 5, DP_REPORT = 4;
constexpr int64_t HEARTBEAT_MS = 230'000;  // a little more than a mains device may be silent
constexpr int PATIENCE_MS = 60'000;

class ZigbeeCommands : public HomeTest {
protected:
    bool begin(const std::string& name = "fast_master") {
        return open() && home_.configure(R"({"log_level":4})") && start(name) && join() &&
               gateway_.wait_log("rori_zigbee_init_commplete_process finish");
    }

    bool is_online(const std::string& id) {
        const auto devices = cloud_.home().devices;
        return devices.contains(id) && devices.at(id).online;
    }

    std::string pairs(const std::string& kind) {
        EXPECT_EQ(cloud_.permit(254), 0);
        const std::string id = radio_.pair(kind);
        EXPECT_TRUE(eventually([&] { return is_online(id); })) << kind;
        return id;
    }

    bool holds(const std::string& id, RADIO_ATTR_S at, const RADIO_BYTES& value) {
        return eventually([&] { return radio_.get(id, at) == value; });
    }

    // The "data" of the next message with data points that has this text.
    std::string message_with(const std::string& text) {
        while (const JSON_PTR message = cloud_.wait_message("gw", DP_REPORT, PATIENCE_MS)) {
            const std::string data = json_text(cJSON_GetObjectItem(message.get(), "data"));
            if (data.find(text) != data.npos) return data;
        }
        return "";
    }

    // Lines for `group_caller`, the last of which is to give this result.
    bool gives(int result, const std::vector<std::string>& requests) {
        std::string tag, lines;
        for (const std::string& request : requests) {
            tag = '#' + std::to_string(++requests_);
            lines += tag + ' ' + request + '\n';
        }
        return gateway_.type(lines) && gateway_.wait_log(tag + " gives ") &&
               gateway_.logged(tag + " gives " + std::to_string(result) + '.');
    }

    int requests_ = 0;
};

TEST_F(ZigbeeCommands, AModuleObeysReportsAndIsAskedAfterAPowerCut) {
    const struct {
        int dp;
        std::string value, record;
    } cases[] = {
        {1, "true", "0101000101"},      {2, "-5", "02020004FFFFFFFB"},
        {3, R"("ab")", "030300026162"}, {4, R"("high")", "0404000102"},
        {5, "6", "0505000400000006"},   {6, R"("qrs=")", "06000002AABB"},
    };
    ASSERT_TRUE(begin());
    const std::string module = pairs("module");
    ASSERT_NE(message_with(R"("3":"new")"), "") << "its state is asked for when it is bound";
    for (const auto& c : cases) {
        SCOPED_TRACE(c.value);
        ASSERT_EQ(cloud_.set(module, c.dp, c.value), 0);
        std::optional<RADIO_FRAME_S> frame;
        do  // past queries, and what a busy machine has made the engine repeat
            ASSERT_TRUE(frame = radio_.wait_frame(module, RADIO_DP_CLUSTER));
        while (frame->command() != 0 || frame->payload().at(0) != c.dp);
        EXPECT_EQ(uni_hex_to_ascs(frame->payload()), c.record);
        EXPECT_NE(message_with('"' + std::to_string(c.dp) + "\":" + c.value), "");
    }

    StandInPhone phone(LAN_NAMESPACE);
    ASSERT_TRUE(eventually([&] { return phone.connect(GATEWAY_IP, cloud_.local_key()) == 0; }));
    ASSERT_EQ(phone.query(module).word, 0);
    ASSERT_EQ(radio_.set(module, MODULE_VALUE, RADIO_BYTES{0, 0, 0, 42}), 0);
    EXPECT_NE(message_with(R"("2":42)"), "");
    EXPECT_TRUE(eventually([&] { return json_text(phone.wait_report(module, 2)) == "42"; }));

    gateway_.kill();
    ASSERT_EQ(radio_.set(module, MODULE_VALUE, RADIO_BYTES{0, 0, 0, 77}), 0);
    ASSERT_TRUE(start());
    EXPECT_THAT(message_with(R"("2":77)"), testing::HasSubstr(R"("sync")"));
}

TEST_F(ZigbeeCommands, ALampObeysAndLeavesAndOnlyWhatAnswersStaysOnline) {
    ASSERT_TRUE(begin());
    const std::string idle = pairs("module");
    const int64_t idle_since_ms = plat_now_ms();
    const std::string unplugged = pairs("module");
    const std::string lamp = pairs("colour");
    ASSERT_EQ(cloud_.permit(0) + radio_.power(unplugged, false), 0);

    EXPECT_TRUE(cloud_.set(lamp, 1, "true") == 0 && holds(lamp, ON, {1}));
    EXPECT_TRUE(cloud_.set(lamp, 3, "500") == 0 && holds(lamp, LEVEL, {128}));
    EXPECT_TRUE(cloud_.set(lamp, 5, R"("00b403e801f4")") == 0 && holds(lamp, HUE, {127}));
    ASSERT_EQ(type("remove " + lamp).status, 0);
    EXPECT_TRUE(eventually([&] { return !radio_.state(lamp)->joined; }));

    EXPECT_TRUE(eventually([&] { return !is_online(unplugged); }));
    ASSERT_TRUE(eventually([&] { return plat_now_ms() > idle_since_ms + HEARTBEAT_MS; }));
    EXPECT_TRUE(eventually([&] { return is_online(idle); }));
}

TEST_F(ZigbeeCommands, DevicesJoinGroupsAndKeepScenes) {
    ASSERT_TRUE(begin("group_caller"));
    const std::string lamp = pairs("colour");
    const std::string second = pairs("colour");
    const std::string module = pairs("module");

    for (const std::string& id : {lamp, second})
        ASSERT_TRUE(gives(0, {"group " + id + " 0 20000"}));
    const std::string to_group =
        R"({"ctype":2,"mbid":"20000","dps":{"3":500},"cid":")" + lamp + "\"}";
    ASSERT_EQ(cloud_.send("gw", DP_COMMAND, to_group), 0);
    EXPECT_TRUE(holds(lamp, LEVEL, {128}) && holds(second, LEVEL, {128}));
    EXPECT_NE(message_with("mbid"), "");

    for (const auto& [id, dps] : {std::pair{lamp, R"({"3":200})"}, {module, R"({"2":9})"}})
        ASSERT_TRUE(gives(0, {"command " + id + R"( {"ctype":3,"dps":)" + dps + '}',
                              "group " + id + " 0 1001", "scene " + id + " 0 1001 3"}));
    ASSERT_EQ(radio_.set(lamp, LEVEL, RADIO_BYTES{1}), 0);
    ASSERT_EQ(radio_.set(module, MODULE_VALUE, RADIO_BYTES{0, 0, 0, 1}), 0);
    ASSERT_TRUE(gives(0, {"scene " + lamp + " 2 1001 3"}));
    EXPECT_TRUE(holds(lamp, LEVEL, {51}) && holds(module, MODULE_VALUE, {0, 0, 0, 9}));

    for (const std::string& id : {lamp, module}) {
        EXPECT_TRUE(gives(0, {"scene " + id + " 1 1001 3"}));
        EXPECT_TRUE(radio_.state(id)->scenes.empty());
    }
    EXPECT_TRUE(gives(0, {"group " + module + " 1 1001"}));
    EXPECT_TRUE(radio_.state(module)->groups.empty());

    ASSERT_EQ(radio_.fault(R"({"silent":true,"device":")" + second + "\"}"), 0);
    EXPECT_TRUE(gives(2, {"scene " + second + " 1 1001 3"}));
}

}  // namespace
