// Fetching new firmware for the radio and for devices; firmware.h installs it.
#pragma once

#include <cstdint>
#include <string_view>

struct FW_UG_S;

int rori_z3_gw_ota_start(const FW_UG_S& fw);
int rori_z3_dev_ota_start(std::string_view dev_id, const FW_UG_S& fw);

struct Z3_UPGRADE_CTX_S {
    uint8_t type = 0;  // of the firmware
    uint32_t percent = 0;
};
Z3_UPGRADE_CTX_S rori_z3_upgrade_get_ctx();  // of the download that is running
