// The wired network. Each program links the implementation of its own board.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>

struct TKL_WIRED_IP_S {
    std::string ip;  // dotted text, as the others; empty when not known
    std::string mask;
    std::string gw;
};
using TKL_WIRED_MAC = std::array<uint8_t, 6>;
// 1 when the interface is up and has an address, else 0.
using TKL_WIRED_STATUS_CB = std::function<void(int status)>;

int tkl_wired_get_status(int& status);
// Starts a thread that tells the status at once and after each change. It runs
// until the process ends.
int tkl_wired_watch_status(TKL_WIRED_STATUS_CB cb);
int tkl_wired_get_ip(TKL_WIRED_IP_S& ip);
int tkl_wired_get_mac(TKL_WIRED_MAC& mac);
int tkl_wired_set_mac(const TKL_WIRED_MAC& mac);
int tkl_wired_set_iface_name(const std::string& name);
