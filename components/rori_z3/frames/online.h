// Signs of life that carry no data points, and what follows from them: the
// heartbeat, a new firmware's version, and the question for the device's state.
//
// After a power cut all devices come back at once. So they are asked one after
// the other on "z3_work", 1 s apart, and 3 s while more keep coming.
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// On "ty_z3_msg", so it posts what it sends.
void rori_z3_dev_online_fresh_handle(const TY_APS_FRAME_S& frame, bool need_sync);

// Has the device asked in its turn; one that waits already keeps its place. Call
// from any thread; it doesn't wait.
void rori_z3_dev_heart_query_add(std::string_view dev_id);

// These two sleep, see host_link.h.
int rori_z3_dev_power_on_query(std::string_view dev_id);  // -6: no such device
int rori_z3_basic_attr_read(std::string_view dev_id, uint32_t uddd);
