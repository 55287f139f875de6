// Tunes the radio to one channel after the other, every 110 ms, until a
// provisioning mode has found its phone and locks the channel.
//
// The channels are those on which a scan has found a router, else all. It hops only
// while every registered mode is started.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "runtime/queue_timer.h"
#include "wifi_provisioning/link/tkl_wifi.h"

constexpr int OPRT_NOT_HOPPING = -23;

// Each may be missing, and none may call the transporter.
struct WIFI_NETCFG_TRANSPORTER_REG_S {
    std::function<int(uint8_t channel)> chan_cb;   // after each hop; 0 while locked
    std::function<int(uint8_t channel)> chan_cb2;  // and after that one
    std::function<int()> dwell_cb;                 // 60 ms later, unless locked
};

// The operations take a NETCFG_TYPE_E. -2: it is registered already, or it is not.
class WIFI_NETCFG_FRAME_TRANSPORTER_S final {
public:
    WIFI_NETCFG_FRAME_TRANSPORTER_S();

    int reg(uint32_t type, WIFI_NETCFG_TRANSPORTER_REG_S user);
    int unreg(uint32_t type);
    int start(uint32_t type);  // these three need it to hop
    int lock_channel(bool is_locked);
    int stop();
    bool is_started(uint32_t type) const;
    void start_transporter();  // with all modes
    const std::vector<WIFI_AP_S>& get_ap_list() const { return scan_; }

    int scan_and_hop();

private:
    struct NODE_S {
        uint32_t type;
        WIFI_NETCFG_TRANSPORTER_REG_S user;
        bool is_started = false;
    };

    bool is_hopping() const;
    void choose_channels();
    void hop();
    void dwell() const;

    std::vector<NODE_S> nodes_;  // the newest first
    std::vector<WIFI_AP_S> scan_;
    std::vector<uint8_t> channels_;  // never empty
    size_t index_ = 0;
    bool is_locked_ = false;
    QueueTimer hop_timer_;
    QueueTimer dwell_timer_;
};

void wifi_netcfg_frame_transporter_init();
void wifi_netcfg_frame_transporter_destroy();
WIFI_NETCFG_FRAME_TRANSPORTER_S* wifi_netcfg_frame_transporter_get();  // null outside those two

int wifi_netcfg_transporter_scan_start();  // -2 before the init
