// Firmware versions of the radios (network co-processors, NCP).
//
// A radio may need seconds to answer after its start. A thread asks each one
// every second until it does or its time is up, then hands the versions to the
// device OS, which tells the cloud. Call from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

constexpr uint32_t NCP_DETECT_MAX_S = 60;

struct NCP_VER_S {
    uint8_t tp = 0;                                       // the radio's upgrade channel
    uint32_t detect_time_s = 0;                           // how long it is asked
    std::function<int(std::string& version)> get_ver_cb;  // 0: `version` is set
};
// -4: 10 radios are there, or more than 60 s. After the upload has started, a
// radio that comes late is still asked.
int rori_iot_reg_ncp_ver_cb(const NCP_VER_S& ncp);

int ncp_version_upload_start();  // by the SDK's start
