// The translation engine drives devices that the gateway's code has never heard of,
// by a file of rules from the cloud. docs/translation.md is the tour.
#pragma once

#include <string_view>

// Returns at once; the thread "dp_eng_init_task" does the rest. `enable_matter` has
// the bridge files checked too. -2: room for no file. A second call does nothing.
int gw_matter_engine_init(std::string_view trans_file_sto_path, int trans_file_sto_max,
                          int enable_zigbee, int enable_matter);
inline constexpr auto& gw_dp_engine_start = gw_matter_engine_init;
