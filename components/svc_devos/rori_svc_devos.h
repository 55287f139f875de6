// The device OS: the life of a gateway from its first start to its reset.
//
//   rori_svc_devos_init(firmware)
//     loads the stored records; those that don't fit this firmware are cleared
//     "dev.init"
//   0 init -> 1 unactivated -> 2 activating -> 3 active
//     "devos.stat.chg" after each change
//     "dev.run" when the cloud services are up
//
// An activated gateway goes from 0 to 3 at once. When its records are lost it
// stays a member of its home and fetches them from the cloud first. The state
// never goes back: a reset (rori_devos_reset.h) ends the process.
//
// Activations come as "link.activate" events. rori_svc_devos_init is called
// once, from the start thread; the rest from any thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/gw_records.h"
#include "svc_devos/rori_devos_settings.h"

enum DEVOS_STATE_E {
    DEVOS_STATE_INIT = 0,
    DEVOS_STATE_UNACTIVE = 1,
    DEVOS_STATE_ACTIVATING = 2,
    DEVOS_STATE_ACTIVE = 3,
};

// What this firmware is.
struct DEVOS_INIT_PARAM_S {
    bool no_wifi = false;
    uint8_t abi = 1;
    uint8_t tp = 0;            // device type
    std::string firmware_key;  // may be empty
    std::string product_key;
    std::string sw_ver;
    std::vector<GW_ATTACH_ATTR_S> attrs;  // attach modules, at most GW_ATTACH_MAX
};

constexpr int OPRT_DEVOS_NO_IDENTITY = -7171;  // no usable uuid and key: nothing was started
int rori_svc_devos_init(const DEVOS_INIT_PARAM_S& param);

int rori_svc_devos_get_state();  // DEVOS_STATE_E
// -2 when that is the state already, or when it would lead back from active.
int rori_svc_devos_set_state(int state);
inline int rori_svc_devos_get_recover_enable() {  // these gateways never recover by themselves
    return 0;
}
