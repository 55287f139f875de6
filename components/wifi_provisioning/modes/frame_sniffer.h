// Hands the radio's raw frames to the provisioning modes that listen.
//
// Frames are copied from the port's thread to "wifi", and dropped while too many wait.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

struct WIFI_SNIFFED_S {
    std::span<const uint8_t> bytes;  // anything that anybody in range has sent
    int8_t rssi = 0;
    uint8_t channel = 0;  // where it was heard: the radio may have moved on; 0: not known
};

struct WIFI_NETCFG_SNIFFER_REG_S {
    std::function<void(const WIFI_SNIFFED_S& frame)> frame_cb;  // may stop, but not unregister
};

// The operations take a NETCFG_TYPE_E, and pass over one that is not registered.
class WIFI_NETCFG_FRAME_SNIFFER_S final {
public:
    int reg(uint32_t type, WIFI_NETCFG_SNIFFER_REG_S listener);  // not started; -2: it is there
    void unreg(uint32_t type);
    void start(uint32_t type);
    void stop();  // all of them, and the port's sniffer
    void start_all_except(uint32_t type);
    void stop_all_except(uint32_t type);

    void deliver(const WIFI_SNIFFED_S& frame) const;

    bool sniffer_on = false;

private:
    struct NODE_S {
        uint32_t type;
        WIFI_NETCFG_SNIFFER_REG_S listener;
        bool is_enabled = false;
    };
    std::vector<NODE_S> nodes_;  // the newest first
};

void wifi_netcfg_frame_sniffer_init();
void wifi_netcfg_frame_sniffer_deinit();
WIFI_NETCFG_FRAME_SNIFFER_S* wifi_netcfg_frame_sniffer_get();  // null outside those two

// Both turn the port's sniffer on. -2 before the init.
int wifi_netcfg_sniffer_start();
int wifi_netcfg_sniffer_start_on_softap();
