// The Ethernet cable as a link of the registry, over the board's port
// (runtime/tkl_wired.h, which only the programs define).
//
// Opening the link starts the service for phones on the LAN and the watch on the
// port. Call from any thread.
#pragma once

#include <cstdint>
#include <utility>

#include "network_link/network_link.h"
#include "runtime/tkl_wired.h"
#include "runtime/types.h"

enum WIRED_STAT_E : uint8_t {
    WIRED_DOWN = 0,
    WIRED_UP = 1,
    WIRED_CLOUD = 2,  // up, and the cloud's message broker is connected
};

int rori_svc_wired_init();  // registers the link
inline int rori_svc_wired_get_link_stat() {
    return rori_svc_wired_init();
}

// There is one hook; it hears each new WIRED_STAT_E. It runs with no lock held on
// the port's or the cloud's thread, never on both at once, and the last value that
// it has heard is true.
int rori_svc_wired_reg_status_hook(NET_STAT_CB hook);
// The same for the application, with a log of each change. -2: no `tell`.
int rori_iot_reg_wired_netstat_cb(NET_STAT_CB tell, uint32_t interval_s);

// --- the port

inline int tal_wired_get_status(int& status) {
    return tkl_wired_get_status(status);
}
inline int tal_wired_set_status_cb(TKL_WIRED_STATUS_CB tell) {
    return tkl_wired_watch_status(std::move(tell));
}
inline int tal_wired_get_ip(TKL_WIRED_IP_S& ip) {
    return tkl_wired_get_ip(ip);
}
inline int tal_wired_get_mac(TKL_WIRED_MAC& mac) {
    return tkl_wired_get_mac(mac);
}
inline int tal_wired_get_rssi(int8_t& rssi) {  // a cable has none
    rssi = 99;
    return OPRT_OK;
}
inline int tal_wired_connect(void* /*argument*/) {  // no board has to be told to
    return OPRT_NOT_SUPPORTED;
}

inline int rori_iot_get_wired_ip(TKL_WIRED_IP_S& ip) {
    return tal_wired_get_ip(ip);
}
// 1 would make the installer's agent offer to set up Wi-Fi.
inline int rori_iot_wired_stub() {
    return 0;
}
