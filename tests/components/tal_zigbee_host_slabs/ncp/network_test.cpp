// Joining, sensors, images and switches, with the stand-in radio's devices.
#include "tal_zigbee_host_slabs/ops/network.h"
#include "platform/zigbee/diagnostics.h"
#include "platform/zigbee/ezsp.h"
#include "platform/zigbee/green_power.h"
#include "platform/zigbee/install_code.h"
#include "platform/zigbee/joining.h"
#include "platform/zigbee/network_creator.h"
#include "platform/zigbee/network_state.h"
#include "runtime/bytes.h"
#include "runtime/types.h"
#include "tal_zigbee_host_slabs/ncp/handlers.h"
#include "tal_zigbee_host_slabs/ops/diagnostics.h"
#include "tal_zigbee_host_slabs/ops/tc_backup.h"
#include "tests/components/tal_zigbee_host_slabs/ncp/ncp_world.h"
#include "tests/mutator.h"
#include "tests/test_clock.h"

namespace {

using testing::ElementsAre;

class Network : public NcpWorld {
protected:
    void SetUp() override { ASSERT_TRUE(start_with_network()); }

    bool joined(const std::string& device) { return radio.state(device)->joined; }
    bool joins(const std::string& device) {
        return run_until([&] { return joined(device); });
    }
    std::string pair_with(RADIO_BYTES link_key, RADIO_BYTES install_code = {}) {
        RADIO_DEVICE_S row = *radio_kind("light");
        row.link_key = link_key;
        row.install_code = install_code;
        return radio.pair(row);
    }
};

TEST_F(Network, GivesEachWindowItsOwnTime) {
    clock_stop();
    ASSERT_EQ(networkCreatorSecurityOpen(10), ZB_OK);
    ASSERT_TRUE(run_until([&] { return radio.state().open; }));
    ASSERT_EQ(emberAfPermitJoin(0, true), ZB_OK);
    const std::string first = radio.pair("light");
    clock_pass(60'000);
    EXPECT_FALSE(radio.state().open || joined(first));

    ASSERT_EQ(networkCreatorSecurityOpen(200), ZB_OK);
    ASSERT_TRUE(run_until([&] { return radio.state().open; }));
    clock_pass(100'000);  // far beyond the time of the window before
    const std::string late = radio.pair("light");
    clock_set_rate(1);
    EXPECT_TRUE(joins(first) && joins(late));
}

TEST_F(Network, LetsInOnlyThoseWithTheRightKey) {
    const std::string key = "00112233445566778899aabbccddeeff";
    const RADIO_BYTES code = hex("000102030405060708090A0B0C0D0E0FE913");
    const std::string plain = radio.pair("light"), safe = pair_with(hex(key));
    const std::string coded = pair_with({}, code);

    z3_slabs_SetSubdevSafemode(1);
    EXPECT_EQ(host_safe_mode_key_set("0011"), OPRT_INVALID_PARM);
    EXPECT_EQ(networkCreatorSecurityOpen(3000), ZB_FAILED);
    EXPECT_EQ(host_safe_mode_key_set(key), 0);
    EXPECT_EQ(networkCreatorSecurityOpen(3000), ZB_OK);
    EXPECT_TRUE(joins(safe));
    EXPECT_FALSE(joined(coded));

    ZB_KEY derived{};
    EUI64 eui64{};
    std::ranges::reverse_copy(hex(coded), eui64.begin());
    ASSERT_EQ(emberAfInstallCodeToKey(code, derived), ZB_OK);
    EXPECT_EQ(zb_network_open_with_key(eui64, derived), ZB_OK);
    EXPECT_TRUE(joins(coded));
    EXPECT_FALSE(joined(plain));
}

TEST_F(Network, SendsAwayWhoFailsTheKeyExchange) {
    const std::string old = radio.pair("light"), forged = radio.pair("light");
    radio.fault(R"({"device":")" + old + R"(","key_status":50})");
    radio.fault(R"({"device":")" + forged + R"(","key_status":51})");
    int exchanges = 0;
    std::vector<std::string> left;
    zb_hooks().key_establishment = [&](const EUI64&, uint8_t) { ++exchanges; };
    zb_hooks().trust_center_join = [&](const ZB_JOIN_S& join) {
        if (join.status == ZB_JOIN_DEVICE_LEFT) left.push_back(zb_eui64_text(join.eui64));
    };
    ASSERT_EQ(networkCreatorSecurityOpen(3000), ZB_OK);
    EXPECT_TRUE(run_until([&] { return exchanges >= 2 && !left.empty(); }));
    EXPECT_EQ(left[0], forged);
    EXPECT_TRUE(joined(old));
}

TEST_F(Network, TakesItsDevicesAlongUnlessItIsHandedOver) {
    const uint16_t node = join(radio.pair("light"));
    int statuses = 0;
    zb_hooks().stack_status = [&](EmberStatus) { ++statuses; };
    host_keep_table_set(true);
    ASSERT_EQ(ezspLeaveNetwork(), ZB_OK);
    ASSERT_TRUE(run_until([&] { return statuses == 1; }));
    EXPECT_EQ(networkCreatorSecurityOpen(60), ZB_FAILED);
    ASSERT_EQ(emberAfPluginNetworkCreatorStart(true), ZB_OK);
    ASSERT_TRUE(run_until([&] { return statuses == 2; }));
    EXPECT_NE(zb_device_by_node(node), nullptr);

    ASSERT_EQ(ezspLeaveNetwork(), ZB_OK);
    ASSERT_TRUE(run_until([&] { return statuses == 3; }));
    EXPECT_EQ(zb_device_by_node(node), nullptr);
    EXPECT_EQ(table_saves, 1);
}

TEST_F(Network, PairsHearsAndRemovesAGreenPowerSwitch) {
    std::vector<std::string> told;
    host_report_cbs().gpd_join = [&](const ZB_GPD_ADDRESS_S& at, uint8_t id,
                                     const ZB_GP_RECORD& r) {
        told.push_back("join " + zb_eui64_text(at.id) + hex_text({{id, r[0], r[1], r[2]}}));
    };
    host_report_cbs().gpd_leave = [&](const ZB_GPD_ADDRESS_S&) { told.push_back("leave"); };
    zb_hooks().pre_command = [&](const ZB_COMMAND_S& command) {
        told.push_back(hex_text(command.payload.first(6)) + " " +
                       hex_text(command.payload.last(2)));
    };
    const auto next = [&] {
        EXPECT_TRUE(run_until([&] { return !told.empty(); }));
        return std::exchange(told, {});
    };

    ASSERT_EQ(zb_gp_commissioning_mode(ZB_GP_MODE_ENTER), ZB_OK);
    const std::string device = radio.pair({.green_power = {0x01020304, {0x10, 0x70}}});
    EXPECT_THAT(next(), ElementsAre("join 000000000102030402 10 70 00"));
    radio.press(device);
    EXPECT_THAT(next(), ElementsAre("00 00 04 03 02 01 20 00"));
    radio.leave(device);
    EXPECT_THAT(next(), ElementsAre("00 00 04 03 02 01 E1 00", "leave"));
}

TEST_F(Network, CountsTestPacketsAndPrintsItsTables) {
    const std::string light = radio.pair("light");
    join(light);
    zb_print_counters(), zb_print_routes(), zb_print_source_routes(), zb_print_children();
    zb_print_bindings(), zb_print_network(), zb_print_neighbors();
    EXPECT_TRUE(logged("counter 39: ") && logged(light + ", lqi") && logged("PAN id 0x1a62, ext"));

    const std::string packet =
        "\x55\xAA"
        "0123456789..";
    ASSERT_EQ(zb_test_start(true), ZB_OK);
    EXPECT_EQ(zb_test_send(bytes_of("xx"), 1), -1);
    EXPECT_EQ(zb_test_send(bytes_of(packet), 0), -1);
    EXPECT_EQ(zb_test_send(bytes_of(packet + "."), 1), ZB_OK);
    EXPECT_EQ(zb_test_send(bytes_of("x" + packet.substr(1)), 1), ZB_OK);
    EXPECT_EQ(zb_test_send(bytes_of(packet), 3), ZB_OK);
    EXPECT_TRUE(run_until([] { return zb_test_received().count >= 3; }));
    EXPECT_EQ(zb_test_end(), ZB_OK);
    ezspTickStep();
    EXPECT_EQ(zb_test_received().count, 3);
}

TEST_F(Network, TheRadiosResponsesSurviveSpoiltInput) {
    constexpr size_t HEAD_BYTES = 5;  // one that is spoilt only ends in a time-out
    join(radio.pair("light"));
    const std::function<int()> operations[] = {
        [info = TAL_ZG_NWK_INFO_S{}]() mutable { return z3_slabs_GetNetworkInfo(info); },
        [version = Z3_NCP_VER_S{}]() mutable { return z3_slabs_GetNcpVer(version); },
        [channel = uint8_t{}]() mutable { return z3_slabs_GetChannel(channel); },
        [count = uint16_t{}]() mutable { return z3_slabs_GetNcpCounter(39, count) - 1; },
        [] { return z3_slabs_SetRadioPower(8); },
        [] { return z3_slabs_SetNcpCca(0xC2); },
        [] { return z3_slabs_SendManyToOne(); },
        [] { return z3_slabs_SaveNcpInfo(false); },
        [] { return z3_slabs_GetPacketBufferFreeCount() > 0 ? 0 : -1; },
        [] { return z3_slabs_PrintNcpAllInfo(), -1; },
        [] { return zb_network_renew(), -1; },
    };
    const auto receive = zb_hooks().response_received;
    const auto is_done = [&](Mutator& mutate) {
        zb_hooks().response_received = [&](std::vector<uint8_t>& frame, bool awaited) {
            const int status = receive(frame, awaited);
            if (status != EZSP_SUCCESS || mutate.one_in(2)) return status;
            const ZB_BYTES sound = frame;
            const auto spoilt = mutate.bytes(sound.subspan(HEAD_BYTES));
            frame = ByteWriter().bytes(sound.first(HEAD_BYTES)).bytes(spoilt).take();
            frame.shrink_to_fit();
            return status;
        };
        const int ret = mutate.pick(operations)();
        zb_hooks().response_received = receive;
        return ret == 0;
    };
    fuzz(is_done, 60);
}

}  // namespace
