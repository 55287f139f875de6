// What the Zigbee service tells the host before it starts.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

struct ZB_HOST_CFG_S {
    std::string dev_name{};  // the serial port
    std::string storage_path{};
    std::string backup_path{};
    std::string bin_path{};
    std::string cache_path{};
    uint8_t log_level = 4;
    bool cts = true;              // the line has hardware flow control
    bool thread_mode = true;      // else the host is a process of its own
    bool dev_txt_sta = true;      // device tables of the old form are converted
    std::string safe_mode_key{};  // 32 hexadecimal digits, or none
    bool engr_mode = false;       // the installer's mode; it changes only with a restart
    std::function<int(int zg_errno)> errno_cb{};  // may be empty
};

// The host's copy. Both belong to the host's thread.
int rori_gw_host_config_save(const ZB_HOST_CFG_S& cfg);
const ZB_HOST_CFG_S& rori_gw_host_config_get();
