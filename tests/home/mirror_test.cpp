// Devices that the cloud couples: with each other, and with a gateway without their radio.
#include "runtime/tal_os.h"
#include "tests/home/home_fixture.h"

namespace {

constexpr uint16_t ON_OFF = 0x0006;

class Couplings : public HomeTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(open() && home_.configure(R"({"log_level":4})") && start());
    }

    bool is_lit(const char* lamp) { return radio_.get(lamp, {ON_OFF, 0}) == RADIO_BYTES{1}; }
    bool gateway_knows(const char* lamp, bool lit) {
        const std::string text = type(std::string("phone get ") + lamp).text;
        return text.find(lit ? " 1 = true" : " 1 = false") != text.npos;
    }
    bool both_are(bool lit) {
        return eventually([&] {
            return is_lit("a001") == lit && is_lit("a002") == lit && gateway_knows("a001", lit) &&
                   gateway_knows("a002", lit);
        });
    }
    bool follow_each_other() {
        return radio_.press("a001") == 0 && both_are(true) && radio_.press("a002") == 0 &&
               both_are(false);
    }
};

TEST_F(Couplings, TwoLampsFollowEachOtherWithoutTheCloud) {
    ASSERT_TRUE(join());
    ASSERT_EQ(type("pair light 2").status, 0);
    EXPECT_THAT(type("mirror add a001 1 gid_10010 1").text, testing::HasSubstr("ack 1"));
    ASSERT_EQ(type("mirror add a001 1 a002 1").text, "ack 0\n");
    ASSERT_EQ(type("cloud off").status, 0);
    ASSERT_TRUE(follow_each_other());
    ASSERT_EQ(type("powercut").status, 0);
    ASSERT_TRUE(both_are(false));  // until it has asked, a lamp's first word is no press
    ASSERT_TRUE(follow_each_other());

    while (radio_.wait_frame("a002", ON_OFF, 0)) {
    }
    radio_.press("a001");
    radio_.press("a001");
    ASSERT_TRUE(radio_.wait_frame("a002", ON_OFF));
    const auto is_silent = [&] {
        return !radio_.wait_frame("a001", ON_OFF, 500) && !radio_.wait_frame("a002", ON_OFF, 500);
    };
    EXPECT_TRUE(eventually(is_silent) && both_are(false));
}

TEST_F(Couplings, ASyncBringsWhatTheGatewayHasMissed) {
    ASSERT_TRUE(join());
    ASSERT_EQ(type("pair light 2").status, 0);
    ASSERT_EQ(cloud_.mirror_add({"a001", 1, "a002", 1}, false), 0);
    ASSERT_EQ(type("mirror sync").status, 0);
    ASSERT_TRUE(gateway_.wait_log("rule_js after add") && follow_each_other());
    EXPECT_EQ(type("mirror remove a001 a002").text, "ack 0\n");
    EXPECT_THAT(type("mirror remove a001").text, testing::HasSubstr("ack 8"));
}

TEST_F(Couplings, AdoptedMeshAndMatterDevicesStay) {
    ASSERT_TRUE(cloud_.grant(CLOUD_CAPABILITY_MESH) == 0 && join());
    ASSERT_TRUE(gateway_.wait_log("sigmesh sync nodeId:0x6000"));
    ASSERT_EQ(type("adopt mesh 0008").status, 0);
    ASSERT_TRUE(gateway_.wait_log("TOPO_UPDATE_NOTIFY"));
    ASSERT_EQ(type("adopt matter m1").status, 0);
    ASSERT_TRUE(gateway_.wait_log("MATTER_RELABIND_EVENT"));
    EXPECT_EQ(type("adopt mesh m1").status, COMMAND_MISTAKE);

    for (const std::string id : {"0008", "m1"})
        ASSERT_TRUE(eventually([&] { return type("phone online " + id).status == 0; })) << id;
    tal_system_sleep(60'000);                // no sync may drop them
    ASSERT_EQ(type("cloud off").status, 0);  // so that only the flash can tell
    ASSERT_EQ(type("powercut").status, 0);
    for (const std::string id : {"0008", "m1"}) {
        EXPECT_TRUE(cloud_.home().devices.contains(id));
        EXPECT_EQ(type("phone online " + id).status, 0) << id;
    }
}

}  // namespace
