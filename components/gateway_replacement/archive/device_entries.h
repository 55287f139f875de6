// What the Zigbee host knows of one device, on its way from gateway B to gateway A.
//
// Its archive has B's zone file and "new_dev_inf_extra": a count, that many entries as
// in the host's table (table_text.h), then uddd, uddd2, version, oem, product key.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "gateway_replacement/archive/ty_tar.h"
#include "tal_zigbee_host_slabs/host_cbs.h"

using ZG_RPL_EP_INFO_S = TAL_ZG_DEVICE_TABLE_S;

struct ZG_RPL_DEV_INFO_S {
    std::string id = {};                           // its EUI-64, in lower case
    std::vector<ZG_RPL_EP_INFO_S> endpoints = {};  // in the table's order
    std::vector<TAL_ZG_IAS_TABLE_S> zones = {};    // only of one that was read
    uint32_t uddd = 0;
    uint32_t uddd2 = 0;
    std::string sw_ver = {};
    bool oem = false;
    std::string pid = {};
};

// Fills in id and endpoints from the host's files. -6: they don't have the device.
int __extract_dev_table_info(std::string_view dev_id, ZG_RPL_DEV_INFO_S& dev);
// -2: version or product key is not one word.
int __create_file_new_dev_info(const ZG_RPL_DEV_INFO_S& dev, ARCHIVE& archive);

// None unless it has 1 to 20 entries of one device, and all five words after them.
std::optional<ZG_RPL_DEV_INFO_S> __read_file_new_dev_info(const ARCHIVE& archive);
// Into the host's two tables, in the place of what they have of the device. Only
// while the host doesn't run.
int __append_dev_table_file(const ZG_RPL_DEV_INFO_S& dev);

// Whether the table that the archive's flag names parses whole, in either form.
bool archive_has_device_table(const ARCHIVE& archive);
