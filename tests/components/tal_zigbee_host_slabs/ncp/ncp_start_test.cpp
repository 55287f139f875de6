#include "platform/zigbee/ezsp_commands.h"
#include "runtime/bytes.h"
#include "tests/components/tal_zigbee_host_slabs/ncp/ncp_world.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using NcpStart = NcpWorld;

int32_t reset_count() {
    int32_t count = -1;
    EXPECT_EQ(tal_zg_host_ncp_rst_count_get(count), 0);
    return count;
}

TEST_F(NcpStart, ConfiguresTheRadioInOrder) {
    plug_in();
    ASSERT_TRUE(start());
    const RADIO_STATE_S state = radio.state();
    std::vector<uint8_t> ids;
    std::map<uint8_t, uint16_t> values;
    for (const auto& [id, value] : state.configuration) ids.push_back(id), values[id] = value;
    std::erase(ids, ZB_CONFIG_PACKET_BUFFERS);
    EXPECT_EQ(hex_text(ids), "22 2A 2E 0D 05 19 0C 12 10 17 2D 12 04 1E 11 07 26 13 2F 30 36");
    EXPECT_EQ(values[0x12], 30000);
    EXPECT_EQ(values[0x2A] & 2, 2);
    EXPECT_GT(values[ZB_CONFIG_PACKET_BUFFERS], 32);
    using P = std::pair<uint8_t, uint8_t>;
    EXPECT_THAT(state.policies,
                ElementsAre(P{1, 0x12}, P{4, 0x41}, P{0, 1}, P{5, 0x51}, P{6, 0x60}));
    EXPECT_THAT(state.endpoints, ElementsAre(1, 242));

    EXPECT_EQ(emberAfNetworkState(), ZB_NO_NETWORK);
    EXPECT_EQ(zb_network().eui64, state.eui);
    EXPECT_EQ(starts, 1);
    EXPECT_EQ(reset_count(), 0);
    EXPECT_EQ(file_text(dir / "ncp_ver65_1_0_10_flag"), "1\n");
    EXPECT_TRUE(std::filesystem::is_directory(dir / "ota-files"));
}

TEST_F(NcpStart, WaitsForARadioThatIsMissingOrDead) {
    EXPECT_FALSE(start());
    EXPECT_EQ(ezspNetworkState(), ZB_STATE_UNKNOWN);
    plug_in();
    radio.fault(R"({"freeze":true})");
    rori_zg_host_af_tick();
    EXPECT_FALSE(host_ncp_ready());
    EXPECT_THAT(errnos, ElementsAre(1, 1));
    EXPECT_EQ(reboots, 0);

    radio.fault(R"({"freeze":false})");
    EXPECT_TRUE(run_until(host_ncp_ready));
    EXPECT_GE(reset_count(), 2);
}

TEST_F(NcpStart, DoesNotUseAnotherStackOrProtocol) {
    plug_in({.stack_type = 1});
    EXPECT_FALSE(start());
    EXPECT_TRUE(logged("ERROR: stack type 0x1 is not expected!"));
    radio.stop();
    std::filesystem::remove_all(dir / "radio");

    plug_in({.protocol = 8});
    rori_zg_host_af_tick();
    EXPECT_FALSE(host_ncp_ready());
    EXPECT_TRUE(logged("ncp error."));
    EXPECT_THAT(radio.state().configuration, IsEmpty());
    EXPECT_EQ(starts + reboots, 0);
}

TEST_F(NcpStart, BringsTheNetworkBackWhateverBreaksTheLink) {
    ASSERT_TRUE(start_with_network());
    const std::string light = radio.pair("light");
    const uint16_t node = join(light);
    zb_hooks().stack_status = [](EmberStatus status) { EXPECT_EQ(status, ZB_NETWORK_UP); };

    const std::function<void()> troubles[] = {
        [&] { radio.fault(R"({"reset":true})"); },
        [&] { radio.fault(R"({"freeze":true})"); },
        [&] { radio.stop(); },
    };
    for (const auto& trouble : troubles) {
        const int32_t resets = reset_count();
        trouble();
        ZB_APS_S aps{.cluster = 6, .source_endpoint = 1, .destination_endpoint = 1};
        const auto toggle = [&] { return emberAfSendUnicast(node, aps, hex("11 01 02")); };
        EXPECT_EQ(toggle(), ZB_FAILED);
        EXPECT_FALSE(host_ncp_ready());

        if (&trouble == &troubles[2]) plug_in();
        radio.fault(R"({"freeze":false})");
        radio.fault(R"({"refuse":{"id":23,"status":1,"count":1}})");  // the network's start
        ASSERT_TRUE(run_until(host_ncp_ready));
        EXPECT_GE(reset_count(), resets + 2);
        EXPECT_EQ(emberAfGetPanId(), 0x1A62);
        EXPECT_THAT(radio.state().endpoints, ElementsAre(1, 242));
        const auto before = radio.get(light, {6, 0});
        EXPECT_EQ(toggle(), ZB_OK);
        EXPECT_TRUE(run_until([&] { return radio.get(light, {6, 0}) != before; }));
        EXPECT_NE(zb_device_by_node(node), nullptr);
    }
}

TEST_F(NcpStart, CarriesAllOnceAndInOrderOverABadLine) {
    constexpr uint16_t COUNT = 500, CLUSTER = 0xFC55;  // each way
    ASSERT_TRUE(start_with_network());
    const std::string light = radio.pair("light");
    const uint16_t node = join(light);
    radio.on_frame(light, [&](const RADIO_FRAME_S& frame) {
        if (frame.cluster != CLUSTER) return false;
        return radio.send(light,
                          {CLUSTER, ByteWriter().bytes(hex("18 00 0A")).bytes(frame.bytes).take()}),
               true;
    });
    uint16_t heard = 0;
    zb_hooks().pre_command = [&](const ZB_COMMAND_S& command) {
        if (command.aps.cluster != CLUSTER) return;
        EXPECT_EQ(ByteReader(command.payload).le16(), heard++);
    };

    ASSERT_EQ(radio.fault(R"({"lose":1000,"spoil":1000})"), 0);
    for (uint16_t sent = 0; sent < COUNT; ++sent) {
        ZB_APS_S aps{.cluster = CLUSTER, .source_endpoint = 1, .destination_endpoint = 1};
        ASSERT_EQ(emberAfSendUnicast(node, aps, ByteWriter().le16(sent).view()), ZB_OK);
        ASSERT_TRUE(run_until([&] { return sent < heard + 20; }));
    }
    EXPECT_TRUE(run_until([&] { return heard == COUNT; }));
    EXPECT_TRUE(logged("status:0x")) << "no frame was bad";
    EXPECT_EQ(starts, 1);
}

TEST_F(NcpStart, ShowsEveryFactoryResetThatItSends) {
    ASSERT_TRUE(start_with_network());
    ZB_APS_S basic{.source_endpoint = 1, .destination_endpoint = 1};
    emberAfSendUnicast(0x1234, basic, hex("10 01 00 00 00"));  // a read
    EXPECT_FALSE(logged("RESET PAKCET"));
    emberAfSendUnicast(0x1234, basic, hex("11 02 00"));
    EXPECT_TRUE(logged("RESET PAKCET"));
}

TEST_F(NcpStart, BuildsItsPathsFromWhatIsConfigured) {
    const std::string long_dir(40, 'd');
    tal_zg_host_storage_set(
        {.storage_dir = "data/", .tmp_dir = long_dir, .ncp_image_name = "n.ota"});
    EXPECT_EQ(paths.storage_dir, "data/");
    EXPECT_EQ(paths.ncp_image, long_dir + "/ota-files/n.ota");
    EXPECT_EQ(paths.backup_marker, "/rori/coo_upgrating");
}

}  // namespace
