// Where the host's files lie.
//
// A replacement of the gateway copies and replaces these files in the gateway's
// process while the host runs, maybe in another one. So the paths are set in
// both, and flags are read from the disk at each use. Call from any thread.
#pragma once

#include <string>

#include "tal_zigbee_host_slabs/files/host_storage.h"

// Empty: the default. A folder may lack its last '/'.
struct HOST_DIR_CFG_S {
    std::string bin_dir{}, storage_dir{}, tmp_dir{}, backup_dir{};
    std::string dev_flag{}, devices{}, devices_back{};         // names in storage_dir
    std::string net_info{}, net_info_bak{}, net_valid_flag{};  // in backup_dir
    std::string gp_switches{};                                 // beside them
    std::string iaszone{}, unsettled{}, recovery_info{};       // in storage_dir
};
using HOST_PATHS_S = HOST_DIR_CFG_S;  // the same, as whole paths; folders end in '/'

void host_paths_set(const HOST_DIR_CFG_S& cfg);

HOST_PATHS_S rori_gw_host_path_get();
void rori_gw_host_print_path();

// Paths are put together as for the radio's firmware.
constexpr auto rori_gw_host_get_config_value_str = rori_get_config_value_str;
constexpr auto rori_gw_host_set_storage_cfg_super = rori_host_set_storage_cfg_super;

// A whole file, or OPRT_NOT_FOUND, or OPRT_COM_ERROR. Unlike `open_file` it does
// not disturb a save that another thread or process has under way.
int host_file_read(const std::string& path, std::string& text);
