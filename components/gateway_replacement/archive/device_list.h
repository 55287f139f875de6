// The core's own part of a backup: the group files, and "dev_inf_extra", which lists
// the bound devices with what the cloud doesn't know of them.
//
//   {"version":2,"devlist":[{"id":"a001","tp":3,"uddd":1,"uddd2":0,"lock_key":"","sw_ver":"1.0"}]}
//
// The list holds the locks' keys, so it exists in memory and in the encrypted file only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "gateway_replacement/archive/ty_tar.h"

struct FLT_RPL_DEV_INF_S {
    std::string id;
    uint8_t tp = 0;
    uint32_t uddd = 0;
    uint32_t uddd2 = 0;
    std::string lock_key;  // a secret; hexadecimal, or empty
    std::string sw_ver;
};
using FLT_RPL_DEV_LIST = std::vector<FLT_RPL_DEV_INF_S>;

int rori_gw_flt_rpl_sdk_cfg_back_up(ARCHIVE& archive);  // -952: no device is bound

// The file's last device first. None unless the list is there, and whole.
std::optional<FLT_RPL_DEV_LIST> __dev_inf_extra_parse(const ARCHIVE& archive);

// At the start: installs the group files and loads the list.
int rori_gw_flt_rpl_sdk_cfg_restore(const ARCHIVE& archive);
// What was loaded; it doesn't change after the start.
const FLT_RPL_DEV_LIST& rori_gw_flt_rpl_dev_inf_traversal();
