// What each program's port answers in its own way: the wired network and the
// free memory. The core calls these; the program links its own.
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
// 1 when the cable is in and the interface has an address, else 0.
using TKL_WIRED_STATUS_CB = std::function<void(int status)>;

int tkl_wired_get_status(int& status);
// Starts a thread that tells the status at once and after each change.
int tkl_wired_watch_status(TKL_WIRED_STATUS_CB cb);
int tkl_wired_get_ip(TKL_WIRED_IP_S& ip);
int tkl_wired_get_mac(TKL_WIRED_MAC& mac);
int tkl_wired_set_mac(const TKL_WIRED_MAC& mac);
int tkl_wired_set_iface_name(const std::string& name);

int tkl_system_get_free_heap_size();  // bytes; -1 when the port can't tell
