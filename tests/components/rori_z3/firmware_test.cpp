#include "rori_z3/firmware/firmware.h"

#include "components/rori_z3/layer_world.h"
#include "gw_cntl/gw_event.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class Firmware : public Layer {
protected:
    void SetUp() override {
        start();
        add(LAMP_ID, 0x02A00200);
    }
    void TearDown() override { EXPECT_EQ(rori_z3_get_is_ug(), 0); }

    std::string block(uint32_t offset) {
        host(FROM_HOST_E::update_progress, Z3_OTA_PROGRESS_S{eui(LAMP_ID), offset});
        return calls().back();
    }
};

TEST_F(Firmware, ADeviceIsUpdatedFromDownloadToRestart) {
    rori_z3_ota_timer_start(LAMP_ID);
    for (const uint32_t percent : {40, 100}) {
        world_.download_percent = percent;
        pass_s(10);
    }
    rori_z3_ota_timer_stop();
    EXPECT_THAT(calls(), ElementsAre("percent 2 3", "percent 5 3"));

    // The first block is asked for before the request has returned.
    world_.on_send = [this](const TY_Z3_MSG_S&) { EXPECT_EQ(block(0), "percent 5 3"); };
    ASSERT_EQ(rori_z3_dev_update_req(LAMP_ID, 100'000'000), 0);
    pass_s(50);
    EXPECT_EQ(block(50'000'000), "percent 52 3");
    pass_s(50);
    EXPECT_EQ(block(100'000'000), "percent 97 3");
    EXPECT_THAT(sent(), SizeIs(1));
    EXPECT_EQ(rori_z3_get_is_ug(), 1);

    host(FROM_HOST_E::update_end, Z3_OTA_END_S{eui(LAMP_ID), 0, 0x46});
    EXPECT_THAT(calls(), ElementsAre("percent 98 3"));
    pass_s(70);
    EXPECT_THAT(calls(), ElementsAre("versions", "alive?", "alive?", "interval?"));
}

TEST_F(Firmware, EveryFailureEndsTheUpdate) {
    ASSERT_EQ(rori_z3_dev_update_req(LAMP_ID, 1000), 0);
    pass_s(70);
    EXPECT_THAT(sent(), SizeIs(12));
    EXPECT_THAT(calls(), ElementsAre("versions"));
    EXPECT_EQ(rori_z3_get_is_ug(), 0);

    ASSERT_EQ(rori_z3_dev_update_req(LAMP_ID, 1000), 0);
    block(0);
    pass_s(60);
    EXPECT_THAT(calls(), ElementsAre("versions", "alive?"));
    EXPECT_EQ(rori_z3_get_is_ug(), 0);

    ASSERT_EQ(rori_z3_dev_update_req(LAMP_ID, 1000), 0);
    host(FROM_HOST_E::update_end, Z3_OTA_END_S{eui(LAMP_ID), 0x95});
    EXPECT_THAT(calls(), ElementsAre("versions"));
    EXPECT_EQ(rori_z3_get_is_ug(), 0);

    rori_z3_ota_timer_start(LAMP_ID);
    world_.sends_fail = true;
    EXPECT_EQ(rori_z3_dev_update_req(LAMP_ID, 1000), -1);
    pass_s(70);
    EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(Firmware, ASilentMcuIsAskedForItsVersion) {
    rori_z3_mcu_ug_begin(LAMP_ID);
    pass_s(30);
    EXPECT_THAT(calls(), ElementsAre("mcu?"));

    rori_z3_mcu_ug_begin(LAMP_ID);
    rori_z3_mcu_ug_block_served();
    pass_s(59);
    EXPECT_TRUE(rori_z3_update_get().isMcuUg);
    pass_s(1);
    EXPECT_THAT(calls(), ElementsAre("mcu?", "alive?"));
    EXPECT_THAT(sent(), IsEmpty());

    host(FROM_HOST_E::mcu_version, Z3_MCU_VERSION_S{eui(LAMP_ID), 0x41});
    host(FROM_HOST_E::sdk_version, Z3_SDK_VERSION_S{eui(LAMP_ID), {"2.1\0x", 5}});
    EXPECT_THAT(calls(), ElementsAre("mcu 414141", "sdk a001000000000001 2.1"));
}

TEST_F(Firmware, OnlyAFlashedRadioRestartsTheGateway) {
    const std::string image = dir_ / "ota-files/NcpUpgrade.ota";
    std::filesystem::create_directory(dir_ / "ota-files");
    put_file(image, "image");
    gw_event_subscribe(GW_EVT_CTL_REBOOT, "test", [] { return note("reboot"), 0; });
    ASSERT_EQ(rori_z3_coo_update_req([](int success) { note("done %d", success); }), 0);
    EXPECT_THAT(sent(), ElementsAre("8:0"));

    host(FROM_HOST_E::ncp_updated, uint8_t{0});
    EXPECT_TRUE(std::filesystem::exists(image));
    host(FROM_HOST_E::ncp_updated, uint8_t{1});
    EXPECT_FALSE(std::filesystem::exists(image));
    EXPECT_THAT(calls(), ElementsAre("done 0", "done 1", "reboot"));
}

}  // namespace
