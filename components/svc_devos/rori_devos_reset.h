// Leaving the home: unactivation, or a reset to the factory state.
//
//   gw_unregister({}) or gw_unactive({})   queued on "wq_system", before others
//     tells the cloud, the links and the store
//     "dev.reset", then "dev.reset.gw", both with the reset type
//     the application's reset callback, which ends the process
//     "dev_reboot", when it has returned all the same
//
// Requests that wait together end in one reset, that of the one that clears more.
// The events "dev.reset..." carry the number itself in the data pointer. Call
// from any thread.
#pragma once

#include <functional>

#include "svc_rori_cloud/needs.h"

enum GW_RESET_TYPE_E {
    GW_RESET_LOCAL_FACTORY = 0,
    GW_RESET_REMOTE_UNACTIVE = 1,
    GW_RESET_LOCAL_UNACTIVE = 2,
    GW_RESET_REMOTE_FACTORY = 3,
    // No request, and the process goes on. "dev.reset" while the gateway starts: the
    // stored data doesn't fit the firmware. The reset callback while it is being
    // activated: the cloud tells of a reset that was missed.
    GW_RESET_DATA_FACTORY = 4,
    GW_RESET_CLOUD_FACTORY = 5,  // "dev.reset.gw" only: found out while activating
};

int gw_unregister(const GW_RESET_REQ_S& request);  // to the factory state
// gw_unactive, the other way out, is declared in needs.h of the cloud connection.

// The reset itself, for the queued requests: changes the records, tells nobody
// in this process. `lazy`: the cloud learns of it from the next activation.
int gw_reset(int type, int lazy);

// The last step of a reset to the factory state, when nobody asks the cloud any more:
// the home's keys leave the flash. After a power cut the next start does it.
void devos_forget_keys();

// The start of a remote-reboot service, run once while the core starts. 0
// when there is none.
void rori_devos_rmt_reboot_hook_set(std::function<int()> hook);
int rori_devos_rmt_reboot_hook_run();
