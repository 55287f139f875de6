// What the kernel knows of the panel's network interface, for the wired port
// (runtime/tkl_wired.h) and the Wi-Fi port.
//
// Results: 0, -1, or OPRT_NO_SOCKET. Failures are printed to standard output, not
// logged. Call from any thread.
#pragma once

#include <string>

#include "runtime/tkl_wired.h"

constexpr int OPRT_NO_SOCKET = -11;

// The first interface whose name begins with "en" or "wlan". Never "eth0".
int net_utils_get_devname(std::string& name);
int net_utils_check_cable(const std::string& name, bool& running);
// 1 when that first interface has a carrier and an address; 0 also on a failure.
int net_utils_get_status(int& status);

int net_utils_get_ip(const std::string& name, TKL_WIRED_IP_S& ip);  // `gw` may stay empty
int net_utils_get_mac(const std::string& name, TKL_WIRED_MAC& mac);
int net_utils_set_mac(const std::string& name, const TKL_WIRED_MAC& mac);

// What `tkl_wired_set_iface_name` was given. The wired port doesn't go by it.
std::string net_utils_iface_name();

// --- the console

[[gnu::format(printf, 1, 2)]] void port_print(const char* format, ...);
#define PORT_PRINT(format, ...) \
    port_print("%s %d: " format, __func__, __LINE__ __VA_OPT__(, ) __VA_ARGS__)

// While one exists, what its thread prints is added to `text` instead.
class PortPrintCatcher final {
public:
    explicit PortPrintCatcher(std::string& text);
    ~PortPrintCatcher();
    PortPrintCatcher(const PortPrintCatcher&) = delete;
    PortPrintCatcher& operator=(const PortPrintCatcher&) = delete;
};
