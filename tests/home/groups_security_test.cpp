// Groups, scenes and the armed home, in the real program.
#include <atomic>

#include "tests/home/home_fixture.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr uint16_t ON_OFF = 0x0006;
constexpr RADIO_ATTR_S ON = {ON_OFF, 0x0000};
// The commands below name these two by their first four digits, a001 and a002.
const std::string A = "a001000000000001", B = "a002000000000002";

class Groups : public HomeTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(open() && home_.configure(R"({"log_level":4})") && start() && join());
        ASSERT_EQ(type("pair light 2").status, 0);
    }

    // What a line prints; empty when it fails.
    std::string says(const std::string& line) {
        const TYPED_S typed = type(line);
        return typed.status == 0 ? typed.text : "";
    }

    // Waits until the lamp itself and the cloud agree, as either may lag behind. The map is a
    // copy, so a DP that the cloud doesn't know yet reads as empty and just fails this try.
    bool is(const std::string& id, bool on) {
        return eventually([&] {
            auto known = cloud_.home().devices.at(id).dps;
            return radio_.get(id, ON) == RADIO_BYTES{on} && known[1] == (on ? "true" : "false");
        });
    }

    // Returns only when the gateway has finished its start and carries out commands again; before
    // that the checks would meet a program half awake.
    bool power_cut() {
        return home_.power_cut() &&
               gateway_.wait_log("rori_zigbee_init_commplete_process finish") && obeys(1);
    }

    std::string next(int protocol) {
        const JSON_PTR message = cloud_.wait_message("gw", protocol, HOME_WAIT_MS);
        return json_text(cJSON_GetObjectItem(message.get(), "data"));
    }

    // Two files take turns, and the flag file tells which one counts: the single byte 1 means the
    // second, and anything else, also no flag at all, the first.
    static std::string stored() {
        const bool is_second = file_text("/customer/nbx/grp_sce_flag_file") == "\1";
        return file_text(is_second ? "/customer/nbx/grp_sce_save_bak_file"
                                   : "/customer/nbx/grp_sce_save_file");
    }
};

TEST_F(Groups, AndScenesAndTheArmedModeOutlastAPowerCut) {
    ASSERT_THAT(says("group add 10010 a001 a002"),
                testing::ContainsRegex("is in the group.*is in the group"));
    ASSERT_THAT(says("group set 10010 1 true"),
                AllOf(HasSubstr(A + " 1 = true"), HasSubstr(B + " 1 = true")));
    ASSERT_THAT(says("scene save 7 1 a001 1 false a002 1 true"), HasSubstr("has stored the scene"));
    // Compared as text, so the order of the fields and members counts too. The group is kept as
    // scene 0 with DP 0, and the scene with the DP that it sets.
    EXPECT_EQ(stored(), R"([{"grp":10010,"sce":0,"dev_list":[{"dev":")" + A +
                            R"(","dpid":[0]},{"dev":")" + B +
                            R"(","dpid":[0]}]},{"grp":7,"sce":1,"dev_list":[{"dev":")" + A +
                            R"(","dpid":[1]},{"dev":")" + B + R"(","dpid":[1]}]}])");
    ASSERT_TRUE(is(A, false) && is(B, true));
    // B goes off first, as the scene turns it on: otherwise running the scene would show no
    // change.
    ASSERT_TRUE(type("group set 10010 1 false").status == 0 && is(B, false));
    EXPECT_THAT(says("scene run 7 1"), HasSubstr(B + " 1 = true"));
    EXPECT_THAT(says("arm 3"), testing::ContainsRegex("until the home is armed.*answer +armed"));

    ASSERT_TRUE(power_cut());
    EXPECT_THAT(says("security"), HasSubstr("answer   armed"));
    // The armed mode must hold in deed after the power cut, not only in the answer: no device may
    // join until the home is disarmed.
    ASSERT_EQ(cloud_.permit(60), 0);
    EXPECT_TRUE(gateway_.wait_log("security mode, no permit dev add"));
    EXPECT_THAT(says("alarm 100"), testing::ContainsRegex("until the home is in alarm.*alarm, by"));
    EXPECT_THAT(says("alarm off"), HasSubstr("the alarm is off"));
    EXPECT_THAT(says("alarm 0"), HasSubstr("alarm, by"));
    EXPECT_THAT(says("disarm"), HasSubstr("disarmed"));
    EXPECT_EQ(type("pair light").status, 0);

    ASSERT_TRUE(type("set a002 1 false").status == 0 && is(B, false));
    // Static, so that the handler needs no capture, and atomic, as it may count on another thread
    // while the test reads.
    static std::atomic<int> to_group = 0, to_one = 0;
    // Counts the commands for on and off that reach A, by how they were addressed. One command to
    // the group must do for both lamps, with none sent to A alone.
    radio_.on_frame(A, [](const RADIO_FRAME_S& frame) {
        if (frame.cluster == ON_OFF && frame.specific())
            ++(frame.to == RADIO_TO_E::group ? to_group : to_one);
        return false;
    });
    EXPECT_THAT(says("group set 10010 1 true"),
                AllOf(HasSubstr(A + " 1 = true"), HasSubstr(B + " 1 = true")));
    EXPECT_EQ(to_group, 1);
    EXPECT_EQ(to_one, 0);
}

TEST_F(Groups, AMemberThatSaysNothingIsAskedAndOneThatIsDroppedLeaves) {
    ASSERT_EQ(type("group add 10010 a001 a002").status, 0);
    const auto mute = [&](const char* on) {
        return radio_.fault(R"({"device":"a002","silent":)" + std::string(on) + '}');
    };
    // The command itself silences B, so its report is lost. The next frame of the cluster that is
    // no command, such as a question, lets it speak again. So B's new state is known only if the
    // gateway asks.
    radio_.on_frame(B, [mute](const RADIO_FRAME_S& frame) {
        if (frame.cluster == ON_OFF) (void)mute(frame.specific() ? "true" : "false");
        return false;
    });
    ASSERT_EQ(cloud_.group_set("10010", 1, "true"), 0);
    EXPECT_TRUE(is(A, true) && is(B, true));

    ASSERT_EQ(cloud_.drop_member("10010", B), 0);
    // B is dropped at the cloud alone, so the gateway has to find out when it starts again and
    // compares. A must stay, in the file and in the lamp.
    ASSERT_TRUE(power_cut());
    EXPECT_TRUE(eventually([&] { return stored().find(B) == std::string::npos; }));
    EXPECT_THAT(stored(), HasSubstr(A));
    EXPECT_THAT(radio_.state(A)->groups, Not(IsEmpty()));

    ASSERT_EQ(cloud_.remove(A), 0);  // only the list of devices tells
    ASSERT_TRUE(power_cut());
    EXPECT_TRUE(eventually([&] { return stored().empty(); }));
}

TEST_F(Groups, EachDeviceGetsItsOwnResult) {
    const std::string a = json_quoted(A), b = json_quoted(B);
    // Builds both the request and the answer expected for it, which has the same action and ids,
    // with "rets" put into the rest.
    const auto request = [](int action, const std::string& cids, const std::string& rest) {
        return R"({"action":)" + std::to_string(action) + R"(,"cids":[)" + cids + "]," + rest + '}';
    };
    // Tells the gateway the DP that a scene is to set in this device; it has to go out before the
    // request for the scene.
    const auto book = [&](const std::string& id) {
        return cloud_.send("gw", 5, R"({"ctype":3,"dps":{"1":true},"cid":)" + id + '}');
    };

    // Sent together, they are carried out in their order.
    for (const int action : {0, 1, 0, 1})
        ASSERT_EQ(cloud_.send("gw", 202, request(action, a, R"("gid":"10020")")), 0);
    // Adding and removing take turns, so answers out of order would show here. The last one
    // removes, which leaves no group in the lamp or the file.
    for (const int action : {0, 1, 0, 1})
        EXPECT_EQ(next(203), request(action, a, R"("rets":[0],"gid":"10020")"));
    EXPECT_THAT(radio_.state(A)->groups, IsEmpty());
    EXPECT_EQ(stored(), "");

    ASSERT_EQ(cloud_.send("gw", 202, request(0, a, R"("gid":"7")")), 0);
    EXPECT_THAT(next(203), HasSubstr(R"("rets":[5])")) << "a small id needs a scene's DPs";

    // The DPs of one scene arrive while the other is being stored.
    ASSERT_EQ(book(a) + cloud_.send("gw", 204, request(0, a, R"("gid":"7","sid":"1")")), 0);
    // The sum is 0 only if both messages were sent. B's DPs must end up in scene 2, though scene 1
    // may still be in work.
    ASSERT_EQ(book(b) + cloud_.send("gw", 204, request(0, b, R"("gid":"8","sid":"2")")), 0);
    EXPECT_EQ(next(205), request(0, a, R"("rets":[0],"sid":"1","gid":"7")"));
    EXPECT_EQ(next(205), request(0, b, R"("rets":[0],"sid":"2","gid":"8")"));
    EXPECT_THAT(radio_.state(B)->scenes, ElementsAre(Field(&RADIO_SCENE_S::id, 2)));

    // The results stand in the order of the ids: 5 for the one that nobody knows, 0 for B, whose
    // scene goes all the same.
    ASSERT_EQ(cloud_.send("gw", 204, request(1, R"("nobody",)" + b, R"("gid":"8","sid":"2")")), 0);
    EXPECT_EQ(next(205), request(1, b, R"("rets":[5,0],"sid":"2","gid":"8")"));
    EXPECT_THAT(radio_.state(B)->scenes, IsEmpty());

    ASSERT_EQ(radio_.power(B, false), 0);
    const std::string cids = b + R"(,"nobody",4,)" + a;
    ASSERT_EQ(cloud_.send("gw", 202, request(0, cids, R"("gid":"10010")")), 0);
    // One request, four results: 2 for B without power, 5 for the unknown name, 5 for the number
    // that is no id, and 0 for A. The cloud then counts only A as a member.
    EXPECT_EQ(next(203), request(0, cids, R"("rets":[2,5,5,0],"gid":"10010")"));
    EXPECT_THAT(cloud_group_members(cloud_.home(), "10010"), ElementsAre(A));
}

// Leaves a group and an armed home behind, and stops the program before the cloud forgets the
// gateway. So whatever the old home had must be cleared at the next start.
class NewHome : public Groups {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(Groups::SetUp());
        ASSERT_EQ(type("group add 10010 a001").status + type("arm 0").status, 0);
        // Killed first, so that it can't hear of its removal while it runs.
        gateway_.kill();
        // Only the clearing may take the group away.
        const std::string list = R"({"nodes":[")" + A + R"(","a003000000000003"]})";
        ASSERT_EQ(cloud_.remove() + cloud_.answer("rori.device.sub.list", list), 0);
    }

    // A new group is stored and the old one must not be beside it. The second power cut shows that
    // the armed mode is gone from the store as well, not only from memory.
    void expect_nothing_returns() {
        ASSERT_TRUE(obeys(1));
        EXPECT_THAT(says("security"), HasSubstr("disarmed"));
        ASSERT_EQ(type("pair light").status + type("group add 10020 a003").status, 0);
        EXPECT_THAT(stored(), AllOf(HasSubstr("10020"), Not(HasSubstr("10010"))));
        ASSERT_TRUE(power_cut());
        EXPECT_THAT(says("security"), HasSubstr("disarmed"));
    }
};

TEST_F(NewHome, AfterAChangeOfTheProduct) {
    // Another uuid in the configuration makes it another product; it has to be enrolled at the
    // cloud before it can join.
    ASSERT_TRUE(home_.configure(R"({"uuid":"rori00000000other"})"));
    ASSERT_NE(cloud_.enrol(GATEWAY_CONFIG), "");
    ASSERT_TRUE(start() && join());
    expect_nothing_returns();
}

TEST_F(NewHome, AfterTheCloudHasResetTheOldOne) {
    ASSERT_EQ(cloud_.reset_factory(), 0);
    ASSERT_TRUE(gateway_.start({program("fast_master")}, true) && join());
    expect_nothing_returns();
}

}  // namespace
