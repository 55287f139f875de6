// The values of Zigbee devices on their way to the engine of the data points.
//
//   query type                 message   an unchanged value   runs rules
//   none                       plain     is not sent          yes
//   gateway                    "sync"    is not sent          no
//   cloud, or a first value    "query"   is sent              no
//   stored                     "sync"    is not sent          no
//
// On the way they are shown to the application, and to the cache of devices that
// have no schema yet. Call from any thread, with no lock held; nothing waits.
// Results are those of smart_frame/dp_report.h.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "rori_z3/query_type.h"
#include "smart_frame/dp_report.h"

// Until the layer has started, no device counts as known or unknown.
int rori_z3_set_started(int started);
int rori_z3_is_started();

// `first_dp`: the gateway knew no value before. That counts only while the link
// filter is on.
int rori_z3_dev_report_obj_dp(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                              uint8_t query_type, bool first_dp = false);

// `timeout_s` is how long the message may take to the cloud; 0: as any other.
constexpr uint32_t Z3_RAW_TIMEOUT_S = 3;
int rori_z3_dev_report_raw_dp(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data,
                              uint32_t timeout_s = Z3_RAW_TIMEOUT_S);
inline constexpr auto& rori_z3_gw_report_raw_dp = rori_z3_dev_report_raw_dp;

// The same past the cache, for what comes out of it.
int rori_z3_dev_report_dp_filter(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                                 uint8_t query_type, bool first_dp = false);
inline int rori_z3_dev_report_obj_dp_nohook(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                                            uint8_t query_type) {
    return rori_z3_dev_report_dp_filter(dev_id, dps, query_type);
}
int rori_z3_report_raw_dp(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data,
                          uint32_t timeout_s);
inline constexpr auto& rori_z3_dev_report_raw_dp_nohook = rori_z3_report_raw_dp;
