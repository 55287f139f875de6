// Takes a phone's frames on the gateway's access point, in the thread "TCP_ap_v4".
//
//   TCP 6668   TLS under a key that all phones have, the setting "ap_psk"
//   TCP 7001   TLS under a key from the gateway's uuid and PIN
//   UDP 6669   no TLS
//
// The frames are those of the LAN (lan_frame.h), under its default key. One phone at a
// time is served over TCP, and has 10 s for the handshake and for each frame.
#pragma once

#include <cstdint>
#include <functional>
#include <future>
#include <string>
#include <string_view>

#include "lan/lan_wake.h"
#include "wifi_provisioning/link/wifi_state.h"

enum AP_FRAME_TYPE_E : uint32_t {
    AP_TYPE_ACK = 12,
    AP_TYPE_ANNOUNCE = 17,
    AP_TYPE_NETWORK = 20,
    AP_TYPE_NETWORK_NEW = 21,
    AP_TYPE_MOBILE = 31,  // only a token, for "ap_cfg_4g"
};
// A frame to the phone; empty when it can't be made.
std::string ap_server_frame(AP_FRAME_TYPE_E type, uint32_t code, std::string_view text);

// The 37 bytes of port 7001; empty without a uuid.
std::string ap_netcfg_tls_psk_derive(std::string_view uuid, std::string_view pin);

class ApServer final {
public:
    // Runs on the server's thread, and must not wait for the owner's.
    using DELIVER_CB = std::function<void(const WIFI_CREDENTIALS_S& credentials)>;

    int start(uint32_t ip, DELIVER_CB deliver);  // once
    ~ApServer();                                 // returns when all sockets are closed

private:
    LanWake stop_;
    std::future<void> ended_;
};
