// Fetching new firmware for the radio and for devices; firmware.h installs it.
//
// The image goes into "ota-files" in the cache path, and is handed on only when its
// size and digest are right. One update runs at a time, of either kind: a device's
// lasts until it has taken the image. Meanwhile a start gives -1 and touches nothing.
//
// Call from any thread; 0 means that the download has begun, in a thread of its own.
#pragma once

#include <cstdint>
#include <string_view>

struct FW_UG_S;

// -4: not of type 3, or the version that the radio has.
int rori_z3_gw_ota_start(const FW_UG_S& fw);
// -2: no id, neither a Zigbee image (3) nor an MCU's (9), or above 1 MiB.
int rori_z3_dev_ota_start(std::string_view dev_id, const FW_UG_S& fw);

struct Z3_UPGRADE_CTX_S {
    uint8_t type = 0;  // of the firmware
    uint32_t percent = 0;
};
Z3_UPGRADE_CTX_S rori_z3_upgrade_get_ctx();  // of the download that is running
