// From the cloud to the radio: a command moves each kind of device.
#include "runtime/uni_codec.h"
#include "tests/home/home_fixture.h"

namespace {

using ZigbeeEncoders = HomeTest;

TEST_F(ZigbeeEncoders, MoveEachKindOfDevice) {
    constexpr int WINDOW_S = 254;
    ASSERT_TRUE(open() && start() && join());
    ASSERT_TRUE(gateway_.wait_log("rori_zigbee_init_commplete_process finish"));
    for (const char* kind : {"switch", "plug", "bulb", "curtain", "thermostat"}) {
        ASSERT_EQ(cloud_.permit(WINDOW_S), 0);
        const std::string id = radio_.pair(kind);
        ASSERT_TRUE(eventually([&] {
            const auto devices = cloud_.home().devices;
            return devices.contains(id) && devices.at(id).online;
        })) << kind;
    }

    const struct {
        const char* device;
        int dp;
        const char* value;
        RADIO_ATTR_S at;
        const char* held;
    } steps[] = {
        {"switch1", 2, "true", {0x0006, 0x0000, 2}, "01"},
        {"plug1", 9, "43200", {0x0006, 0x4001}, "c0a8"},
        {"bulb1", 3, "500", {0x0008, 0xF000}, "f401"},
        {"bulb1", 5, R"("00b403e801f4")", {0x0300, 0xE100}, "b400e803f401"},
        {"bulb1",
         6,
         R"("05464601016803e801f400000000")",
         {0x0300, 0xF003},
         "0a0500c6c668d0e8f40000"},
        {"curtain1", 5, "40", {0x0102, 0x0008, 2}, "28"},
        {"curtain1", 1, "close", {0x0102, 0x0008, 1}, "64"},
        {"thermostat1", 2, "21", {0x0201, 0x0012}, "3408"},
        {"thermostat1", 4, "cold", {0x0201, 0x001C}, "03"},
        {"thermostat1", 57, "low", {0x0202, 0x0000}, "01"},
    };
    for (const auto& step : steps) {
        ASSERT_EQ(cloud_.set(radio_.state(step.device)->id, step.dp, step.value), 0);
        EXPECT_TRUE(eventually([&] {
            return radio_.get(step.device, step.at) == uni_ascs_to_hex(step.held);
        })) << step.device
            << ' ' << step.dp;
    }
    EXPECT_EQ(radio_.get("switch1", {0x0006, 0x0000, 1}), RADIO_BYTES{0});
    EXPECT_THAT(type("devices").text,
                testing::AllOf(testing::HasSubstr("100 % closed, 40 % closed"),
                               testing::HasSubstr("21 °C wanted")));
}

}  // namespace
