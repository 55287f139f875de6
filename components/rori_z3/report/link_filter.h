// The link filter: while it is on, what devices tell of their state runs no rules.
#pragma once

#include <cstdint>

#include "tal_zigbee_host_slabs/host_message.h"

int filterlink_disable_init();  // at the layer's start

// The status queries after the start hold it on, and let it end 3 s after the last.
void filterlink_hold();
void filterlink_release(int64_t after_ms);
// On, for at least so long. These two are called on "ty_z3_msg".
void filterlink_extend(int64_t for_ms);
int rori_z3_dev_dp_refresh_add(const EUI64& eui64);
