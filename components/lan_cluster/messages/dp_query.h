// The master asks a node for the values that it has of a device. This is the way
// over the LAN for smart_frame/gw_dp_sync.h, which also repeats what gets no answer.
//
// Call from any thread; nothing waits. The callback runs on "lan_rpc".
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "smart_frame/dp_sync.h"
#include "smart_frame/gw_dp_sync.h"

int lan_dev_dp_report_mod_init();

// Gives 0 and sends nothing on all but a master with the gateway's services. -2: no DP,
// or the id 0.
int lan_dev_dp_query(std::string_view gw_id, std::string_view dev_id,
                     std::span<const uint8_t> dpids);
// Gets {"dps":{...},"cid":...} with all known values, or with none when none of
// those asked for is known. At any time.
void lan_dp_report_set_rsp_cb(GW_DP_SYNC_ANSWER_CB tell);

// A device's known values as a message; empty when none is known.
inline std::string lan_dp_report_fwd(DEV_CNTL_S& dev) {
    return sf_pack_local_obj_data(dev);
}
