// Rules in the real program: made in the cloud, run by the gateway alone.
#include "tests/home/home_fixture.h"

namespace {

using testing::HasSubstr;

// Relies on SetUp pairing the door first, as a001, and the light second, as a002.
constexpr char HALL[] = "rule add hall when a001 1 == true then a002 1 true";

class HomeRules : public HomeTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(open() && home_.configure(R"({"log_level":4})") && start() && join());
        ASSERT_EQ(type("pair door").status, 0);
        ASSERT_EQ(type("pair light").status, 0);
    }

    // Asks through the phone, so this is the value the gateway holds and not the one in the
    // device.
    bool shows(const std::string& device, const std::string& value) {
        return eventually([&] {
            return type("phone get " + device).text.find(" 1 = " + value) != std::string::npos;
        });
    }

    // Until the gateway knows.
    bool press(const std::string& device, const std::string& value) {
        return type("press " + device).status == 0 && shows(device, value);
    }

    // Reads the light itself by way of the radio, whatever the gateway believes.
    bool is_lit() { return radio_.get("a002", {0x0006, 0x0000}) == RADIO_BYTES{1}; }
    // Waits for the gateway's value too. Otherwise a late report of "true" could be mistaken for
    // the answer to a later press.
    bool lights_up() {
        return eventually([&] { return is_lit(); }) && shows("a002", "true");
    }
};

TEST_F(HomeRules, TheDoorSwitchesTheLightWithoutTheCloud) {
    ASSERT_EQ(type(HALL).text, "200\n");
    EXPECT_EQ(type("rules").text, "hall  200\n");
    // From here to the thaw the broker is frozen, so the gateway has to run the rule alone.
    cloud_.broker_freeze(true);
    ASSERT_TRUE(press("a001", "true") && lights_up());
    // Both go back to off, so that the next opening is a change again and the light's answer to it
    // can be seen.
    ASSERT_TRUE(press("a001", "false") && press("a002", "false"));
    cloud_.broker_freeze(false);

    ASSERT_EQ(type("cloud off").status, 0);
    ASSERT_TRUE(press("a001", "true") && lights_up());
    ASSERT_TRUE(press("a001", "false") && press("a002", "false"));

    ASSERT_EQ(type("powercut").status, 0);
    // The light was put out before the cut, and a mere restart must not run the rule.
    EXPECT_FALSE(is_lit());
    ASSERT_TRUE(press("a001", "true") && lights_up());
}

TEST_F(HomeRules, ScenesRunOnATapAndRulesFollowTheCloud) {
    ASSERT_EQ(type("rule add on then a002 1 true").text, "200\n");
    ASSERT_EQ(type("rule run on").status, 0);
    ASSERT_TRUE(lights_up() && press("a002", "false"));
    EXPECT_THAT(type(R"(phone send 19 {"sceneId":"on"})").text, HasSubstr("19 done"));
    ASSERT_TRUE(lights_up() && press("a002", "false"));

    ASSERT_EQ(type("rule add own when gw 2 > 5 then wait 1 a002 1 true").text, "200\n");
    // Sets data point 2 of the gateway to 6, which meets the condition "> 5".
    ASSERT_TRUE(obeys(6) && lights_up());

    EXPECT_THAT(type(R"(rule json {"id":"odd","actions":[]})").text, HasSubstr("F2003"));
    // In turn: no action at all, an action on a door, a "greater than" on a truth value, and a
    // rule that doesn't exist.
    for (const char* mistake : {"rule add x when a001 1 == true", "rule add x then a001 1 true",
                                "rule add x when a001 1 > true then wait 1", "rule run nobody"})
        EXPECT_EQ(type(mistake).status, COMMAND_MISTAKE) << mistake;

    // What the gateway has missed comes with the next full sync.
    ASSERT_EQ(cloud_.remove_rule("on", false), 0);
    ASSERT_EQ(cloud_.put_rule(R"({"id":"late","actions":[{}]})", {.tell = false}), 0);
    // This notice sets off the full sync.
    ASSERT_EQ(cloud_.send("gw", 49, R"({"noticeType":6,"linkageType":1})"), 0);
    EXPECT_EQ(cloud_.wait_takeover("late", HOME_WAIT_MS), "200");
    // The message itself arrives, so the status is 0. That the scene is gone shows only in the
    // log.
    ASSERT_EQ(type(R"(phone send 19 {"sceneId":"on"})").status, 0);
    EXPECT_TRUE(gateway_.wait_log("not found exe scene:on."));
}

TEST_F(HomeRules, AnArmedHomeCountsDownAndThenActs) {
    ASSERT_EQ(type("rule add thief armed when a001 1 == true then wait 3 a002 1 true").text,
              "200\n");
    ASSERT_TRUE(press("a001", "true") && press("a001", "false"));
    // Two results for two changes of the door. Waiting for both gives the rule its chance before
    // the next line says that it hasn't acted.
    ASSERT_TRUE(gateway_.wait_log("conditions check finish. result:false", 2));
    EXPECT_FALSE(gateway_.logged("then execute action set"));

    // Only the arming differs from the first try: the same press must now start the countdown and,
    // after it, the light.
    ASSERT_THAT(type("arm 3").text, HasSubstr("answer   armed"));
    ASSERT_TRUE(press("a001", "true"));
    EXPECT_TRUE(eventually([&] {
        return json_text(cloud_.wait_message("gw", 702)).find("ALARM_COUNTDOWN") !=
               std::string::npos;
    }));
    EXPECT_TRUE(lights_up());
}

}  // namespace
