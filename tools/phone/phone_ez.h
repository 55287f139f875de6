// The phone's side of EZ provisioning: it spells a router's name and password and a
// token in the lengths of broadcasts, or in the addresses of multicasts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "tools/phone/phone_air.h"

enum PHONE_EZ_E { PHONE_BROADCAST, PHONE_MULTICAST };

// One round: the lengths without their base; the last three bytes of the addresses.
std::vector<uint16_t> ez_broadcast_round(std::string_view ssid, std::string_view passwd,
                                         std::string_view token);
std::vector<uint32_t> ez_multicast_round(std::string_view ssid, std::string_view passwd,
                                         std::string_view token);  // none: too long a password

// A data frame of that length, as a sniffer sees it.
struct EZ_FRAME_S {
    AIR_MAC to = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    AIR_MAC from = PHONE_MAC;
    AIR_MAC bssid{};
    bool from_ds = false;  // the router's repetition
    uint16_t sequence = 0;
    size_t length = 80;
};
std::vector<uint8_t> ez_frame(const EZ_FRAME_S& frame);

class PhoneEz final {
public:
    // Rounds without end, a frame every 5 ms of the product's clock, and the router's
    // repetition of each. False: it can't be encoded.
    bool ez_start(PHONE_EZ_E encoding, const AIR_ROUTER_S& router, std::string_view token);
    void ez_stop() { sender_ = {}; }

private:
    std::jthread sender_;
};
