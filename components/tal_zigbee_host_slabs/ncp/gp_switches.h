// The Green Power switches of the home, kept for a radio that has lost them.
//
// A press counts only if the radio's own table names the switch, and that goes with the
// radio's network. Host thread only.
#pragma once

#include "platform/zigbee/ezsp_commands.h"

constexpr size_t GP_SWITCHES_MAX = 5;  // in the radio's table
size_t gp_switches_in_radio();         // an entry that can't be read counts

// The radio has taken this command, whose bytes are `payload`.
void gp_switches_note(const ZB_GP_PAIRING_S& pairing, ZB_BYTES payload);
void gp_switches_heard(const ZB_GPD_ADDRESS_S& address, uint32_t counter);

// Frames that somebody has recorded are older than these.
void gp_switches_save_counters();

void gp_switches_restore();  // the radio is up, and may have lost some
void gp_switches_clear();
