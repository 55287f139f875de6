// The air between a stand-in phone and a gateway with simulated radios
// (tests/home/air/): Unix sockets and one file, in the home's private root.
//
// A datagram of the Wi-Fi is the channel, the signal and an 802.11 frame.
#pragma once

#include <sys/un.h>

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

constexpr char AIR_DIR[] = "/run/air";
constexpr char AIR_TO_GATEWAY[] = "/run/air/to_gateway";
constexpr char AIR_FROM_GATEWAY[] = "/run/air/from_gateway";
constexpr char AIR_BLUETOOTH[] = "/run/air/bluetooth";

using AIR_MAC = std::array<uint8_t, 6>;
constexpr AIR_MAC PHONE_MAC = {0x02, 0x50, 0x48, 0x4F, 0x4E, 0x45};

struct AIR_ROUTER_S {
    std::string ssid;
    std::string passwd;
    uint8_t channel = 1;
    AIR_MAC bssid{};
    int8_t rssi = -50;
};
struct AIR_ROUTERS_S {
    std::vector<AIR_ROUTER_S> routers;
    int scan_ms = 0;  // how long a scan takes
};
bool air_put_routers(const AIR_ROUTERS_S& air);  // replaces them all at once
AIR_ROUTERS_S air_routers();

sockaddr_un air_address(const char* path);
int air_bind(const char* path, int type);  // a new socket, in the place of an old one; -1: failed

// One way through the air. What nobody takes within a moment is lost.
class AirSender final {
public:
    explicit AirSender(const char* path);
    ~AirSender();
    AirSender(const AirSender&) = delete;
    AirSender& operator=(const AirSender&) = delete;

    void send(uint8_t channel, std::span<const uint8_t> frame, int8_t rssi = -50) const;

private:
    const sockaddr_un to_;
    const int fd_;
};
