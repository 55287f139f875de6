/*
 * Hands Wi-Fi credentials to a gateway's access point over one of three ports. ap_send() runs the
 * steps in order: frame(), connect(), and for TCP also shake_hands(), write() and read().
 * connect() stores the port, which later decides the pre-shared key, and the presence of tls_
 * decides whether write() goes through TLS or straight to the socket. The probe is separate: it
 * travels through the simulated air and needs no connection.
 */
#include "tools/phone/phone_ap.h"

#include <algorithm>
#include <csignal>
#include <utility>

#include "runtime/json_ptr.h"
#include "runtime/tal_net.h"
#include "runtime/uni_codec.h"
#include "tools/netns/netns_socket.h"
#include "tools/phone/phone_air.h"

namespace {

constexpr uint16_t UDP_PORT = 6669;
constexpr uint16_t DERIVED_KEY_PORT = 7001;
constexpr uint8_t AP_CHANNEL = 6;
constexpr uint32_t ACK = 12;
constexpr uint32_t NETWORK = 20;
constexpr int WAIT_MS = 60'000;  // another phone may be served first

}  // namespace

// An 802.11 probe request: 24 bytes of header with broadcast addresses around the phone's own,
// then element 0 with the length and the name. A name of 5 bytes makes 31 in all.
std::vector<uint8_t> ap_probe_frame(std::string_view ssid) {
    ByteWriter out;
    out.u8(0x40).fill(3).fill(6, 0xFF).bytes(PHONE_MAC).fill(6, 0xFF).le16(0);
    return out.u8(0).u8(uint8_t(ssid.size())).text(ssid).take();
}

void ap_probe(std::string_view ssid) {
    AirSender(AIR_TO_GATEWAY).send(AP_CHANNEL, ap_probe_frame(ssid));
}

bool PhoneAp::ap_send(uint16_t port, std::string_view ssid, std::string_view passwd,
                      std::string_view token) {
    const std::string bytes =
        frame(NETWORK, R"({"ssid":)" + json_quoted(ssid) + R"(,"passwd":)" + json_quoted(passwd) +
                           R"(,"token":)" + json_quoted(token) + '}');
    if (!connect(port)) return false;
    if (port == UDP_PORT) return write(bytes);
    const auto answer = shake_hands() && write(bytes) ? read() : std::nullopt;
    return answer && answer->type == ACK && answer->ret_code == 0;
}

bool PhoneAp::connect(uint16_t port) {
    hang_up();
    port_ = port;
    fd_ = netns_socket(settings_.netns, port == UDP_PORT);
    return tal_net_set_timeout(fd_, WAIT_MS, false) == 0 &&
           tal_net_set_timeout(fd_, WAIT_MS, true) == 0 &&
           tal_net_connect(fd_, tal_net_str2addr(settings_.ip.c_str()), port) == 0;
}

bool PhoneAp::shake_hands() {
    std::signal(SIGPIPE, SIG_IGN);  // the library writes to the socket itself
    // May go at the end of this function, because SSL_new() takes its own reference.
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> ctx(SSL_CTX_new(TLS_server_method()),
                                                                SSL_CTX_free);
    SSL_CTX_set_cipher_list(ctx.get(), "PSK");
    // OpenSSL calls this during SSL_accept(), so the app data must be set before that. An empty
    // key returns length 0, which refuses the client.
    SSL_CTX_set_psk_server_callback(
        ctx.get(), [](SSL* tls, const char* identity, unsigned char* out, unsigned) {
            const std::string key = static_cast<PhoneAp*>(SSL_get_app_data(tls))->key_of(identity);
            std::ranges::copy(key, out);
            return unsigned(key.size());
        });
    // Comes last so that it can override the settings above, and before SSL_new(), which takes
    // them over.
    if (settings_.change_tls) settings_.change_tls(ctx.get());
    tls_.reset(SSL_new(ctx.get()));
    SSL_set_app_data(tls_.get(), this);
    return SSL_set_fd(tls_.get(), fd_) == 1 && SSL_accept(tls_.get()) == 1;
}

std::string PhoneAp::frame(uint32_t type, std::string_view text) const {
    std::string bytes;
    (void)lan_frame_wrap(LAN_FORM_LPV35, {1, type, 0, std::string(text)}, frame_key(), bytes);
    return bytes;
}

bool PhoneAp::write(std::string_view bytes) {
    const int size = int(bytes.size());
    return (tls_ ? SSL_write(tls_.get(), bytes.data(), size)
                 : tal_net_send(fd_, bytes_of(bytes))) == size;
}

// The gateway writes each frame at once, and a read gives one record.
std::optional<LAN_FRAME_S> PhoneAp::read() {
    char bytes[512];
    // Without TLS the size is 0, so there is no answer to read.
    const int size = tls_ ? SSL_read(tls_.get(), bytes, sizeof bytes) : 0;
    LAN_FRAME_S answer;
    if (size <= 0 || lan_frame_open(LAN_FORM_LPV35, {bytes, size_t(size)}, frame_key(), answer) ||
        lan_frame_take_word(answer))
        return {};
    return answer;
}

void PhoneAp::hang_up() {
    // Goes before the socket that it uses. With it gone, a later write() by UDP is a plain send
    // again.
    tls_.reset();
    (void)tal_net_close(std::exchange(fd_, -1));  // nothing for none
}

std::string PhoneAp::frame_key() const {
    return std::string(text_of(uni_md5_digest(bytes_of(settings_.lan_key))));
}

// Empty: that is not who should be there.
std::string PhoneAp::key_of(std::string_view identity) const {
    if (port_ != DERIVED_KEY_PORT) return identity == "psk_identity" ? settings_.psk : "";
    if (identity != settings_.uuid) return {};
    std::array<uint8_t, 37> key{};
    // The PIN is the password and the uuid the salt. Hash, rounds and the 37 bytes must match the
    // gateway's, or the handshake fails.
    PKCS5_PBKDF2_HMAC(settings_.pin.data(), int(settings_.pin.size()), bytes_of(identity).data(),
                      int(identity.size()), 1024, EVP_sha256(), key.size(), key.data());
    return std::string(text_of(key));
}
