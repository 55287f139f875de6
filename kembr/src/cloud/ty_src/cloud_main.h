// Starts the gateway core for the panel, from its configuration file.
//
// Call once, from the main thread. Results are 0 or the code of the step that
// failed; then end the process.
#pragma once

#include <string>

#include "storage/gw_records.h"

struct KEMBR_CONFIG_S {
    std::string storage_path;  // ends with "/"
    GW_BI prod_info;           // uuid and auth key
    std::string prod_key;
    bool is_oem = false;
    bool is_pre = false;
};

int kembr_main();

int cloud_base_init(int log_level);
// Also sets the log's level and makes the storage folder. -1: a member is missing.
int load_kembr_config(const std::string& file, KEMBR_CONFIG_S& out);
