// The restore: a new gateway takes a dead one's place, in three runs of the program.
//
//   "restoreNotify"  state 2   download and check; keep the file; state 3; restart
//   the start                  installs it (staged.h); the cloud hears status 3
//   "initNotify"               bind the devices (rebind.h); lock keys, take-over;
//                              state 4, or 5 after a failure; restart
//   the start                  the cloud hears status 2; state 1, and a backup
//
// After a power cut state 2 is forgotten, and state 3 begins again. A self recovery
// goes the same way without the cloud's help, and ends with a report of its own.
// From the request on, the extended state is 9. Every end is a restart, since the
// sub-devices' services don't run in state 3.
#pragma once

constexpr char EVENT_FAULT_REPLACED[] = "fault.rpl";  // no data; before state 4 or 5

int fault_replace_restore_init();  // also goes on where the stored state says
