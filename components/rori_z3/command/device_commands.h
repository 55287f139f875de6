// Commands that every device takes: leave, reset, give a sign of life.
//
// All of them sleep and give the result of their send, see host_link.h; -2 for a
// text that is no device id.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "gw_cntl/dev_if.h"
#include "tal_zigbee_host_slabs/host_message.h"

// Sends the device away and has groups, keys and scripts forget it; the registry
// is left alone. A replacement that needs the device keeps it, with result 0.
// `pause_ms` 0: the usual pause.
int rori_z3_dev_del(std::string_view dev_id, uint32_t pause_ms = 0);
int rori_z3_dev_leave_send(const Z3_DELETE_S& device, uint32_t pause_ms);
// Of a device that goes, if it encrypts. Sends nothing, and a failure is only logged.
void rori_z3_dev_forget_keys(const DEV_IF_S& dev);

// Type 0 also deletes the device, even when the reset could not be sent (-1). After
// any other type it stays, and is not listened to until it has confirmed.
int rori_z3_dev_reset(const DEV_IF_S& dev, int reset_type);

// Asks for a sign of life. While joining is open the air is kept free, and a
// device that is online counts as heard.
void rori_z3_dev_hb_query(std::string_view dev_id);
