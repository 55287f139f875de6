// Firmware from the cloud, for a lamp and for the radio. An MCU's: locks_test.cpp.
#include <fstream>

#include "tests/home/home_fixture.h"

namespace {

class Firmware : public HomeTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(open() && home_.configure(R"({"log_level":4})") && start() && join());
        ASSERT_EQ(type("pair light").status, 0);
    }

    // Each offer overwrites the same file, so a test must be done with one image before it offers
    // the next.
    int offer(const char* device, const std::string& image, const char* version, bool spoilt) {
        std::ofstream("/tmp/image") << image;
        return cloud_.upgrade(device, "/tmp/image", version, {CLOUD_ZIGBEE_DEVICE, spoilt});
    }

    bool cloud_sees(const char* device, const char* version) {
        // The device must be known to the cloud by now, as at() throws for an unknown id.
        const std::string id = cloud_.device_id(device);
        return eventually([&] { return cloud_.home().devices.at(id).zigbee_version == version; });
    }
};

TEST_F(Firmware, ALampTakesOnlyAnImageThatIsWhole) {
    const std::string image = StandInRadio::device_image(0x77, 2000);
    ASSERT_EQ(offer("light1", image, "1.3.6", true), 0);
    ASSERT_TRUE(gateway_.wait_log("dev download error"));
    // The refusal is in the log by now, so no wait is needed: the lamp must have got nothing on
    // the cluster for upgrades.
    EXPECT_FALSE(radio_.wait_frame("light1", 0x0019, 0));

    ASSERT_EQ(offer("light1", image, "1.3.7", false), 0);
    EXPECT_TRUE(cloud_sees("light1", "1.3.7"));
    EXPECT_EQ(radio_.state("light1")->version, 0x77u);
}

TEST_F(Firmware, SoDoesTheRadio) {
    const std::string image = StandInRadio::firmware(0x1100, 2000);
    ASSERT_EQ(offer("gw", image, "1.0.99", true), 0);
    ASSERT_TRUE(gateway_.wait_log("the gateway upgrade failed"));
    EXPECT_EQ(radio_.state().blocks, 0);

    // A refused image must leave the radio at work, before the whole one is offered.
    ASSERT_TRUE(obeys(1));
    ASSERT_EQ(offer("gw", image, "1.1.0", false), 0);
    // The program ends itself after the upgrade, and the test plays the part of whatever starts it
    // again.
    ASSERT_TRUE(gateway_.wait_end() && gateway_.restart());
    EXPECT_TRUE(cloud_sees("gw", "1.1.0"));
    EXPECT_EQ(radio_.state().firmware, 0x1100);
    EXPECT_TRUE(eventually([&] { return type("set light1 1 true").status == 0; }));
}

}  // namespace
