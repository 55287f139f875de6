// After a restore the registry is empty. This fills it: the cloud says which devices
// are the gateway's, the backup's list what they are, and passes of ten bind them
// with the cloud's details and schemas.
//
// A device goes when three answers have left it out. A request that fails counts
// against no device: it is repeated, and 18 in a row end the sync as a failure.
// The work runs in turn with the sub-devices' other passes. Call from any thread.
#pragma once

#include "subdev/needs.h"

constexpr char EVENT_SYNC_DONE[] = "fr.sync.done";  // int: 0 complete, 1 failed

int subdev_fault_replace_sync_start();  // -2 before subdev_fault_replace_init
// Ends it for this run of the program, and removes the devices that still wait.
void subdev_fault_replace_sync_abandon();
