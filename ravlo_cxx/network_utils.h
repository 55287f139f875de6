// Network interfaces: flags, promiscuous mode, packet sockets, the MAC address.
//
// Results are 0 or -1, failures are printed. Names count up to 15 characters.
// All but `if_get_flags` and `if_get_mac` need the right to configure networks.
#pragma once

#include <array>
#include <cstdint>
#include <string>

int ifconfig_promisc_on(const std::string& name);
int ifconfig_promisc_off(const std::string& name);

// `protocol` in network byte order.
int socket_bind_pf_packet(int socket_fd, const std::string& name, uint16_t protocol);

// The flags as a signed 16-bit number, so some are negative; only -1 is a failure.
int if_get_flags(const std::string& name);
int if_set_down(const std::string& name);
int if_set_up_with_flags(const std::string& name, int16_t flags);  // -1: no further flags
int if_set_mode(const std::string& name, uint32_t wireless_mode);

int if_get_mac(const std::string& name, std::array<uint8_t, 6>& mac);
