// Which product a joining device is, when the host could not tell by its names.
//
// Its endpoints give the descriptor (describe.h). The product key stands in the
// maker's name of our own devices, or in a table of another maker's; the plain
// lamps and plugs of all others get a generic one. Pure, but for the log.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "tal_zigbee_host_slabs/z3_dev_if.h"

struct Z3_IDENTITY_S {
    uint32_t uddd = 0;
    uint32_t uddd2 = 0;
    std::string pid = {};
    bool is_oem = false;
    bool is_standard = false;  // by StandardDeviceJoin
    std::string model = {};    // as the product tables have it
};

// -4: a product that is refused; else as the next.
int rori_z3_dev_identify(const TY_Z3_DEV_IF_S& dev, Z3_IDENTITY_S& out);
// By the device id of its first endpoint. -1: no lamp or plug; -2: no maker's name.
int StandardDeviceJoin(const TY_Z3_DEV_IF_S& dev, Z3_IDENTITY_S& out);

bool rori_z3_is_green_power_join(const TY_Z3_DEV_IF_S& dev);
Z3_IDENTITY_S rori_z3_green_power_identify(const TY_Z3_DEV_IF_S& dev);

// `uddd2` with the flags that a TYP5 name sets or clears when its device rejoins.
uint32_t rori_z3_typ5_uddd2_update(const TY_Z3_DEV_IF_S& dev, uint32_t uddd2);

// 0x45 is "1.0.5".
std::string rori_z3_ver_text(uint8_t version);
// "1.0.0" for a device whose application version means something else.
std::string rori_z3_dev_ver_str(uint32_t uddd, uint8_t app_version, std::string_view manu_name);
