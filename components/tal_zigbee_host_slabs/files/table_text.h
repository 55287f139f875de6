// The device table and the zone table as text: hexadecimal words and a terminator.
//
//   node endpoint device  EUI-64, byte 0 first     clusters          first client
//   1a2b 1        100     88 77 66 55 44 33 22 11  0 6 19 ffff ...   2
//
// An entry has 20 clusters, in the old form 11; nothing in a file says which. Pure.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tal_zigbee_host_slabs/host_cbs.h"

constexpr size_t TABLE_OLD_CLUSTERS = 11;

// Free entries are left out.
std::string device_table_text(std::span<const TAL_ZG_DEVICE_TABLE_S> entries);
std::string zone_table_text(std::span<const TAL_ZG_IAS_TABLE_S> entries);

// None unless all up to the terminator is whole entries with values in their ranges.
std::optional<std::vector<TAL_ZG_DEVICE_TABLE_S>> device_table_parse(std::string_view text,
                                                                     size_t clusters);
// The entries before the terminator, or before the first bad one.
std::vector<TAL_ZG_IAS_TABLE_S> zone_table_parse(std::string_view text);
