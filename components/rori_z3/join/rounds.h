// Two slow rounds through the home's devices, on "z3_work".
//
// The first asks each device for its state, once, also without the cloud: rules and
// phones need the answers. One device on mains a second, then all by a broadcast, then
// the sleepers.
// The second tells all devices how to report, every six hours and three minutes
// after a join. Call from any thread.
#pragma once

#include <string_view>

#include "gw_cntl/dev_if.h"

void rori_z3_rounds_start();

int rori_z3_query_state(const DEV_IF_S& dev);  // only on "z3_work"; sleeps, and logs a failure

// A frame has come: if this device was asked last, the next one's turn is now.
void rori_z3_query_init_data_ok(std::string_view dev_id);
// It is there, but has told no value. True once if it never got the question: it has moved in
// the network, or its power came back after ours.
bool rori_z3_query_found(std::string_view dev_id);

void rori_z3_report_ctr_note_join();
