// Private to run/: carries out a rule's actions, in their order.
//
// The worker sleeps 30 ms after each, so runs never interleave and the first command
// goes at once. A delay ends the walk, which goes on behind it later, see waits.h. An action
// that fails is logged, and the next one follows.
#pragma once

#include "scene_linkage/run/waits.h"

// Not 0: the rest of the actions is lost.
int action_set_execute(RULE_EXE_S& exe);
// Whether a command has told one of the first data points something else since that time.
bool actions_are_overruled(const RULE_EXE_S& exe, int64_t since_ms);
// Sends once more what the devices have missed of the last run, but opens no door.
void actions_make_good(const RULE_EXE_S& exe);
// Whoever disarms wants no siren that starts late, because it has missed the first command.
void actions_take_back(const RULE_EXE_S& exe);
void actions_go_on(const RULE_RUN_S& run, size_t place);  // behind that wait
