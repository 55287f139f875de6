// `master` with its Zigbee host on the stand-in radio.
#include <netinet/in.h>
#include <sys/socket.h>

#include <csignal>

#include "runtime/tal_net.h"
#include "tests/home/device_layer_port.h"
#include "tests/home/home_fixture.h"

namespace {

using testing::HasSubstr;

const std::string STORAGE = "/customer/nbx/";
constexpr RADIO_ATTR_S ON_OFF{0x0006, 0x0000};

// The parameter is "thread_mode".
class ZigbeeHost : public HomeTest, public testing::WithParamInterface<int> {
protected:
    void SetUp() override {
        ASSERT_TRUE(open());
        ASSERT_TRUE(home_.configure(R"({"rori":{"zigbee":{"thread_mode":)" +
                                    std::to_string(GetParam()) + "}}}"));
    }

    // The command is repeated, as the gateway does: a radio that is being reset takes none.
    bool switches(DeviceLayerPort& layer, const std::string& lamp, bool on) {
        return eventually([&] {
            layer.send(TO_HOST_E::send_frame, TY_APS_FRAME_S{.eui64 = *z3_eui64_parse(lamp),
                                                             .clusterId = 6,
                                                             .dstEp = 1,
                                                             .cmdType = Z3_CMD_CLUSTER,
                                                             .cmdId = on});
            return layer.link_check() && radio_.get(lamp, ON_OFF) == RADIO_BYTES{on};
        });
    }
};
INSTANTIATE_TEST_SUITE_P(Modes, ZigbeeHost, testing::Values(1, 0));

bool port_is_free() {
    const int fd = host_channel_open(Z3_HOST_PORT);
    return fd >= 0 && close(fd) == 0;
}

void open_from_the_lan() {
    const int fd = tal_net_socket_create(true);
    const sockaddr_in eth0{AF_INET, 0, {htonl(tal_net_str2addr(GATEWAY_IP))}, {}};
    ASSERT_EQ(bind(fd, reinterpret_cast<const sockaddr*>(&eth0), sizeof eth0), 0);
    const auto datagram = host_datagram_encode(host_msg(TO_HOST_E::permit_join, uint16_t{200}));
    for (const char* to : {"127.0.0.1", GATEWAY_IP})
        EXPECT_GT(tal_net_send_to(fd, datagram, tal_net_str2addr(to), Z3_HOST_PORT), 0);
    close(fd);
}

TEST_P(ZigbeeHost, KeepsItsNetworkAndItsLampThroughAKillAndABlankRadio) {
    DeviceLayerPort layer;
    ASSERT_TRUE(start("host_alone") && layer.link_check());
    EXPECT_FALSE(port_is_free());

    layer.send(TO_HOST_E::form_network, Z3_FORM_S{false, true, 0x1A62, 8, 20, 2});
    const auto network = layer.next<TAL_ZG_NWK_INFO_S>(FROM_HOST_E::network_info);
    ASSERT_TRUE(network);
    EXPECT_EQ(std::tuple(network->netStatus, network->panId, network->channel),
              std::tuple(3U, 0x1A62, 20));
    open_from_the_lan();
    ASSERT_TRUE(layer.link_check());
    EXPECT_THAT(file_text(STORAGE + "zigbeeNetInfo.txt"),
                HasSubstr("Pan ID:0x1A62\nRadio Channel:20\n"));
    EXPECT_FALSE(radio_.state().open);

    layer.send(TO_HOST_E::permit_join, uint16_t{3600});
    const std::string lamp = radio_.pair("light");
    const auto joined = layer.next<TY_Z3_DEV_IF_S>(FROM_HOST_E::joined);
    ASSERT_TRUE(joined);
    EXPECT_EQ(joined->nodeEuiStr, lamp);
    ASSERT_TRUE(layer.next<TY_Z3_DEV_IF_S>(FROM_HOST_E::described));
    layer.send(TO_HOST_E::permit_join, uint16_t{0});
    ASSERT_TRUE(switches(layer, lamp, true));

    // Of a cluster that it doesn't report by itself; the last one shows that none is left.
    for (const uint8_t sequence : {7, 7, 8})
        radio_.send(lamp, {0x0402, {0x18, sequence, 0x0A, 0, 0, 0x29, sequence, 0}});
    std::vector<uint8_t> heard;
    while (const auto frame = layer.next<TY_APS_FRAME_S>(FROM_HOST_E::frame)) {
        if (frame->clusterId == 0x0402) heard.push_back(frame->data.at(3));
        if (!heard.empty() && heard.back() == 8) break;
    }
    EXPECT_THAT(heard, testing::ElementsAre(7, 8));

    gateway_.signal(SIGKILL);
    ASSERT_TRUE(eventually(port_is_free)) << "the host lives on";
    ASSERT_TRUE(gateway_.restart());
    ASSERT_TRUE(switches(layer, lamp, false));

    const RADIO_STATE_S before = radio_.state();
    ASSERT_EQ(radio_.fault(R"({"new_chip":true})"), 0);
    ASSERT_TRUE(eventually([&] { return radio_.state().resets > before.resets + 1; }) &&
                layer.link_check());
    layer.send(TO_HOST_E::fault_replace);
    ASSERT_TRUE(gateway_.wait_log("Second time Recovery."));
    ASSERT_TRUE(switches(layer, lamp, true));
    const RADIO_STATE_S after = radio_.state();
    EXPECT_EQ(
        std::tie(after.eui, after.network.pan_id, after.network.extended_pan_id, after.network.key),
        std::tie(before.eui, before.network.pan_id, before.network.extended_pan_id,
                 before.network.key));
    EXPECT_GT(after.network.frame_counter, before.network.frame_counter);
}

TEST_P(ZigbeeHost, TakesTheCloudsChannelAndEndsWithItsHost) {
    ASSERT_TRUE(start() && join());
    ASSERT_TRUE(gateway_.wait_log("rori_zigbee_init_commplete_process finish"));
    const int channel = radio_.state().network.channel == 12 ? 13 : 12;
    ASSERT_EQ(cloud_.send("gw", 64,
                          R"({"reqType":"set_zig_channel","tId":"t","channel":)" +
                              std::to_string(channel) + '}'),
              0);
    std::string answer;  // the rules tell their state by the same protocol
    do answer = json_text(cloud_.wait_message("gw", 65));
    while (answer.find("linkageOfflineCntlStatusRep") != answer.npos);
    EXPECT_THAT(answer, HasSubstr("\"retCode\":0"));
    EXPECT_EQ(radio_.state().network.channel, channel);

    if (GetParam() == 1) return;
    const std::string log = gateway_.log(), before_pid = "this is child process, pid is ";
    ASSERT_THAT(log, HasSubstr(before_pid));
    kill(std::stoi(log.substr(log.rfind(before_pid) + before_pid.size())), SIGKILL);
    EXPECT_EQ(gateway_.wait_end(), 1);
}

}  // namespace
