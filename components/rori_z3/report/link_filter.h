// The link filter: while it is on, what devices tell of their state runs no rules.
//
// A switch that says "on" after a power cut was not pressed. So the filter is on
// from the program's start until the status queries have ended, and again when a
// device rejoins. It then takes for mere state each DP without a known value, and
// the first value of each DP of a device that was asked or has rejoined in the
// last 30 s.
//
// It has no timers, only deadlines. Call from any thread; nothing waits.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "tal_zigbee_host_slabs/host_message.h"

// How long it stays on after the start, whatever the status queries do. Only the
// first call counts, later ones give -1. Nothing changes these two:
constexpr uint16_t FILTERLINK_NEVER = 0;
constexpr uint16_t FILTERLINK_FOREVER = 0xFFFF;
int filterlink_set_timeouts(uint16_t seconds);

int filterlink_disable_init();  // at the layer's start; sets 30 s
bool filterlink_is_enabled();

// The status queries after the start hold it on, each for 10 s, and let it end 3 s after
// the last. Queries that stop must not keep switches from their rules for hours.
void filterlink_hold();
void filterlink_release(int64_t after_ms);
void filterlink_extend(int64_t for_ms);  // on, for at least so long

// The device is about to tell its state; it has done so.
int rori_z3_dev_dp_refresh_add(const EUI64& eui64);
bool rori_z3_dev_dp_refreshes(std::string_view dev_id);
void rori_z3_dev_dp_refresh_end(std::string_view dev_id);

// Reports each DP alone, so that one which the engine refuses costs no other, and
// gives 0. A sleeper that was not asked reports all at once, with that result.
int rori_z3_link_filter_process(std::string_view dev_id, std::span<const OBJ_DP_S> dps);
