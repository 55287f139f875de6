// What an activated gateway keeps in step with the cloud by itself: firmware
// versions, the reason of the last restart, the PSK key, and the settings that
// the cloud decides (time zone, summer time, report rates, abilities).
//
// Call from any thread. The work runs on "wq_system".
#pragma once

#include <span>

#include "storage/gw_records.h"

int rori_svc_devos_daemons_start();  // by the device OS, once the gateway is active

// The attach modules as they are now: a change is kept and reported. Before
// the start the report waits for it. -2 for a bad version or too many modules.
int rori_svc_devos_attach_update(std::span<const GW_ATTACH_ATTR_S> attrs);

// Off while nobody knows the attach modules, so that the stored ones stay.
void rori_svc_devos_enable_attach_update(int on);
int rori_svc_devos_attach_update_enabled();
