// Devices that belong to groups, and don't know it yet.
//
// One has taken another's place, or was reset and paired again: nobody has booked its
// endpoints, as an app's command does. Only the app knows the values of stored scenes.
#pragma once

#include <string_view>

// Like gw_adapter_grp_add and gw_adapter_grp_del in confirmed.h, or by index, as the id
// says. A plain group takes the endpoints that the device's data points use.
int rori_z3_grp_enter(std::string_view dev_id, std::string_view grp_id);
int rori_z3_grp_quit(std::string_view dev_id, std::string_view grp_id);

// Listens for known devices that ask to be bound again. Those that a power cut has kept from
// their groups get them a minute later.
int rori_z3_grp_restore_init();
void rori_z3_grp_note_owing(std::string_view dev_id);  // it was reset; writes to the disk
// A device is bound. If it was known before, it is put back soon into the groups that the
// gateway's table names for it. Doesn't wait.
void rori_z3_grp_restore(std::string_view dev_id);
void rori_z3_grp_restore_cancel(std::string_view dev_id);  // it is to begin anew
