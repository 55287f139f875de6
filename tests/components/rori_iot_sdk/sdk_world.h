// The services around the core, for tests of the SDK: each notes its name when
// it is called (see devos_world.h) and does nothing else. Stores, events,
// queues, the device OS and the engine of the data points are the real ones.
#pragma once

#include <string>

#include "components/svc_devos/devos_world.h"
#include "svc_gw_base/needs.h"

struct SDK_WORLD_S {
    std::function<void()> during_sync;  // called once, in the middle of a sync with the cloud
    // What was registered with the services.
    NET_STAT_CB wired_status;
    NET_STAT_CB wifi_status;
};
extern SDK_WORLD_S sdk_world;

// Starts the core and the gateway on it, as an application does. Its services
// that run on the queues begin when everything else has been called.
void start_gateway(const std::string& folder, const std::string& uuid = "uuid1");
