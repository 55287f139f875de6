// Where the firmware files lie, and the layer's two small stores: the count of
// the co-processor's resets and the history of network keys.
//
// The paths are set before the host starts, and only read from then on.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/zigbee/zigbee_types.h"

// Empty: the default. A folder may lack its last '/'.
struct TAL_ZG_HOST_STORAGE_CFG_S {
    std::string bin_dir{}, storage_dir{}, tmp_dir{}, backup_dir{};
    std::string ota_dir_name{};                      // in tmp_dir
    std::string ncp_image_name{}, dev_image_name{};  // in that one
};

// Folders end in '/'.
struct TAL_ZG_HOST_STORAGE_S {
    std::string bin_dir, storage_dir, tmp_dir, backup_dir, ota_dir;
    std::string ncp_image, dev_image;           // where downloads wait
    std::string backup_image, backup_marker;    // an update that has begun
    std::string package_image, package_marker;  // firmware that came with the gateway's own
};

int tal_zg_host_storage_set(const TAL_ZG_HOST_STORAGE_CFG_S& cfg);
const TAL_ZG_HOST_STORAGE_S& tal_zg_host_storage_get();
const std::string& tal_zg_host_bin_dir_get();
void tal_zg_host_path_print();

// Append a text to a path; with `add_slash` it then ends in '/'. -1 for an empty text.
int rori_get_config_value_str(std::string& path, std::string_view text, bool add_slash);
int rori_host_set_storage_cfg_super(std::string& path, std::string_view configured,
                                    std::string_view fallback, bool add_slash);

// The operate callbacks. Without one: 0, and -1.
int tal_zg_host_reboot();
int tal_zg_host_errno(int zg_errno);

// Any thread; results of the record store. A count that was never stored is 0.
int tal_zg_host_ncp_rst_count_set(int32_t count);
int tal_zg_host_ncp_rst_count_get(int32_t& count);

// Adds the key unless it is the one before. The first call after a start only
// remembers it, if there is a file. Host loop only. -1: the file can't be written.
constexpr char NWK_KEY_HISTORY_FILE[] = "/rori/data/user_data/zigbee_every_nwk_key.txt";
int tal_zg_host_nwk_key_history_add(const ZB_KEY& key, uint8_t sequence);
