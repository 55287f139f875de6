// AP provisioning against a phone on the loopback, with the clock stopped.
#include <openssl/ec.h>

#include "eventually.h"
#include "runtime/tal_net.h"
#include "runtime/uni_codec.h"
#include "temp_dir.h"
#include "test_clock.h"
#include "tests/mutator.h"
#include "tools/phone/phone_ap.h"
#include "wifi_provisioning/ap/ap_server.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/modes/air_frame.h"
#include "wifi_world.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

const PHONE_AP_S PHONE = {.ip = "127.0.0.1", .uuid = "rori0123456789ab"};

void offer_only_a_certificate(SSL_CTX* ctx) {
    EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256");
    X509* cert = X509_new();
    X509_gmtime_adj(X509_getm_notBefore(cert), 0);
    X509_gmtime_adj(X509_getm_notAfter(cert), 3600);
    X509_set_pubkey(cert, key);
    X509_sign(cert, key, EVP_sha256());
    EXPECT_TRUE(SSL_CTX_use_certificate(ctx, cert) && SSL_CTX_use_PrivateKey(ctx, key) &&
                SSL_CTX_set_cipher_list(ctx, "ALL:!PSK"));
    X509_free(cert);
    EVP_PKEY_free(key);
}

class Ap : public testing::Test {
protected:
    void start(uint8_t start_mode = WIFI_START_AP) {
        world.ap_ip = PHONE.ip;
        open_store(dir_.path());
        boot(0, start_mode);
        ASSERT_TRUE(eventually([&] { return PhoneAp(PHONE).connect(7001); }));
    }
    static bool is_finished() {
        return eventually([] { return on_wifi([] { return int(world.tokens.size()); }) == 1; });
    }

    TempDir dir_;
    PhoneAp phone_{PHONE};
};

TEST_F(Ap, DerivesTheAgreedKey) {
    EXPECT_EQ(uni_hex_to_ascs(bytes_of(ap_netcfg_tls_psk_derive(PHONE.uuid, ""))),
              "6B505553425C10C6FBC7E716A0C90CAECE11569661F37A3261E8112E2A468FDA1FDC4E913C");
    EXPECT_EQ(ap_netcfg_tls_psk_derive("u", "123456789x"),
              ap_netcfg_tls_psk_derive("u", "123456789"));
}

TEST_F(Ap, GoesOnUntilAPhoneBringsWhatWorks) {
    start();
    PHONE_AP_S wrong = PHONE, certified = PHONE;
    wrong.psk = wrong.pin = "guess";
    certified.change_tls = offer_only_a_certificate;
    for (const uint16_t port : {6668, 7001})
        for (const PHONE_AP_S& stranger : {wrong, certified})
            EXPECT_FALSE(PhoneAp(stranger).ap_send(port, "a", "b", TOKEN));

    const std::string good = phone_.frame(21, R"({"ssid":"home","token":"AYabcdefghpro"})");
    ASSERT_TRUE(phone_.connect(6669));
    for (size_t size = 0; size < good.size(); size++) phone_.write(good.substr(0, size));
    EXPECT_TRUE(phone_.ap_send(6668, std::string(33, 's'), "b", TOKEN));
    EXPECT_TRUE(phone_.ap_send(7001, "home", "b", "short"));

    wrong.lan_key = "guess";
    ASSERT_TRUE(phone_.write(PhoneAp(wrong).frame(31, "{}")) && phone_.read());
    EXPECT_EQ(phone_.read().value_or(LAN_FRAME_S{}).payload, "decrypted failed");

    ASSERT_TRUE(phone_.write(good.substr(0, 9)) && phone_.write(good.substr(9)) && phone_.read());
    ASSERT_TRUE(is_finished());
    EXPECT_THAT(world.tokens, ElementsAre(TOKEN));
    EXPECT_EQ(wifi_configured_network(), (WIFI_NETWORK_S{"home", ""}));
    EXPECT_FALSE(phone_.connect(6668));
}

TEST_F(Ap, SilentClientsAreClosed) {
    start();
    const auto expect_closed = [](const std::function<void()>& read_to_end) {
        const auto closed = std::async(std::launch::async, read_to_end);
        const auto is_closed = [&] { return closed.wait_for(0s) == std::future_status::ready; };
        EXPECT_TRUE(clock_pass_until(is_closed, 1000));
    };
    ASSERT_TRUE(phone_.connect(6668) && phone_.shake_hands());
    expect_closed([&] { EXPECT_FALSE(phone_.read()); });

    const int mute = tal_net_socket_create(false);
    ASSERT_EQ(tal_net_connect(mute, tal_net_str2addr(PHONE.ip.c_str()), 6668), 0);
    ASSERT_EQ(tal_net_set_timeout(mute, 70'000, false), 0);
    expect_closed([&] {
        for (uint8_t bytes[512]; tal_net_recv(mute, bytes) > 0;) continue;
    });
    EXPECT_TRUE(phone_.ap_send(6668, "home", "b", TOKEN));
    EXPECT_TRUE(is_finished());
}

TEST_F(Ap, AStopDoesNotWaitForAHandshake) {
    start();
    PHONE_AP_S slow = PHONE;
    slow.change_tls = [](SSL_CTX* ctx) {  // the gateway has said hello, and waits
        SSL_CTX_set_client_hello_cb(
            ctx,
            [](SSL*, int*, void*) {
                on_wifi([] { return rori_wifi_netcfg_stop_all(), 0; });
                return SSL_CLIENT_HELLO_SUCCESS;
            },
            nullptr);
    };
    EXPECT_FALSE(PhoneAp(slow).ap_send(6668, "home", "b", TOKEN));
    EXPECT_FALSE(phone_.connect(6668));
}

TEST_F(Ap, BesideEzItHopsUntilAPhoneAsksForIt) {
    world.scan = {{1, -50, {0x68, 0x57, 0x2D, 0, 0, 1}, "a"}};
    start(WIFI_START_BOTH);
    const auto tunings = [] {
        world.tunings.clear();
        pass(220, 10);
        return take(world.tunings);
    };
    EXPECT_THAT(tunings(), ElementsAre(1, 6, 1));
    ASSERT_EQ(world.sent.size(), 1u);
    EXPECT_EQ(text_of(world.sent[0]).substr(32, 33),
              std::string("\x64\0\x21\0\0\x0E"
                          "DurerIdav-ABFC\1\x08\x82\x84\x8B\x96\x0C\x12\x18\x24\3\1\6",
                          33));

    const auto probe = ap_probe_frame("DurerIdav-ABFC");
    for (size_t size = 0; size < probe.size(); size++) hear({probe.begin(), probe.begin() + size});
    hear(ap_probe_frame("another"));
    hear(air_filter_frame(AP_MAC, {2, 0, 0, 0, 0, 9}));
    EXPECT_THAT(tunings(), ElementsAre(6, 1, 6, 1));
    hear(probe);
    EXPECT_THAT(tunings(), IsEmpty());
    EXPECT_EQ(world.channel, 6);
}

TEST_F(Ap, SurvivesSpoiltInput) {
    constexpr size_t FITS_A_FRAME = 200;
    open_store(dir_.path());
    std::atomic<int> delivered = 0;
    ApServer server;
    ASSERT_EQ(server.start(tal_net_str2addr(PHONE.ip.c_str()), [&](const auto&) { delivered++; }),
              0);
    PhoneAp by_udp(PHONE);
    ASSERT_TRUE(eventually([&] { return phone_.connect(6668); }) && phone_.shake_hands() &&
                by_udp.connect(6669));
    fuzz(
        [&](Mutator& mutate) {
            const std::string text =
                mutate.json(R"({"ssid":"home","passwd":"secret12","token":"AYabcdefghpro"})");
            const std::string frame =
                phone_.frame(mutate.one_in(4) ? 31 : 21, text.substr(0, FITS_A_FRAME));
            by_udp.write(mutate.text(frame));
            EXPECT_TRUE(phone_.write(frame) && phone_.read());
            return delivered.exchange(0) > 0;
        },
        100);
}

}  // namespace
