// The files of the device table and of the zone table.
//
// The device table has two copies. A save writes the one that is not active, then
// flips bit 0 of the flag file: 1 names file 1. A table that has not changed is
// not written. The flag and the names may be asked for from any thread; all else
// belongs to the host's, but for the zones, which zone_writer.h writes.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "tal_zigbee_host_slabs/host_cbs.h"

constexpr int HOST_FLAG_WRITE_FAILED = -1001;

uint32_t rori_gw_host_dev_flag_get();          // 0 without its file
std::string rori_gw_host_get_dev_file_name();  // the active one
std::string rori_gw_host_get_dev_file0_name();
std::string rori_gw_host_get_dev_file1_name();

int rori_gw_host_device_table_save_cb(std::span<const TAL_ZG_DEVICE_TABLE_S> entries);
int rori_gw_host_device_table_delete_cb();
// Of either form. When the active copy is missing or damaged, the other one.
std::vector<TAL_ZG_DEVICE_TABLE_S> rori_gw_host_device_table_load_cb();

// Converts files of the old form, as each load does first. The version file
// tells how far that has come; after a failure the next call goes on there.
int rori_gw_host_device_table_load_pre();
int rori_gw_host_dev_version_flag_set(const std::string& path, uint32_t state);

int rori_gw_host_iaszone_table_save_cb(std::span<const TAL_ZG_IAS_TABLE_S> entries);
int rori_gw_host_iaszone_table_clear_cb();
std::vector<TAL_ZG_IAS_TABLE_S> rori_gw_host_iaszone_table_load_cb();
