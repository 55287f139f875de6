// What sleeping devices said before the start. They can't be asked, and may keep quiet for
// hours; meanwhile an open window must be known to the alarm, the rules and the phones.
//
// The host has each zone's status on flash. It is decoded as if the sensor told it just now,
// but it is no event: no rule runs, and the device isn't online for it. All else that
// sleepers have not told comes from the cloud (smart_frame/gw_dp_sync.h).
#pragma once

void rori_z3_last_states_load();  // at the layer's start; done on "delay_queue"
