// Commands that every device takes: leave, reset, sign of life. All of them sleep.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw_cntl/dev_if.h"

// Leaves the registry alone. `pause_ms` 0: the usual pause.
int rori_z3_dev_del(std::string_view dev_id, uint32_t pause_ms = 0);
int rori_z3_dev_reset(const DEV_IF_S& dev, int reset_type);
void rori_z3_dev_hb_query(std::string_view dev_id);
int rori_z3_dev_wakeup(std::string_view dev_id);
