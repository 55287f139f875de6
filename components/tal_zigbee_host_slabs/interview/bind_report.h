// Setting up a device that has been announced: its clusters are bound to the
// gateway and told when to report; then it gets its transmit power, and in safe
// mode the order to keep to it.
//
// Each step does what is due and tells whether it is finished. Host thread only.
#pragma once

#include <cstdint>
#include <optional>

#include "tal_zigbee_host_slabs/join/join_table.h"

// Answers are not waited for; only what the radio refuses is sent again.
bool dev_bind_start(TY_Z3_TABLE_TEMP_S& entry);
// Repeated until the device answers, twelve times in 84 s at most.
bool dev_tx_power_write(TY_Z3_TABLE_TEMP_S& entry);
bool dev_safe_mode_write(TY_Z3_TABLE_TEMP_S& entry);

// When the first unfinished step is due; none when all are finished.
std::optional<int64_t> dev_setup_due_ms(const TY_Z3_TABLE_TEMP_S& entry);
