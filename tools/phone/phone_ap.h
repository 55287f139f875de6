// The phone's side of AP provisioning. It connects to the gateway, yet is the TLS server.
// Use one from one thread at a time; its waits count real time.
#pragma once

#include <openssl/ssl.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lan/lan_frame.h"

struct PHONE_AP_S {
    std::string netns = {};  // empty: the caller's
    std::string ip = "192.168.176.1";
    std::string uuid = {};  // for port 7001, with the PIN
    std::string pin = {};
    std::string psk = "roriap";  // for port 6668
    std::string lan_key = "rori-lan-default";
    std::function<void(SSL_CTX*)> change_tls = {};  // to misbehave
};

// Asks for that access point on its channel, as a phone does before it joins.
void ap_probe(std::string_view ssid);
std::vector<uint8_t> ap_probe_frame(std::string_view ssid);

class PhoneAp final {
public:
    explicit PhoneAp(PHONE_AP_S settings) : settings_(std::move(settings)) {}
    ~PhoneAp() { hang_up(); }

    // By TCP 6668 or 7001, and true when it is acknowledged; by UDP 6669, when it is sent.
    bool ap_send(uint16_t port, std::string_view ssid, std::string_view passwd,
                 std::string_view token);

    // The steps of that.
    bool connect(uint16_t port);  // ends the connection before
    bool shake_hands();
    std::string frame(uint32_t type, std::string_view text) const;
    bool write(std::string_view bytes);
    std::optional<LAN_FRAME_S> read();  // with its word in `ret_code`
    void hang_up();

private:
    std::string frame_key() const;
    std::string key_of(std::string_view identity) const;

    const PHONE_AP_S settings_;
    int fd_ = -1;
    uint16_t port_ = 0;
    std::unique_ptr<SSL, decltype(&SSL_free)> tls_{nullptr, SSL_free};
};
