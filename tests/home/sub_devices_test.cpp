// Devices behind the gateway, from their joining to the gateway's next home.
#include "tests/home/home_fixture.h"
#include "tools/phone/stand_in_phone.h"

namespace {

using testing::HasSubstr;

// The order matters, since each text such as "+-+" has its letters in this order.
const std::vector<std::string> LAMPS = {"lamp-a", "lamp-b", "lamp-c"};

class SubDevices : public HomeTest {
protected:
    // Both give a letter for each lamp: "+" online, "-" offline, "." unknown.
    std::string in_cloud() {
        // One copy for all three lamps, so the letters belong to the same moment.
        const CLOUD_HOME_S home = cloud_.home();
        std::string states;
        for (const std::string& id : LAMPS)
            states += !home.devices.contains(id) ? '.' : home.devices.at(id).online ? '+' : '-';
        return states;
    }

    std::string on_phone() {
        // A new phone each time. The connection and the question are repeated together until a
        // list comes, and the last answer stays in lists.
        StandInPhone phone(LAN_NAMESPACE);
        JSON_PTR lists;
        const auto is_answered = [&] {
            return phone.connect(GATEWAY_IP, cloud_.local_key()) == 0 &&
                   (lists = phone.online(LAMPS));
        };
        if (!eventually(is_answered)) return "no answer";
        const auto has = [&](const char* list, const std::string& id) {
            return std::ranges::count(json_strings(cJSON_GetObjectItem(lists.get(), list)), id) > 0;
        };
        std::string states;
        for (const std::string& id : LAMPS)
            states += has("online", id) ? '+' : has("offline", id) ? '-' : '.';
        return states;
    }

    bool both_see(const std::string& states) {
        // Both are asked afresh in the same try, so a passing agreement of one of them isn't
        // enough.
        return eventually([&] { return in_cloud() == states && on_phone() == states; });
    }

    // Each step needs the one before it, and the chain stops at the first that fails. A lamp
    // counts as joined only when it has also obeyed a command.
    bool lamps_join() {
        return open() && start("three_lamps") && join() &&
               eventually([&] { return type("permit 60").status == 0; }) && both_see("+++") &&
               eventually([&] { return type("set lamp-c 1 true").status == 0; }) &&
               eventually([&] { return type("set lamp-b 1 true").status == 0; }) &&
               eventually([&] { return type("set lamp-a 1 true").status == 0; });
    }
};

TEST_F(SubDevices, JoinObeyAndOutlastTheProgram) {
    ASSERT_TRUE(lamps_join());
    EXPECT_THAT(type("set lamp-a 2 70").text, HasSubstr("2 = 70"));
    EXPECT_EQ(type("phone permit 0").status, 0);

    ASSERT_TRUE(gateway_.type("mute lamp-b"));
    // Only the middle lamp has fallen silent. Further down lamp-b is back and lamp-a silent, hence
    // "-++".
    ASSERT_TRUE(both_see("+-+"));
    EXPECT_THAT(type("list").text, testing::ContainsRegex("lamp-b  lamp-2  offline"));
    EXPECT_THAT(type("phone online lamp-b").text, HasSubstr("offline"));
    ASSERT_TRUE(gateway_.type("wake lamp-b") && gateway_.type("mute lamp-a"));
    ASSERT_TRUE(both_see("-++"));

    ASSERT_TRUE(start());  // `master`, after a power cut
    ASSERT_TRUE(both_see("+++"));
    ASSERT_TRUE(obeys(1));
    ASSERT_EQ(cloud_.answer("rori.device.sub.list", "null"),
              0);  // so that only the message removes
    ASSERT_EQ(type("remove lamp-a").status, 0);
    ASSERT_TRUE(both_see(".++"));

    gateway_.kill();
    // Lamp-b is removed while the gateway is down, so no message reaches it and it has to learn of
    // the loss after its start.
    ASSERT_EQ(cloud_.remove("lamp-b") + cloud_.answer("rori.device.sub.list", ""), 0);
    ASSERT_TRUE(start());
    EXPECT_TRUE(both_see("..+"));
}

TEST_F(SubDevices, StayBehindWhenTheCloudHasResetTheHome) {
    ASSERT_TRUE(lamps_join());
    ASSERT_EQ(cloud_.answer("rori.device.sub.list", "null"), 0);  // no list removes anything
    // Takes the gateway to its next home: it ends by itself on message 11, is removed in the
    // cloud, starts and joins again. The last value differs from the first, so it can't be an old
    // report. With reset_factory the cloud is also told of a reset in between.
    const auto moves = [&](bool reset_factory) {
        return obeys(1) && cloud_.send("gw", 11, "{}") == 0 && gateway_.wait_end() == 0 &&
               cloud_.remove() == 0 && (!reset_factory || cloud_.reset_factory() == 0) && start() &&
               join() && obeys(2);
    };
    ASSERT_TRUE(moves(false));
    // Only the phone is asked, as this is about what the gateway still keeps.
    EXPECT_EQ(on_phone(), "+++") << "they wait for the list";
    ASSERT_TRUE(moves(true));
    EXPECT_EQ(on_phone(), "...");
    // The lamps must stay away after another start too, so their removal has to be on the disk.
    ASSERT_TRUE(home_.power_cut());
    EXPECT_EQ(on_phone(), "...");
}

}  // namespace
