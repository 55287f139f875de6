// The texts on the cluster's topic, which the test plays.
#include "home_security/lan_security.h"

#include <gmock/gmock.h>

#include "lan_cluster/messages/pub_sub.h"
#include "tests/mutator.h"

namespace {

// Filled when lan_security_pub_sub_init subscribes. The cluster played here calls nothing by
// itself, so the tests run handler, holds and filter from this copy by hand.
LAN_PUB_SUB_SUB_PARAM_S subscription;
std::string published;

bool is_c1(const std::string& sid) {
    return sid == "c1";
}
bool is_c2(const std::string& sid) {
    return sid == "c2";
}

}  // namespace

int lan_pub_sub_mq_add_subscribe_service(LAN_PUB_SUB_SUB_PARAM_S param) {
    subscription = std::move(param);
    return 0;
}

int lan_pub_sub_mq_add_publish_service(std::string_view, LAN_PUB_SUB_PUB_SVC_S&) {
    return 0;
}

// The text is kept and delivered nowhere. It arrives only when a test passes published on to
// subscription.handler.
int lan_pub_sub_mq_publish(const LAN_PUB_SUB_PUB_SVC_S&, const std::string& content) {
    published = content;
    return 0;
}

TEST(LanSecurity, ModeAndAlarmArriveAsTheyWereSentAndNothingElseDoes) {
    std::vector<std::string> heard;
    const auto on_mode = [&](const LAN_SECURITY_MODE_S& told) {
        heard.push_back(told.mode + ' ' + told.sid + ' ' + std::to_string(told.trig_time));
        return 0;
    };
    const auto on_alarm = [&](const LAN_SECURITY_ALARM_S& told) {
        heard.push_back("alarm " + std::to_string(told.alarm));
        return 0;
    };
    // Setting before the init and an init without on_alarm both give -2, and neither may keep the
    // complete init after them from succeeding.
    EXPECT_EQ(lan_alarm_state_set({1}), -2);
    EXPECT_EQ(lan_security_pub_sub_init({on_mode, {}, is_c1, is_c2}), -2);
    ASSERT_EQ(lan_security_pub_sub_init({on_mode, on_alarm, is_c1, is_c2}), 0);
    EXPECT_EQ(subscription.name, "LAN_SECURITY");
    EXPECT_TRUE(subscription.ignore_own);

    // The quote in the mode has to be escaped on the way out and restored on the way in.
    // 4000000000 is more than a signed 32-bit number holds, so a narrowed trig_time would show in
    // the text or in heard.
    ASSERT_EQ(lan_security_mode_set({"a\"", "c1", 0, 4000000000}), 0);
    EXPECT_EQ(published,
              R"({"type":0, "mode":"a\"", "delay":0, "trig_time":4000000000, "sid":"c1"})");
    EXPECT_EQ(subscription.handler(published), 0);
    ASSERT_EQ(lan_alarm_state_set({1}), 0);
    EXPECT_EQ(published, R"({"type":1, "alarm":1, "delay":0})");
    EXPECT_EQ(subscription.handler(published), 0);

    // A text that is cut off gives -8, an unknown type -2, and a wrong kind, an absent sid or an
    // alarm other than 0 and 1 gives -9. The comparison of heard at the end proves that none of
    // them reached a callback.
    const std::pair<const char*, int> bad[] = {
        {R"({"type":0,)", -8},
        {R"({"type":"0"})", -9},
        {R"({"type":2})", -2},
        {R"({"type":0,"mode":"1","delay":0,"trig_time":1})", -9},
        {R"({"type":1,"alarm":2,"delay":0})", -9},
    };
    for (const auto& [text, ret] : bad) EXPECT_EQ(subscription.handler(text), ret) << text;
    EXPECT_THAT(heard, testing::ElementsAre("a\" c1 4000000000", "alarm 1"));
}

TEST(LanSecurity, OnlyTheModeThatHoldsIsRepeatedAndNoneThatIsOverGoesOn) {
    const auto none = [](const auto&) { return 0; };
    ASSERT_EQ(lan_security_pub_sub_init({none, none, is_c1, is_c2}), 0);
    // First whether the last text is repeated, then whether it is left out. Mode "1" of c1 passes
    // is_c1 and is repeated, that of c2 passes is_c2 and is left out, and an alarm is neither.
    const auto repeats_or_omits = [] {
        return std::pair(subscription.holds(published), subscription.filter(published, {}) != 0);
    };
    ASSERT_EQ(lan_security_mode_set({"1", "c1"}), 0);
    EXPECT_EQ(repeats_or_omits(), std::pair(true, false));
    ASSERT_EQ(lan_security_mode_set({"1", "c2"}), 0);
    EXPECT_EQ(repeats_or_omits(), std::pair(false, true));
    ASSERT_EQ(lan_alarm_state_set({1}), 0);
    EXPECT_EQ(repeats_or_omits(), std::pair(false, false));
}

TEST(LanSecurity, SurvivesSpoiltInput) {
    const auto on_alarm = [](const LAN_SECURITY_ALARM_S& told) {
        EXPECT_THAT(told.alarm, testing::AnyOf(0, 1));
        return 0;
    };
    const auto on_mode = [](const auto&) { return 0; };
    ASSERT_EQ(lan_security_pub_sub_init({on_mode, on_alarm, is_c1, is_c2}), 0);
    const char* messages[] = {R"({"type":0,"mode":"1","delay":3,"trig_time":1700000000,"sid":"c"})",
                              R"({"type":1,"alarm":1,"delay":3})"};
    // A spoilt text may still be accepted, but then on_alarm must see 0 or 1 and nothing else.
    fuzz([&](Mutator& mutate) {
        return subscription.handler(mutate.json(mutate.pick(messages))) == 0;
    });
}
